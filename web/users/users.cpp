/*
 * Holds the accounts in memory and makes the hashes of their passwords. An accounts object locks
 * them for as long as it lives, and functions that take one as a parameter count on that lock
 * without checking it. Lines of ini files enter through add_upw and add_user, which split them,
 * refuse unfit names and leave known or deleted users alone. The digest functions below use no
 * shared state and need no lock.
 */
#include "web/users/users.h"

#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "web/users/state.h"

#include <algorithm>
#include <array>

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

namespace {

constexpr std::size_t longest_user_name = 32;
constexpr std::size_t longest_password = 32;

// Reached through account_data from other files; lock() guards it.
account_state state;

// Created by whoever comes first, since consoles may ask before start-up reaches the accounts.
os_mutex &lock() {
    static os_mutex made("user_sem");
    return made;
}

// Realm names match without regard to case. The pointer stays good when realms are added, because
// the vector holds pointers and not the realms themselves.
template <typename Realm>
Realm *find_realm(std::vector<std::unique_ptr<Realm>> &realms, std::string_view name) {
    const auto found = std::find_if(realms.begin(), realms.end(), [&](const auto &each) {
        return stricmp(each->name, name) == 0;
    });
    return found == realms.end() ? nullptr : found->get();
}

template <typename Realm>
Realm *add_realm(std::vector<std::unique_ptr<Realm>> &realms, std::string_view name) {
    realms.push_back(std::make_unique<Realm>());
    realms.back()->name = name;
    return realms.back().get();
}

// These realms belong to logins without HTTP: nobody can answer a Digest challenge there.
bool is_login_realm(std::string_view name) {
    constexpr std::array logins{"Telnet", "Serial", "FTP", "Admin FTP", "Video FTP"};
    return std::any_of(logins.begin(), logins.end(),
                       [&](const char *each) { return stricmp(each, name) == 0; });
}

std::string_view trimmed(std::string_view text) {
    // The cast keeps bytes above 127, as in UTF-8 names, from counting as blanks where char is
    // signed.
    const auto visible = [](char c) { return static_cast<unsigned char>(c) > ' ' && c != 127; };
    while (!text.empty() && !visible(text.front())) text.remove_prefix(1);
    while (!text.empty() && !visible(text.back())) text.remove_suffix(1);
    return text;
}

// Such a password is taken for a finished digest and isn't hashed again.
bool is_digest(std::string_view password) {
    return password.size() == 32 && str_is_hex(password);
}

void set_password(const user_realm &realm, user_record &user, std::string_view password) {
    if (is_digest(password)) {
        user.hash += str_lower_copy(password);
    } else if (realm.auth == auth_type::digest) {
        // This digest contains both names, so it doesn't fit once the user or the realm is
        // renamed.
        user.hash = user_hash_digest(user.name, realm.name, password);
    } else {
        user.salt = user_salt_new();
        user.hash = user_hash_salted(password, user.salt);
    }
}

} // namespace

account_state &account_data(const accounts &) {
    return state;
}

accounts::accounts() {
    os_mutex_lock(&lock());
}
accounts::~accounts() {
    os_mutex_unlock(&lock());
}
bool accounts::loaded() const {
    return state.loaded;
}
const std::vector<std::unique_ptr<user_realm>> &accounts::realms() const {
    return state.realms;
}

// Null only when the realm is missing and add is false; callers that pass true use the result
// unchecked.
user_realm *user_realm_find(const accounts &, std::string_view name, bool add) {
    user_realm *realm = find_realm(state.realms, name);
    if (realm != nullptr || !add) return realm;
    realm = add_realm(state.realms, name);
    if (is_login_realm(name)) realm->auth = auth_type::plain;
    return realm;
}

ftp_realm *ftp_realm_find(const accounts &, std::string_view name, bool add) {
    ftp_realm *realm = find_realm(state.ftp_realms, name);
    return realm != nullptr || !add ? realm : add_realm(state.ftp_realms, name);
}

// Unlike realm names, user names match only in the same case. The pointer goes into the realm's
// list, so don't keep it while users are added or removed.
user_record *user_find(user_realm &realm, std::string_view name) {
    const auto found = std::find_if(realm.users.begin(), realm.users.end(),
                                    [&](const user_record &each) { return each.name == name; });
    return found == realm.users.end() ? nullptr : &*found;
}

