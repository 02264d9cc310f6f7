/*
 * Runs the network boot against a file system in memory and a simulated clock, so that minutes of
 * waiting pass at once. One test lets a thread wait for a name that only the table of hosts can
 * supply; the other counts the uploads of files taken along while form writing is switched off.
 */
#include "net/netboot/netboot.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "net/hosts/hosts.h"
#include "sysvars/forms/forms.h"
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
    // Static, because the task's lambda captures nothing and the flag must outlive this function.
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
    // The wait must hold through 300 steps, and 11 more must do once the table has the name.
    wait(300);
    EXPECT_FALSE(is_known);
    fs_store_text("/mdd0/etc/hosts", "nvr..site 10.0.0.2\n");
    net_hosts_load();
    wait(11);
    EXPECT_TRUE(is_known);
}

// Settings may have to wait for a restart, which a power cut forestalls.
TEST(NetworkBoot, FilesDontWaitForASave) {
    static std::atomic<int> sent{0};
    // Counts the call and still yields 0, the result for success.
    const auto send = [](const char *) { return ++sent * 0; };
    const hw_config_record before = hw_config;
    hw_config.network_boot = hw_config.saves_forms_by_ftp = hw_config.keeps_form_files = true;
    sv_set_form_upload(send);
    netboot_take_along("etc/early", "before settings were read");
    sv_load_master();
    enable_disable_master_formfile_writing(false);
    kernel::advance(1'000);
    // This file was taken along before sv_load_master and must go out all the same.
    EXPECT_EQ(sent, 1);
    netboot_take_along("etc/USER.DB", "dismissed");
    kernel::advance(10'000);
    EXPECT_EQ(sent, 2);
    sv_set_form_upload(nullptr);
    hw_config = before;
}

} // namespace
