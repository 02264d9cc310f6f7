#include "cmd/drivealloc/drivealloc.h"

#include "board/eeprom/eeprom.h"
#include "drives/alloc/alloc.h"
#include "drives/setup/setup.h"
#include "runtime/commands/commands.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "store/realms/realms.h"
#include "store/services/services.h"
#include "sysvars/forms/forms.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <vector>

namespace {

std::string realm_on(const std::string &mount) {
    return mount + "/video";
}

// 0 for a drive that isn't recorded on. One that was taken away from video keeps an empty realm.
int recorded_domain(const std::string &mount) {
    if (fs_realm_query(mount.c_str(), FS_REALM_PARTITIONS) == 0) return 0;
    return static_cast<int>(fs_realm_query(mount.c_str(), FS_REALM_DOMAIN));
}

// Fails when the application drive is full.
int save_realms() {
    return fs_save_realm_config() && sv_save_now() == 0 ? 0 : -OS_ENOSPC;
}

// How a drive is used, to go back to that when a change can't be stored.
class present_use {
  public:
    explicit present_use(const std::string &mount)
        : mount_(mount), recorded_domain_(recorded_domain(mount)) {
        for (const drive_allocation &each : drv_allocations())
            if (each.keeps_video && stricmp(each.mount, mount) == 0)
                allocated_domain_ = each.domain;
    }
    int recorded() const { return recorded_domain_; }

    void restore() const {
        const std::string realm = realm_on(mount_);
        fs_update_realm(realm.c_str(), recorded_domain_ == 0);
        if (recorded_domain(mount_) != recorded_domain_)
            fs_add_realm(realm.c_str(), rec_domain_from_number(recorded_domain_));
        fs_save_realm_config();
        if (allocated_domain_ != 0)
            drv_allocate_video(mount_, allocated_domain_);
        else
            drv_free_video(mount_);
    }

