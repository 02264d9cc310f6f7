// Who may reach what: the web server's access realms with their Basic and Digest checks, the
// logins of telnet, serial lines and FTP, and the cameras and FTP paths that a user may have.
//
// Users and the realms' settings are those of web/users. Any thread may call.
#pragma once

#include "net/sockets/sockets.h"
#include "web/http/http.h"

#include <cstdint>
#include <string>
#include <string_view>

// Registers the variables of the local user's cameras.
void realm_register_variables();

// ---------------------------------------------------------------- logins without HTTP

// `socket`: a connection to the unit's telnet or FTP port, or -1 for a serial line. It decides
// which realms count.
bool validate_username(const char *user, int socket);
// `realm`, when given, receives the realm that accepted.
bool validate_user(const char *user, const char *password, int socket,
                   std::string *realm = nullptr);

enum class ftp_access { read = 1, write = 2 };
// The path is resolved first: ".." and other spellings reach no further than the plain one.
bool ftp_check_path_access(const char *realm, const char *path, ftp_access mode);
// 0, or -1 for an unknown realm.
int ftp_realm_home_path(const char *realm, std::string *path);

// ---------------------------------------------------------------- the web server's realms

// Reads "<path>.ini", or `path` itself. False when neither is there.
bool realm_read_file(const char *path);
bool realms_are_defined();
bool parse_web_realm_access(const std::string &realm, const std::string &line);

enum class access_result { allowed = 0, credentials_needed = 2, forbidden = 3 };
enum class credential_kind { text = 0, base64 = 1, digest = 2 };

struct realm_match {
    std::string realm; // empty: no realm covers the path, everybody may
    access_result result = access_result::allowed;
    int auth = 0;
};
// `path`: decoded (http_url_decode), with its parameters. `credentials`: what follows the scheme in
// the Authorization header, or null. A Digest answer has to be for `requested`, the path as the
// client knows it; null when that is `path`.
realm_match realm_find(const ip_address &peer, const char *path, const char *credentials,
                       const char *requested = nullptr);

struct auth_check {
    access_result result = access_result::credentials_needed;
    int auth = 0;
    std::string cameras = "1-999";
};
// A Digest answer holds for `path` only; null accepts one for any path.
auth_check check_auth(const ip_address &peer, const char *realm, const char *credentials,
                      camera_kind kind, const char *path = nullptr);

enum class password_result { match = 0, no_users = 1, mismatch = 2 };
password_result check_user_password(const char *realm, std::string_view credentials,
                                    credential_kind type, camera_kind kind, std::string *cameras,
                                    std::string *nonce);

// The whole 401 response. `domain` is the request's path as received.
std::string http_basic_challenge(const char *realm);
std::string http_digest_challenge(const ip_address &peer, const char *realm, const char *domain);

// After a request from this machine: its user's cameras go into the variables.
void realm_set_local_cams(const ip_address &peer, const char *realm, const char *credentials);

// A login that outlasts its request, as that of somebody who watches a camera for days.
class realm_visit {
  public:
    // The realm has just accepted the user. Without a user there is nothing that could change.
    realm_visit(std::string realm, std::string user);
    // Those that he may see now: none once he was removed or has another password.
    std::uint64_t cameras(camera_kind kind) const;

  private:
    std::string realm_;
    std::string user_;
    std::string hash_; // empty: no login of ours
};

// Those of a user whom the realm has accepted, as a list. Who didn't have to log in has all, who
// was removed meanwhile none.
std::string realm_user_cameras(const std::string &realm, const std::string &user, camera_kind kind);

// Takes the cameras that realm or user may not see out of the parameters of a request, encoded.
// `realm` is empty where none covers it. `own` are those that count when the request names none,
// as hexadecimal digits.
std::string realm_filter_camera_params(const std::string &realm, std::string_view parameters,
                                       const std::string &user_cameras, camera_kind kind,
                                       std::string_view own = {});

// The cameras that realm and user may see, bit n for camera n + 1.
std::uint64_t realm_cameras(camera_kind kind, const std::string &realm,
                            const std::string &user_cameras);
