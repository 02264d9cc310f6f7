// The connections that the unit can dial.
#include "net/hosts/files.h"
#include "net/hosts/hosts.h"

#include "board/eeprom/eeprom.h"
#include "fs/tree/tree.h"
#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/text/text.h"
#include "sysvars/forms/forms.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <atomic>

#include <openssl/crypto.h>

std::vector<std::string> read_lines(const char *what, const char *path) {
    const std::string file = path_join(eeprom_boot.appdrive, path);
    for (const std::string &each : {file, file + ".INI"}) {
        const auto text = fs_read_text(each.c_str());
        if (!text) continue;
        log_printf(LOG_DEBUG, "HOSTRD: found %s file (%s) on disk\n", what, each.c_str());
        return text_lines(*text);
    }
    return {};
}

namespace {

constexpr int field_size = 32;

// Filled once, then only read.
std::vector<net_profile> profiles;
std::atomic<bool> are_loaded{false};

std::array<char, field_size> default_password{}; // of the profile that a unit without a file has
sv_word profile_count;

std::optional<net_profile> parse_profile(const std::string &line) {
    std::array<char, field_size> station{};
    std::array<char, field_size> password{};
    std::array<char, field_size> port{};
    std::array<char, 21> number{};
    std::array<unsigned, 8> parts{};
    const auto is_too_large = [](unsigned part) { return part > 255; };
    if (line.starts_with('#') ||
        std::sscanf(line.c_str(), "%31s %31s %31s %20s %u.%u.%u.%u %u.%u.%u.%u", station.data(),
                    password.data(), port.data(), number.data(), &parts[0], &parts[1], &parts[2],
                    &parts[3], &parts[4], &parts[5], &parts[6], &parts[7]) != 12 ||
        std::ranges::any_of(parts, is_too_large))
        return std::nullopt;
    net_profile found{station.data(), password.data(), port.data(), number.data(), {}, {}};
    for (std::size_t i = 0; i < 4; ++i) {
        found.lan[i] = static_cast<std::uint8_t>(parts[i]);
        found.subnet[i] = static_cast<std::uint8_t>(parts[i + 4]);
    }
    return found;
}

// An element a profile, behind the network port's.
void show(const char *variable, std::string net_profile::*field, const char *help) {
    const int count = static_cast<int>(profiles.size()) + 1;
    char **const shown = sv_create_string_array(SV_NETWORK, variable, count, field_size,
                                                SV_NO_STORE | SV_READ_ONLY, nullptr, nullptr, help);
    if (shown == nullptr) return;
    strncpy_term({shown[0], field_size}, "Ethernet");
    for (std::size_t i = 0; i < profiles.size(); ++i)
        strncpy_term({shown[i + 1], field_size}, profiles[i].*field);
}

} // namespace

int net_profiles_load() {
    if (are_loaded) {
        log_printf(LOG_DEBUG, "HOSTRD: ERROR - Profiles table already initialised\n");
        return -1;
    }
    const sv_definition table[] = {
        {"profile_password", SV_STRING | SV_NO_ECHO, default_password.data(), field_size, 1,
         nullptr, "Password of the connection \"username\", which a unit without a list has"},
        {"connection_profiles", SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY, &profile_count, 4, 1,
         nullptr, "Connections that the unit knows, its network port included"},
    };
    sv_register(SV_NETWORK, table);
    sv_load_specific(0, "profile_password");
    for (const std::string &line : read_lines("profile", "/ETC/PROFILES"))
        if (auto found = parse_profile(line)) profiles.push_back(*std::move(found));
    if (profiles.empty())
        profiles.push_back({"username", default_password.data(), "COM2", "", {}, {}});
    profile_count = static_cast<std::uint32_t>(profiles.size()) + 1;
    are_loaded = true;
    show("profile_name", &net_profile::station, "The user's name of each connection");
    show("profile_desc", &net_profile::port, "The port of each connection");
    return 0;
}

const net_profile *net_profile_find(std::string_view station) {
    if (!are_loaded) return nullptr;
    const auto found = std::ranges::find_if(
        profiles, [&](const net_profile &each) { return stricmp(each.station, station) == 0; });
    return found != profiles.end() ? &*found : nullptr;
}

std::optional<std::string> net_pap_secret(std::string_view user) {
    if (!are_loaded) return std::nullopt;
    const auto found = std::ranges::find(profiles, user, &net_profile::station);
    if (found == profiles.end() || found->password.empty()) return std::nullopt;
    return found->password;
}

bool net_pap_check(std::string_view user, std::string_view password) {
    const auto secret = net_pap_secret(user);
    if (!secret) {
        log_printf(LOG_DEBUG, "PAP: Username not found\n");
        return false;
    }
    if (secret->size() == password.size() &&
        CRYPTO_memcmp(secret->data(), password.data(), password.size()) == 0)
        return true;
    log_printf(LOG_DEBUG, "PAP: Wrong password for %.*s\n", static_cast<int>(user.size()),
               user.data());
    return false;
}

void net_profiles_print(std::FILE *stream) {
    std::fprintf(stream, "Profile table\r\n");
    int number = 0;
    for (const net_profile &each : are_loaded ? std::span(profiles) : std::span<net_profile>()) {
        const auto &lan = each.lan;
        const auto &subnet = each.subnet;
        std::fprintf(stream,
                     "Connection %d\r\n\tStation=%s\r\n\tPort=%s\r\n\tDial #=%s\r\n"
                     "\tPassword=%s\r\n\tLAN Address=%03u.%03u.%03u.%03u\r\n"
                     "\tLAN Subnet=%03u.%03u.%03u.%03u\r\n",
                     ++number, each.station.c_str(), each.port.c_str(), each.number.c_str(),
                     std::string(each.password.size(), '*').c_str(), lan[0], lan[1], lan[2], lan[3],
                     subnet[0], subnet[1], subnet[2], subnet[3]);
    }
    std::fprintf(stream, "\r\n");
}
