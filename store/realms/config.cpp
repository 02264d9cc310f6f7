/*
 * Reads from ini files where recordings lie and which channels each record domain takes, and
 * writes the realms back in the same form. Both parsers go through read_config(), which hands over
 * each section name and then its lines, so that a callback keeps the current section between
 * calls. Each text read or saved is also remembered by its path from "/etc/" on, and
 * store_where_missing() puts it on an application drive that lacks it or has an older one. The
 * domain masks are shared state: parse_domain_file() fills them, and the two functions at the end
 * answer from them.
 */
#include "store/realms/config.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "drives/setup/setup.h"
#include "fs/tree/tree.h"
#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "store/realms/settings.h"
#include "sysvars/errlog/errlog.h"
#include "sysvars/forms/forms.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <string_view>

namespace {

constexpr std::uint32_t default_file_size = 10 * 1024 * 1024;
// Counted in units of 65536 bytes, as realm_build() does: 16384 * 65536 is 1 GiB.
constexpr std::uint32_t default_disk_offset = 16384; // 1 GiB
constexpr std::string_view blanks = " \t\r\n\v\f";

fs_realm default_realm() {
    fs_realm realm;
    realm.filesize = default_file_size;
    realm.disk_offset = default_disk_offset;
    return realm;
}

// The file that the unit writes itself.
constexpr const char *own_config = "drv_alloc_vidcfg";

// What the application drive says of where recordings lie, by the paths there. A blank one gets it,
// or the next start would forget them.
os_guarded<std::map<std::string, std::string>> &config_files() {
    static os_guarded<std::map<std::string, std::string>> texts("VIDCFG");
    return texts;
}

void keep_config(const std::string &path, const std::string &text) {
    // The key starts at "/etc/", so "/appdrive/etc/vidcfg/domain_mask.ini" is kept as
    // "/etc/vidcfg/domain_mask.ini" and can be put behind another drive's name. Paths without that
    // folder aren't kept.
    const std::size_t at = path.find("/etc/");
    if (at == path.npos) return;
    (*config_files().lock())[path.substr(at)] = text;
    sv_note_text(path.substr(at), text);
}

void store_where_missing() {
    if (!sv_owns_drive()) return;
    // A copy, so that the lock is free again before the slow work on files begins.
    const auto texts = *config_files().lock();
    for (const auto &[name, text] : texts) {
        const std::string path = "/SAFE_UPD/appdrive" + name;
        // A file that is there is left alone unless its text is older than the remembered one.
        if (!fs_is_missing(path.c_str()) && !sv_is_older_text(name, fs_read_text(path.c_str())))
            continue;
        sv_note_text(name, text);
        fs_store_text(path, text);
    }
}

// Calls `section(name)` and `entry(line)` for what a configuration file holds; false without one.
template <typename take_section, typename take_entry>
bool read_config(const std::string &path, take_section section, take_entry entry) {
    // Without a text neither callback is called, and the caller has to fall back on defaults.
    const auto text = fs_read_text(path.c_str());
    if (!text) return false;
    // Without the trailer behind files that the unit wrote.
    keep_config(path, fs_read_text(("/SAFE_UPD" + path).c_str()).value_or(*text));
    for (const ini_section &each : ini_sections(*text)) {
        section(each.name);
        for (const std::string &line : each.lines) entry(line);
    }
    return true;
}

// What follows the key's '='; empty when the line isn't the key's.
std::string value_of(std::string_view line, std::string_view key) {
    // The key may stand anywhere in the line, so no key's name may be a part of another's.
    const std::size_t at = line.find(key);
    const std::size_t equals = at == line.npos ? at : line.find('=', at);
    if (equals == line.npos) return {};
    const std::string_view value = line.substr(equals + 1);
    const std::size_t first = std::min(value.find_first_not_of(blanks), value.size());
    // The value runs from the first character that isn't blank to the next blank: " 12 \r" gives
    // "12". If there are only blanks, first is the length and the result is empty, which callers
    // take as no value.
    return std::string(value.substr(first, value.find_first_of(blanks, first) - first));
}

// ---------------------------------------------------------------- realms

// "C:\video" is how PCs call "/hdd0/video".
std::string realm_path(std::string path) {
    struct drive {
        std::string_view letter, name;
    };
    constexpr drive drives[] = {{"C:", "/hdd0"}, {"D:", "/hdd1"}, {"A:", "/rdd0"}};
    std::ranges::replace(path, '\\', '/');
    // Slashes were turned before, so "D:\video" is "D:/video" here and becomes "/hdd1/video". The
    // letters must be capitals; a path that begins with none of them stays as it is.
    for (const drive &each : drives)
        if (path.starts_with(each.letter)) path.replace(0, each.letter.size(), each.name);
    return path.substr(0, 63);
}

// One key of a partition section and what its value does to the realm. parse_vidcfg() tries each
// key on each line and calls set() only with a value that isn't empty, so an absent key leaves the
// default.
struct realm_key {
    std::string_view name;
    void (*set)(fs_realm &realm, const std::string &value);
};
// Text that doesn't begin with a number gives 0, not an error.
int number(const std::string &text) {
    return std::atoi(text.c_str());
}
constexpr realm_key realm_keys[] = {
    {"path",
     [](fs_realm &realm, const std::string &value) {
         realm.path = realm_path(value);
         log_printf(LOG_DEBUG, "FSIMAGEP: found video realm %s\n", realm.path.c_str());
     }},
    {"max_blocks",
     [](fs_realm &realm, const std::string &value) { realm.max_blocks = number(value); }},
    {"file_size",
     [](fs_realm &realm, const std::string &value) {
         // Negative numbers become 0 before the cast; otherwise -1 would turn into 4294967295
         // bytes. realm_build() raises a size that is too small.
         realm.filesize = static_cast<std::uint32_t>(std::max(number(value), 0));
     }},
    {"disk_offset",
     [](fs_realm &realm, const std::string &value) {
         realm.disk_offset = static_cast<std::uint32_t>(std::max(number(value), 0));
     }},
    {"cluster_offset",
     [](fs_realm &realm, const std::string &value) { realm.cluster_offset = number(value); }},
    {"day_mask", [](fs_realm &realm, const std::string &value) { realm.day_mask = number(value); }},
    {"month_mask",
     [](fs_realm &realm, const std::string &value) { realm.month_mask = number(value); }},
    {"write_type",
     [](fs_realm &realm, const std::string &value) {
         realm.is_buffered = value == "buffered" || value == "1";
         log_printf(LOG_DEBUG, "FSIMAGEP: write_type for realm %s is %d\n", realm.path.c_str(),
                    realm.is_buffered);
     }},
    {"record_domain",
     [](fs_realm &realm, const std::string &value) {
         // With a single record task there is no second domain to serve, so whatever the file
         // says, the realm goes to the primary one.
         const bool has_two = drv_record_plan().tasks > 1;
         realm.domain = has_two ? rec_domain_from_number(number(value)) : REC_DOMAIN_PRIMARY;
     }},
};

std::string &data_drive() {
    // Taken from the boot settings at the first call; from then on only set_data_drive() changes
    // it.
    static std::string name = eeprom_boot.datadrive;
    return name;
}

// Adds one realm, the folder "video" on the data drive, or none where recording there is disabled.
void default_realms(const std::string &path, std::vector<fs_realm> &realms) {
    if (store_set.disable_data_drive != 0) {
        log_printf(LOG_DEBUG, "FSIMAGEP: Datadrive recording disabled on this platform\n");
        return;
    }
    log_printf(LOG_DEBUG, "FSIMAGEP: No config file %s, setting defaults\n", path.c_str());
    realms.push_back(default_realm());
    realms.back().path = path_join("/" + data_drive(), "video");
}

} // namespace

