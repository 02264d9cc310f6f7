#include "cmd/ssh/hostkey.h"

#include "fs/tree/tree.h"
#include "net/netboot/netboot.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"

#include <optional>
#include <string>

namespace {

ssh_key_owner read_key(const std::string &text) {
    ssh_key key = nullptr;
    constexpr const char *pass_phrase = ""; // with none at all the terminal is asked for it
    ssh_pki_import_privkey_base64(text.c_str(), pass_phrase, nullptr, nullptr, &key);
    return ssh_key_owner(key);
}

std::string make_key() {
    ssh_key made = nullptr;
    if (ssh_pki_generate(SSH_KEYTYPE_ED25519, 0, &made) != SSH_OK) return {};
    const ssh_key_owner key(made);
    char *text = nullptr;
    if (ssh_pki_export_privkey_base64(key.get(), nullptr, nullptr, nullptr, &text) != SSH_OK)
        return {};
    const std::unique_ptr<char, released_by<ssh_string_free_char>> owner(text);
    return text;
}

} // namespace

ssh_key_owner ssh_host_key() {
    // What was used last, for a drive that is taken out or can't be read for a moment.
    static os_guarded<std::string> last("SSH key");
    const auto present = last.lock();
    const std::string path = netboot_identity_path("ssh_host_ed25519_key");
    const std::optional<std::string> stored = fs_read_text(path.c_str());
    if (stored) {
        if (ssh_key_owner key = read_key(*stored)) {
            *present = *stored;
            return key;
        }
        log_printf(LOG_ERROR, "SSHD: Error: %s is no key, another one takes its place\n",
                   path.c_str());
    }
    if (present->empty()) {
        log_printf(LOG_DEBUG, "SSHD: making a host key for this unit\n");
        *present = make_key();
    }
    if (!present->empty() && (stored || fs_is_missing(path.c_str())) &&
        fs_store_text(path, *present) != 0)
        log_printf(LOG_ERROR, "SSHD: Error: %s can't be stored, the next start makes another one\n",
                   path.c_str());
    return read_key(*present);
}
