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
// A folder takes along what lies in it: none of that may have other rights.
bool ftp_may_move(const char *realm, const char *path);
// 0, or -1 when the realm names none.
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
    std::string user = http_no_user; // whom the realm has accepted
    bool is_stale = false;           // all is right but the nonce, which has expired
    bool bars_strangers = false;     // and does no more, as user_realm says
};
// `path`: as web_target has it, with its parameters decoded. `credentials`: what follows the scheme
// in the Authorization header, or null. A Digest answer has to be for this path, and signed with
// `method` or as a GET, as the unit's older clients sign everything.
realm_match realm_find(const ip_address &peer, const char *path, const char *credentials,
                       const char *method = "GET");
// The same for a realm that is known already. Null accepts a Digest answer for any path.
realm_match check_auth(const ip_address &peer, const char *realm, const char *credentials,
                       const char *path = nullptr, const char *method = "GET");
// Whether another unit or its sound gets what everybody gets: they can't log in, so realms that
// only bar strangers don't keep them out.
bool realm_admits_unit(const ip_address &peer, const char *path);

enum class password_result { match = 0, no_users = 1, mismatch = 2 };
password_result check_user_password(const char *realm, std::string_view credentials,
                                    credential_kind type);

// The whole 401 response. `domain` is the request's path as received. Browsers answer a stale
// challenge by themselves, without asking for the password again.
std::string http_basic_challenge(const char *realm);
std::string http_digest_challenge(const ip_address &peer, const char *realm, const char *domain,
                                  bool is_stale = false);

// ---------------------------------------------------------------- whose cameras

// Of a user whom the realm has accepted, as a list. Who didn't have to log in has all of them, and
// so has the built-in login; who isn't there any more has none.
std::string realm_user_cameras(const std::string &realm, const std::string &user, camera_kind kind);

// A login that lasts, as that of somebody who watches a camera for days.
class realm_visit {
  public:
    // The realm has just accepted the user, or nobody had to log in.
    realm_visit(std::string realm, std::string user);
    // He was removed, or has another password.
    bool is_over() const;
    // Those that he may see now: none once his visit is over.
    std::uint64_t cameras(camera_kind kind) const;

  private:
    std::string realm_;
    std::string user_;
    std::string hash_; // empty: nobody whom the accounts know
};

// Takes the cameras that realm or user may not see out of the parameters of a request, encoded.
// `realm` is empty where none covers it. `own` are those that count when the request names none,
// as hexadecimal digits.
std::string realm_filter_camera_params(const std::string &realm, std::string_view parameters,
                                       const std::string &user_cameras, camera_kind kind,
                                       std::string_view own = {});

// After a request from this machine: its user's cameras go into the variables.
void realm_set_local_cams(const std::string &realm, const std::string &user);
