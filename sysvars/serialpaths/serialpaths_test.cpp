#include "sysvars/serialpaths/serialpaths.h"

#include "board/hwconfig/hwconfig.h"
#include "fs/posix/posix.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"
#include "tests/support/far_end.h"
#include "tests/support/home.h"

#include <gtest/gtest.h>

namespace {

TEST(SerialPaths, LinesGoWhereTheFileSays) {
    const test_home home;
    memfs::mount("/appdrive");
    log_init("/tool/nil");
    const auto ends = start_serial_ports();
    eeprom_default_boot(&eeprom_boot);
    hw_config.debug_port = 2;
    ser_init();
    fs_store_text("/appdrive/etc/paths.ini",
                  "[COM1]\npath1 = /tool/pipe/GPS\n[COM9]\npath1=/x\n[COM3]\n");
    serial_paths_start();
    const int pipe = posix::open("/tool/pipe/gps", posix::RDONLY);
    const auto arrived = [pipe] {
        kernel::advance(3000);
        std::string text(1000, '\0');
        text.resize(
            static_cast<std::size_t>(std::max(posix::read(pipe, text.data(), text.size()), 0)));
        return text;
    };
    EXPECT_EQ(arrived(), "");
    EXPECT_EQ(ser_owner(0), serial_owner::paths);
    EXPECT_EQ(ser_owner(2), serial_owner::nobody);

    ends[0]->give("one\r\n\r\ntw");
    EXPECT_EQ(arrived(), "one\n");
    ends[0]->give("o\nthree");
    EXPECT_EQ(arrived(), "two\n");

    set_sysvar("port_type", "8"); // somebody else's now
    kernel::advance(1000);
    EXPECT_EQ(ser_owner(0), serial_owner::nobody);
    set_sysvar("port_type", "5");
    EXPECT_EQ(arrived(), "");
    EXPECT_EQ(ser_owner(0), serial_owner::paths);

    fs_store_text("/appdrive/etc/paths.ini", "[COM3]\npath1=/appdrive/till.txt\n");
    serial_paths_start();
    kernel::advance(1000);
    memfs::the_volume().writes_left = 0; // its drive is taken out, and is back
    memfs::the_volume().fails_once = true;
    ends[2]->give("four\n");
    kernel::advance(1000);
    EXPECT_EQ(fs_read_text("/appdrive/till.txt"), "four\n");
}

} // namespace
