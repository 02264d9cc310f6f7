// Which cipher and key hold, and the console commands that set the keys.
#include "delivery/ciphers/internal.h"

#include "runtime/commands/commands.h"
#include "runtime/sync/guarded.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "store/services/services.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <charconv>

namespace {

// One for sending, one for recording. The registry is given the addresses of key and code, so key
// is read and written under sv_guard, while current has a lock of its own.
struct purpose {
    const char *key_name;
    sv_int code{0};
    cipher_key key{};

    os_guarded<cipher_ref> current{"CIPHER"}; // as it was chosen last
};
purpose sending{"enc_key"};
purpose recording{"rec_key"};

// The first entry with the code wins: 93 gives BF-CFB at place 1, not its other names BLOWFISH and
// ON. Place 1 is also the answer for a code like 4711.
const cipher_entry &entry_for(int code) {
    const auto table = cipher_table();
    const auto found = std::ranges::find(table, code, &cipher_entry::code);
    return found != table.end() ? *found : table[1];
}

cipher_ref with_key_of(purpose &what, const cipher_entry &entry) {
    const cipher_key key = [&] {
        // The key is copied and the settings let go before current is locked, so this function
        // doesn't hold both locks at once.
        const sv_guard settings;
        return what.key;
    }();
    const auto current = what.current.lock();
    // Nothing announces a new key or code here, so the choice is compared at each call. While it
    // is the same, the same object goes out with the same serial, which lets viewers share
    // enciphered bytes. A replaced one lives on until its last holder lets go.
    if (*current == nullptr || &(*current)->entry != &entry || (*current)->key != key)
        *current = make_cipher(entry, key);
    return *current;
}

cipher_ref chosen(purpose &what) {
    // Read once, so that the test for 0 and the search see the same code.
    const int code = what.code;
    return code != 0 ? with_key_of(what, entry_for(code)) : nullptr;
}

// ---------------------------------------------------------------- commands

// Bytes in hex, separated by blanks: how many, or -1 when it is something else.
int read_key(std::string_view text, cipher_key &key) {
    std::size_t count = 0;
    for (text = str_trim(text); !text.empty(); text = str_trim(text)) {
        const std::string_view word = text.substr(0, text.find_first_of(white_space));
        text.remove_prefix(word.size());
        if (count == key.size()) return -1;
        const auto [end, error] =
            std::from_chars(word.data(), word.data() + word.size(), key.at(count++), 16);
        // from_chars stops at the first character that isn't hex, so "1g" is caught by the end,
        // "zz" and "1ff" by the error. Of "0x11" only the 0 is read, so that fails too.
        if (error != std::errc{} || end != word.data() + word.size()) return -1;
    }
    return static_cast<int>(count);
}

int set_key(const tn_session &session, purpose &what) {
    std::string_view line = session.line;
    const std::string_view command = line.substr(0, line.find_first_of(white_space));
    line.remove_prefix(command.size());
    // Starts as zeros, so bytes not given are zero: "KEY 11 22" sets 11 22 and 22 zeros, and
    // nothing of the former key remains.
    cipher_key key{};
    const int count = read_key(line, key);
    // Covers no bytes at all (0) as well as something unreadable (-1); the key set before stays.
    if (count <= 0) {
        std::fprintf(OS_THREAD_STDOUT_GET(), "Usage: %s <up to %zu bytes in hex>\r\n",
                     str_upper_copy(command).c_str(), key.size());
        return 0;
    }
    const std::string question = "Do you wish to set a " + std::to_string(count * 8) + " bit key?";
    if (!tn_confirm(question.c_str())) return 0;
    {
        const sv_guard settings;
        what.key = key;
    }
    sv_mark_changed(what.key_name);
    return 0;
}

int list_ciphers(tn_session *) {
    std::FILE *const output = OS_THREAD_STDOUT_GET();
    std::fprintf(output, "Available ciphers \r\n============\r\n");
    for (const cipher_entry &each : cipher_table())
        std::fprintf(output, "\tCipher  %-20s, code %d\r\n", each.name, each.code);
    return 0;
}

} // namespace

void rep_cipher_vars_init() {
    constexpr int secret = SV_HEX_STRING | SV_NO_ECHO;
    static const sv_definition table[] = {
        {"enc_key", secret, &sending.key, sizeof sending.key, 1, nullptr,
         "The key of video that is sent; the command KEY sets it as well"},
        {"enc_cipher", SV_SIGNED, &sending.code, 4, 1, nullptr,
         "The cipher of video that is sent, by its code in the list of the command CIPHERS; 0: "
         "none. RC4 is there for old peers only: it protects little"},
        {"rec_key", secret, &recording.key, sizeof recording.key, 1, nullptr,
         "The key of video that is recorded; the command REC_KEY sets it as well"},
        {"rec_cipher", SV_SIGNED, &recording.code, 4, 1, nullptr,
         "The cipher of video that is recorded, likewise"},
    };
    sv_register(SV_SYSTEM, table);
    store_calls.encipher = record_encrypt;
    tn_cmd_add("CIPHERS", list_ciphers, "List available encryption schemes & codes\r\n");
    tn_cmd_add(
        "KEY", [](tn_session *session) { return set_key(*session, sending); },
        "Show transmission encryption key\r\n");
    tn_cmd_add(
        "REC_KEY", [](tn_session *session) { return set_key(*session, recording); },
        "Show record encryption key\r\n");
    tn_cmd_takes_secrets("KEY");
    tn_cmd_takes_secrets("REC_KEY");
}

cipher_ref cipher_for_sending() {
    return chosen(sending);
}

cipher_ref cipher_for_recording() {
    const int code = recording.code;
    if (code == 0) return nullptr;
    // The table's first place can't be told from none in a stored picture.
    const cipher_entry &entry = entry_for(code);
    // So 92 (BF-ECB) is recorded as BF-CFB, whose place 1 marks the picture as enciphered.
    return recording_cipher(&entry == cipher_table().data() ? cipher_table()[1] : entry);
}

cipher_ref recording_cipher(const cipher_entry &entry) {
    return with_key_of(recording, entry);
}

cipher_ref rep_cipher_select(const cipher_entry &entry) {
    // Held until the key is copied into the new object, as it is passed by reference. The object
    // isn't kept in current, so each call brings a new serial.
    const sv_guard settings;
    return make_cipher(entry, sending.key);
}
