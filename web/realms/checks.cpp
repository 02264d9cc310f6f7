// Passwords, Digest responses and their nonces.
#include "web/realms/realms.h"

#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "web/server/target.h"
#include "web/users/users.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

namespace {

// Longer Basic credentials are turned away by check_auth before they are decoded.
constexpr std::size_t longest_base64 = 128;
// Applies to a challenge that nobody has answered yet. The first good answer moves the nonce to
// the longer life below, which starts anew with each further use.
constexpr std::uint32_t unused_nonce_life = 120; // seconds
constexpr std::uint32_t used_nonce_life = 1800;

constexpr ip_address this_machine{127, 0, 0, 1};

// ---------------------------------------------------------------- what a client sends

using fields = std::map<std::string, std::string, std::less<>>;

// name=value, separated by commas; a value may stand in quotes, where '\' escapes. Nothing when a
// field stands there twice: who reads it would have a choice.
std::optional<fields> split_fields(std::string_view text) {
    fields found;
    std::size_t i = 0;
    while (i < text.size()) {
        while (i < text.size() && (text[i] == ' ' || text[i] == '\t' || text[i] == ',')) ++i;
        // Text without a further '=' is no field and ends the list.
        const std::size_t equals = text.find('=', i);
        if (equals == std::string_view::npos) break;
        const std::string name = str_lower_copy(str_trim(text.substr(i, equals - i)));
        std::string value;
        i = equals + 1;
        if (i < text.size() && text[i] == '"') {
            for (++i; i < text.size() && text[i] != '"'; ++i) {
                // The character behind a '\' is taken as it is, so an escaped quote doesn't end
                // the value: "a\"b" is read as a"b.
                if (text[i] == '\\' && i + 1 < text.size()) ++i;
                value += text[i];
            }
            // Whatever stands between the closing quote and the next comma is skipped. Without a
            // comma, find gives npos, which min turns into the end of the text.
            i = std::min(text.find(',', i), text.size());
        } else {
            const std::size_t end = std::min(text.find(',', i), text.size());
            value = text.substr(i, end - i);
            i = end;
        }
        // Names are in lower case by now, so "URI" and "uri" count as the same field.
        if (!found.emplace(name, value).second) return std::nullopt;
    }
    return found;
}

// A missing field reads like an empty one; digest_matches tells by that whether the client sent a
// "qop".
std::string field(const fields &all, std::string_view name) {
    const auto found = all.find(name);
    return found == all.end() ? std::string() : found->second;
}

// A login, taken apart once: whoever asks for the user hears of the one whose password was checked.
struct login {
    std::string user;
    std::string password;
    fields digest; // in place of the password
};

std::optional<login> take_apart(std::string_view credentials, credential_kind type) {
    if (type == credential_kind::digest) {
        auto digest = split_fields(credentials);
        if (!digest) return std::nullopt;
        // The initializers in braces run from left to right, so the name is copied out before the
        // fields are moved away.
        return login{field(*digest, "username"), "", *std::move(digest)};
    }
    const std::string text =
        type == credential_kind::base64 ? web_base64_decode(credentials) : std::string(credentials);
    // The first colon divides, and a password may hold more of them: "ann:a:b" is user "ann" with
    // the password "a:b".
    const std::size_t colon = text.find(':');
    if (colon == std::string::npos) return std::nullopt;
    return login{text.substr(0, colon), text.substr(colon + 1), {}};
}

// An answer holds for the page that it was made for, whose address browsers may write with the
// server's name.
bool answers_for(std::string_view path, const fields &digest) {
    const std::string address = field(digest, "uri");
    const std::size_t scheme = address.find("://");
    const bool names_server = scheme < address.find_first_of("/?");
    const std::size_t begin = names_server ? address.find('/', scheme + 3) : 0;
    // An empty address, or a server's name without a path, stands for "/".
    const auto target = parse_target(begin < address.size() ? address.substr(begin) : "/");
    return target && target->path == path.substr(0, path.find('?'));
}

bool digest_matches(const fields &given, const user_record &user, const char *method) {
    const std::string nonce = field(given, "nonce");
    const std::string qop = field(given, "qop");
    // Clients that send no "qop" sign with the nonce alone, the older form of Digest; the others
    // add their counter and their own nonce.
    const std::string middle =
        qop.empty() ? nonce
                    : nonce + ":" + field(given, "nc") + ":" + field(given, "cnonce") + ":" + qop;
    // The hash goes into the next MD5 as text, where upper case digits would give another result.
    const std::string secret = str_lower_copy(user.hash);
    return std::ranges::any_of(std::array{"GET", method}, [&](const std::string &signed_as) {
        const std::string request = md5_to_hex(signed_as + ":" + field(given, "uri"));
        return same_digest(md5_to_hex(secret + ":" + middle + ":" + request),
                           field(given, "response"));
    });
}

// ---------------------------------------------------------------- nonces

struct nonce_entry {
    std::uint32_t value = 0; // 0: free
    std::uint32_t time = 0;
};

// Each has its place by its value. Anybody can ask for challenges in a loop, so there is room for
// as many as come before an honest answer, and they don't displace those that users have answered.
using nonce_table = std::array<nonce_entry, 4096>;

// The values 5 and 4101 share a place, and the later one displaces the earlier.
nonce_entry &place_of(nonce_table &table, std::uint32_t value) {
    return table[value % table.size()];
}

// One lock guards the tables and the counter together.
struct {
    std::mutex lock;
    nonce_table issued;
    nonce_table used;
    std::uint32_t counter = 0;
} nonces;

std::uint32_t issue_nonce(std::uint32_t now) {
    const std::lock_guard hold(nonces.lock);
    // When the counter wraps around it skips 0, which marks a free place.
    if (++nonces.counter == 0) nonces.counter = 1;
    place_of(nonces.issued, nonces.counter) = {nonces.counter, now};
    return nonces.counter;
}

bool use_nonce(std::uint32_t value, std::uint32_t now) {
    const std::lock_guard hold(nonces.lock);
    const nonce_entry &issued = place_of(nonces.issued, value);
    nonce_entry &used = place_of(nonces.used, value);
    // A nonce found among the used ones is judged by that entry alone. The ages are unsigned: when
    // the clock was set back behind an entry's time, the difference wraps to a huge number, and
    // the client has to take a new nonce.
    const bool is_known =
        value != 0 &&
        (used.value == value ? now - used.time <= used_nonce_life
                             : issued.value == value && now - issued.time <= unused_nonce_life);
    // Kept apart from the issued ones, it survives when a later challenge takes the place there.
    if (is_known) used = {value, now};
    return is_known;
}

bool nonce_is_good(const ip_address &peer, const std::string &encoded) {
    const std::string nonce = web_base64_decode(encoded);
    long value = 0;
    // Five fields are counted, as the one read with %*d is skipped. %u reads decimal, so the zeros
    // in front that http_digest_challenge writes don't matter.
    std::array<unsigned, 4> address{};
    if (std::sscanf(nonce.c_str(), "%ld:%*d:%u.%u.%u.%u", &value, &address[0], &address[1],
                    &address[2], &address[3]) != 5)
        return false;
    // The address is compared first, so that a request from another one doesn't prolong the life
    // of the nonce.
    return std::equal(address.begin(), address.end(), peer.begin(), peer.end()) &&
           use_nonce(static_cast<std::uint32_t>(value), timer_wall_seconds());
}

std::string challenge(const std::string &header) {
    constexpr std::string_view body =
        "<HTML><TITLE>Error</TITLE><BODY><H1>\r\n\r\n"
        "Your username and/or password are invalid.\r\n\r\n</H1></BODY></HTML>\r\n";
    // The length is also written out in the header below, so a change of the text has to change
    // both numbers.
    static_assert(body.size() == 107);
    return "HTTP/1.0 401  Unauthorized access\r\n" + header +
           "Server: ZRK-Web\r\nContent-Type: text/html\r\nContent-Length: 107\r\n\r\n" +
           std::string(body);
}

// Accounts keep the digest that their realm needed when they got it.
bool has_password(const user_realm &realm, const user_record &user, const std::string &password) {
    return same_digest(user_hash_salted(password, user.salt), user.hash) ||
           (user.salt.empty() &&
            same_digest(user_hash_digest(user.name, realm.name, password), user.hash));
}

password_result check_login(const char *realm_name, const login &given, const char *method) {
    const accounts held;
    user_realm *const realm = user_realm_find(held, realm_name, false);
    // A missing realm and one without users give the same result, and so do an unknown user and a
    // wrong password below.
    if (realm == nullptr || realm->users.empty()) return password_result::no_users;
    const user_record *const user = user_find(*realm, given.user);
    if (user == nullptr) return password_result::mismatch;
    const bool matches = given.digest.empty() ? has_password(*realm, *user, given.password)
                                              : digest_matches(given.digest, *user, method);
    return matches ? password_result::match : password_result::mismatch;
}

// What the realm's settings say before anybody logs in.
access_result check_connection(const ip_address &peer, const user_realm &realm, auth_type auth) {
    const bool local = peer == this_machine;
    // Type 0 keeps out the unit itself and type 1 everybody else; other values keep out nobody.
    if ((realm.connection_type == 0 && local) || (realm.connection_type == 1 && !local))
        return access_result::forbidden;
    switch (auth) {
    case auth_type::none: return access_result::allowed;
    case auth_type::basic:
    case auth_type::digest: return access_result::credentials_needed;
    case auth_type::forbidden:
        log_printf(LOG_DEBUG, "USERACC: Realm %s, auth type is forbidden\n", realm.name.c_str());
        return access_result::forbidden;
    // A value that isn't handled above closes the realm.
    default:
        log_printf(LOG_DEBUG, "USERACC: Realm %s, unsupported auth type\n", realm.name.c_str());
        return access_result::forbidden;
    }
}

} // namespace

