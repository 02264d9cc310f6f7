#include "drives/alloc/alloc.h"

#include "board/eeprom/eeprom.h"
#include "drives/alloc/internal.h"
#include "drives/scsi/scsi.h"
#include "drives/services/services.h"
#include "drives/setup/setup.h"
#include "fs/api/api.h"
#include "fs/imagedisk/imagedisk.h"
#include "fs/posix/descriptor.h"
#include "fs/testing/fat_disk.h"
#include "fs/tree/tree.h"
#include "fs/update/update.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/timers/timers.h"
#include "tests/support/home.h"
#include "transfer/archive/target.h"
#include "usb/storage/storage.h"

#include <filesystem>
#include <fstream>

#include <gtest/gtest.h>

namespace {

constexpr char usb_file[] = "/SAFE_UPD/hdd0/etc/usb_allocation.dat";
constexpr char drive_file[] = "/SAFE_UPD/hdd0/etc/drv_allocation.dat";

std::string text_of(const char *file) {
    return fs_read_text(file).value_or("nothing");
}

std::string mount_of(const char *device) {
    const auto mounts = fs_get_mount_list(device);
    return mounts.empty() ? "nowhere" : str_lower_copy(mounts.front().mount_point);
}

// One story of a unit: its application drive comes late and names drives that are away.
TEST(Allocation, KeepsWhatIsAway) {
    timer_init();
    testing_fat::register_fat();
    update_fs_register();
    ASSERT_EQ(fs_mount("", "/SAFE_UPD", "UPDATE_FS"), 0);
    strncpy_term(eeprom_boot.appdrive, "hdd0");
    strncpy_term(eeprom_cal.pcb_serial, "K1");
    const test_home home("[drives]\nhdd0 = 64M\n");
    const auto socket = [&](int number) {
        return home.path() + "/usb" + std::to_string(number) + ".img";
    };
    const auto plug_in = [&](int number) {
        std::ofstream(socket(number)).close();
        std::filesystem::resize_file(socket(number), 64 << 20);
    };
    plug_in(0);
    drv_alloc_init();
    usb_storage_start();
    kernel::advance(2000);
    EXPECT_EQ(format_and_mount("DU0", *drv_config_lookup("DU0")), 0);
    EXPECT_EQ(drv_allocate_video("/udd0", 1), -OS_EIO); // what is allocated isn't known yet
    fs_umount("/udd0");
    std::filesystem::rename(socket(0), socket(1));
    kernel::advance(5000);
    EXPECT_EQ(mount_of("DU0A"), "/udd0"); // its name was written all the same

    // The application drive knows of others.
    image_disks_install_all();
    ASSERT_EQ(fs_format("DH0", "FAT", ""), 0);
    ASSERT_EQ(fs_mount("DH0", "/hdd0", "FAT"), 0);
    fs_mkdir_parents(usb_file);
    fs_store_text(usb_file, "/udd1b VIDEO 2\n");
    fs_store_text(drive_file, "/hdd7 VIDEO 1\n/udd3 VIDEO 1\n/etc VIDEO 1\nnonsense\n");
    fs_umount("/hdd0");
    ASSERT_EQ(mount_drive("DH0", *drv_config_lookup("DH0")), 0);
    EXPECT_TRUE(drv_is_allocated_as_video("/hdd7"));
    EXPECT_FALSE(drv_is_allocated_as_video("/udd3"));
    EXPECT_EQ(drv_allocate_video("/udd0", 1), 0);
    EXPECT_EQ(text_of(usb_file), "/udd1b VIDEO 2\n/udd0 VIDEO,NAME 1 K1\n");

    // A full application drive leaves everything as it was.
    posix::unlink("/hdd0/etc/usb_allocation.dat_upd"); // it would have room for a short list
    {
        const posix::descriptor filler("/hdd0/filler", posix::WRONLY | posix::CREAT);
        const std::string piece(1 << 20, 'x');
        for (std::size_t size = piece.size(); size > 0;)
            if (posix::write(filler.fd(), piece.data(), size) != static_cast<int>(size)) size /= 2;
    }
    EXPECT_EQ(drv_free_video("/udd0"), -OS_ENOSPC);
    EXPECT_EQ(drv_reserve_usb("/udd0", "/udd5"), -OS_ENOSPC);
    EXPECT_TRUE(drv_is_allocated_as_video("/udd0"));
    EXPECT_EQ(read_drive_name("DU0"), "/udd0");
    posix::unlink("/hdd0/filler");

    // Another stick takes neither a name that is in use nor one that is somebody's.
    plug_in(0);
    kernel::advance(2000);
    EXPECT_EQ(format_and_mount("DU1", *drv_config_lookup("DU1")), 0);
    EXPECT_EQ(mount_of("DU1A"), "/udd2");
    EXPECT_EQ(drv_first_free_usb(), "/udd2");
    // Nobody gave the first one to video, but it has recordings.
    EXPECT_EQ(drv_free_video("/udd0"), 0);
    drive_calls.has_recordings = [](const char *drive) { return std::string(drive) == "/udd0"; };
    EXPECT_EQ(drv_first_free_usb(), "/udd2");
    strncpy_term(eeprom_boot.appdrive, "udd2");
    EXPECT_EQ(drv_first_free_usb(), "/udd0"); // there is nothing else
    EXPECT_EQ(drv_allocate_video("/udd0", 1), 0);
    // An application drive takes nobody's copies.
    EXPECT_EQ(drv_first_free_usb(), "");
    EXPECT_EQ(archives::drive_archive_root(), "/udd0/arch"); // beside recordings, if need be
    strncpy_term(eeprom_boot.appdrive, "hdd0");
    EXPECT_EQ(drv_reserve_usb("/udd2", "/udd1"), -OS_EEXIST);
    EXPECT_EQ(drv_reserve_usb("/udd2", "/hdd1"), -OS_EINVAL);
    EXPECT_EQ(drv_reserve_usb("/udd2", "/udd2"), 0);
    EXPECT_EQ(drv_reserve_usb("/udd2", ""), 0);

    // What keeps video keeps it under its new name.
    EXPECT_EQ(drv_reserve_usb("/udd0", ""), -OS_EBUSY);
    EXPECT_EQ(drv_reserve_usb("/udd0", "/udd5"), 0);
    EXPECT_EQ(mount_of("DU0A"), "/udd5");
    EXPECT_EQ(text_of(usb_file), "/udd1b VIDEO 2\n/udd5 VIDEO,NAME 1 K1\n");
    EXPECT_EQ(drv_reserve_usb("/udd5", "/udd0"), 0);

    // The unit is exchanged: the list says whose number the site's stick bears.
    const auto plug_in_again = [&] {
        std::filesystem::rename(socket(1), socket(1) + ".out");
        kernel::advance(2000);
        std::filesystem::rename(socket(1) + ".out", socket(1));
        kernel::advance(6000);
    };
    const std::string disk = usb_disk_at("/udd0");
    strncpy_term(eeprom_cal.pcb_serial, "K2");
    plug_in_again();
    EXPECT_EQ(usb_disk_at("/udd0"), disk);
    write_stick_name(disk, {"K3", "/udd0"});
    plug_in_again();
    EXPECT_EQ(usb_disk_at("/udd0"), "") << "a visitor's";
    write_stick_name(disk, {"K1", "/udd0"});
    plug_in_again();
    strncpy_term(eeprom_cal.pcb_serial, "K1");
    // Older firmware noted no numbers.
    fs_store_text(usb_file, "/udd1b VIDEO 2\n/udd0 VIDEO,NAME 1\n");
    fs_umount("/hdd0");
    ASSERT_EQ(mount_drive("DH0", *drv_config_lookup("DH0")), 0);
    EXPECT_EQ(text_of(usb_file), "/udd1b VIDEO 2\n/udd0 VIDEO,NAME 1 K1\n");

    // What can't be read isn't written over.
    posix::unlink(drive_file);
    posix::mkdir("/hdd0/etc/drv_allocation.dat");
    fs_umount("/hdd0");
    ASSERT_EQ(mount_drive("DH0", *drv_config_lookup("DH0")), 0);
    EXPECT_EQ(drv_free_video("/udd0"), -OS_EIO);
    EXPECT_EQ(text_of(usb_file), "/udd1b VIDEO 2\n/udd0 VIDEO,NAME 1 K1\n");
    posix::rmdir("/hdd0/etc/drv_allocation.dat");

    // The next start from a stick, beside one of a visitor in a lower socket.
    const auto start_with = [&](const std::vector<int> &sockets) {
        for (const int each : {0, 1})
            if (std::filesystem::exists(socket(each)))
                std::filesystem::rename(socket(each), socket(each) + ".out");
        kernel::advance(2000);
        drv_delete_alloc_files(); // the list lies on the stick, nobody knows it yet
        for (const int each : sockets) std::filesystem::rename(socket(each) + ".out", socket(each));
    };
    fs_mkdir_parents("/hdd0/frm_data/safevars.sfm");
    fs_store_text("/hdd0/frm_data/safevars.sfm", "frm_write_time=1\r\n");
    fs_mkdir_parents("/udd0/etc/vidcfg/a.ini");
    fs_store_text("/udd0/etc/vidcfg/a.ini", "left by a power cut");
    fs_mkdir_parents("/udd0/frm_data/unfinished");
    for (const char *name : {"unfinished", "safevars.sfm"})
        fs_store_text(std::string("/udd0/frm_data/") + name, "also left");
    fs_mkdir_parents("/hdd0/etc/vidcfg/a.ini");
    fs_store_text("/hdd0/etc/vidcfg/a.ini", "a");
    fs_mkdir_parents("/hdd0/upgrade/a.zip");
    fs_store_text("/hdd0/upgrade/a.zip", "new");
    const auto choose = [](const char *drive) {
        EXPECT_TRUE(drv_choose_application(drive));
        kernel::advance(2000);
    };
    // The unit works on where it is until the drive has everything.
    EXPECT_TRUE(drv_choose_application("udd0"));
    EXPECT_STREQ(eeprom_boot.appdrive, "hdd0");
    fs_store_text("/appdrive/etc/vidcfg/b.ini", "stored meanwhile");
    kernel::advance(2000);
    EXPECT_STREQ(eeprom_boot.appdrive, "udd0");
    EXPECT_FALSE(drv_choose_application("udd9"));
    EXPECT_EQ(text_of("/udd0/etc/vidcfg/a.ini"), "a");
    EXPECT_EQ(text_of("/udd0/etc/vidcfg/b.ini"), "stored meanwhile");
    EXPECT_EQ(text_of("/udd0/upgrade/a.zip"), "new");
    EXPECT_EQ(text_of("/hdd0/upgrade/a.zip"), "nothing");
    // What is set from now on is stored there, and comes back with the former drive.
    fs_store_text("/appdrive/frm_data/safevars.sfm", "frm_write_time=2\r\n");
    EXPECT_EQ(text_of("/udd0/frm_data/safevars.sfm"), "frm_write_time=2\r\n");
    choose("hdd0");
    EXPECT_EQ(text_of("/hdd0/frm_data/safevars.sfm"), "frm_write_time=2\r\n");
    // Another unit's settings wait for the next start.
    fs_store_text("/udd0/frm_data/safevars.sfm", "frm_write_time=3\r\n");
    choose("udd0");
    EXPECT_EQ(text_of("/appdrive/frm_data/safevars.sfm"), "frm_write_time=2\r\n");
    EXPECT_STREQ(eeprom_boot.appdrive, "hdd0");
    EXPECT_STREQ(eeprom_boot_pending.appdrive, "udd0");
    // Unless somebody deletes them before that.
    posix::unlink("/udd0/frm_data/safevars.sfm");
    const std::string partition = usb_disk_at("/udd0") + "A";
    fs_umount("/udd0");
    EXPECT_EQ(mount_drive(partition, *drv_config_lookup(partition)), 0);
    kernel::advance(2000);
    EXPECT_STREQ(eeprom_boot.appdrive, "udd0");
    start_with({0, 1});
    kernel::advance(8000);
    EXPECT_EQ(read_drive_name(usb_disk_at("/udd0")), "/udd0");
    EXPECT_EQ(read_drive_name(usb_disk_at("/udd1")), "");
    // One that replaces a broken one.
    start_with({0});
    kernel::advance(2000);
    EXPECT_EQ(usb_disk_at("/udd0"), "");
    kernel::advance(6000);
    EXPECT_EQ(read_drive_name(usb_disk_at("/udd0")), "");
    // One with the unit's settings was chosen before such sticks had names.
    fs_mkdir_parents("/udd0/frm_data/safevars.sfm");
    fs_store_text("/udd0/frm_data/safevars.sfm", "frm_write_time=1\r\n");
    fs_store_text("/udd0/frm_data/owner.txt", eeprom_cal.machine_serial);
    start_with({0});
    kernel::advance(8000);
    EXPECT_EQ(read_drive_name(usb_disk_at("/udd0")), "/udd0");
    // A blank drive replaces one that has died.
    std::filesystem::rename(socket(0), socket(0) + ".out");
    kernel::advance(2000);
    posix::unlink("/hdd0/frm_data/safevars.sfm");
    choose("hdd0");
    EXPECT_STREQ(eeprom_boot.appdrive, "hdd0");
}

} // namespace
