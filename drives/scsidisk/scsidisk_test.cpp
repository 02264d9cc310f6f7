#include "drives/scsi/scsi.h"
#include "fs/devices/devices.h"
#include "platform/kernel/kernel.h"
#include "platform/scsi/protocol.h"
#include "runtime/bytes/bytes.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "tests/support/home.h"
#include "usb/storage/storage.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

constexpr std::int64_t mib = 1024 * 1024;

// A disk that says what it likes.
struct odd_disk {
    std::uint32_t last_block = 2047;
    std::uint32_t block_size = 512;
    std::uint64_t long_last_block = 0;
    std::uint32_t protocol = 0;
    const char *product = "ODD";
    // The sense of a command that fails.
    std::function<std::optional<scsi::sense>(std::uint8_t command)> fails =
        [](std::uint8_t) -> std::optional<scsi::sense> { return std::nullopt; };

    int execute(scb &command) {
        std::array<std::uint8_t, 36> answer{};
        const std::uint8_t code = command.command[0];
        if (code == scsi::request_sense) {
            answer[0] = 0x70;
            answer[2] = last.key;
            answer[12] = last.code;
            answer[13] = last.qualifier;
        } else if (const auto why = fails(code)) {
            last = *why;
            command.status = SCB_CHECK;
            return 0;
        } else if (code == scsi::inquiry) {
            std::string_view("TESTMAKE").copy(reinterpret_cast<char *>(&answer[8]), 8);
            std::string_view(product).copy(reinterpret_cast<char *>(&answer[16]), 16);
        } else if (code == scsi::read_capacity_10) {
            bytes::store_be32(&answer[0], last_block);
            bytes::store_be32(&answer[4], block_size);
        } else if (code == scsi::service_action_in_16) {
            bytes::store(&answer[0], long_last_block, std::endian::big);
            bytes::store_be32(&answer[8], block_size);
        }
        command.moved = std::min<std::int32_t>(std::abs(command.length), answer.size());
        if (command.data != nullptr && command.length > 0)
            std::memcpy(command.data, answer.data(), static_cast<std::size_t>(command.moved));
        return 0;
    }
    scsi::sense last{};

    // What the unit sees of it; none when it doesn't take it.
    std::optional<fs_media_info> plug_in() {
        scsi_handle device;
        scsi_bus_record bus;
        bus.interface = 0x40000;
        bus.protocol = protocol;
        bus.execute = [this](scb &each) { return execute(each); };
        if (scsi_device_install(bus, &device) != 0) return std::nullopt;
        fs_media_info media;
        EXPECT_EQ(
            fs_device_ioctl(fs_open_device(fs_device_open("DU0")).get(), FS_DEV_MEDIA, &media), 0);
        scsi_device_remove(device);
        EXPECT_EQ(fs_device_open("DU0"), nullptr);
        return media;
    }
};

// Whatever a disk says, the unit is through with it after a while.
std::optional<fs_media_info> plug_in(odd_disk &disk) {
    timer_init();
    struct {
        odd_disk &disk;
        std::optional<fs_media_info> media;
        std::atomic<bool> is_done{false};
    } work{disk, {}, {}};
    create_task(
        "plug in",
        [](std::intptr_t, void *argument) {
            auto &its = *static_cast<decltype(work) *>(argument);
            its.media = its.disk.plug_in();
            its.is_done = true;
        },
        0, &work, 0, 10);
    for (int second = 0; second < 600 && !work.is_done; ++second) kernel::advance(1000);
    if (!work.is_done) std::abort();
    return work.media;
}

TEST(ScsiDisk, BelievesNoImpossibleSizes) {
    constexpr std::uint32_t most = 0xffffffff;
    const struct {
        odd_disk disk;
        std::uint64_t capacity;
    } cases[] = {
        {{.last_block = 2047}, mib},
        {{.last_block = 2047, .block_size = 4096}, 8 * mib},
        {{.block_size = 0}, 0},
        {{.block_size = 700}, 0},
        {{.block_size = most}, 0},
        {{.last_block = most}, std::uint64_t{512} << 32}, // no host for longer commands
        {{.last_block = most, .long_last_block = (std::uint64_t{1} << 33) - 1, .protocol = 0x10000},
         std::uint64_t{512} << 33},
        {{.last_block = most, .long_last_block = ~std::uint64_t{0}, .protocol = 0x10000}, 0},
        {{.last_block = most, .long_last_block = ~std::uint64_t{0} - 1, .protocol = 0x10000}, 0},
    };
    for (odd_disk disk; const auto &each : cases) {
        disk = each.disk;
        const auto media = plug_in(disk);
        ASSERT_TRUE(media);
        EXPECT_EQ(media->capacity, each.capacity);
        EXPECT_EQ((media->flags & FS_MEDIA_PRESENT) != 0, each.capacity != 0);
    }
}

