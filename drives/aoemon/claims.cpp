// Who owns the partitions of a disk: what its text says, and how this unit changes that.
#include "drives/aoemon/monitor.h"

#include "fs/devices/devices.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

namespace {

std::string hex(const eeprom_mac &unit) {
    std::string text;
    for (const std::uint8_t byte : unit) text += uint_to_hex_str(byte, 2);
    return text;
}

void log_denied(const std::string &device, int partition, const aoe_owner &owner) {
    log_printf(LOG_DEBUG,
               "AOE_MON: Device %s partition %d - ACCESS DENIED\n"
               "AOE_MON: it is owned by server MAC %s (name %s) since %s\n",
               device.c_str(), partition + 1, hex(owner.unit).c_str(), owner.name.c_str(),
               time_text(owner.time, "%d/%b/%Y %H:%M:%S").c_str());
}

// This unit went down, or heard no answer, before a former owner had to know.
bool was_just_claimed(const aoe_owner &owner) {
    return owner.is_this_unit() &&
           timer_wall_seconds() - owner.time < aoe_ms_until_others_know / 1000;
}

aoe_owner &owner_of(aoe_ownership &ownership, int partition) {
    return ownership.owners.at(static_cast<std::size_t>(partition));
}

// Another unit may have written at the same time: whoever stands there two seconds later has won.
constexpr std::int64_t ms_until_look = 2000;
std::optional<aoe_ownership> write_and_look(const std::string &device,
                                            const aoe_ownership &ownership, int *status) {
    *status = aoe_write_ownership(device, ownership);
    if (*status < 0) return std::nullopt;
    OS_SLEEP(ms_until_look / os_ms_per_tick());
    return aoe_read_ownership(device, status);
}

constexpr int most_attempts = 4;

} // namespace

bool aoe_has_other_owners(const aoe_ownership &ownership) {
    return std::any_of(ownership.owners.begin(), ownership.owners.begin() + ownership.partitions(),
                       [](const auto &owner) {
                           return !owner.is_free() && !owner.is_unusable() && !owner.is_this_unit();
                       });
}

// ---------------------------------------------------------------- a disk comes, or its text
// changes

namespace {

void keep_present(int number, const std::string &device) {
    aoe_logical_drive drive = aoe_drive_at(number);
    const bool was_there = drive.is(AOE_PRESENT);
    drive.set(AOE_PRESENT);
    drive.clear(AOE_STOLEN);
    aoe_keep_drive(number, drive);
    if ((was_there && drive.is(AOE_LOADED)) || kernel::now_ms() < drive.load_from) return;
    log_printf(LOG_DEBUG,
               "AOE_MON: Found valid ownership by us in config string for device %s partition %d\n",
               device.c_str(), drive.partition + 1);
    aoe_load(number);
}

void give_up(int number, int status) {
    aoe_unload(number, true);
    aoe_logical_drive drive = aoe_drive_at(number);
    drive.clear(AOE_PRESENT);
    drive.set(status);
    aoe_keep_drive(number, drive);
}

// The former owner needs his time to hear of it.
void load_later(int number) {
    aoe_logical_drive drive = aoe_drive_at(number);
    drive.load_from = kernel::now_ms() + aoe_ms_until_others_know;
    aoe_keep_drive(number, drive);
    aoe_post([device = drive.where.device()] { aoe_check_disk(device, false); },
             aoe_ms_until_others_know);
}

void compare(const std::string &device, int number, const aoe_ownership &ownership, bool is_new) {
    const aoe_logical_drive drive = aoe_drive_at(number);
    if (drive.partition >= ownership.partitions()) {
        log_printf(LOG_DEBUG, "AOE_MON: device %s partition %d not on device, marking unused\n",
                   device.c_str(), drive.partition + 1);
        return give_up(number, AOE_NO_PARTITION);
    }
    const aoe_owner &owner = ownership.owners.at(static_cast<std::size_t>(drive.partition));
    if (owner.is_this_unit()) {
        if (is_new && drive.is_forced && was_just_claimed(owner)) load_later(number);
        return keep_present(number, device);
    }
    log_denied(device, drive.partition, owner);
    log_printf(LOG_DEBUG,
               "AOE_MON: Partition should be owned by this server, but ownership stolen\n");
    give_up(number, AOE_STOLEN);
    // Only once: two units that both insist would fight for ever.
    if (!drive.is_forced || !is_new) return;
    log_printf(LOG_DEBUG, "AOE_MON: Forcing take back of partition ownership\n");
    aoe_do_claim(device, drive.partition, number, true);
}

void log_unknown_claims(const std::string &device, const aoe_address &where,
                        const aoe_ownership &ownership) {
    for (int i = 0; i < ownership.partitions(); ++i)
        if (ownership.owners.at(static_cast<std::size_t>(i)).is_this_unit() &&
            aoe_find_drive(where, i) < 0)
            log_printf(LOG_DEBUG,
                       "AOE_MON: Device %s partition %d - OWNERSHIP ERROR\n"
                       "AOE_MON: Config string lists this server as partition owner\n"
                       "AOE_MON: but partition not present in our ownership list.\n"
                       "AOE_MON: Ignoring the partition.\n",
                       device.c_str(), i + 1);
}

} // namespace

