// A logical unit as its driver commands it: what failed is tried again where that may help, and its
// sense data says why it failed. Disks and disc writers differ in how long they may take and in
// what some senses mean to them.
//
// Every call needs the device's lock (scsi_lock).
#pragma once

#include "drives/scsi/scsi.h"
#include "fs/devices/status.h"

#include <cstdint>
#include <string>

struct scsi_sense {
    std::uint8_t key = 0;
    std::uint8_t code = 0;
    std::uint8_t qualifier = 0;
    // What the unit points at in a request that it refuses.
    bool has_place = false;
    bool is_in_command = false; // else in its parameters
    std::uint16_t place = 0;
};

class scsi_unit {
  public:
    scsi_unit(scsi_handle device, int lun, const char *log_name)
        : device_(std::move(device)), lun_(lun), log_name_(log_name) {}
    virtual ~scsi_unit() = default;
    scsi_unit(const scsi_unit &) = delete;
    scsi_unit &operator=(const scsi_unit &) = delete;

    const scsi_handle &device() const { return device_; }
    int lun() const { return lun_; }
    const scsi_inquiry &identity() const { return scsi_lun_of(*device_, lun_); }
    const std::string &name() const { return name_; }

    // disk_status.
    int command(scb &wanted);
    // The unit answers nobody any more.
    bool is_offline() const { return is_offline_; }
    void go_offline(const char *reason);

  protected:
    // disk_status: DSTAT_OK when the command counts as done, DSTAT_BUSY to try it again soon,
    // DSTAT_ATTENTION at once. It may send commands itself; what these say isn't evaluated.
    virtual int evaluate(const scb &command, const scsi_sense &sense) = 0;
    virtual std::uint32_t patience_ms() const { return 30'000; }
    // For a sense key of 5.
    int explain_refusal(const scb &command, const scsi_sense &sense) const;

    std::string name_;
    bool is_offline_ = false;

  private:
    int try_once(scb &wanted);
    int ask_why(const scb &failed);

    const scsi_handle device_;
    const int lun_;
    const char *const log_name_; // "SCSI_DISK"
    bool is_evaluating_ = false;
};
