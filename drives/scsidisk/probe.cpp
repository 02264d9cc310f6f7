// What a disk can do: its quirks, and whether it watches its own health.
#include "drives/scsidisk/disk.h"

#include "fs/guid/guid.h"
#include "platform/scsi/protocol.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"

#include <array>

namespace {

bool is_refusal(int status) {
    return status == DSTAT_BAD_COMMAND || status == DSTAT_BAD_PARAM;
}

// Characters in words whose bytes changed places, from a device that may say anything.
std::string ata_text(const fs_smart_data &data, std::size_t at, std::size_t length) {
    std::string text;
    for (std::size_t i = 0; i < length; ++i) {
        const std::uint8_t each = data[at + (i ^ 1)];
        text += each >= ' ' && each <= '~' ? static_cast<char>(each) : ' ';
    }
    return std::string(str_trim(text));
}

} // namespace

void scsi_disk::add_quirk(std::uint32_t quirk) {
    quirks_ |= quirk;
    device_quirks_set(model(), quirks_);
}

void scsi_disk::learn_quirks() {
    if (const auto known = device_quirks_lookup(model())) {
        quirks_ = *known;
        return;
    }
    try_quirks();
    if (!is_offline()) device_quirks_set(model(), quirks_);
}

int scsi_disk::try_quirks() {
    quirks_ &= ~0x1eU;
    check_medium(); // finds out about MODE SENSE, too
    if (is_offline()) return -OS_EIO;
    std::array<std::uint8_t, 512> block;
    std::uint32_t found = 0;
    const auto log_medium = [this] {
        log_printf(LOG_DEBUG, "SCSI_DISK: test_disk_quirks %s, loaded = %s\n", name_.c_str(),
                   is_loaded_ ? "TRUE" : "FALSE");
    };
    log_medium();
    scb first_block{.command = {scsi::read_10, 0, 0, 0, 0, 0, 0, 0, 1},
                    .command_length = 10,
                    .data = block.data(),
                    .length = block.size(),
                    .timeout_ms = 30'000};
    const bool can_read_all_the_same = !is_loaded_ && command(first_block) == DSTAT_OK;
    if (can_read_all_the_same) found |= QUIRK_READY_LIES;

    // The second command leaves the disk as it was.
    for (const bool run : {is_stopped_, !is_stopped_}) {
        const int status = simple(scsi::start_stop_unit, run ? 1 : 0);
        if (is_refusal(status))
            found |= QUIRK_NO_START_STOP;
        else if (status != DSTAT_OK)
            log_printf(LOG_DEBUG,
                       "SCSI_DISK: test_disk_quirks %s, START/STOP UNIT failed, dstat %d\n",
                       name_.c_str(), status);
    }
    const int status = simple(scsi::synchronize_cache_10);
    if (is_refusal(status))
        found |= QUIRK_NO_SYNCHRONIZE;
    else if (can_read_all_the_same && (status == DSTAT_NO_MEDIUM || status == DSTAT_MEDIUM_REMOVED))
        found |= QUIRK_NO_SYNCHRONIZE | QUIRK_READY_LIES;
    else if (status != DSTAT_OK)
        log_printf(LOG_DEBUG, "SCSI_DISK: test_disk_quirks %s, SYNC CACHE failed, dstat %d\n",
                   name_.c_str(), status);

    constexpr std::uint8_t load_medium = 3;
    if (can_read_all_the_same) simple(scsi::start_stop_unit, load_medium);
    quirks_ |= found;
    check_medium();
    log_medium();
    return disk_status_to_errno(status);
}

// ---------------------------------------------------------------- health

int scsi_disk::pass_through(std::uint8_t ata_command, std::uint8_t feature, fs_smart_data *data) {
    constexpr std::uint8_t no_data = 3 << 1, data_in = 4 << 1;
    constexpr std::uint8_t one_block_in = 0x0e;
    scb wanted{.command = {scsi::ata_pass_through_12, data != nullptr ? data_in : no_data,
                           data != nullptr ? one_block_in : std::uint8_t{0}, feature,
                           data != nullptr ? std::uint8_t{1} : std::uint8_t{0}, 0, 0x4f, 0xc2, 0,
                           ata_command},
               .command_length = 12,
               .flags = SCB_NO_RETRY | SCB_FAIL_AT_ONCE,
               .data = data != nullptr ? data->data() : nullptr,
               .length = data != nullptr ? static_cast<std::int32_t>(data->size()) : 0};
    const int status = command(wanted);
    return status == DSTAT_OK && wanted.moved != wanted.length ? int{DSTAT_ERROR} : status;
}

void scsi_disk::enable_smart() {
    constexpr std::uint8_t enable = 0xd8;
    const int status = pass_through(scsi::ata_smart, enable, nullptr);
    has_smart_ = status == DSTAT_OK;
    if (!has_smart_) {
        log_printf(LOG_DEBUG, "SCSI_DISK: enable_smart, drive %s, method 0 fail, status %d\n",
                   name_.c_str(), status);
        return;
    }
    log_printf(LOG_DEBUG, "SCSI_DISK: enable_smart, drive %s, method 0 success\n", name_.c_str());
    fs_smart_data answer{};
    if (pass_through(scsi::ata_identify, 0, &answer) != DSTAT_OK) return;
    ata_serial_ = ata_text(answer, 20, 20);
    ata_revision_ = ata_text(answer, 46, 8);
    ata_model_ = ata_text(answer, 54, 40);
}

int scsi_disk::read_smart(fs_smart_data *data) {
    constexpr std::uint8_t read_data = 0xd0;
    if (data == nullptr) return -OS_EINVAL;
    if (!has_smart_) enable_smart(); // it may watch itself by now
    const bool is_read = has_smart_ && pass_through(scsi::ata_smart, read_data, data) == DSTAT_OK;
    return is_read ? 0 : -OS_EACCES;
}

fs_device_identity scsi_disk::identify(const dte &shown) const {
    if (!ata_model_.empty()) return fs_identify(shown, "", ata_model_, ata_revision_, ata_serial_);
    return fs_identify(shown, identity().vendor, identity().product, identity().revision, "");
}
