#include "cmd/upgrade/internal.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "cmd/engmode/engmode.h"
#include "fs/cdrw/cdrw.h"
#include "fs/paths/paths.h"
#include "fs/posix/descriptor.h"
#include "fs/tree/tree.h"
#include "fs/unzip/unzip.h"
#include "runtime/commands/commands.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cstdio>
#include <optional>

namespace upgrades {

namespace {

constexpr int most_nested = 16;

void find_below(const std::string &folder, const char *pattern, int depth,
                std::vector<std::string> &found) {
    std::vector<std::string> folders;
    {
        posix::open_directory directory(folder);
        while (const posix::dir_entry *const each = directory ? directory.next() : nullptr) {
            const std::string name = each->name;
            if (name == "." || name == "..") continue;
            if ((each->mode & posix::MODE_DIR) != 0)
                folders.push_back(folder + "/" + name);
            else if (fs_wildcard_match(pattern, name))
                found.push_back(folder + "/" + name);
        }
    }
    if (depth == 0) return;
    for (const std::string &each : folders) find_below(each, pattern, depth - 1, found);
}

// "loader_elf_1_9_0_4.zip"
using version = std::array<int, 4>;
std::optional<version> read_version(std::string_view text) {
    version found{};
    if (std::sscanf(std::string(text).c_str(), "%d_%d_%d_%d", &found[0], &found[1], &found[2],
                    &found[3]) != 4)
        return std::nullopt;
    return found;
}

std::optional<version> version_in_name(const std::string &archive) {
    const std::string name = str_lower_copy(path_get_filename(archive));
    for (const std::string_view mark : {"_elf_", "_uimage_"})
        if (const std::size_t at = name.find(mark); at != name.npos)
            if (const auto found = read_version(name.substr(at + mark.size()));
                found && (*found)[1] == 9)
                return found;
    return std::nullopt;
}

// "1.9 (0.4)" as "1_9__0_4"
std::optional<version> running_version(std::string_view text) {
    std::string plain;
    for (const char each : text.substr(0, text.find(')')))
        if (std::isdigit(static_cast<unsigned char>(each)) != 0)
            plain += each;
        else if ((each == '.' || each == ' ') && !plain.empty() && plain.back() != '_')
            plain += '_';
    return read_version(plain);
}

void tell_programs(const std::string &folder, const answer &say) {
    for (const char *const program : {"redboot*", "*.uImage"})
        for (const std::string &each : find_files(folder, program))
            say((each + " stays: whoever runs this machine installs its program\n").c_str());
}

} // namespace

std::vector<std::string> find_files(const std::string &folder, const char *pattern) {
    std::vector<std::string> found;
    find_below(folder, pattern, most_nested, found);
    std::ranges::sort(found);
    return found;
}

std::string target_of(const std::string &archive) {
    constexpr std::size_t drive_name = 4;
    const std::string name = path_get_filename(archive);
    return "/" + (strnicmp(name, "upgrade", 7) == 0 ? std::string(eeprom_boot.appdrive)
                                                    : name.substr(0, drive_name));
}

bool loader_version_check(const std::string &archive, const answer &say) {
    if (stricmp(target_of(archive), "/nvd0") != 0 && stristr(archive, "uimage") == nullptr)
        return true;
    const std::string running = engmode_read_loader_version().first;
    if (running.empty()) {
        log_printf(LOG_DEBUG, "UPGRADE: No loader version file, assume NVD0 can be upgraded\n");
        say("Loader not installed, allow upgrade\n");
        return true;
    }
    const auto present = running_version(running);
    if (!present) {
        log_printf(LOG_DEBUG, "UPGRADE: Could not interpret current loader ver %s\n",
                   running.c_str());
        say("Current loader version unknown, not installing new\n");
        return false;
    }
    const auto wanted = version_in_name(archive);
    if (!wanted) {
        say("Cannot install application over loader!\n");
        return false;
    }
    const bool is_newer = *wanted > *present;
    say(is_newer ? "New loader file, upgrade\n" : "Older/same version loader, do not upgrade\n");
    return is_newer;
}

result install(const std::string &archive, const answer &say) {
    const std::string target = target_of(archive);
    if (!loader_version_check(archive, say)) return result::refused;
    log_printf(LOG_DEBUG, "UPGRADE: Checking zip %s\n", archive.c_str());
    const int status = unzip_test(archive, target);
    if (status == -OS_ENODEV || status == -OS_ENOSPC) {
        const char *const why =
            status == -OS_ENODEV ? "This unit has no drive" : "It has no room on";
        say(str_printf("%s %s\n", why, target.c_str()).c_str());
        return result::refused;
    }
    if (status != 0) {
        log_printf(LOG_ERROR, "UPGRADE: Zipfile contains errors\n");
        return result::damaged;
    }
    if (stristr(path_get_filename(archive), "pcapp") != nullptr) {
        log_printf(LOG_DEBUG, "UPGRADE: Deleting old PCAPP\n");
        fs_deltree(upgrade_viewer_folder);
    }
    log_printf(LOG_DEBUG, "UPGRADE: Unzipping %s onto path %s\n", archive.c_str(), target.c_str());
    if (unzip_run(archive, target) != 0) {
        log_printf(LOG_ERROR, "UPGRADE: There were errors during UNZIP\n");
        return result::incomplete;
    }
    tell_programs(target + "/bin", say);
    log_printf(LOG_DEBUG, "UPGRADE: remove %s\r\n", archive.c_str());
    // One that stays would be installed at every start.
    return posix::unlink(archive.c_str()) == 0 ? result::installed : result::incomplete;
}

namespace {

// The operator types the device's name; no board so far has such devices.
int upgrade_device(tn_session *) {
    tn_printf("No upgradable devices for this system\r\n");
    return 0;
}

// A drive that gets ready says so for a while; one that is ready costs no time.
bool is_disc_ready(const std::string &drive) {
    constexpr int most_attempts = 6;
    constexpr int pause_seconds = 5;
    for (int attempt = 0; attempt < most_attempts; ++attempt) {
        if (attempt > 0) OS_SLEEP(pause_seconds * os_ticks_per_second());
        dte *const writer = cdrw_open(drive);
        if (writer == nullptr) return false;
        cd_media_info media;
        const int status = cdrw_get_media_info(writer, &media);
        cdrw_close(writer);
        if (status == CD_OK && media.loaded && !media.blank) return true;
        if (status != CD_GETTING_READY && status != CD_NOW_LOADED) return false;
        log_printf(LOG_DEBUG, "Drive is not ready - check again in 5 second\n");
    }
    return false;
}

} // namespace

} // namespace upgrades

