// Inside drives/cdrw: a disc writer, and what is known of the disc in it.
#pragma once

#include "drives/scsi/unit.h"
#include "fs/devices/devices.h"

#include <optional>
#include <span>
#include <string>

namespace cdrw {

inline constexpr std::uint32_t sector_size = 2048;

enum disc_class : std::uint16_t { unknown_disc = 0, is_cd = 16, is_dvd = 17 };

// For who holds the device's lock. Results are disk_status.
class writer : public scsi_unit {
  public:
    writer(const scsi_handle &device, int lun, int unit_number);

    const int number;

    // Finds out what lies in the drive; DSTAT_OK also for none.
    int check_disc();
    // After it was burnt or erased: whoever knows the old one has to look again.
    void read_disc();
    bool check_alive();

    // Data goes into `data` when `length` is positive, and comes from there when it is negative.
    int run(std::initializer_list<std::uint8_t> bytes, unsigned seconds, void *data = nullptr,
            std::int32_t length = 0, std::int32_t *moved = nullptr);

    bool is_loaded = false;
    bool is_blank = false;
    bool is_writable = false;
    bool is_erasable = false;
    std::uint16_t changes = 0;
    disc_class kind = unknown_disc;
    std::uint64_t capacity = 0; // bytes; what is free on a blank one
    bool has_unstored = false;  // data that may only be in the drive's buffer

  private:
    int evaluate(const scb &command, const scsi_sense &sense) override;
    int evaluate_code(const scsi_sense &sense);
    int wait_or_lose(const scsi_sense &sense);
    // A DVD may finish what it was given before for a quarter of an hour.
    std::uint32_t patience_ms() const override { return kind == is_dvd ? 900'000 : 120'000; }

    void forget_disc();
    int disc_is_gone();
    disc_class find_class();
    std::optional<std::uint64_t> find_capacity(std::span<const std::uint8_t> disc_information);
};

int control(dte &device, std::uint32_t code, void *argument);

inline writer &writer_of(const dte &device) {
    return *static_cast<writer *>(device.info.state);
}

} // namespace cdrw
