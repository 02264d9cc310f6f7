#include "usb/bridges/bridges.h"

#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "runtime/bytes/bytes.h"

#include <gtest/gtest.h>

namespace {

std::string firmware(std::size_t size, std::uint32_t count) {
    std::string file(size, '\0');
    const auto put = [&](std::size_t at, std::uint32_t word) {
        bytes::store_be32(reinterpret_cast<std::uint8_t *>(&file[0x8000 + at]), word);
    };
    put(0, 0x4D555358);
    put(8, 0x4000);
    put(12, count);
    return file;
}

TEST(BridgeFirmware, OnlyAFileOfItsKindIsTaken) {
    constexpr std::size_t least = 32'820;
    constexpr std::uint32_t count = (least - 0x4000) / 4;
    const struct {
        const char *what;
        std::string file;
        int result;
    } cases[] = {
        {"good", firmware(least, count), 0},
        {"too small", firmware(least - 1, count), 203},
        {"of another length", firmware(least, count + 1), 203},
        {"anything", std::string(least, 'x'), 203},
    };
    ASSERT_EQ(memfs::mount("/mdd0"), 0);
    EXPECT_EQ(oxu310x_firmware_file_set("/mdd0/bridge.pfi"), 2);
    for (const auto &each : cases) {
        ASSERT_EQ(fs_store_text("/mdd0/bridge.pfi", each.file), 0);
        EXPECT_EQ(oxu310x_firmware_file_set("/mdd0/bridge.pfi"), each.result) << each.what;
    }
    EXPECT_EQ(oxu310x_firmware_file_set(nullptr), 0);
}

} // namespace
