/*
 * Hands out the entries of the fixed file table and takes them back. An entry is taken closed and
 * filled in, then opened by the caller; it returns to the table when the last user leaves it after
 * a close. The driver's own close is kept apart from that, so that an unmount can give files back
 * to the driver while their descriptors stay taken.
 */
#include "fs/api/tables.h"

#include "runtime/text/text.h"

#include <bit>
#include <ctime>

namespace {

constexpr std::size_t bits = 64;

// One bit for each taken entry. Without a lock, since files are let go of in destructors.
std::array<std::atomic<std::uint64_t>, fs_most_files / bits> taken;

// -1 when all are taken.
int take_lowest() {
    for (std::size_t i = 0; i < taken.size(); ++i) {
        std::uint64_t word = taken[i];
        while (~word != 0) {
            // The lowest clear bit: 0b0111 gives 3. When another thread changes the word first,
            // the exchange reloads it and the search goes on from there.
            const int bit = std::countr_one(word);
            if (taken[i].compare_exchange_weak(word, word | std::uint64_t{1} << bit))
                return static_cast<int>(i * bits) + bit;
        }
    }
    return -1;
}

void give_back(int index) {
    const auto place = static_cast<std::size_t>(index);
    taken[place / bits] &= ~(std::uint64_t{1} << place % bits);
}

constexpr fs_file_ops no_file_ops{};
constexpr fs_dir_ops no_dir_ops{};

} // namespace

std::array<file_entry, fs_most_files> &fs_files() {
    static std::array<file_entry, fs_most_files> the_files;
    return the_files;
}

file_entry *fs_take_file(const std::shared_ptr<mount_entry> &mount, const char *path,
                         bool is_directory) {
    const int index = take_lowest();
    if (index < 0) return nullptr;
    file_entry &file = fs_files()[static_cast<std::size_t>(index)];
    file.state = nullptr;
    file.number = 0;
    file.position = 0;
    file.ops = &no_file_ops;
    file.dir_ops = &no_dir_ops;
    file.invalidated = false;
    file.open_flags = 0;
    file.mount = mount.get();
    file.lies_on = mount;
    file.path = path;
    file.is_directory = is_directory;
    file.index = index;
    strncpy_term(file.thread, os_thread_current_name());
    file.opened = file.last_reference = std::time(nullptr);
    file.bytes = 0;
    // Counts the caller as a user while enter() still refuses others, so that nobody works on a
    // half-filled entry.
    file.users.enter_closed();
    return &file;
}

void fs_leave_file(file_entry &file) {
    if (!file.users.leave()) return;
    // Before the bit is cleared, as from then on another thread may fill this entry.
    file.lies_on.reset();
    give_back(file.index);
}

int fs_close_driver_file(file_entry &file) {
    // The exchange lets one caller through, so an unmount and a close that meet here reach the
    // driver once.
    if (!file.driver_has_it.exchange(false)) return 0;
    return file.is_directory ? file.dir_ops->close(file) : file.ops->close(file);
}

void fs_close_files_of(const mount_entry &mount) {
    for (file_entry &file : fs_files()) {
        if (!file.users.enter()) continue;
        if (file.mount == &mount) {
            fs_close_driver_file(file);
            file.invalidated = true;
        }
        fs_leave_file(file);
    }
}
