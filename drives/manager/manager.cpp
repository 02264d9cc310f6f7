#include "drives/manager/manager.h"

#include "drives/manager/internal.h"
#include "drives/services/services.h"
#include "fs/api/api.h"
#include "runtime/encodings/encodings.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <map>
#include <utility>

os_mutex drive_work("drvmgr");

namespace {

// Whoever wants to hear of them names a zone or a maintainer.
sv_word alarm_faults{FAULT_DYING | FAULT_HOT};
sv_word notify_faults{FAULT_DYING | FAULT_HOT};
sv_word standby_faults;
sv_word active_timeout;
char maintainer[80];
char maintainer_name[80];

os_guarded<std::vector<watched_drive>> drives("drvmgr_list");

// ---------------------------------------------------------------- who needs which drive

// By its mount point, since a user may let go after the drive was unmounted.
struct drive_claim {
    std::string device;
    int users = 0;
};
os_guarded<std::map<std::string, drive_claim>> claims("drvmgr_use");
os_event_flags wake_up{};

bool is_needed(const std::string &device) {
    const auto all = claims.lock();
    return std::ranges::any_of(*all, [&](const auto &each) {
        return each.second.users > 0 && each.second.device == device;
    });
}

// The disk below "/hdd0" or "DH0A"; empty when there is none.
std::string disk_of(const std::string &drive) {
    std::string device = drive;
    if (drive.starts_with('/')) {
        const auto mounts = fs_get_mount_list(nullptr, drive.c_str());
        device = mounts.empty() ? "" : mounts.front().device;
    }
    std::array<char, os_name_size> physical{};
    return fs_get_phys_devname(device.c_str(), physical.data()) == 0 ? physical.data() : "";
}

// ---------------------------------------------------------------- what follows from a fault

struct fault_text {
    std::uint32_t fault;
    const char *begins;
    const char *ends;
};
constexpr fault_text fault_texts[] = {
    {FAULT_SILENT, "doesn't answer", "answers again"},
    {FAULT_HOT, "is too hot", "is no longer too hot"},
    {FAULT_DYING, "is about to fail", "no longer expects to fail"},
};

// Until somebody takes the mail it is tried again.
void mail_news(watched_drive &drive) {
    const std::uint32_t changed = (drive.faults ^ drive.mailed) & notify_faults;
    if (changed == 0) return;
    std::string address, name, site;
    {
        const sv_guard held;
        address = maintainer;
        name = maintainer_name;
        site = sys_unit_name();
    }
    if (address.empty()) return;
    std::string news;
    for (const fault_text &each : fault_texts)
        if ((changed & each.fault) != 0)
            news += std::string(news.empty() ? "" : ", ") +
                    ((drive.faults & each.fault) != 0 ? each.begins : each.ends);
    const std::string subject = "Disk " + drive.name + " " + news;
    const std::string body =
        "Site-Id: " + html_escape(site) + "<br>\r\n" + html_escape(subject) + ".";
    if (drive_calls.send_mail.load()(address, name, subject, body) == 0) drive.mailed ^= changed;
}

// It lasts while any drive has a reason for it.
void raise_alarm() {
    static bool was_failing = false;
    bool is_failing = false;
    {
        const auto list = drives.lock();
        for (const watched_drive &each : *list) is_failing |= (each.faults & alarm_faults) != 0;
    }
    if (std::exchange(was_failing, is_failing) != is_failing)
        log_printf(LOG_DEBUG,
                   is_failing ? "DRIVE_MGR: New Disk failure\n" : "DRIVE_MGR: Disk restored\n");
    drive_calls.disk_failure.load()(is_failing); // each time: the alarms may have started since
}

// ---------------------------------------------------------------- "drvmgr"

constexpr std::uint32_t attachment = 0x000F0000;
constexpr std::uint32_t ethernet = 0x00060000;
constexpr std::uint32_t watched_attachments[] = {0x00010000, 0x00040000, ethernet, 0x00070000};

std::vector<fs_device_record> list_disks() {
    std::vector<fs_device_record> found;
    for (const std::uint32_t attached : watched_attachments)
        std::ranges::move(fs_get_device_list(FS_TYPE_DISK | attached, true),
                          std::back_inserter(found));
    return found;
}

void look_at(watched_drive &drive, dte *device) {
    constexpr unsigned awake_period = 2;
    constexpr unsigned asleep_period = 120;
    const int activity = fs_device_ioctl(device, FS_DEV_ACTIVITY);
    if (activity < 0 && activity != -OS_ENOTSUP) return;
    const std::uint32_t timeout = active_timeout;
    drive.idle = activity != 0 ? 0 : std::min(drive.idle + 1, timeout);
    const bool is_wanted = activity != 0 || is_needed(drive.name);
    if (drive.is_enabled && !drive.is_stopped && is_wanted)
        set_awake(drive, device, true);
    else if (!is_wanted && timeout != 0 && drive.idle >= timeout)
        set_awake(drive, device, false);
    if (++drive.unchecked >= (drive.is_awake ? awake_period : asleep_period))
        check_health(drive, device);
}

void look_at_all() {
    const os_mutex_guard hold(drive_work);
    const auto disks = list_disks();
    std::erase_if(*drives.lock(), [&](const watched_drive &each) {
        return std::ranges::find(disks, each.name, &fs_device_record::name) == disks.end();
    });
    for (const fs_device_record &each : disks) {
        auto drive = find_drive(each.name);
        if (!drive) {
            log_printf(LOG_DEBUG, "DRIVE_MGR: add_drive %s\n", each.name.c_str());
            drive.emplace();
            drive->name = each.name;
            drive->is_network = (each.type & attachment) == ethernet;
            drive->unchecked = 1; // its health is looked at now
        }
        int status = 0;
        const fs_open_device device(fs_device_open(each.name.c_str(), &status));
        if (device == nullptr) {
            log_printf(LOG_DEBUG, "DRIVE_MGR: Unable to open device %s, %s\n", each.name.c_str(),
                       os_error_text(-status));
            continue;
        }
        look_at(*drive, device.get());
        react(*drive, device.get());
    }
    raise_alarm();
}

void wake_needed() {
    const os_mutex_guard hold(drive_work);
    const std::vector<watched_drive> all = *drives.lock();
    for (watched_drive drive : all) {
        if (drive.is_awake || !drive.is_enabled || drive.is_stopped || !is_needed(drive.name))
            continue;
        const fs_open_device device(fs_device_open(drive.name.c_str()));
        if (device == nullptr) continue;
        set_awake(drive, device.get(), true);
        keep_drive(drive);
    }
}

void manager_task(std::intptr_t, void *) {
    const std::int64_t period = 60 * os_ticks_per_second();
    for (;;) {
        look_at_all();
        const std::int64_t end = os_current_time() + period;
        for (std::int64_t left = period; left > 0; left = end - os_current_time()) {
            std::uint32_t flags = 0;
            if (OS_EVENT_FLAG_TIMEDWAIT(&wake_up, 1, OS_EVENT_ANY | OS_EVENT_CONSUME, &flags,
                                        left) == 0)
                wake_needed();
        }
    }
}

} // namespace

