// Passwords, Digest responses and their nonces.
#include "web/realms/realms.h"

#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "web/realms/patterns.h"
#include "web/users/users.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <map>
#include <mutex>

#include <openssl/crypto.h>
#include <openssl/evp.h>

namespace {

constexpr std::size_t longest_base64 = 128;
constexpr std::uint32_t unused_nonce_life = 120; // seconds
constexpr std::uint32_t used_nonce_life = 1800;

constexpr ip_address this_machine{127, 0, 0, 1};

std::string base64(std::string_view text) {
    std::string out(4 * ((text.size() + 2) / 3) + 1, '\0');
    const int length = EVP_EncodeBlock(reinterpret_cast<unsigned char *>(out.data()),
                                       reinterpret_cast<const unsigned char *>(text.data()),
                                       static_cast<int>(text.size()));
    out.resize(static_cast<std::size_t>(length));
    return out;
}

// Empty when it isn't Base64.
std::string from_base64(std::string_view text) {
    const std::size_t padding = text.size() - std::min(text.find('='), text.size());
    if (text.empty() || text.size() % 4 != 0 || padding > 2) return {};
    std::string out(text.size(), '\0');
    const int length = EVP_DecodeBlock(reinterpret_cast<unsigned char *>(out.data()),
                                       reinterpret_cast<const unsigned char *>(text.data()),
                                       static_cast<int>(text.size()));
    if (length < 0) return {};
    out.resize(static_cast<std::size_t>(length) - padding);
    return out;
}

// ---------------------------------------------------------------- Digest fields

using fields = std::map<std::string, std::string, std::less<>>;

// name=value, separated by commas; a value may stand in quotes, where '\' escapes.
fields split_fields(std::string_view text) {
    fields found;
    std::size_t i = 0;
    while (i < text.size()) {
        while (i < text.size() && (text[i] == ' ' || text[i] == '\t' || text[i] == ',')) ++i;
        const std::size_t equals = text.find('=', i);
        if (equals == std::string_view::npos) break;
        const std::string name(text.substr(i, equals - i));
        std::string value;
        i = equals + 1;
        if (i < text.size() && text[i] == '"') {
            for (++i; i < text.size() && text[i] != '"'; ++i) {
                if (text[i] == '\\' && i + 1 < text.size()) ++i;
                value += text[i];
            }
            i = std::min(text.find(',', i), text.size());
        } else {
            const std::size_t end = std::min(text.find(',', i), text.size());
            value = text.substr(i, end - i);
            i = end;
        }
        found[name] = value;
    }
    return found;
}

std::string field(const fields &all, std::string_view name) {
    const auto found = all.find(name);
    return found == all.end() ? std::string() : found->second;
}

// The path of an address, which browsers may write with the server's name.
std::string path_of(std::string_view address) {
    if (const std::size_t scheme = address.find("://"); scheme < address.find_first_of("/?"))
        address.remove_prefix(std::min(address.find('/', scheme + 3), address.size()));
    const std::string path = resolved_request(address).name();
    return path.empty() ? "index.html" : path;
}

// An answer holds for the page that it was made for.
bool answers_for(const char *path, const char *credentials) {
    return path == nullptr ||
           path_of(http_url_decode(field(split_fields(credentials), "uri"))) == path_of(path);
}

bool digest_matches(const fields &given, const user_record &user) {
    const std::string nonce = field(given, "nonce");
    const std::string qop = field(given, "qop");
    // The clients that the unit serves sign every request as a GET.
    const std::string request = md5_to_hex("GET:" + field(given, "uri"));
    const std::string middle =
        qop.empty() ? nonce
                    : nonce + ":" + field(given, "nc") + ":" + field(given, "cnonce") + ":" + qop;
    std::string secret = user.hash;
    for (char &c : secret) c = static_cast<char>(c >= 'A' && c <= 'F' ? c + 32 : c);
    return same_digest(md5_to_hex(secret + ":" + middle + ":" + request), field(given, "response"));
}

// ---------------------------------------------------------------- nonces

struct nonce_entry {
    std::uint32_t value = 0; // 0: free
    std::uint32_t time = 0;
};

// Each has its place by its value. Anybody can ask for challenges in a loop, so there is room for
// as many as come before an honest answer, and they don't displace those that users have answered.
using nonce_table = std::array<nonce_entry, 4096>;

nonce_entry &place_of(nonce_table &table, std::uint32_t value) {
    return table[value % table.size()];
}

struct {
    std::mutex lock;
    nonce_table issued;
    nonce_table used;
    std::uint32_t counter = 0;
} nonces;

std::uint32_t issue_nonce(std::uint32_t now) {
    const std::lock_guard hold(nonces.lock);
    if (++nonces.counter == 0) nonces.counter = 1;
    place_of(nonces.issued, nonces.counter) = {nonces.counter, now};
    return nonces.counter;
}

bool use_nonce(std::uint32_t value, std::uint32_t now) {
    const std::lock_guard hold(nonces.lock);
    const nonce_entry &issued = place_of(nonces.issued, value);
    nonce_entry &used = place_of(nonces.used, value);
    const bool is_known =
        value != 0 &&
        (used.value == value ? now - used.time <= used_nonce_life
                             : issued.value == value && now - issued.time <= unused_nonce_life);
    if (is_known) used = {value, now};
    return is_known;
}

bool nonce_is_good(const ip_address &peer, const std::string &encoded) {
    const std::string nonce = from_base64(encoded);
    long value = 0;
    std::array<unsigned, 4> address{};
    if (std::sscanf(nonce.c_str(), "%ld:%*d:%u.%u.%u.%u", &value, &address[0], &address[1],
                    &address[2], &address[3]) != 5)
        return false;
    return std::equal(address.begin(), address.end(), peer.begin(), peer.end()) &&
           use_nonce(static_cast<std::uint32_t>(value), timer_wall_seconds());
}

std::string challenge(const std::string &header) {
    constexpr std::string_view body =
        "<HTML><TITLE>Error</TITLE><BODY><H1>\r\n\r\n"
        "Your username and/or password are invalid.\r\n\r\n</H1></BODY></HTML>\r\n";
    static_assert(body.size() == 107);
    return "HTTP/1.0 401  Unauthorized access\r\n" + header +
           "Server: ZRK-Web\r\nContent-Type: text/html\r\nContent-Length: 107\r\n\r\n" +
           std::string(body);
}

} // namespace

