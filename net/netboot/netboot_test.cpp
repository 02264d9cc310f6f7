#include "net/netboot/netboot.h"

#include "board/eeprom/eeprom.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "net/hosts/hosts.h"
#include "tests/support/in_task.h"

#include <atomic>
#include <cstring>

#include <gtest/gtest.h>

namespace {

TEST(NetworkBoot, WaitsUntilTheServersNameIsKnown) {
    memfs::mount("/mdd0");
    std::strcpy(eeprom_boot.appdrive, "mdd0");
    std::strcpy(eeprom_boot.nvrdrive, "mdd0");
    // No name server is asked for such a name, so that only the table of hosts may know it.
    fs_store_text("/mdd0/etc/servers.ini", "[ftp]\nserver = nvr..site\n");
    static std::atomic<bool> is_known{false};
    in_task([] {
        ASSERT_EQ(netboot_parse(), 0);
        netboot_wait_for_name();
        is_known = true;
    });
    const auto wait = [](int seconds) {
        for (int i = 0; i < seconds && !is_known; ++i) {
            kernel::advance(1000);
            kernel::settle();
        }
    };
    wait(300);
    EXPECT_FALSE(is_known);
    fs_store_text("/mdd0/etc/hosts", "nvr..site 10.0.0.2\n");
    net_hosts_load();
    wait(11);
    EXPECT_TRUE(is_known);
}

} // namespace