// True means that the line was understood, not that a user was added: one who is present or
// deleted gives true as well.
bool add_user(const accounts &held, const std::string &realm_name, std::string_view line,
              bool is_default) {
    // Only the first separator splits, so a password may contain others: "ann = x=y" gives ann the
    // password "x=y".
    const std::size_t split = line.find_first_of("=;");
    if (split == std::string_view::npos) return false;
    const std::string_view name = trimmed(line.substr(0, split));
    const std::string_view password = trimmed(line.substr(split + 1));
    if (name.empty() || password.empty()) return false;
    // A tab or a line end inside a name would forge fields or lines of the store.
    if (name.size() > longest_user_name ||
        std::any_of(name.begin(), name.end(), [](char c) { return c >= 0 && c < ' '; })) {
        log_printf(LOG_ERROR, "USERACC: refused a user name of realm %s\n", realm_name.c_str());
        return false;
    }
    user_realm &realm = *user_realm_find(held, realm_name, true);
    if (user_record *const present = user_find(realm, name)) {
        // Notes that a file names him too, but leaves his password and cameras alone.
        present->in_file = true;
        return true;
    }
    if (std::ranges::find(realm.deleted, name) != realm.deleted.end()) {
        log_printf(LOG_DEBUG, "USERACC: a user of realm %s was deleted, and stays so\n",
                   realm_name.c_str());
        return true;
    }
    user_record user;
    user.name = name;
    user.in_file = true;
    // Defaults count as changed here, so users_changed_here includes them.
    user.is_as_in_file = !is_default;
    set_password(realm, user, password.substr(0, longest_password));
    realm.users.push_back(std::move(user));
    return true;
}

bool add_upw(const std::string &realm, const std::string &line) {
    const accounts held;
    return add_user(held, realm, line);
}

bool realm_has_users(std::string_view name) {
    const accounts held;
    const user_realm *realm = user_realm_find(held, name, false);
    return realm != nullptr && !realm->users.empty();
}

// Until the accounts are loaded nobody can tell whether the realm has users, so a login is
// required.
bool realm_requires_login(std::string_view name) {
    return !accounts().loaded() || realm_has_users(name) || realm_has_unreadable_users(name);
}

// ---------------------------------------------------------------- digests

std::string md5_to_hex(std::string_view text) {
    std::array<unsigned char, EVP_MAX_MD_SIZE> digest{};
    unsigned length = 0;
    EVP_Digest(text.data(), text.size(), digest.data(), &length, EVP_md5(), nullptr);
    std::string hex;
    for (unsigned i = 0; i < length; ++i) {
        hex += "0123456789abcdef"[digest[i] >> 4];
        hex += "0123456789abcdef"[digest[i] & 15];
    }
    return hex;
}

// 32 characters from ';' to 'z'.
std::string user_salt_new() {
    std::array<unsigned char, 32> random{};
    RAND_bytes(random.data(), random.size());
    std::string salt;
    // 256 is a multiple of 64, so the remainder favours no character. None of them is a tab or a
    // line end, and 32 is the length that the store accepts as a salt.
    for (const unsigned char each : random) salt += static_cast<char>(';' + each % 64);
    return salt;
}

// The salt goes first, and only 32 characters of the password count. Changing either would make
// stored hashes useless.
std::string user_hash_salted(std::string_view password, std::string_view salt) {
    return md5_to_hex(std::string(salt).append(password.substr(0, longest_password)));
}

// The form "user:realm:password" is what HTTP Digest hashes first, so a challenge can be checked
// without the password itself.
std::string user_hash_digest(const std::string &user, const std::string &realm,
                             std::string_view password) {
    return md5_to_hex((user + ":" + realm + ":").append(password.substr(0, longest_password)));
}

// Capital and small digits are equal. The lengths are compared first, because CRYPTO_memcmp reads
// the same number of bytes from both.
bool same_digest(std::string_view a, std::string_view b) {
    return a.size() == b.size() &&
           CRYPTO_memcmp(str_lower_copy(a).data(), str_lower_copy(b).data(), a.size()) == 0;
}
