// Accounts that exist but can't be read: their drive was taken out, or is broken. The battery
// memory knows about them, so that taking a card out opens nothing.
#include "board/bootwords/bootwords.h"
#include "board/eeprom/eeprom.h"
#include "runtime/text/text.h"
#include "web/users/state.h"
#include "web/users/users.h"

#include <algorithm>
#include <array>

#include <openssl/crypto.h>

namespace {

struct console_realm {
    const char *name;
    boot_flag flag;
};
constexpr std::array consoles{console_realm{"Telnet", BOOT_FLAG_TELNET_USERS},
                              console_realm{"Serial", BOOT_FLAG_SERIAL_USERS}};

} // namespace

void remember_users(const accounts &held) {
    std::uint32_t &seen = account_data(held).seen;
    for (const console_realm &each : consoles) {
        const user_realm *realm = user_realm_find(held, each.name, false);
        const bool has_users = realm != nullptr && !realm->users.empty();
        // Only who deletes the last user opens the console; one that was never read isn't deleted.
        if (has_users || (seen & each.flag) != 0) boot_flag_set(each.flag, has_users);
        seen = has_users ? seen | each.flag : seen & ~each.flag;
    }
}

bool realm_has_unreadable_users(std::string_view name) {
    const accounts held;
    const user_realm *realm = user_realm_find(held, name, false);
    const auto console = std::ranges::find_if(
        consoles, [&](const console_realm &each) { return stricmp(each.name, name) == 0; });
    return console != consoles.end() && held.loaded() &&
           (realm == nullptr || realm->users.empty()) && boot_flag_is_set(console->flag);
}

bool is_built_in_password(std::string_view password) {
    constexpr std::size_t size = sizeof eeprom_boot.password;
    std::array<char, size> given{};
    if (password.empty() || password.size() >= size) return false;
    password.copy(given.data(), given.size());
    return CRYPTO_memcmp(given.data(), eeprom_boot.password, size) == 0;
}
