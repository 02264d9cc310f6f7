#include "drives/ide/ide.h"

#include "fs/devices/devices.h"
#include "runtime/bytes/bytes.h"
#include "runtime/timers/timers.h"
#include "tests/support/in_task.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace {

struct drive {
    const char *what;
    int starts_after; // seconds, in which it says nothing
    int refusal;      // a status: it is no disk
    std::uint64_t signature;
    std::uint16_t disk_kind;
    std::uint16_t packet_kind;
    bool is_disk;
    bool gets_packets;
};

int execute(const drive &own, std::int64_t age_ms, bool &got_packet, icb &command) {
    const bool is_packet_question = command.request.command == ATA_IDENTIFY_PACKET;
    if (command.request.command == ATA_PACKET) {
        got_packet = true;
        if (command.length > 0) *static_cast<std::uint8_t *>(command.data) = 5; // a disc writer
    }
    if (command.request.command != ATA_IDENTIFY && !is_packet_question) return 0;
    if (age_ms < own.starts_after * 1000) {
        command.status = ICB_TIMEOUT;
        return 0;
    }
    auto *const data = static_cast<std::uint8_t *>(command.data);
    bytes::store_le16(data, is_packet_question ? own.packet_kind : own.disk_kind);
    bytes::store_le32(data + 60 * 2, 1000); // sectors
    std::copy_n("aKtr o", 6, data + 27 * 2);
    if (!is_packet_question) command.status = own.refusal;
    command.answer.address = own.signature;
    return 0;
}

TEST(Ide, FindsOutWhatADriveIs) {
    timer_init();
    constexpr std::uint64_t takes_packets = 0xEB1400;
    constexpr std::uint16_t disc_writer = 0x8580;
    constexpr std::uint16_t tape = 0x8180;
    const drive drives[] = {
        {"a disk", 0, 0, 0, 0x40, 0, true, false},
        {"a disk that starts", 12, 0, 0, 0x40, 0, true, false},
        {"one that never does", 60, 0, 0, 0x40, 0, false, false},
        {"a memory card", 0, 0, 0, 0x848A, 0, true, false},
        {"a disc writer", 0, ICB_DEVICE_ERROR, takes_packets, 0, disc_writer, false, true},
        {"one that answers as a disk", 0, 0, 0, 0x8580, disc_writer, false, true},
        {"a tape drive", 0, ICB_DEVICE_ERROR, takes_packets, 0, tape, false, false},
        {"something else", 0, ICB_DEVICE_ERROR, 0x3C00, 0, disc_writer, false, false},
    };
    for (const drive &each : drives) {
        SCOPED_TRACE(each.what);
        const std::int64_t begin = kernel::now_ms();
        bool got_packet = false;
        ide_bus_record bus;
        bus.device_name = "ATA0";
        bus.execute = [&](icb &command) {
            return execute(each, kernel::now_ms() - begin, got_packet, command);
        };
        ide_handle found;
        bool is_over = false;
        in_task([&] {
            ide_device_install(bus, &found);
            is_over = true;
        });
        while (!is_over) kernel::advance(1000);
        EXPECT_LE(kernel::now_ms() - begin, 17'000);
        EXPECT_EQ(got_packet, each.gets_packets);
        const fs_open_device disk(fs_device_open("ATA0"));
        EXPECT_EQ(disk != nullptr, each.is_disk);
        fs_device_identity identity;
        if (disk != nullptr) fs_device_ioctl(disk.get(), FS_DEV_IDENTITY, &identity);
        EXPECT_STREQ(identity.product, each.is_disk ? "Karto" : "");
        if (found != nullptr) ide_device_remove(found);
        EXPECT_EQ(fs_device_open("ATA0"), nullptr);
    }
}

} // namespace