std::optional<watched_drive> find_drive(const std::string &device) {
    const auto list = drives.lock();
    const auto found = std::ranges::find(*list, device, &watched_drive::name);
    return found != list->end() ? std::optional(*found) : std::nullopt;
}

void keep_drive(const watched_drive &drive) {
    const auto list = drives.lock();
    const auto known = std::ranges::find(*list, drive.name, &watched_drive::name);
    if (known != list->end())
        *known = drive;
    else
        list->push_back(drive);
}

void react(watched_drive &drive, dte *device) {
    const auto before = find_drive(drive.name);
    for (const fault_text &each : fault_texts)
        if (((drive.faults ^ (before ? before->faults : 0)) & each.fault) != 0)
            log_printf(LOG_DEBUG, "DRIVE_MGR: device %s %s\n", drive.name.c_str(),
                       (drive.faults & each.fault) != 0 ? each.begins : each.ends);
    const bool is_bad = (drive.faults & standby_faults) != 0;
    if (std::exchange(drive.is_stopped, is_bad) != is_bad) set_awake(drive, device, !is_bad);
    mail_news(drive);
    keep_drive(drive);
    raise_alarm();
}

void drive_mgr_settings_init() {
    const sv_definition table[] = {
        {"drive_active_timeout", SV_UNSIGNED, &active_timeout, 4, 1, nullptr,
         "Minutes without use after which a disk goes into standby; 0: never"},
        {"drive_alarm", SV_UNSIGNED, &alarm_faults, 4, 1, nullptr,
         "Faults of disks that raise input 6 of system_zone_input_mask, the sum of 8: it expects "
         "to fail, 16: it doesn't answer, 128: it is too hot"},
        {"drive_notify", SV_UNSIGNED, &notify_faults, 4, 1, nullptr,
         "Faults, as in drive_alarm, of which the maintainer gets a mail"},
        {"drive_standby", SV_UNSIGNED, &standby_faults, 4, 1, nullptr,
         "Faults, as in drive_alarm, that keep a disk in standby until they are over"},
        {"drive_temp_thresh", SV_UNSIGNED, &too_hot.drive, 4, 1, nullptr,
         "Degrees Celsius above which a disk is too hot; 0: none"},
        {"enclosure_temp_thresh", SV_UNSIGNED, &too_hot.enclosure, 4, 1, nullptr,
         "The same for the air around it, where its enclosure measures that"},
        {"maintainer", SV_STRING, maintainer, sizeof maintainer, 1, nullptr,
         "Mail address of whoever looks after the disks"},
        {"maintainer_name", SV_STRING, maintainer_name, sizeof maintainer_name, 1, nullptr,
         "The maintainer's name"},
    };
    sv_register(SV_DISK, table);
}