password_result check_user_password(const char *realm_name, std::string_view credentials,
                                    credential_kind type, camera_kind kind, std::string *cameras,
                                    std::string *nonce) {
    if (cameras != nullptr) *cameras = "1-999";
    fields digest;
    std::string name;
    std::string password;
    if (type == credential_kind::digest) {
        digest = split_fields(credentials);
        name = field(digest, "username");
        if (nonce != nullptr) *nonce = field(digest, "nonce");
    } else {
        if (credentials.size() > longest_base64) {
            log_printf(LOG_DEBUG, "USERACC: Base64 auth too long for realm %s\n", realm_name);
            return password_result::mismatch;
        }
        const std::string text =
            type == credential_kind::base64 ? from_base64(credentials) : std::string(credentials);
        const std::size_t colon = text.find(':');
        if (colon == std::string::npos) return password_result::mismatch;
        name = text.substr(0, colon);
        password = text.substr(colon + 1);
    }

    const accounts held;
    const user_realm *realm = user_realm_find(held, realm_name, false);
    if (realm == nullptr || realm->users.empty()) return password_result::no_users;
    for (const user_record &user : realm->users) {
        if (user.name != name) continue;
        const bool matches = type == credential_kind::digest
                                 ? digest_matches(digest, user)
                                 : same_digest(user_hash_salted(password, user.salt), user.hash);
        if (!matches) continue;
        if (cameras != nullptr && kind != camera_kind::neither)
            *cameras = kind == camera_kind::live ? user.live_cameras : user.replay_cameras;
        return password_result::match;
    }
    return password_result::mismatch;
}

auth_check check_auth(const ip_address &peer, const char *realm_name, const char *credentials,
                      camera_kind kind, const char *path) {
    auth_check check;
    int connection_type = 0;
    {
        const accounts held;
        const user_realm *realm =
            held.loaded() ? user_realm_find(held, realm_name, false) : nullptr;
        if (realm == nullptr) {
            log_printf(LOG_DEBUG, "USERACC: check_auth, unable to find realm >%s<\n", realm_name);
            return check;
        }
        check.auth = static_cast<int>(realm->auth);
        connection_type = realm->connection_type;
    }
    const bool local = peer == this_machine;
    if ((connection_type == 0 && local) || (connection_type == 1 && !local)) {
        check.result = access_result::forbidden;
        return check;
    }
    switch (static_cast<auth_type>(check.auth)) {
    case auth_type::none: check.result = access_result::allowed; return check;
    case auth_type::basic:
    case auth_type::digest: break;
    case auth_type::forbidden:
        log_printf(LOG_DEBUG, "USERACC: Realm %s, auth type is forbidden\n", realm_name);
        check.result = access_result::forbidden;
        return check;
    default:
        log_printf(LOG_DEBUG, "USERACC: Realm %s, unsupported auth type\n", realm_name);
        check.result = access_result::forbidden;
        return check;
    }
    if (credentials == nullptr) return check;
    const bool digest = check.auth == static_cast<int>(auth_type::digest);
    std::string nonce;
    const auto match = check_user_password(
        realm_name, credentials, digest ? credential_kind::digest : credential_kind::base64, kind,
        &check.cameras, &nonce);
    if (match == password_result::match &&
        (!digest || (answers_for(path, credentials) && nonce_is_good(peer, nonce))))
        check.result = access_result::allowed;
    return check;
}

std::string http_basic_challenge(const char *realm) {
    return challenge("WWW-Authenticate: Basic realm=\"" + std::string(realm) + "\"\r\n");
}

std::string http_digest_challenge(const ip_address &peer, const char *realm, const char *domain) {
    const std::string nonce = str_printf(
        "%010ld:%03d:%03d.%03d.%03d.%03d", static_cast<long>(issue_nonce(timer_wall_seconds())),
        static_cast<int>(timer_get_ticks() % 1000), peer[0], peer[1], peer[2], peer[3]);
    return challenge("WWW-Authenticate: Digest realm=\"" + std::string(realm) + "\", nonce=\"" +
                     base64(nonce) + "\", algorithm=MD5, domain=\"" + domain +
                     "\", qop=\"auth\"\r\n");
}
