// What the console can do with drives and the files on them.
#include "cmd/builtin/commands.h"

#include "board/systemstate/systemstate.h"
#include "cmd/engmode/engmode.h"
#include "cmd/filecmd/drives.h"
#include "cmd/filecmd/filecmd.h"
#include "fs/fatdrive/fatdrive.h"
#include "fs/posix/descriptor.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "store/check/check.h"

#include <algorithm>
#include <array>
#include <string>
#include <vector>

namespace {

// The restart countdown of safe mode stands still meanwhile.
class long_operation {
  public:
    long_operation() { safe_mode_pause(true); }
    ~long_operation() { safe_mode_pause(false); }
    long_operation(const long_operation &) = delete;
    long_operation &operator=(const long_operation &) = delete;
};

void print_restart_hint() {
    tn_printf("The system must be re-started to record again\r\n");
}

} // namespace

void stop_recording(const char *reason) {
    set_system_up_state(SYSTEM_STOPPING, reason);
    OS_SLEEP(os_ticks_per_second());
    tn_printf("Video recording stopped (%s)\r\n", reason);
}

int check_drive(tn_session *session) {
    const auto words = split_words(session->line);
    if (words.size() < 2) {
        tn_printf("Usage: chkdsk /hdd0\r\n       chkdsk /udd0\r\n");
        return 0;
    }
    const std::string device = find_device(words[1]);
    if (device.empty()) {
        tn_printf("%s not recognised as device name or mount name\r\n", words[1].c_str());
        return 0;
    }
    const long_operation runs;
    stop_recording("Command line chkdsk");
    if (const int status = init_checkdisk(device.c_str(), OS_THREAD_STDOUT_GET()); status != 0)
        tn_printf("The check of %s failed (%d)\r\n", device.c_str(), status);
    print_restart_hint();
    return 0;
}

int rebuild_video(tn_session *session) {
    const auto words = split_words(session->line);
    if (words.size() < 2) {
        tn_printf("Usage: rebuild /hdd0\r\n       rebuild /udd0\r\n"
                  "       rebuild /hdd0 -t (test only flag)\r\n");
        return 0;
    }
    const std::string drive = (words[1].front() == '/' ? "" : "/") + words[1];
    if (!has_recordings(drive.c_str())) {
        tn_printf("There are no recordings on %s\r\n", drive.c_str());
        return 0;
    }
    const bool only_tests = words.size() > 2 && words[2] == "-t";
    const long_operation runs;
    if (!only_tests) stop_recording("Command line rebuild");
    const int found = do_rebuild(drive.c_str(), only_tests ? "-t" : "-p");
    if (found < 0)
        tn_printf("PAR File missmatch unable to rebuild\r\n");
    else if (found == 0 && only_tests)
        tn_printf("rebuild not required\r\n");
    if (!only_tests) print_restart_hint();
    return 0;
}

// ---------------------------------------------------------------- questions

namespace {

// By its mount's name or its own; empty when there is none.
std::string device_called(const std::string &name) {
    for (const fs_mount_record &each : fs_get_mount_list())
        if (stricmp(each.mount_point, name) == 0) return each.device;
    for (const fs_device_record &each : devices_with_partitions(any_storage))
        if (stricmp(each.name, name) == 0) return each.name;
    return {};
}

} // namespace

int print_drive(tn_session *session) {
    const auto words = split_words(session->line);
    if (words.size() < 2) {
        tn_printf("Usage: driveinfo devname\r\n"
                  "Eg: driveinfo /HDD0\r\n"
                  "or: driveinfo DU0A\r\n"
                  "Drive should be specified by mount name eg. /HDD0 or device name eg. DU0A\r\n");
        return 0;
    }
    const std::string device = device_called(words[1]);
    std::array<char, os_name_size> disk{};
    if (device.empty() || fs_get_phys_devname(device.c_str(), disk.data()) != 0) {
        tn_printf("Drive %s not found\r\n", words[1].c_str());
        return 0;
    }
    int status = 0;
    const fs_open_device open(fs_device_open(disk.data(), &status));
    fs_device_identity identity;
    fs_media_info media;
    if (open != nullptr) status = fs_device_ioctl(open.get(), FS_DEV_MEDIA, &media);
    if (status != 0) {
        tn_printf("Unable to open device %s, %s\n", disk.data(), os_error_text(-status));
        return 0;
    }
    fs_device_ioctl(open.get(), FS_DEV_IDENTITY, &identity); // a RAM disk has none
    tn_printf("Disk drive summary for drive %s\r\n", words[1].c_str());
    tn_printf("Mount name : %s\r\n", mounted_at(device).c_str());
    tn_printf("Device name : %s\r\n", device.c_str());
    tn_printf("Drive model : %s %s\r\n", identity.vendor, identity.product);
    tn_printf("Drive revision no : %s \r\n", identity.revision);
    tn_printf("Drive serial no : %s \r\n", identity.serial);
    tn_printf("Drive capacity : %dGB\r\n", static_cast<int>(media.capacity >> 30));
    tn_printf("Bytes per sector : %u\r\n", media.block_size);
    return 0;
}

int print_extents(tn_session *session) {
    const auto words = split_words(session->line);
    if (words.size() < 2) {
        tn_printf("Usage: fsextents <file>\r\n");
        return 0;
    }
    const posix::descriptor file(words[1], posix::RDONLY);
    std::vector<fs_region> regions(1024);
    fs_free_list list{.regions = regions.data(), .capacity = regions.size()};
    const int count =
        file ? posix::fcntl(file.fd(), FS_FILE_EXTENTS, reinterpret_cast<std::intptr_t>(&list))
             : -1;
    if (count < 0) {
        tn_printf("No extents of %s, %s\r\n", words[1].c_str(),
                  os_error_text(file ? os_error() : -file.error()));
        return 0;
    }
    const auto found = static_cast<std::size_t>(count);
    for (std::size_t i = 0; i < std::min(found, regions.size()); ++i)
        tn_printf("%zu: %llu (%llu bytes)\r\n", i,
                  static_cast<unsigned long long>(regions[i].address),
                  static_cast<unsigned long long>(regions[i].length));
    if (found > regions.size()) tn_printf("and %zu more\r\n", found - regions.size());
    return 0;
}
