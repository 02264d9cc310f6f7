/*
 * Holds the fixed list of ciphers and finds entries in it by name, ignoring case; searching by
 * code is left to the settings.
 */
#include "delivery/ciphers/ciphers.h"

#include "runtime/text/text.h"

#include <algorithm>

namespace {

// The order is part of the stored format: recordings name a cipher by its place, so new entries
// belong at the end. Place 0 can't be recorded, and place 1 is the fallback for unknown codes. A
// code must fit into the top byte of a picture's flags, so 255 is the limit.
constexpr cipher_entry table[] = {
    {"BF-ECB", 92, "BF-ECB"},
    {"BF-CFB", 93, "BF-CFB"},
    {"BF-OFB", 94, "BF-OFB"},
    {"BF-CBC", 91, "BF-CBC"},
    {"BLOWFISH", 93, "BF-CFB"},
    {"ON", 93, "BF-CFB"},
    {"CAST5-ECB", 109, "CAST5-ECB"},
    {"CAST5-CFB", 110, "CAST5-CFB"},
    {"CAST5-OFB", 111, "CAST5-OFB"},
    {"CAST5-CBC", 108, "CAST5-CBC"},
    {"RC2-ECB", 38, "RC2-ECB"},
    {"RC2-CFB", 39, "RC2-CFB"},
    {"RC2-OFB", 40, "RC2-OFB"},
    {"RC2-CBC", 37, "RC2-CBC"},
    {"RC2-40-CBC", 98, "RC2-40-CBC"},
    {"RC2-64-CBC", 166, "RC2-64-CBC"},
    {"RC4", 5, "RC4"},
    {"RC4-40", 97, "RC4-40"},
    {"DES-CFB", 30, "DES-CFB"},
    {"DES-EDE-CFB", 60, "DES-EDE-CFB"},
    {"DES-EDE3-CFB", 61, "DES-EDE3-CFB"},
    {"DES-OFB", 45, "DES-OFB"},
    {"DES-EDE-OFB", 62, "DES-EDE-OFB"},
    {"DES-EDE3-OFB", 63, "DES-EDE3-OFB"},
    {"DESX-CBC", 80, "DESX-CBC"},
    {"DES-CBC", 31, "DES-CBC"},
    {"DES-EDE-CBC", 43, "DES-EDE-CBC"},
    {"DES-EDE3-CBC", 44, "DES-EDE3-CBC"},
    {"DES-ECB", 29, "DES-ECB"},
    {"DES-EDE", 32, "DES-EDE-ECB"},
    {"DES-EDE3", 33, "DES-EDE3-ECB"},
};

} // namespace

std::span<const cipher_entry> cipher_table() {
    return table;
}

const cipher_entry *cipher_find_name(std::string_view name) {
    const auto *found = std::ranges::find_if(
        table, [&](const cipher_entry &each) { return stricmp(each.name, name) == 0; });
    return found != std::end(table) ? found : nullptr;
}