int upgrade_search(const std::string &folder) {
    using namespace upgrades;
    const answer say = [](const char *line) { log_printf(LOG_DEBUG, "UPGRADE: %s", line); };
    // Copies that a power cut ended.
    for (const std::string &each : find_files(folder, "*.unfinished")) posix::unlink(each.c_str());
    // An archive may bring others, but neither without end nor so that the unit restarts for ever.
    constexpr int most_rounds = 4;
    std::vector<std::string> stays; // couldn't be installed
    int count = 0;
    for (int round = 0; round <= most_rounds; ++round)
        for (const std::string &each : find_files(folder, archive_pattern)) {
            if (std::ranges::find(stays, each) != stays.end()) continue;
            if (round == most_rounds) {
                posix::unlink(each.c_str());
            } else if (const result status = install(each, say); status != result::installed) {
                log_printf(LOG_ERROR, "UPGRADE: %s can't be installed\n", each.c_str());
                stays.push_back(each);
                // What it could bring is there: not once more at every start.
                if (status == result::incomplete && posix::unlink(each.c_str()) == 0 && round == 0)
                    ++count;
            } else if (round == 0) {
                ++count;
            }
        }
    tell_programs(folder, say);
    return count;
}

int upgrade_cd_page() {
    using namespace upgrades;
    for (const std::string &drive : cdrw_drives()) {
        if (!is_disc_ready(drive) || iso_mount(drive) < 0) continue;
        const std::string page = "/" + drive.substr(0, drive.find(':')) + "/upgrade.shtml";
        const auto text = fs_read_text(page.c_str());
        iso_umount(drive);
        if (text && fs_store_text("/rdd0/upgrade.shtml", *text) == 0) {
            log_printf(LOG_DEBUG, "copied upgrade.shtml\n");
            return 0;
        }
    }
    return -1;
}

void upgrade_console_init() {
    tn_cmd_add("UPGRADE", upgrades::upgrade_device,
               "update firmware for embedded devices (eg. keyboard)\r\n");
    upgrades::add_page();
}