void drive_mgr_start() {
    OS_EVENT_FLAG_CREATE(&wake_up, "drvmgr");
    add_drive_command();
    if (create_task("drvmgr", manager_task, 0, nullptr, 8192, 10) == nullptr)
        log_printf(LOG_ERROR, "DRIVE_MGR: Error creating drive manager task\n");
}

void drive_mgr_access(const char *drive, bool in_use) {
    const std::string disk = in_use ? disk_of(drive) : "";
    {
        const auto all = claims.lock();
        drive_claim &own = (*all)[drive];
        own.users = std::max(own.users + (in_use ? 1 : -1), 0);
        if (!disk.empty()) own.device = disk;
    }
    const auto known = in_use ? find_drive(disk) : std::nullopt;
    if (known && !known->is_awake) os_event_flag_set(&wake_up, 1, OS_EVENT_OR);
}

int get_smart_health(const std::string &device) {
    int status = 0;
    const fs_open_device open(fs_device_open(device.c_str(), &status));
    if (open == nullptr) {
        log_printf(LOG_DEBUG, "DRIVE_MGR: get_smart_health() is unable to open device: %s\n",
                   device.c_str());
        return -1;
    }
    if (fs_device_ioctl(open.get(), FS_DEV_CHECK) == -OS_EINVAL) return -2;
    fs_smart_data data{};
    status = fs_device_ioctl(open.get(), FS_DEV_SMART, &data);
    if (status == 0) return smart_health(data);
    log_printf(LOG_DEBUG, "DRIVE_MGR: get_smart_health() ioctl fail on device: %s, %s\n",
               device.c_str(), os_error_text(-status));
    return -1;
}

std::optional<std::uint32_t> drive_mgr_attribute(const std::string &device, int attribute,
                                                 bool wide) {
    const auto drive = find_drive(device);
    const auto found = drive ? drive->attribute(attribute) : std::nullopt;
    if (!found) return std::nullopt;
    return wide ? static_cast<std::uint32_t>(found->number()) : found->raw[0];
}
