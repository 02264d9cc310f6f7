// The unit loses its power at any moment, again and again. This program starts itself as the unit,
// kills it, and starts it again on the same drive.
#include "fs/api/api.h"
#include "fs/fatdrive/fatdrive.h"
#include "fs/imagedisk/imagedisk.h"
#include "fs/paths/paths.h"
#include "fs/update/update.h"
#include "sysvars/forms/files.h"
#include "sysvars/forms/forms.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/home.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <random>
#include <string>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// Checks that settings survive sudden kills. The test makes one disk image for each unit, then in
// every round starts a process on each image, waits until it has loaded and checked its settings,
// and kills it after a short random delay. A unit keeps storing a rising number in eight elements
// until it dies. Counters in a mapped file outlive the processes and carry the findings back to
// the test, which judges them after the last round.
constexpr char home_variable[] = "KARTO_POWER_CUT_HOME";
constexpr int units = 8; // at once, each on a drive of its own
constexpr int cuts = 25; // of each
constexpr int ms_between_sets = 200;
// Two seconds of the units' own time: 2000 / 200 = 10 sets.
constexpr int most_sets_lost = 2000 / ms_between_sets;

// What the units and their killer share.
struct notes {
    std::atomic<int> starts;
    std::atomic<int> last_set;
    std::atomic<int> torn;
    std::atomic<int> too_old;
    std::atomic<int> oldest;
};

notes &shared_notes(const std::string &home) {
    const int file = open((home + "/notes").c_str(), O_RDWR | O_CREAT, 0600);
    // A new file is filled with zeros, while on later starts the size is already right and the
    // counts stay. The mapping remains valid after the file is closed.
    if (file < 0 || ftruncate(file, sizeof(notes)) != 0) std::abort();
    void *page = mmap(nullptr, sizeof(notes), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (page == MAP_FAILED) std::abort();
    close(file);
    return *static_cast<notes *>(page);
}

void look_at(const std::int32_t (&eight)[8], notes &note) {
    if (std::ranges::count(eight, eight[0]) != 8) ++note.torn;
    // With 57 set last, a loaded 47 has lost 10 and passes, but 46 is too old. A negative result
    // means a value that was never noted as set.
    const int lost = note.last_set - eight[0];
    if (lost > most_sets_lost || lost < 0) ++note.too_old;
    note.oldest = std::max<int>(note.oldest, lost);
    // Counted last, because the killer waits for this number and must find the other results
    // already in place.
    ++note.starts;
}

// A new disk is formatted.
bool mount_drives(const std::string &image) {
    fat_filesys_register();
    // Formatting is tried only after mounting has failed, so the settings outlast a restart. A
    // disk too damaged to mount would come up with zeros, which look_at counts as too old once
    // more than 10 sets were made.
    return update_fs_register() >= 0 && image_disk_install("DI0", image) >= 0 &&
           (fs_mount("DI0", "/HDD0", "FAT") >= 0 ||
            (fs_format("DI0", "FAT", "TEST") >= 0 && fs_mount("DI0", "/HDD0", "FAT") >= 0)) &&
           fs_mount("", "/SAFE_UPD", "UPDATE_FS") >= 0 && fs_set_logname("/appdrive", "/HDD0") >= 0;
}

[[noreturn]] void run_unit(const std::string &home) {
    notes &note = shared_notes(home);
    static std::int32_t eight[8];
    if (!mount_drives(home + "/disk")) std::abort();
    // The variable exists before the load, so that the stored values have somewhere to go when
    // look_at reads the array.
    sv_create_sysvar("eight", SV_SIGNED | SV_INDEXED, eight, 4, 8, nullptr, nullptr);
    sv_load_master();
    look_at(eight, note);
    for (int value = eight[0] + 1;; ++value) {
        std::string text = std::to_string(value);
        // Each pass doubles the list: "7" becomes "7,7", then four and finally eight equal values,
        // so any mixture of two sets shows as unequal elements.
        for (int i = 0; i < 3; ++i) text += "," + text;
        // Noted before the set, so that a kill between the two counts as one lost set and not as a
        // value from nowhere.
        note.last_set = value;
        set_sysvar_changed("eight", text.c_str());
        // Time stands still while the form is being written.
        for (int ms = 0; ms < ms_between_sets; ms += 10) {
            kernel::advance(10);
            const auto nobody_writes = forms::master().lock();
        }
    }
}

pid_t start_unit(const std::string &home) {
    const pid_t unit = fork();
    if (unit != 0) return unit;
    prctl(PR_SET_PDEATHSIG, SIGKILL); // a test that is stopped leaves no unit running
    setenv(home_variable, home.c_str(), 1);
    freopen("/dev/null", "w", stdout);
    freopen("/dev/null", "w", stderr);
    // The new image starts with fresh memory, as after a power cut, and the variable set above
    // leads it into run_unit.
    execl("/proc/self/exe", "unit", "--gtest_filter=PowerCut.*", nullptr);
    _exit(127);
}

// Until it has looked at its settings; false when it ended.
bool await_start(pid_t unit, const notes &note, int starts) {
    while (note.starts < starts) {
        // Zero means that the unit still runs. Anything else ends the wait, which would otherwise
        // go on for ever after a crash.
        if (waitpid(unit, nullptr, WNOHANG) != 0) return false;
        usleep(100);
    }
    return true;
}

TEST(PowerCut, SettingsAreWholeAndRecentAfterEachStart) {
    if (const char *home = std::getenv(home_variable)) run_unit(home);

    const test_home own;
    std::vector<std::string> homes;
    std::vector<notes *> notes_of;
    for (int i = 0; i < units; ++i) {
        homes.push_back(own.path() + "/unit" + std::to_string(i));
        std::filesystem::create_directory(homes.back());
        std::ofstream(homes.back() + "/disk");
        std::filesystem::resize_file(homes.back() + "/disk", 64 << 20);
        notes_of.push_back(&shared_notes(homes.back()));
    }
    std::mt19937 random(7);
    const kernel::outside_kernel waiting_for_processes;
    for (int cut = 1; cut <= cuts; ++cut) {
        std::vector<pid_t> running;
        for (const std::string &home : homes) running.push_back(start_unit(home));
        // The starts add up over all rounds, so in round 3 each unit must reach 3.
        for (std::size_t i = 0; i < units; ++i)
            ASSERT_TRUE(await_start(running[i], *notes_of[i], cut));
        for (const pid_t unit : running) {
            usleep(random() % 5'000); // the power fails at a random moment
            kill(unit, SIGKILL);
            // The old process must be gone before the next round opens the same image.
            waitpid(unit, nullptr, 0);
        }
    }
    int oldest = 0;
    int sets = 0;
    for (const notes *note : notes_of) {
        EXPECT_EQ(note->torn, 0);
        EXPECT_EQ(note->too_old, 0);
        // With 10 sets or fewer, a unit that always loaded zeros would still pass the age check.
        EXPECT_GT(note->last_set, most_sets_lost) << "nothing was stored";
        oldest = std::max<int>(oldest, note->oldest);
        sets += note->last_set;
    }
    std::printf("%d power cuts, %d sets, at most %d ms lost\n", units * cuts, sets,
                oldest * ms_between_sets);
}

} // namespace
