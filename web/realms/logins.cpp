// Logins of telnet, serial lines and FTP, and the paths of FTP users.
#include "web/realms/realms.h"

#include "board/eeprom/eeprom.h"
#include "fs/api/api.h"
#include "net/sockets/sockets.h"
#include "runtime/text/text.h"
#include "web/users/users.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <span>

namespace {

constexpr const char *serial_realms[] = {"Serial"};
constexpr const char *telnet_realms[] = {"Telnet"};
constexpr const char *ftp_realms[] = {"Admin FTP", "Video FTP", "FTP"};

constexpr int ssh_port = 22;
constexpr int telnet_port = 23;
constexpr int ftp_port = 21;

std::span<const char *const> realms_of(int socket) {
    if (socket == -1) return serial_realms;
    switch (sock_service_port(socket)) {
    case ftp_port: return ftp_realms;
    case ssh_port:
    case telnet_port: return telnet_realms;
    default: return {};
    }
}

bool is_known(const char *realm_name, std::string_view user) {
    const accounts held;
    user_realm *realm = user_realm_find(held, realm_name, false);
    return realm != nullptr && user_find(*realm, user) != nullptr;
}

// ---------------------------------------------------------------- FTP paths

constexpr std::string_view any_drive = "*:";

// "webdrive" stands for the drive that has this role.
std::string drive_of(std::string_view name) {
    struct role {
        const char *name;
        const char *drive;
    };
    const role roles[] = {
        {"ftpdrive", eeprom_boot.ftpdrive},   {"webdrive", eeprom_boot.webdrive},
        {"datadrive", eeprom_boot.datadrive}, {"dbasedrive", eeprom_boot.dbasedrive},
        {"logdrive", eeprom_boot.logdrive},   {"appdrive", eeprom_boot.appdrive},
        {"tempdrive", eeprom_boot.tempdrive},
    };
    for (const role &each : roles)
        if (stricmp(each.name, name) == 0) return each.drive;
    return std::string(name.substr(0, name.find(':')));
}

// "/hdd0/video" for an entry "ftpdrive/video" or "hdd0:/video".
std::string path_of(std::string_view entry) {
    const std::size_t slash = std::min(entry.find('/'), entry.size());
    return "/" + drive_of(entry.substr(0, slash)) + std::string(entry.substr(slash));
}

std::string_view behind_drive(std::string_view path) {
    const std::size_t slash = path.find('/', 1);
    return slash == std::string_view::npos ? std::string_view() : path.substr(slash);
}

// Devices, pipes and what else looks like a file belong to no drive.
bool is_on_drive(std::string_view path) {
    const std::string first(path.substr(0, path.find('/', 1)));
    if (stricmp(first, "/nvd0") == 0) return true;
    const auto mounts = fs_get_mount_list(nullptr, first.c_str());
    return !mounts.empty() && !mounts.front().device.empty();
}

// "/a/b" covers "/a/b" and "/a/b/c", not "/a/bc".
bool covers(std::string_view right, std::string_view path) {
    while (right.ends_with('/')) right.remove_suffix(1);
    return strnicmp(path, right, right.size()) == 0 &&
           (right.empty() || path.size() == right.size() || path[right.size()] == '/');
}

// How much of the path below its drive the entry names; nothing when it doesn't cover the path.
std::optional<std::size_t> coverage(const ftp_path_entry &entry, std::string_view path) {
    if (entry.path.starts_with(any_drive)) {
        const std::string_view right = std::string_view(entry.path).substr(any_drive.size());
        if (!is_on_drive(path) || !covers(right, behind_drive(path))) return std::nullopt;
        return right.size();
    }
    const std::string right = fs_real_path(path_of(entry.path).c_str());
    if (right.size() < 2 || !covers(right, path)) return std::nullopt;
    return behind_drive(right).size();
}

} // namespace

bool validate_username(const char *user, int socket) {
    for (const char *realm : realms_of(socket))
        if (is_known(realm, user)) return true;
    return false;
}

bool validate_user(const char *user, const char *password, int socket, std::string *accepted_by) {
    const auto realms = realms_of(socket);
    const auto accept = [&](const char *realm) {
        if (accepted_by != nullptr) *accepted_by = realm;
        return true;
    };
    // Guests of the FTP server give any password, as they do everywhere.
    if (realms.data() == ftp_realms && std::strcmp(user, "anonymous") == 0) {
        if (std::strcmp(password, "anonymous") == 0) return false;
        for (const char *realm : realms)
            if (is_known(realm, user)) return accept(realm);
        return false;
    }
    const std::string credentials = std::string(user) + ":" + password;
    for (const char *realm : realms)
        if (check_user_password(realm, credentials, credential_kind::text) ==
            password_result::match)
            return accept(realm);
    for (const char *realm : realms)
        if (realm_has_unreadable_users(realm) && is_built_in_password(password))
            return accept(realm);
    return false;
}

bool ftp_check_path_access(const char *realm_name, const char *path, ftp_access mode) {
    if (realm_name == nullptr || *realm_name == '\0') return true;
    const std::string wanted = fs_real_path(path);
    if (wanted.empty()) return false;

    const accounts held;
    const ftp_realm *realm = ftp_realm_find(held, realm_name, false);
    // Everything, but devices and pipes are no files.
    if (realm == nullptr || realm->paths.empty())
        return is_on_drive(wanted) || (wanted == "/" && mode == ftp_access::read);
    const ftp_path_entry *best = nullptr;
    std::size_t longest = 0;
    for (const ftp_path_entry &each : realm->paths) {
        const auto covered = coverage(each, wanted);
        if (!covered || (best != nullptr && *covered <= longest)) continue;
        best = &each;
        longest = *covered;
    }
    const char letter = mode == ftp_access::read ? 'r' : 'w';
    return best != nullptr && best->permissions.find(letter) != std::string::npos;
}

bool ftp_may_move(const char *realm_name, const char *path) {
    if (!ftp_check_path_access(realm_name, path, ftp_access::write)) return false;
    const std::string moved = fs_real_path(path);
    const accounts held;
    const ftp_realm *const realm = ftp_realm_find(held, realm_name, false);
    return realm == nullptr || std::ranges::all_of(realm->paths, [&](const ftp_path_entry &each) {
               const std::string_view rights = each.permissions;
               if (rights.find('r') != rights.npos && rights.find('w') != rights.npos) return true;
               if (!each.path.starts_with(any_drive))
                   return !covers(moved, fs_real_path(path_of(each.path).c_str()));
               return !covers(behind_drive(moved),
                              std::string_view(each.path).substr(any_drive.size()));
           });
}

int ftp_realm_home_path(const char *realm_name, std::string *path) {
    const accounts held;
    const ftp_realm *realm =
        realm_name != nullptr ? ftp_realm_find(held, realm_name, false) : nullptr;
    if (realm == nullptr || realm->paths.empty() ||
        realm->paths.front().path.starts_with(any_drive))
        return -1;
    *path = path_of(realm->paths.front().path);
    return 0;
}