void keep_config_on_new_drives() {
    drv_on_application_drive(store_where_missing);
}

void set_data_drive(const char *name) {
    constexpr std::string_view separators = "/\\";
    const std::string_view drive(name);
    // What follows a colon goes first, then the slashes at both ends: "/hdd1:/" becomes "hdd1".
    // default_realms() puts its own slash in front.
    data_drive() = str_trim_left_set(
        str_trim_right_set(drive.substr(0, drive.find(':')), separators), separators);
}

// Gives the realms in the file's order, at most fs_most_realms. is_known must not be null; it
// becomes false only when the file is there but can't be read, and the defaults returned then
// don't stand for what it says.
std::vector<fs_realm> parse_vidcfg(const std::string &path, bool *is_known) {
    std::vector<fs_realm> realms;
    bool is_realm = false;
    const bool was_read = read_config(
        path,
        [&](std::string_view section) {
            // Upper and lower case are alike, and what follows the word doesn't matter. Each such
            // section starts from the defaults; lines of other sections are passed over.
            is_realm = strnicmp(section, "partition", 9) == 0;
            if (is_realm) realms.push_back(default_realm());
        },
        [&](std::string_view line) {
            if (!is_realm) return;
            // This one stands without '=', so the table of keys, which needs a value, can't take
            // it.
            if (line.find("read_only") != line.npos) realms.back().read_only = true;
            for (const realm_key &key : realm_keys)
                if (const std::string value = value_of(line, key.name); !value.empty())
                    key.set(realms.back(), value);
        });
    *is_known = was_read || fs_is_missing(path.c_str());
    if (!was_read) default_realms(path, realms);
    // Sections without a path go before the realms are counted and cut to the limit, so they take
    // no place from usable ones.
    std::erase_if(realms, [](const fs_realm &each) { return each.path.empty(); });
    log_printf(LOG_DEBUG, "FSIMAGEP: Found %zu configured realms\n", realms.size());
    // In its own one somebody has freed all drives.
    if (realms.empty() && was_read && path.find(own_config) == path.npos)
        errlog_printf("Recordings: there are none, since %s names no folder", path.c_str());
    realms.resize(std::min<std::size_t>(realms.size(), fs_most_realms));
    return realms;
}