void aoe_check_disk(const std::string &device, bool is_new) {
    const auto where = aoe_address::of(device);
    if (!where) {
        log_printf(LOG_DEBUG, "AOE_MON: Device name %s not valid for AoE monitor\n",
                   device.c_str());
        return;
    }
    const std::vector<int> own = aoe_drives_on(*where);
    int status = 0;
    auto ownership = aoe_read_ownership(device, &status);
    if (!ownership && status != -OS_EBADFORMAT) {
        constexpr int retry_ms = 5000;
        if (status != -OS_ENODEV) // else it will come again
            aoe_post([=] { aoe_check_disk(device, is_new); }, retry_ms);
        return;
    }
    const bool is_insisted_on =
        std::ranges::any_of(own, [](int number) { return aoe_drive_at(number).is_forced; });
    if (!ownership && is_new && is_insisted_on) {
        log_printf(LOG_DEBUG,
                   "AOE_MON: Config string signature invalid on %s, forcing valid one due to "
                   "force claim\n",
                   device.c_str());
        if (aoe_do_init_config(device, true) == 0) ownership = aoe_read_ownership(device, &status);
    }
    for (const int number : own)
        if (ownership)
            compare(device, number, *ownership, is_new);
        else
            give_up(number, AOE_STOLEN);
    if (ownership && is_new) log_unknown_claims(device, *where, *ownership);
}

void aoe_disk_went(const std::string &device) {
    const auto where = aoe_address::of(device);
    if (!where) return;
    for (const int number : aoe_drives_on(*where)) {
        if (!aoe_drive_at(number).is(AOE_PRESENT)) continue;
        aoe_unload(number);
        aoe_logical_drive drive = aoe_drive_at(number);
        drive.clear(AOE_PRESENT);
        aoe_keep_drive(number, drive);
    }
}

// What was written to a disk while it was away is lost, and its file system knows nothing of that:
// its drives are mounted anew, which also tells the recordings.
//
// What others write is told by whoever gets to know disks, too, but a slow one keeps him busy, and
// questions to everybody get lost.
void aoe_watch_disks() {
    constexpr int period_ms = 5000;
    static std::set<std::string> away;
    static std::map<std::string, std::string> texts;
    for (const std::string &device : aoe_disk_names()) {
        const auto where = aoe_address::of(device);
        if (!where || aoe_drives_on(*where).empty()) continue;
        const fs_open_device disk(fs_device_open(device.c_str()));
        const bool answers = disk != nullptr && fs_device_ioctl(disk.get(), FS_DEV_READY) == 0;
        if (!answers && away.insert(device).second) {
            log_printf(LOG_DEBUG, "AOE_MON: Physical device %s doesn't answer\n", device.c_str());
            aoe_disk_went(device);
        }
        std::string text;
        if (!answers || fs_device_ioctl(disk.get(), FS_DEV_READ_CONFIG, &text) < 0) continue;
        const bool is_back = away.erase(device) != 0;
        if (std::exchange(texts[device], text) != text || is_back) aoe_check_disk(device, false);
    }
    aoe_post(aoe_watch_disks, period_ms);
}

// ---------------------------------------------------------------- claiming

namespace {

struct claim_result {
    int status = 0;
    bool is_taken = false; // another unit may still use it
};

claim_result try_claim(const std::string &device, int partition, bool force) {
    claim_result result;
    const std::int64_t begin = kernel::now_ms();
    auto ownership = aoe_read_ownership(device, &result.status);
    if (!ownership) {
        log_printf(LOG_DEBUG, "AOE_MON: claim_aoe_partition, device %s, %s\n", device.c_str(),
                   aoe_error_text(result.status).c_str());
        return result;
    }
    if (ownership->count > aoe_most_partitions) {
        log_printf(LOG_DEBUG,
                   "AOE_MON: claim_aoe_partition, device %s config string error\n"
                   "AOE_MON: config string partition count = %d (max allowed %d)\n",
                   device.c_str(), ownership->count, aoe_most_partitions);
        return {-OS_EBADFORMAT};
    }
    if (partition >= ownership->count) {
        log_printf(LOG_DEBUG,
                   "AOE_MON: claim_aoe_partition, part_num %d not valid for device %s (%d "
                   "partitions)\n",
                   partition + 1, device.c_str(), ownership->count);
        return {-OS_EINVAL};
    }
    const aoe_owner before = owner_of(*ownership, partition);
    const bool is_ours = before.is_free() || before.is_this_unit();
    if (!is_ours) log_denied(device, partition, before);
    if (before.is_unusable() || (!is_ours && !force)) return {-OS_EACCES};
    owner_of(*ownership, partition) = aoe_this_unit();
    ownership = write_and_look(device, *ownership, &result.status);
    if (!ownership) return result;
    // On a bad line another unit may have claimed it, and looked, before this one's text arrived.
    const bool was_slow = kernel::now_ms() - begin > 2 * ms_until_look;
    result.is_taken = !is_ours || was_slow || was_just_claimed(before);
    const aoe_owner &now = owner_of(*ownership, partition);
    if (now.is_this_unit()) return result;
    if (!now.is_free()) log_denied(device, partition, now);
    result.status = now.is_free() ? -OS_EAGAIN : -OS_EACCES;
    return result;
}

// The number that the partition gets, or minus an error number.
int choose_number(const aoe_address &where, int partition, int wanted, bool force) {
    const int now = aoe_find_drive(where, partition);
    if (now >= 0) return wanted < 0 || wanted == now ? now : -OS_EEXIST; // not a second time
    if (wanted < 0) {
        const int free = aoe_first_free_drive();
        return free >= 0 ? free : -OS_ENFILE;
    }
    if (!aoe_drive_at(wanted).is(AOE_DEFINED)) return wanted;
    log_printf(LOG_DEBUG,
               "AOE_MON: claim_aoe_partition, given logical drive number %d is already in use\n",
               wanted);
    if (!force) return -OS_EEXIST;
    aoe_do_release(wanted, true);
    return wanted;
}

} // namespace

