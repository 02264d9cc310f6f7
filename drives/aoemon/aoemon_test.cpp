#include "drives/aoemon/aoemon.h"

#include "drives/aoe/aoe.h"
#include "drives/aoemon/monitor.h"
#include "fs/devices/devices.h"
#include "fs/fatdrive/fatdrive.h"
#include "fs/posix/posix.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "platform/kernel/kernel.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/in_task.h"

#include <array>
#include <atomic>
#include <cstring>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

constexpr const char *name = "AOE0010A4C3B2E1000A003";
constexpr eeprom_mac other_unit{2, 0, 0, 0, 0, 9};

// A disk in the network, whose shelf forgets the text with every start.
class shelf {
  public:
    shelf() { start(); }
    ~shelf() { stop(); }
    shelf(const shelf &) = delete;
    shelf &operator=(const shelf &) = delete;

    void start() {
        static constexpr blkdev_ops ops{.read = read, .write = write, .ioctl = control};
        text.clear();
        EXPECT_EQ(
            fs_device_install(name, {.type = FS_TYPE_DISK | aoe_attachment, .state = this}, ops),
            0);
        kernel::advance(1000);
    }
    void stop() {
        fs_device_uninstall(name);
        kernel::advance(1000);
    }

    aoe_ownership ownership() const { return aoe_decode(text).value_or(aoe_ownership{}); }
    // Another unit writes, and this one hears of it.
    void set_owner(std::size_t partition, const eeprom_mac &unit) {
        aoe_ownership changed = ownership();
        changed.owners.at(partition) = {1, unit, "\"\x1b[2J"};
        text = aoe_encode(changed);
        kernel::advance(5000);
    }

    std::string text;
    bool loses_answers = false;
    std::vector<char> bytes = std::vector<char>(std::size_t{24} << 20);

  private:
    static shelf &of(dte &device) { return *static_cast<shelf *>(device.info.state); }

    template <typename mover>
    static std::int64_t move(dte &device, std::int64_t offset, std::size_t count, mover moved) {
        const fs_span span = fs_find_span(device, of(device).bytes.size(), 512, offset, count);
        if (span.start >= 0 && span.count > 0)
            moved(&of(device).bytes.at(static_cast<std::size_t>(span.start)), span.count);
        return span.start < 0 ? span.start : static_cast<std::int64_t>(span.count);
    }
    static std::int64_t read(dte &device, std::int64_t offset, std::size_t count, void *buffer,
                             int) {
        return move(device, offset, count,
                    [&](char *at, std::size_t size) { std::memcpy(buffer, at, size); });
    }
    static std::int64_t write(dte &device, std::int64_t offset, std::size_t count,
                              const void *buffer, int) {
        return move(device, offset, count, [&](char *at, std::size_t size) {
            if (buffer != nullptr)
                std::memcpy(at, buffer, size);
            else
                std::memset(at, 0, size);
        });
    }
    static int control(dte &device, std::uint32_t code, void *argument) {
        shelf &own = of(device);
        switch (code) {
        case FS_DEV_READY:
        case FS_DEV_FLUSH:
        case FS_DEV_SYNC: return 0;
        case FS_DEV_READ_CONFIG: *static_cast<std::string *>(argument) = own.text; return 0;
        case FS_DEV_WRITE_CONFIG:
            own.text = *static_cast<std::string *>(argument);
            return own.loses_answers ? -OS_EIO : 0;
        default: {
            const fs_media_info media{fs_window_length(device, own.bytes.size()), 512, 32768,
                                      FS_MEDIA_PRESENT | FS_MEDIA_READABLE | FS_MEDIA_WRITABLE};
            return fs_disk_ioctl(device, code, argument, {own.bytes.size(), media, {}});
        }
        }
    }
};

int ask(const std::function<int()> &request) {
    constexpr int running = 1;
    static std::atomic<int> result;
    static int seconds;
    result = running << 20;
    in_task([request] { result = request(); });
    for (seconds = 0; result == running << 20 && seconds < 120; ++seconds) kernel::advance(1000);
    return result;
}

std::string state_of(int drive) {
    for (const aoe_drive &each : aoe_drives())
        if (each.number == drive) return each.state;
    return "not defined";
}

const std::string &stored_table() {
    return memfs::the_volume().nodes["/appdrive/etc/aoe_partitions.dat"]->data;
}