bool fs_knows_realm_config() {
    const store_state store;
    return store->is_initialised && store->knows_configuration;
}

bool fs_save_realm_config() {
    // A configuration that isn't known must not be written over, and only the drive's owner may
    // write.
    if (!fs_knows_realm_config() || !sv_owns_drive()) return false;
    std::string text;
    int count = 0;
    {
        // Held in this block only, so the store is free again while the file is written.
        const store_state store;
        for (const fs_realm &realm : store->realms) {
            // One whose drive is away just now has recordings, too.
            if (realm.path.empty() || realm.is_removed) continue;
            const auto line = [&](const char *key, long value) {
                text += std::string(key) + "=" + std::to_string(value) + "\r\n";
            };
            // Counts just the realms written, so the numbers have no gap where one was skipped.
            text += "[partition " + std::to_string(count++) + "]\r\npath=" + realm.path + "\r\n";
            line("max_blocks", realm.max_blocks);
            line("file_size", realm.filesize);
            line("disk_offset", realm.disk_offset);
            line("cluster_offset", realm.cluster_offset);
            line("record_domain", rec_domain_number(realm.domain));
            line("day_mask", realm.day_mask);
            line("month_mask", realm.month_mask);
            text += realm.is_buffered ? "write_type=buffered\r\n" : "write_type=unbuffered\r\n";
            if (realm.read_only) text += "read_only\r\n";
            text += "\r\n";
        }
    }
    if (count == 0) {
        log_printf(LOG_DEBUG, "FSIMAGEP: no video devices allocated.\n");
        // The file must still exist: parse_vidcfg() then reads it and finds no realms, whereas a
        // missing file would bring back the default one on the data drive.
        text = "#No Allocated Devices\r\n";
    }
    const std::string path = path_join("/" + std::string(eeprom_boot.appdrive),
                                       "etc/vidcfg/" + std::string(own_config)) +
                             ".ini";
    if (fs_store_text("/SAFE_UPD" + path, text) != 0) {
        log_printf(LOG_DEBUG, "FSIMAGEP: failed to create %s!\n", path.c_str());
        return false;
    }
    // Only after the file was stored, so a failed save doesn't change the remembered text.
    keep_config(path, text);
    set_sysvar_changed("video_disk_config", own_config);
    sv_defer_save();
    return true;
}