password_result check_user_password(const char *realm, std::string_view credentials,
                                    credential_kind type) {
    const auto given = take_apart(credentials, type);
    return given ? check_login(realm, *given, "GET") : password_result::mismatch;
}

realm_match check_auth(const ip_address &peer, const char *realm_name, const char *credentials,
                       const char *path, const char *method) {
    // Starts as "credentials needed", so that the early returns below ask for a login; a later
    // step has to turn it into "allowed" or "forbidden".
    realm_match match{realm_name, access_result::credentials_needed};
    {
        // The block lets go of the accounts before check_login takes them again, which is why what
        // is needed later is copied into `match`.
        const accounts held;
        const user_realm *const realm =
            held.loaded() ? user_realm_find(held, realm_name, false) : nullptr;
        if (realm == nullptr) {
            log_printf(LOG_DEBUG, "USERACC: check_auth, unable to find realm >%s<\n", realm_name);
            return match;
        }
        // The unit's own monitors and scripts are none, and without users nobody could get in.
        match.bars_strangers =
            realm->bars_strangers && !realm->users.empty() && peer != this_machine;
        // Barring strangers asks for Basic whatever the realm's own setting says, even where that
        // is "none".
        const auth_type auth = match.bars_strangers ? auth_type::basic : realm->auth;
        match.auth = static_cast<int>(auth);
        match.result = check_connection(peer, *realm, auth);
    }
    // "Allowed" and "forbidden" are final here, whatever credentials came along.
    if (match.result != access_result::credentials_needed || credentials == nullptr) return match;
    const bool is_digest = match.auth == static_cast<int>(auth_type::digest);
    if (!is_digest && std::strlen(credentials) > longest_base64) {
        log_printf(LOG_DEBUG, "USERACC: Base64 auth too long for realm %s\n", realm_name);
        return match;
    }
    const auto given =
        take_apart(credentials, is_digest ? credential_kind::digest : credential_kind::base64);
    if (!given || check_login(realm_name, *given, method) != password_result::match) return match;
    if (is_digest) {
        if (path != nullptr && !answers_for(path, given->digest)) return match;
        // Comes last, after the password and the page: only a right answer puts the nonce among
        // the used ones, and "stale" tells the browser that nothing but the nonce was wrong, so it
        // can answer again without asking the user.
        match.is_stale = !nonce_is_good(peer, field(given->digest, "nonce"));
        if (match.is_stale) return match;
    }
    match.result = access_result::allowed;
    // Set only here, so a failed login leaves no name behind.
    match.user = given->user;
    return match;
}

std::string http_basic_challenge(const char *realm) {
    return challenge("WWW-Authenticate: Basic realm=\"" + std::string(realm) + "\"\r\n");
}

std::string http_digest_challenge(const ip_address &peer, const char *realm, const char *domain,
                                  bool is_stale) {
    const std::string nonce = str_printf(
        "%010ld:%03d:%03d.%03d.%03d.%03d", static_cast<long>(issue_nonce(timer_wall_seconds())),
        static_cast<int>(timer_get_ticks() % 1000), peer[0], peer[1], peer[2], peer[3]);
    return challenge("WWW-Authenticate: Digest realm=\"" + std::string(realm) + "\", nonce=\"" +
                     web_base64_encode(nonce) + "\", algorithm=MD5, domain=\"" + domain +
                     "\", qop=\"auth\"" + (is_stale ? ", stale=true" : "") + "\r\n");
}