class AoeMonitor : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        ASSERT_EQ(memfs::mount("/SAFE_UPD"), 0);
        fat_filesys_register();
        eeprom_cal.eth0_mac = {2, 0, 0, 0, 0, 1};
        memfs::the_volume().nodes["/appdrive/etc/aoe_partitions.dat"] =
            std::make_shared<memfs::node>(
                memfs::node{"DE9,0010A4C3B2E1,000B,03,01\nDE64,0010A4C3B2E1,000A,03,00,0000\n"
                            "DE8,0010A4C3B2E1,000A,03,20,0000\nnonsense\n",
                            false});
        aoe_mon_init();
        kernel::advance(1000);
    }
    void SetUp() override {
        ASSERT_EQ(ask([] { return aoe_fdisk(name, 2); }), 0);
    }
    void TearDown() override {
        for (const aoe_drive &each : aoe_drives())
            ask([&] { return aoe_release(each.number, true); });
    }

    shelf disk;
};

TEST_F(AoeMonitor, KeepsRecordingsThroughRestartsOfTheShelf) {
    EXPECT_EQ(state_of(9), "not present on network"); // from the stored table, as the only one
    static std::string kept;                          // on a server
    aoe_keep_claims_with([](const char *, const std::string &text) { kept = text; });
    ASSERT_EQ(ask([] { return aoe_claim(name, 0, -1, false); }), 0);
    EXPECT_EQ(state_of(0), "mounted => /edd0");
    EXPECT_EQ(kept, stored_table());
    ASSERT_EQ(fs_store_text("/edd0/pictures", "of the door"), 0);
    disk.set_owner(1, other_unit);
    EXPECT_EQ(ask([] { return aoe_claim(name, 1, -1, false); }), -OS_EACCES);
    EXPECT_EQ(disk.ownership().owners[1].unit, other_unit);
    EXPECT_EQ(disk.ownership().owners[1].name, "\".[2J");

    // What the other unit wrote never reached the copy on the disk.
    ASSERT_EQ(ask([] { return aoe_claim(name, 0, -1, false); }), 0);
    disk.stop();
    EXPECT_EQ(state_of(0), "not present on network");
    EXPECT_EQ(ask([] { return aoe_release(0, false); }), -OS_ENODEV);
    disk.start();
    EXPECT_EQ(state_of(0), "mounted => /edd0");
    EXPECT_EQ(fs_read_text("/edd0/pictures"), "of the door");
    EXPECT_EQ(disk.ownership().owners[1].unit, other_unit);

    EXPECT_EQ(ask([] { return aoe_release(0, false); }), 0);
    EXPECT_TRUE(disk.ownership().owners[0].is_free());
    EXPECT_EQ(stored_table(), "DE9,0010A4C3B2E1,000B,03,01,0000\n");
}

