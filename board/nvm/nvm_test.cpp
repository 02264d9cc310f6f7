/*
 * Runs the record functions on a simulated memory device whose power can fail at a chosen byte.
 * The fixture puts that one device into nvm_devices, and each test calls nvm_start() when it wants
 * the directory loaded. One test cuts a replacing write at each possible byte and reads back what
 * survived; the other goes through the error codes.
 */
#include "board/nvm/nvm.h"

#include <array>
#include <cstring>
#include <string>

#include <gtest/gtest.h>

namespace {

// A memory that can lose its power after some number of written bytes.
struct memory {
    std::array<std::uint8_t, 1000> bytes{};
    int power = 1'000'000;

    static int write(void *user, std::uint32_t offset, const void *data, std::size_t length) {
        auto &self = *static_cast<memory *>(user);
        for (std::size_t n = 0; n < length; ++n) {
            // Each byte costs one unit of power, so a write can stop halfway with its first bytes
            // already stored.
            if (self.power-- <= 0) return -1;
            self.bytes.at(offset + n) = static_cast<const std::uint8_t *>(data)[n];
        }
        return 0;
    }
    static int fill(void *user, std::uint32_t offset, std::uint8_t value, std::size_t length) {
        // Filling goes through write() byte by byte, so it uses up power and can be cut as well.
        for (std::size_t n = 0; n < length; ++n)
            if (write(user, offset + static_cast<std::uint32_t>(n), &value, 1) != 0) return -1;
        return 0;
    }
    static int read(void *user, std::uint32_t offset, void *data, std::size_t length) {
        std::memcpy(data, &static_cast<memory *>(user)->bytes.at(offset), length);
        return 0;
    }
};

// Gives the record's text or, on failure, the error number as text, so that one comparison covers
// both: a missing entry reads as "-10".
std::string read(const char *name) {
    std::string text(200, 0);
    const int count = nvm_file_read(text.data(), name, 5);
    return count < 0 ? std::to_string(count) : text.substr(0, static_cast<std::size_t>(count));
}

struct Nvm : testing::Test {
    memory chip;
    std::array<nvm_device, 1> devices = {
        {{"eeprom0", 3, 150, 20, memory::write, memory::read, memory::fill, &chip}}};
    void SetUp() override { nvm_devices = devices; }
    // The devices go away with the fixture, so the span must not outlast it.
    void TearDown() override { nvm_devices = {}; }
};

TEST_F(Nvm, AnyCutLeavesTheOldRecordOrTheNewOne) {
    // The replacing write takes 5 bytes of data, 145 of filling, 8 for the entry and 1 to clear
    // the old one, 159 in all. Powers 0 to 158 cut it at each of them, and the last three let it
    // finish.
    for (int power = 0; power < 162; ++power) {
        chip = {};
        ASSERT_EQ(nvm_start(devices[0]), 0);
        nvm_file_write("older", "eeprom0:other", 5);
        nvm_file_write("old..", "eeprom0:dmsd_1p", 5);
        nvm_file_write("other", "eeprom0:other",
                       5); // the free slot comes before the old record now
        chip.power = power;
        const int written = nvm_file_write("new..", "EEPROM0:DMSD_1P", 5);
        chip.power = 1000;
        // Reading the directory again stands for the restart: what counts is what reached the
        // device, not the copy in memory.
        ASSERT_EQ(nvm_start(devices[0]), 0);
        const std::string found = read("eeprom0:dmsd_1p");
        ASSERT_TRUE(found == "old.." || found == "new..") << power << ' ' << found;
        ASSERT_TRUE(written < 0 || found == "new..") << power;
        ASSERT_EQ(read("eeprom0:other"), "other");
    }
}

TEST_F(Nvm, SaysWhatIsWrong) {
    // Nothing has called nvm_start() for this device yet, so its directory is empty.
    EXPECT_EQ(read("eeprom0:a"), std::to_string(NVM_NOT_READY));
    ASSERT_EQ(nvm_start(devices[0]), 0);
    const std::pair<const char *, int> cases[] = {
        {"eeprom1:a", NVM_NO_DEVICE}, {"eeprom0", NVM_EMPTY_NAME}, {":a", NVM_EMPTY_NAME},
        {"", NVM_EMPTY_NAME},         {"eeprom0:a", NVM_NO_ENTRY}, {nullptr, NVM_BAD_ARGUMENT}};
    for (const auto &[name, error] : cases) EXPECT_EQ(read(name), std::to_string(error));
    for (const char *name : {"eeprom0:a", "eeprom0:b", "eeprom0:c"})
        EXPECT_EQ(nvm_file_write("12345", name, 5), 5);
    EXPECT_EQ(nvm_file_write("12345", "eeprom0:d", 5), NVM_FULL);
    // The slots end at byte 502, so a change in byte 999 touches no record.
    chip.bytes.back() = 1;
    chip.bytes[20 + 8 + 3 * 8 + 149] = 1; // the last byte of the first slot
    // Only 5 bytes are asked for, yet the changed byte 149 of the slot is noticed, since the
    // checksum covers the filling too.
    EXPECT_EQ(read("eeprom0:a"), std::to_string(NVM_BAD_CHECKSUM));
    nvm_devices = {};
    EXPECT_EQ(read("eeprom0:b"), std::to_string(NVM_NO_DEVICE));
}

} // namespace
