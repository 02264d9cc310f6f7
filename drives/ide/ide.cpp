/*
 * Finds out what kind of drive answers on an IDE bus and hands it to the disk driver or, for a
 * disc writer, to the SCSI device manager. ide_device_install stores the bus record first, because
 * commands go through its execute; find_kind then has the drive identify itself, which chooses the
 * driver and fills in the identity. ide_device_is_same asks again later and compares. Once
 * ide_device_remove has set is_removed, ide_host_execute refuses further commands.
 */
#include "drives/ide/ide.h"

#include "drives/ata/ata.h"
#include "drives/ide/atapi.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <utility>

struct ide_device {
    ide_bus_record bus;
    ide_identity identity;
    // Null for a disk, and the code below tells the two kinds apart by that. The SCSI side holds
    // this device in turn, so the two keep each other alive until ide_device_remove clears it.
    scsi_handle packet_device; // for a drive that takes packets
    std::atomic<bool> is_removed{false};
};

namespace {

enum class drive_kind { none, disk, takes_packets };

// What a drive says about itself: 256 words.
class identify_data {
  public:
    void *data() { return bytes_.data(); }
    std::size_t size() const { return bytes_.size(); }
    unsigned word(unsigned n) const { return bytes::load_le16(&bytes_[std::size_t{n} * 2]); }
    std::uint64_t words(unsigned first, unsigned count) const {
        // The lowest word comes first in the data, so this starts with the last: 0x5678 followed
        // by 0x1234 gives 0x12345678.
        std::uint64_t value = 0;
        while (count-- > 0) value = value << 16 | word(first + count);
        return value;
    }
    // The first character of each word stands in its upper byte.
    std::string text(unsigned first, unsigned last) const {
        // 0x4142 gives "AB". Bytes that can't be printed, zeros too, become spaces, so that the
        // trim at the end removes either kind of padding.
        std::string found;
        for (unsigned n = first; n <= last; ++n)
            for (const unsigned character : {word(n) >> 8, word(n) & 0xff})
                found += character >= ' ' && character < 0x7f ? static_cast<char>(character) : ' ';
        return std::string(str_trim(found));
    }