TEST_F(AoeMonitor, LeavesAPartitionToWhoeverTookIt) {
    ASSERT_EQ(ask([] { return aoe_claim(name, 0, 5, false); }), 5);
    ASSERT_EQ(fs_store_text("/edd5/before", "x"), 0);
    const int file = posix::open("/edd5/open", posix::WRONLY | posix::CREAT);
    ASSERT_EQ(posix::write(file, "what is still in memory", 23), 23);
    const std::vector<char> before = disk.bytes;
    disk.set_owner(0, other_unit);
    EXPECT_EQ(state_of(5), "ownership stolen");
    EXPECT_TRUE(disk.bytes == before);
    posix::close(file);

    // By force it comes back, once the other unit has heard of it.
    std::atomic<int> number{-1};
    in_task([&] { number = aoe_claim(name, 0, 5, true); });
    kernel::advance(18'000);
    EXPECT_EQ(state_of(5), "partition not loaded");
    EXPECT_EQ(disk.ownership().owners[0].unit, eeprom_cal.eth0_mac);
    kernel::advance(5'000);
    EXPECT_EQ(number, 5);
    EXPECT_EQ(fs_read_text("/edd5/before"), "x");

    // Two units that insist don't fight for ever: only a start takes it back.
    disk.set_owner(0, other_unit);
    kernel::advance(60'000);
    EXPECT_EQ(disk.ownership().owners[0].unit, other_unit);
    disk.stop();
    disk.start();
    kernel::advance(25'000);
    EXPECT_EQ(state_of(5), "mounted => /edd5");
}

TEST_F(AoeMonitor, NobodyClaimsWhatItsOwnerStillWrites) {
    const std::function<int()> changes[] = {[] { return aoe_init_config(name); },
                                            [] { return aoe_clear_partition(name, 0); }};
    for (const auto &change : changes) {
        disk.set_owner(0, other_unit);
        std::atomic<int> result{1};
        in_task([&] { result = change(); });
        kernel::advance(18'000);
        EXPECT_LT(ask([] { return aoe_claim(name, 0, -1, false); }), 0);
        kernel::advance(5'000);
        EXPECT_EQ(result, 0);
        EXPECT_EQ(ask([] { return aoe_claim(name, 0, -1, false); }), 0);
    }
}

TEST_F(AoeMonitor, AFormerOwnerHasHisTimeAlsoWhenAnAnswerIsLost) {
    disk.set_owner(0, other_unit);
    disk.loses_answers = true;
    EXPECT_EQ(ask([] { return aoe_claim(name, 0, 4, true); }), -OS_EIO);
    disk.loses_answers = false;
    in_task([] { aoe_claim(name, 0, 4, false); });
    kernel::advance(10'000);
    EXPECT_EQ(state_of(4), "partition not loaded");
    kernel::advance(15'000);
    EXPECT_EQ(state_of(4), "mounted => /edd4");
}

TEST_F(AoeMonitor, IsToldBySettings) {
    const std::string disk_and_partition = "0010A4C3B2E1000A0302";
    std::array<char, 64> now{};
    set_sysvar("aoe_parts_ctrl[7]", (disk_and_partition + "000000000000").c_str());
    kernel::advance(5'000);
    EXPECT_EQ(state_of(7), "mounted => /edd7");
    sv_sysvar_value("aoe_parts_info[7]", now.data(), now.size());
    EXPECT_EQ(now.data(), disk_and_partition + "000F00000000");
    set_sysvar("aoe_parts_ctrl[7]", "00000000000000000000000000000000");
    kernel::advance(5'000);
    EXPECT_EQ(state_of(7), "not defined");
    EXPECT_TRUE(disk.ownership().owners[1].is_free());
}

TEST_F(AoeMonitor, WritesTheCopyOnlyWhereNoFilesAre) {
    for (const std::uint32_t sector : {100U, 2U}) {
        aoe_ownership hostile = disk.ownership();
        hostile.copy_sector = sector;
        disk.text = aoe_encode(hostile);
        const std::vector<char> before = disk.bytes;
        ASSERT_EQ(ask([] { return aoe_clear_partition(name, 0); }), 0);
        const std::size_t at = sector * std::size_t{512};
        EXPECT_EQ(std::memcmp(&disk.bytes[at], "QV_AOE1", 8) == 0, sector == 2);
        EXPECT_TRUE(sector == 2 || disk.bytes == before);
    }
}

TEST_F(AoeMonitor, RefusesWhatNoDiskCanHave) {
    ASSERT_EQ(ask([] { return aoe_claim(name, 0, 9, false); }), 9);
    const struct {
        std::function<int()> request;
        int status;
    } cases[] = {
        {[] { return aoe_claim("DM0", 0, -1, true); }, -OS_EINVAL},
        {[] { return aoe_claim(name, 2, -1, true); }, -OS_EINVAL},
        {[] { return aoe_claim(name, 0, 64, true); }, -OS_EINVAL},
        {[] { return aoe_claim(name, 1, 9, false); }, -OS_EEXIST},
        {[] { return aoe_claim(name, 0, 3, false); }, -OS_EEXIST}, // two would ruin it
        {[] { return aoe_claim("AOE0010A4C3B2E1000A004", 0, -1, false); }, -OS_ENODEV},
        {[] { return aoe_format(-1); }, -OS_EINVAL},
        {[] { return aoe_format(10); }, -OS_ENODEV},
        {[] { return aoe_fdisk("DM0", 1); }, -OS_EINVAL},
        {[] { return aoe_fdisk(name, 32); }, -OS_EINVAL},
    };
    for (const auto &each : cases) EXPECT_EQ(ask(each.request), each.status);
}

} // namespace
