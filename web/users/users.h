// The unit's user accounts, grouped by realm, and the FTP paths of each realm.
//
// They live in "ETC/USER.DB" on the application drive, which is replaced as a whole whenever users
// change, so that a power cut leaves the old accounts or the new ones. Realm ini files add
// settings, default users and FTP paths at the start. Any thread may call; each call takes the
// lock of the accounts itself, unless it is given an `accounts` guard.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

// ---------------------------------------------------------------- records

enum class auth_type : int {
    plain = 0, // logins of telnet, serial lines and FTP; salted digests, as `basic`
    basic = 1,
    digest = 2,
    none = 3,
    forbidden = 4,
};

struct user_record {
    std::string name;
    std::string hash; // 32 lower-case hex digits
    std::string salt; // 32 characters, or empty in a Digest realm
    std::string live_cameras;
    std::string replay_cameras;
    bool in_file = false;       // a realm file names him, and would add him at every start
    bool is_as_in_file = false; // and nobody has changed him here since it did

    bool operator==(const user_record &) const = default;
};

struct user_realm {
    std::string name;
    auth_type auth = auth_type::digest;
    // Its file says "basic" or "digest" in place of the number, and all was open until somebody
    // noticed. Now the network has to log in where it would get in without.
    bool bars_strangers = false;
    int connection_type = 0; // 0 remote clients only, 1 local ones only, else both
    int camera_protection = 0;
    std::vector<user_record> users;
    std::vector<std::string> deleted; // whom realm files don't bring back
};

struct ftp_path_entry {
    std::string path;
    std::string permissions; // "r" read, "w" write
};

struct ftp_realm {
    std::string name;
    std::vector<ftp_path_entry> paths; // the first one is the home
};

// Holds the accounts' lock while it exists, and proves it to the functions that take it. Don't call
// any function without it meanwhile: they take the lock themselves.
class accounts {
  public:
    accounts();
    ~accounts();
    accounts(const accounts &) = delete;
    accounts &operator=(const accounts &) = delete;

    // False before the accounts were loaded: everything that needs a login is refused then.
    bool loaded() const;
    const std::vector<std::unique_ptr<user_realm>> &realms() const;
};

// Names of realms compare without regard to case, those of users exactly. Null when there is none;
// with `add` a new realm is made.
user_realm *user_realm_find(const accounts &, std::string_view name, bool add);
ftp_realm *ftp_realm_find(const accounts &, std::string_view name, bool add);
user_record *user_find(user_realm &realm, std::string_view name);

// ---------------------------------------------------------------- start-up and storing

// Reads the accounts and "ETC/USERS.INI".
void useracc_init();

// Stores the accounts when they differ from what is stored. True when something was written.
bool write_users();
bool users_are_stored();

// The text of such a file without those whom realm files add at every start as they are now: where
// those files change, so do they.
std::string users_changed_here();

// The application drive was mounted while the unit runs: a new one gets the accounts.
void useracc_drive_arrived();

// Takes a line of a realm's section; true when it did.
using realm_line_handler = bool (*)(const std::string &realm, const std::string &line);
// False when the file can't be opened.
bool parse_realm_ini_file(const char *path, realm_line_handler handler);

// A line "path = hdd0/video -rw" of an FTP realm.
bool parse_ftp_realm_access(const std::string &realm, const std::string &line);

// ---------------------------------------------------------------- users

// A line "name = password" of a realm's section; a password of 32 hex digits is a stored digest.
// A user who is there already keeps the present one, and one who was deleted stays away. False when
// the line holds no user, or one whose name the store couldn't hold.
bool add_upw(const std::string &realm, const std::string &line);
bool realm_has_users(std::string_view realm);

// Whether a console of this realm must ask for a login: there are users, readable or not, or the
// accounts aren't loaded yet.
bool realm_requires_login(std::string_view realm);

// The drive with the accounts was taken out or is broken. Until they are there again the built-in
// login is the way in: any name, with the password of the boot record.
bool realm_has_unreadable_users(std::string_view realm);
bool is_built_in_password(std::string_view password);

// ---------------------------------------------------------------- digests

std::string md5_to_hex(std::string_view text); // 32 lower-case digits
std::string user_salt_new();
// Of a password the first 32 characters count.
std::string user_hash_salted(std::string_view password, std::string_view salt);
std::string user_hash_digest(const std::string &user, const std::string &realm,
                             std::string_view password); // as HTTP defines it
// Without regard to case. Tells nothing through the time that it takes.
bool same_digest(std::string_view a, std::string_view b);