  private:
    std::array<std::uint8_t, 512> bytes_{};
};

int identify(ide_device &device, std::uint8_t command, std::uint32_t timeout_ms,
             identify_data &found, icb &asked) {
    // A retry mustn't start with what the last try left behind.
    asked = {};
    asked.request.command = command;
    asked.request.count = 1; // shelves want to know how many sectors come back
    asked.data = found.data();
    asked.length = static_cast<std::int64_t>(found.size());
    asked.timeout_ms = timeout_ms;
    return ide_host_execute(device, asked);
}

// Its result doesn't matter: the drive goes on as it was.
void set_transfer_mode(ide_device &device, unsigned mode) {
    icb wanted;
    wanted.request.command = ATA_SET_FEATURES;
    wanted.request.features = 3;
    wanted.request.count = static_cast<std::uint16_t>(mode);
    ide_host_execute(device, wanted);
}

// The mask mustn't be 0, which would wrap to the largest unsigned number; both callers test for
// that.
unsigned highest_bit(unsigned mask) {
    return static_cast<unsigned>(std::bit_width(mask)) - 1;
}

void set_pio_mode(ide_device &device, const identify_data &found) {
    // Bit 0 is PIO mode 3 and bit 1 is mode 4, so 3 gives 0x0B + 1 = 0x0C, which asks for mode 4.
    // Bit 1 of word 53 tells whether this word is valid.
    const unsigned modes = found.word(64) & 3;
    if ((found.word(53) & 2) != 0 && modes != 0)
        set_transfer_mode(device, 0x0B + highest_bit(modes));
}

void set_dma_mode(ide_device &device, const identify_data &found) {
    // One bit for each Ultra DMA mode: 0x3F has bit 5 as its highest and gives 0x45. Here bit 2 of
    // word 53 tells whether the word is valid.
    const unsigned modes = found.word(88) & 0xff;
    if ((found.word(53) & 4) != 0 && modes != 0)
        set_transfer_mode(device, 0x40 + highest_bit(modes));
}

ide_identity identity_in(const identify_data &found) {
    // Decides where the size stands: in words 100 to 103, or in words 60 and 61.
    const bool has_48_bit = (found.word(83) & 0x400) != 0;
    return {
        .is_removable = (found.word(0) & 0x80) != 0,
        .has_smart = (found.word(82) & 1) != 0,
        .has_48_bit = has_48_bit,
        // No more than its addresses reach.
        .sectors = has_48_bit ? std::min(found.words(100, 4), std::uint64_t{1} << 48)
                              : std::min(found.words(60, 2), std::uint64_t{1} << 28),
        .serial = found.text(10, 19),
        .revision = found.text(23, 26),
        .model = found.text(27, 46),
    };
}

void take_identity(ide_device &device, const identify_data &found) {
    device.identity = identity_in(found);
    log_printf(LOG_DEBUG,
               "IDE_DEVMGR: serial_no = '%s'\nIDE_DEVMGR: revision = '%s'\n"
               "IDE_DEVMGR: model_no = '%s'\n",
               device.identity.serial.c_str(), device.identity.revision.c_str(),
               device.identity.model.c_str());
}

// What the registers hold after a drive has refused to be a disk.
drive_kind check_signature(const ide_device &device, const ata_registers &answer) {
    constexpr unsigned atapi = 0xEB14;
    // Takes the middle and high bytes of the address: 0xEB1401 gives 0xEB14.
    const auto sign = static_cast<unsigned>(answer.address >> 8 & 0xffff);
    log_printf(LOG_DEBUG, "IDE_DEVMGR: Bus %d drive %d check_signature, sig = %X, %X\n",
               device.bus.bus, device.bus.id, answer.command, sign);
    return sign == atapi ? drive_kind::takes_packets : drive_kind::none;
}

drive_kind set_up_disk(ide_device &device, const identify_data &found) {
    log_printf(LOG_DEBUG, "IDE_DEVMGR: Bus %d drive %d, device type = ATA\n", device.bus.bus,
               device.bus.id);
    take_identity(device, found);
    set_pio_mode(device, found);
    set_dma_mode(device, found);
    return drive_kind::disk;
}

// A drive that starts is busy, or says nothing, for a while.
drive_kind find_kind(ide_device &device, identify_data &found) {
    constexpr std::uint64_t patience = 15'000;
    const int bus = device.bus.bus;
    const int id = device.bus.id;
    // Busy and timeout go round again, anything else decides at once. The time is looked at after
    // a try, so there is at least one, and the last may run past the limit.
    for (const std::uint64_t begin = timer_get_ticks64();;) {
        icb asked;
        const int status = identify(device, ATA_IDENTIFY, 2000, found, asked);
        if (status != 0) {
            log_printf(LOG_DEBUG, "IDE_DEVMGR: Bus %d drive %d, no device\n", bus, id);
            return drive_kind::none;
        }
        if (asked.status == ICB_GOOD) {
            constexpr unsigned compact_flash = 0x848A;
            const unsigned kind = found.word(0);
            // A set top bit means that this is no ATA disk, except for CompactFlash cards, whose
            // 0x848A has it too.
            if ((kind & 0x8000) == 0 || kind == compact_flash) return set_up_disk(device, found);
            log_printf(LOG_DEBUG, "IDE_DEVMGR: Bus %d drive %d not ATA, try ATAPI\n", bus, id);
            return drive_kind::takes_packets;
        }
        if (asked.status == ICB_DEVICE_ERROR) return check_signature(device, asked.answer);
        if (asked.status != ICB_BUSY && asked.status != ICB_TIMEOUT) {
            log_printf(LOG_DEBUG, "IDE_DEVMGR: Bus %d drive %d, bus error\n", bus, id);
            return drive_kind::none;
        }
        log_printf(LOG_DEBUG, "IDE_DEVMGR: Bus %d drive %d, %s\n", bus, id,
                   asked.status == ICB_BUSY ? "busy" : "timeout");
        if (timer_get_ticks64() - begin >= patience) return drive_kind::none;
        OS_SLEEP(os_ticks_per_second());
    }
}

int install_packet_device(const ide_handle &device) {
    constexpr unsigned disc_writer = 5;
    const int bus = device->bus.bus;
    const int id = device->bus.id;
    identify_data found;
    icb asked;
    if (identify(*device, ATA_IDENTIFY_PACKET, 20'000, found, asked) != 0 ||
        asked.status != ICB_GOOD) {
        log_printf(LOG_DEBUG, "IDE_DEVMGR: Bus %d drive %d, identify packet device fails\n", bus,
                   id);
        return -OS_ENODEV;
    }
    const unsigned kind = found.word(0);
    // The top two bits must be binary 10 for a packet drive, and bits 8 to 12 hold the device
    // type: 0x8580 gives 2 and 5 and passes.
    if (kind >> 14 != 2 || (kind >> 8 & 0x1f) != disc_writer) {
        log_printf(LOG_DEBUG, "IDE_DEVMGR: Bus %d drive %d, unknown device type\n", bus, id);
        return -OS_ENODEV;
    }
    log_printf(LOG_DEBUG, "IDE_DEVMGR: Bus %d drive %d, device type = ATAPI\n", bus, id);
    take_identity(*device, found);
    set_pio_mode(*device, found);
    return atapi_install(device, &device->packet_device);
}

int install_driver(const ide_handle &device) {
    identify_data found;
    switch (find_kind(*device, found)) {
    case drive_kind::disk: return ata_disk_install(device);
    case drive_kind::takes_packets: return install_packet_device(device);
    case drive_kind::none: break;
    }
    return -OS_ENODEV;
}

} // namespace

int ide_device_install(const ide_bus_record &bus, ide_handle *device) {
    auto found = std::make_shared<ide_device>();
    found->bus = bus;
    const int status = install_driver(found);
    // On failure the caller's handle stays as it was.
    if (status == 0) *device = std::move(found);
    return status;
}

void ide_device_remove(const ide_handle &device) {
    // A second call finds the flag set and does nothing. It is set before the driver is removed,
    // so commands sent during the removal get -OS_ENXIO.
    if (device->is_removed.exchange(true)) return;
    log_printf(LOG_DEBUG, "IDE_DEVMGR: Removing IDE device bus %d id %d\n", device->bus.bus,
               device->bus.id);
    // The SCSI device holds this one.
    if (const scsi_handle packet_device = std::exchange(device->packet_device, nullptr))
        scsi_device_remove(packet_device);
    else
        ata_disk_remove(device);
}

bool ide_device_is_same(ide_device &device) {
    identify_data found;
    icb asked;
    const bool is_disk = device.packet_device == nullptr;
    // Asks with the command for the kind that was installed. A drive that refuses it has at least
    // answered, and counts as another one below; one that is busy or silent proves nothing.
    if (identify(device, is_disk ? ATA_IDENTIFY : ATA_IDENTIFY_PACKET, 2000, found, asked) != 0 ||
        (asked.status != ICB_GOOD && asked.status != ICB_DEVICE_ERROR))
        return true; // nobody else, as far as anybody can tell
    const ide_identity now = identity_in(found);
    const ide_identity &then = device.identity;
    // The status comes first, since after a refusal there is no identity to compare.
    return asked.status == ICB_GOOD && now.sectors == then.sectors && now.serial == then.serial &&
           now.model == then.model;
}

const ide_identity &ide_identity_of(const ide_device &device) {
    return device.identity;
}

const ide_bus_record &ide_bus_of(const ide_device &device) {
    return device.bus;
}

int ide_host_execute(ide_device &device, icb &command) {
    // Tested before the command starts; one that is already running isn't stopped by the flag.
    return device.is_removed ? -OS_ENXIO : device.bus.execute(command);
}
