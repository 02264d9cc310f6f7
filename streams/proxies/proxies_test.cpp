#include "streams/proxies/proxies.h"

#include "alarms/sql/sql.h"
#include "board/eeprom/eeprom.h"
#include "fs/testing/cut_disk.h"
#include "store/testing/recording.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/in_task.h"

#include <cstring>

#include <gtest/gtest.h>

namespace {

int count_rows(void *, int, char **, char **) {
    return 0;
}

void change(const std::string &query) {
    in_task([&] {
        EXPECT_EQ(sqlite_local_query("ombrixtv.sql", query, count_rows, nullptr), 0) << query;
    });
}

int find(int camera, bool live, obx_proxy_detail *found) {
    int result = 0;
    in_task([&] { result = obx_proxy_camera_get(camera, live, found); });
    return result;
}

TEST(Proxies, CamerasStandInTheDatabase) {
    const testing_fat::cut_disk disk{8 << 20};
    ASSERT_TRUE(testing_store::mount_new_drive());
    std::strcpy(eeprom_boot.appdrive, "hdd0");
    sqlite_query_init();
    obx_proxy_init();
    change("CREATE TABLE devices (device_id, device_controller_id, device_zeroconf, "
           "device_address, device_web_port)");
    change("CREATE TABLE cameras (camera_logical_chan, camera_phys_chan, device_id, "
           "camera_live_id, camera_replay_id)");
    change("INSERT INTO devices VALUES (1, -1, '', '', 80), (7, 1, '169.254.1.7', '10.0.0.7', 81), "
           "(8, 1, '169.254.1.8', NULL, 80)");
    change("INSERT INTO cameras VALUES (0, 2, 1, 7, 8), (5, NULL, 1, 8, 8), (6, 0, 99, 7, 7), "
           "(5000, 0, 1, 7, 7)");

    obx_proxy_detail found;
    EXPECT_EQ(find(1, true, &found), -1) << "nothing is passed on";
    set_sysvar("obx_proxy_mode", "3");
    ASSERT_EQ(find(1, true, &found), 0);
    EXPECT_EQ(obx_proxy_address(found), "10.0.0.7");
    EXPECT_EQ(found.device_web_port, 81);
    ASSERT_EQ(find(1, false, &found), 0);
    EXPECT_EQ(obx_proxy_address(found), "169.254.1.8") << "recorded elsewhere, no other address";
    ASSERT_EQ(find(6, true, &found), 0);
    EXPECT_EQ(find(7, true, &found), -1) << "of another unit";

    change("ALTER TABLE cameras ADD COLUMN camera_device_id");
    change("INSERT INTO cameras VALUES (0, 3, 8, 8, 8, -1), (1, 3, 8, NULL, NULL, -1)");
    set_sysvar("obx_database_updated", "1");
    ASSERT_EQ(find(2, true, &found), 0) << "only its device lists it";
    EXPECT_EQ(obx_proxy_address(found), "169.254.1.8");
    EXPECT_EQ(found.camera_phys_chan, 3);
    ASSERT_EQ(find(1, true, &found), 0);
    EXPECT_EQ(obx_proxy_address(found), "10.0.0.7") << "its device's list comes second";

    change("DELETE FROM cameras");
    EXPECT_EQ(find(1, true, &found), 0) << "nobody said that it changed";
    set_sysvar("obx_database_updated", "2");
    EXPECT_EQ(find(1, true, &found), -1);
    fs_umount("/HDD0");
}

} // namespace
