// The ciphers with which video is sent and recorded, and the settings that choose one with its key.
//
// Chosen once, a cipher serves every picture of a stream, and viewers with the same choice are
// served from the same enciphered bytes. Any thread may call.
#pragma once

#include "pictures/picture/picture.h"

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

// Registers "enc_cipher", "enc_key", "rec_cipher" and "rec_key" and the commands CIPHERS, KEY and
// REC_KEY. Before "stored settings".
void rep_cipher_vars_init();

// ---------------------------------------------------------------- the table

struct cipher_entry {
    const char *name;
    int code; // as settings, pictures and other units use it
    const char *algorithm;
};
// Several names may share a code.
std::span<const cipher_entry> cipher_table();
const cipher_entry *cipher_find_name(std::string_view name); // whatever its case; null: none

// ---------------------------------------------------------------- choosing

struct picture_cipher;
using cipher_ref = std::shared_ptr<const picture_cipher>;
using cipher_key = std::array<std::uint8_t, 24>;

// What the settings say: null for no cipher. A code that isn't in the table stands for BF-CFB, so
// that a mistake doesn't open the stream.
cipher_ref cipher_for_sending();
cipher_ref cipher_for_recording();
// With the key for sending.
cipher_ref rep_cipher_select(const cipher_entry &entry);

// Different for each choice of cipher and key.
std::uint32_t cipher_serial(const picture_cipher &cipher);

// ---------------------------------------------------------------- enciphering

inline constexpr std::uint32_t PIC_CIPHER = 0xFF000000; // among a picture's flags

// A picture as files have it, with its data, given in pieces, enciphered: the header tells the new
// size and the cipher's code. What is enciphered already is only copied. Empty when it fails: then
// the picture must be left out.
std::string copy_image_data(const pic_struct &picture, std::span<const std::uint8_t> comment,
                            std::span<const std::span<const std::uint8_t>> data,
                            const picture_cipher &cipher);

// ---------------------------------------------------------------- recordings
//
// A stored picture names its cipher by the place in the table, of which 0 stands for none.

// A picture as it is stored, enciphered as the settings want it: false when they don't. Empty when
// it fails: then the picture must be left out.
bool record_encrypt(std::span<const std::uint8_t> stored, std::string *enciphered);
// A stored picture as it was taken. Empty when it isn't one, or the key isn't that of then.
std::string record_decrypt(std::span<const std::uint8_t> stored);
constexpr bool record_is_encrypted(const pic_struct &picture) {
    return (picture.flags & PIC_CIPHER) != 0;
}
