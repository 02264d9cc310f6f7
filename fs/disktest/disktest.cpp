/*
 * Runs the disk test in the background, one task for each file system reported as mounted.
 * Starting registers a mount monitor for one kind of disk; its callback creates the tasks. Halting
 * removes the monitors and raises a counter that the tasks compare with the value they were given.
 */
#include "fs/disktest/disktest.h"

#include "fs/api/api.h"
#include "fs/disktest/internal.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

#include <array>
#include <memory>
#include <string>

namespace {

struct disk_class {
    const char *pattern;
    const char *name;
};
// The order is the interface: number 1 picks the first entry.
constexpr std::array classes{disk_class{"/hdd*", "HDD"}, disk_class{"/mdd*", "MDD"},
                             disk_class{"/udd*", "UDD"}, disk_class{"/idd*", "IDD"}};

// Goes up with every halt. A task that began before one ends.
std::atomic<unsigned> halts{0};

void test_main(std::intptr_t begun, void *argument) {
    // The task owns the string from here and frees it at its end.
    const std::unique_ptr<std::string> mount_point(static_cast<std::string *>(argument));
    log_printf(LOG_DEBUG, "DISK_TEST: Starting test task for filesystem %s\n",
               mount_point->c_str());
    OS_SLEEP(200); // the disk settles
    disk_test_run(*mount_point, [begun] { return halts != static_cast<unsigned>(begun); });
}

void on_mount(const fs_mount_record &mount, bool mounted) {
    log_printf(LOG_DEBUG, "DISK_TEST: file system %s %s from %s\n", mount.mount_point.c_str(),
               mounted ? "mounted" : "unmounted", mount.device.c_str());
    if (!mounted) return;
    auto own = std::make_unique<std::string>(mount.mount_point);
    const std::string name = *own + "_TEST";
    // The counter is read now, not when the task first runs, so a halt during its opening sleep is
    // noticed too. If no task could be made, the string is freed here.
    if (create_task(name.c_str(), test_main, halts, own.get(), 16 * 1024, 10) != nullptr)
        static_cast<void>(own.release()); // the task's
}

} // namespace

void disk_test_start(int disk_class) {
    if (disk_class < 1 || disk_class > static_cast<int>(classes.size())) return;
    const auto &chosen = classes[static_cast<std::size_t>(disk_class - 1)];
    log_printf(LOG_DEBUG, "DISK_TEST: start file read/write test for drives /%sx\n", chosen.name);
    fs_mount_monitor(on_mount, nullptr, chosen.pattern, nullptr, true);
}

void disk_test_stop() {
    log_printf(LOG_DEBUG, "DISK_TEST: halt file read/write test for all drives\n");
    // A kind that was started several times has several registrations, so each is removed until
    // none is found.
    for (const auto &each : classes)
        while (fs_mount_monitor(on_mount, nullptr, each.pattern, nullptr, false) == 0) {
        }
    // Raised last: a task created while the monitors were being removed still carries the old
    // number and ends. Raised first, it would let such a task run on.
    ++halts;
}