  private:
    std::string mount_;
    int recorded_domain_;
    int allocated_domain_ = 0; // 0: none
};

int take_from_video(const std::string &mount) {
    if (!fs_knows_realm_config()) return -OS_EAGAIN;
    const present_use before(mount);
    if (const int status = drv_free_video(mount); status != 0) return status;
    fs_update_realm(realm_on(mount).c_str(), true);
    const int status = save_realms();
    if (status != 0) before.restore();
    return status;
}

// "/udd3" and its other partitions, "/udd3b".
bool lies_on(const std::string &mount, const std::string &drive) {
    return mount == drive || (mount.size() == drive.size() + 1 && mount.starts_with(drive) &&
                              std::isalpha(static_cast<unsigned char>(mount.back())) != 0);
}

int reserve(const std::string &drive, const std::string &name) {
    struct move {
        std::string from, to;
        int domain;
    };
    std::vector<move> moves;
    for (const drive_allocation &each : drv_allocations()) {
        if (name != drive && lies_on(each.mount, name)) return -OS_EEXIST;
        if (each.keeps_video && lies_on(each.mount, drive))
            moves.push_back({each.mount, name + each.mount.substr(drive.size()), each.domain});
    }
    if (moves.empty() || name.empty() || name == drive) return drv_reserve_usb(drive, name);
    if (!fs_knows_realm_config()) return -OS_EAGAIN;
    // Until that is done its recordings are looked for by both names, whatever happens.
    for (const move &each : moves)
        fs_add_realm(realm_on(each.to).c_str(), rec_domain_from_number(each.domain));
    int status = save_realms();
    if (status == 0) status = drv_reserve_usb(drive, name);
    for (const move &each : moves) {
        const bool has_moved = drv_is_allocated_as_video(each.to);
        const int tidied = take_from_video(has_moved ? each.from : each.to);
        if (status == 0) status = tidied;
        if (status == 0) status = give_drive_to_video(each.to, each.domain);
    }
    return status;
}

void list() {
    tn_printf("Drive    There  Keeps\r\n");
    for (const drive_allocation &each : drv_allocations()) {
        // The card and what "vidcfg.ini" names are recorded on without having been chosen here.
        const int domain = each.keeps_video ? each.domain : recorded_domain(each.mount);
        const std::string video = domain > 0 ? "video, domain " + std::to_string(domain) : "";
        const std::string name = each.keeps_name ? "its name" : "";
        tn_printf("%-8s %-6s %s%s%s\r\n", each.mount.c_str(), each.is_there ? "yes" : "no",
                  video.c_str(), video.empty() || name.empty() ? "" : ", ", name.c_str());
    }
}

// Each record domain has a task, which starts with the unit.
void tell_who_waits(const std::string &drive) {
    const int domain = recorded_domain(drive);
    if (domain != 0 && (drv_record_plan().domains >> (domain - 1) & 1) == 0)
        tn_printf("%s is recorded on from the next start on: record domain %d is new\r\n",
                  drive.c_str(), domain);
}

std::string mount_name(const std::string &typed) {
    std::string name = str_lower_copy(typed);
    std::erase_if(name, [](char each) { return each == '/' || each == '\\' || each == ':'; });
    return name.empty() ? name : "/" + name;
}

std::string explain(int status) {
    switch (-status) {
    case OS_ENODEV: return "there is no such drive; FDISK prepares new ones";
    case OS_ENOSPC:
        return "nothing has changed: the application drive, " + std::string(eeprom_boot.appdrive) +
               ", doesn't take the list of drives. Is it full or another unit's, or does an "
               "uploaded "
               "master.sfm wait for a restart?";
    case OS_EBADFORMAT: return "there is no room for its name on it; FDISK makes some";
    case OS_EEXIST: return "another drive has this name";
    case OS_EAGAIN:
        return "the unit doesn't record yet, or is in safe mode: it isn't known what does";
    case OS_EBUSY: return "it keeps video; take it away from video first";
    default: return os_error_text(-status);
    }
}

int drive_alloc(tn_session *session) {
    std::vector<std::string> words;
    for (const std::string &each : str_split(str_trim(session->line), ' '))
        if (!each.empty()) words.push_back(each);
    if (words.size() < 2 || stricmp(words[1], "list") == 0) {
        list();
        return 0;
    }
    words.resize(4);
    const std::string drive = mount_name(words[2]);
    int status = 0;
    if (drive.empty()) {
        status = -OS_EINVAL;
    } else if (stricmp(words[1], "video") == 0) {
        status = give_drive_to_video(drive, std::atoi(words[3].c_str()));
    } else if (stricmp(words[1], "free") == 0) {
        status = take_from_video(drive);
    } else if (stricmp(words[1], "reserve") == 0) {
        status = reserve(drive, mount_name(words[3]));
    } else {
        status = -OS_EINVAL;
    }
    if (status == -OS_EINVAL)
        tn_printf("Usage: DRIVE_ALLOC\r\n       DRIVE_ALLOC VIDEO drive [record domain]\r\n"
                  "       DRIVE_ALLOC FREE drive\r\n"
                  "       DRIVE_ALLOC RESERVE drive [name]; without one it is forgotten\r\n");
    else if (status != 0)
        tn_printf("%s: %s\r\n", drive.c_str(), explain(status).c_str());
    else {
        list();
        tell_who_waits(drive);
    }
    return 0;
}

} // namespace

int give_drive_to_video(const std::string &mount, int domain) {
    if (!fs_knows_realm_config()) return -OS_EAGAIN;
    const rec_domain wanted = rec_domain_from_number(domain);
    const present_use before(mount);
    if (const int status = drv_allocate_video(mount, rec_domain_number(wanted)); status != 0)
        return status;
    const bool is_recorded_on = before.recorded() == rec_domain_number(wanted);
    if (!is_recorded_on && !fs_add_realm(realm_on(mount).c_str(), wanted)) {
        drv_free_video(mount);
        return -OS_ENFILE;
    }
    const int status = save_realms();
    if (status != 0) before.restore();
    return status;
}

void drive_alloc_command_init() {
    tn_cmd_add("DRIVE_ALLOC", drive_alloc, "Choose the drives that keep video\r\n");
    store_calls.drive_allocated = [](const char *drive) {
        drv_allocate_video(drive, static_cast<int>(fs_realm_query(drive, FS_REALM_DOMAIN)));
    };
}