// ---------------------------------------------------------------- record domains

namespace {

// All bits are set from the start, so a domain takes every channel until a file or the system
// variables limit it.
struct domain_masks {
    mask64 cameras = ~mask64{0};
    mask64 audio = ~mask64{0};
};
std::array<domain_masks, rec_domains> masks;

const domain_masks &masks_of(rec_domain domain) {
    return masks[domain == REC_DOMAIN_SECONDARY ? 1 : 0];
}

// Channels beyond the cameras' own are those of the unit's two sound inputs.
mask64 audio_of_word(std::uint32_t word) {
    // With 16 camera inputs, the word 0x10001 has bit 16 beyond them, so bits 32 and 33 are added.
    // The shift stops at 31, since shifting a 32-bit word by 32 is undefined.
    constexpr mask64 inputs = mask64{3} << 32;
    return word | (word >> std::min(hw_config.camera_inputs, 31) != 0 ? inputs : 0);
}

void take_domain_variables(const std::string &path) {
    log_printf(LOG_DEBUG,
               "FSIMAGEP: parse_domain_file() - no config file %s, using system variables\n",
               path.c_str());
    // These have to be loaded before the loop below takes the masks from store_set.
    for (const char *name : {"rec_domain_cam_mask", "rec_domain_aud_mask"})
        sv_load_specific(0, name);
    for (std::size_t i = 0; i < masks.size(); ++i)
        masks[i] = {store_set.cam_mask[i], audio_of_word(store_set.aud_mask[i])};
}

} // namespace

void parse_domain_file() {
    masks = {};
    // With fewer than two record tasks the file isn't read, and both domains keep all channels.
    if (drv_record_plan().tasks < 2) return;
    const std::string path = "/appdrive/etc/vidcfg/domain_mask.ini";
    domain_masks *domain = nullptr;
    const bool was_read = read_config(
        path,
        [&](std::string_view section) {
            // Reset first, so that lines under a foreign or illegal section don't land in the
            // domain before it. "domain 2" leads to masks[1].
            domain = nullptr;
            if (!section.starts_with("domain ")) return;
            const int value = number(std::string(section.substr(7)));
            const bool is_legal = value == 1 || value == 2;
            log_printf(LOG_DEBUG, "FSIMAGEP: parse_domain_file() - %s %d\n",
                       is_legal ? "record domain section" : "illegal record domain value", value);
            if (is_legal) domain = &masks[static_cast<std::size_t>(value - 1)];
        },
        [&](std::string_view line) {
            if (domain == nullptr) return;
            // A key that is absent or empty leaves that mask with all channels.
            if (const auto list = value_of(line, "camera_mask"); !list.empty())
                domain->cameras = list_string_to_mask64(list);
            if (const auto list = value_of(line, "audio_mask"); !list.empty())
                domain->audio = list_string_to_mask64(list);
        });
    if (!was_read) take_domain_variables(path);
    for (std::size_t i = 0; i < masks.size(); ++i)
        log_printf(LOG_DEBUG, "FSIMAGEP: domain %zu, cameras %s, audio %s\n", i + 1,
                   mask64_to_list_string(masks[i].cameras).c_str(),
                   mask64_to_list_string(masks[i].audio).c_str());
}

mask64 rec_domain_cameras(rec_domain domain) {
    return masks_of(domain).cameras;
}
mask64 rec_domain_audio(rec_domain domain) {
    return masks_of(domain).audio;
}