int aoe_do_claim(const std::string &device, int partition, int wanted, bool force) {
    const auto where = aoe_address::of(device);
    if (!where || !where->is_valid() || wanted >= aoe_most_drives || partition < 0 ||
        partition >= aoe_most_partitions) {
        log_printf(LOG_DEBUG, "AOE_MON: claim_aoe_partition, no such partition: device %s, %d\n",
                   device.c_str(), partition + 1);
        return -OS_EINVAL;
    }
    if (!aoe_load_table()) return -OS_ENOTREADY; // it couldn't be stored
    const int number = choose_number(*where, partition, wanted, force);
    if (number < 0) return number;

    claim_result result;
    for (int i = 0; i < most_attempts; ++i) {
        result = try_claim(device, partition, force);
        if (result.status != -OS_EAGAIN) break;
    }
    const bool is_foreign = result.status == -OS_EBADFORMAT && force;
    if (result.status < 0 && !is_foreign) return result.status;

    aoe_logical_drive drive = aoe_drive_at(number);
    drive.where = *where;
    drive.partition = partition;
    drive.is_forced = force;
    drive.set(AOE_DEFINED | AOE_PRESENT);
    drive.clear(AOE_STOLEN);
    aoe_keep_drive(number, drive);
    if (is_foreign) {
        log_printf(LOG_DEBUG, "AOE_MON: continuing with forced partition claim\n");
        if (const int status = aoe_do_init_config(device, true); status < 0) {
            aoe_forget(number);
            return status;
        }
    }
    log_printf(LOG_DEBUG, "AOE_MON: Device %s partition %d added for use as logical drive DE%d\n",
               device.c_str(), partition + 1, number);
    if (drive.is(AOE_LOADED)) return number;
    if (result.is_taken || is_foreign)
        load_later(number);
    else
        aoe_load(number);
    return number;
}

// ---------------------------------------------------------------- releasing

namespace {

int try_release(const std::string &device, int partition) {
    int status = 0;
    auto ownership = aoe_read_ownership(device, &status);
    if (!ownership) return status == -OS_EBADFORMAT ? 0 : status;
    if (partition >= ownership->partitions() || !owner_of(*ownership, partition).is_this_unit())
        return 0; // it belongs to somebody else
    owner_of(*ownership, partition) = {};
    ownership = write_and_look(device, *ownership, &status);
    if (!ownership) return status;
    return owner_of(*ownership, partition).is_this_unit() ? -OS_EAGAIN : 0;
}

} // namespace

int aoe_do_release(int number, bool force) {
    if (number < 0 || number >= aoe_most_drives) return -OS_EINVAL;
    const aoe_logical_drive drive = aoe_drive_at(number);
    if (!drive.is(AOE_DEFINED)) {
        log_printf(LOG_DEBUG,
                   "AOE_MON: Cannot release drive DE%d, not mapped to any physical AoE device\n",
                   number);
        return -OS_ENODEV;
    }
    const bool may_go_on = force || aoe_releases_absent_drives();
    int status = 0;
    if (drive.is(AOE_PRESENT)) {
        aoe_unload(number);
        for (int i = 0; i < most_attempts; ++i) {
            status = try_release(drive.where.device(), drive.partition);
            if (status != -OS_EAGAIN) break;
        }
    } else if (!drive.is(AOE_STOLEN)) {
        status = -OS_ENODEV;
        log_printf(LOG_DEBUG, "AOE_MON: drive DE%d, physical AoE device not detected\n", number);
    }
    if (status < 0 && !may_go_on) {
        if (drive.is(AOE_PRESENT)) aoe_load(number); // it's still ours
        return status;
    }
    aoe_forget(number);
    return 0;
}