// What disks complain of for ever doesn't hold the unit up for ever.
TEST(ScsiDisk, ListensToComplaints) {
    constexpr scsi::sense no_medium{2, 0x3a, 0}, changed{6, 0x28, 0}, was_reset{6, 0x29, 0},
        not_ready{2, 4, 0}, spinning_up{2, 4, 1}, defect{4, 0x44, 0}, strange{9, 0x80, 1};
    const auto always = [](const scsi::sense &sense) {
        return [=](std::uint8_t command) {
            return command == scsi::inquiry ? std::nullopt : std::optional(sense);
        };
    };
    const auto when_asked = [](const scsi::sense &sense) {
        return [=](std::uint8_t command) {
            return command == scsi::test_unit_ready ? std::optional(sense) : std::nullopt;
        };
    };
    const auto at_first = [](const scsi::sense &sense) {
        return [=, left = 5](std::uint8_t command) mutable {
            return command == scsi::inquiry || --left < 0 ? std::nullopt : std::optional(sense);
        };
    };
    const struct {
        const char *product;
        decltype(odd_disk::fails) fails;
        bool is_usable;
        bool has_medium;
    } cases[] = {
        {"empty reader", always(no_medium), true, false},
        {"ready lies", when_asked(no_medium), true, true},
        {"spins up", at_first(spinning_up), true, true},
        {"comes up", at_first(was_reset), true, true},
        {"changes for ever", always(changed), true, false},
        {"resets for ever", always(was_reset), true, false},
        {"never ready", always(not_ready), false, false},
        {"broken", always(defect), true, false},
        {"strange", always(strange), false, false},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.product);
        odd_disk disk{.product = each.product, .fails = each.fails};
        const auto media = plug_in(disk);
        EXPECT_EQ(media.has_value(), each.is_usable);
        if (!media) continue;
        EXPECT_EQ((media->flags & FS_MEDIA_PRESENT) != 0, each.has_medium);
    }
}

// The image in the socket, through all layers.
TEST(ScsiDisk, IsPluggedInAndPulledOut) {
    const test_home home;
    const std::string socket = home.path() + "/usb0.img", away = home.path() + "/pocket";
    std::ofstream(socket).close();
    std::filesystem::resize_file(socket, 40 * mib);
    usb_storage_start();
    kernel::advance(2000);
    const std::vector<char> data(33 * mib + 512, 'x'); // more than a command moves
    {
        const fs_open_device disk(fs_device_open("DU0"));
        ASSERT_NE(disk, nullptr);
        EXPECT_EQ(fs_device_write(disk.get(), 7 * mib - 512, data.size(), data.data()),
                  data.size());
        EXPECT_EQ(fs_device_write(disk.get(), 8 * mib, 512, nullptr), 512); // zeros
        std::vector<char> found(data.size());
        EXPECT_EQ(fs_device_read(disk.get(), 40 * mib - 512, 1024, found.data()), 512);
        EXPECT_EQ(fs_device_read(disk.get(), 40 * mib, 512, found.data()), 0);

        std::filesystem::rename(socket, away);
        kernel::advance(2000);
        EXPECT_LT(fs_device_read(disk.get(), 0, 512, found.data()), 0);
        EXPECT_EQ(fs_device_open("DU0"), nullptr);
        std::ifstream(away).seekg(7 * mib - 512).read(found.data(), found.size());
        EXPECT_EQ(std::count(found.begin(), found.end(), '\0'), 512);
        EXPECT_EQ(std::count(found.begin(), found.end(), 'x'), data.size() - 512);
    }
    std::filesystem::rename(away, home.path() + "/usb3.img");
    kernel::advance(2000);
    EXPECT_NE(fs_open_device(fs_device_open("DU0")), nullptr);
    std::filesystem::remove(home.path() + "/usb3.img");
    kernel::advance(2000);
}

// One model is tried once; its quirks go with the application drive.
TEST(ScsiDisk, RemembersQuirks) {
    const auto try_disk = [](const char *product) {
        int tried = 0;
        odd_disk disk{.product = product, .fails = [&](std::uint8_t command) {
                          tried += command == scsi::start_stop_unit;
                          return command == scsi::start_stop_unit
                                     ? std::optional(scsi::invalid_command)
                                     : std::nullopt;
                      }};
        plug_in(disk);
        return tried;
    };
    EXPECT_GT(try_disk("STUBBORN"), 0);
    EXPECT_EQ(try_disk("STUBBORN"), 0);
    EXPECT_GT(try_disk("STUBBORN 2"), 0);
}

// An empty reader refuses to tell whether its medium is protected, which says nothing of others.
TEST(ScsiDisk, AsksForProtectionAfterAnEmptyReader) {
    odd_disk empty{.product = "READER", .fails = [](std::uint8_t command) {
                       return command == scsi::inquiry ? std::nullopt
                                                       : std::optional(scsi::no_medium);
                   }};
    plug_in(empty);
    bool was_asked = false;
    odd_disk disk{.product = "READER",
                  .fails = [&](std::uint8_t command) -> std::optional<scsi::sense> {
                      was_asked = was_asked || command == scsi::mode_sense_6;
                      return std::nullopt;
                  }};
    plug_in(disk);
    EXPECT_TRUE(was_asked);
}

} // namespace
