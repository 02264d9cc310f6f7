// A SCSI disk: a USB stick, disk or card reader. Every call needs the device's lock.
#pragma once

#include "drives/scsi/unit.h"
#include "fs/devices/devices.h"
#include "fs/qos/qos.h"
#include "fs/quirks/quirks.h"

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>

enum disk_quirks : std::uint32_t {
    QUIRK_NO_START_STOP = 0x02,
    QUIRK_NO_SYNCHRONIZE = 0x04,
    QUIRK_READY_LIES = 0x08, // whether there is a medium is told by its capacity
    QUIRK_NO_MODE_SENSE = 0x10,
};

class scsi_disk final : public scsi_unit {
  public:
    scsi_disk(const scsi_handle &device, int lun, int number);

    // What the device table knows of it.
    int number() const { return number_; }
    std::uint32_t type() const { return type_; }
    std::uint64_t capacity() const { return blocks_ * block_size_; } // 0 without a medium
    fs_media_info media(const dte &shown) const;
    fs_device_identity identify(const dte &shown) const;
    disk_qos_stats transfers;

    // medium.cpp. disk_status.
    bool check_alive();
    int check_medium();
    int read_format();
    bool is_usable() const { return is_set_up_ && !is_offline(); }
    int wake();
    int stop();
    int synchronize();

    // probe.cpp
    void learn_quirks(); // known ones, or by trying
    int try_quirks();    // 0 or minus an error number
    std::uint32_t quirks() const { return quirks_; }
    void enable_smart();
    int read_smart(fs_smart_data *data); // 0 or minus an error number

    // transfer.cpp. One command: disk_status. Without data a write stores zeros.
    int move_blocks(std::uint64_t block, std::uint32_t count, void *data, bool is_write,
                    std::int32_t *moved);
    std::uint32_t block_size() const { return block_size_; }

  private:
    int evaluate(const scb &command, const scsi_sense &sense) override;
    int evaluate_code(const scsi_sense &sense);
    int note_no_medium();
    void load();
    void unload();
    bool read_capacity();
    bool read_long_capacity();
    void add_quirk(std::uint32_t quirk);
    device_model model() const { return {type_, identity().vendor, identity().product}; }
    int simple(std::uint8_t command, std::uint8_t fourth = 0);
    int pass_through(std::uint8_t ata_command, std::uint8_t feature, fs_smart_data *data);

    const int number_;
    const std::uint32_t type_;
    std::uint32_t quirks_ = 0;

    std::uint64_t blocks_ = 0;
    std::uint32_t block_size_ = 512;
    bool needs_long_commands_ = false;
    bool is_loaded_ = false;
    bool is_write_protected_ = false;
    std::uint16_t changes_ = 0; // of the medium
    int capacity_probes_ = 0;   // in place of an answer to "are you ready"

    bool is_set_up_ = false;
    bool is_stopped_ = false;
    bool has_smart_ = false;
    std::string ata_model_, ata_revision_, ata_serial_;
};
