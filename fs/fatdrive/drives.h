// The engine's records: the mounted volumes, open files and open directories, with who took them,
// and the semaphore that each drive's operations run under.
#pragma once

#include "fs/fat/figure.h"
#include "fs/fat/volume.h"
#include "fs/posix/posix.h"
#include "runtime/sync/guarded.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>

struct fte;

namespace fat {

// Holds a drive for one operation, which isn't cut short when somebody cancels the thread: the
// drive's tables would stay half changed.
class drive_hold {
  public:
    explicit drive_hold(int number);
    explicit drive_hold(const volume &drive) : drive_hold(drive.number) {}
    // Others use the drive while this work is done.
    template <typename work> void without(work aside) {
        os_sem_post(&gate_);
        aside();
        OS_SEM_WAIT(&gate_);
    }

  private:
    kernel::cancel_hold finish_;
    os_sem &gate_;
    os_sem_guard guard_;
};

// ---------------------------------------------------------------- records

struct taken_record {
    bool taken = false;
    std::array<char, os_name_size> thread{};
    figure since; // seconds
    figure last_used;

    void mark_taken();
    void mark_used();
};

struct drive_record : taken_record {
    std::unique_ptr<volume> drive;
};

// Sharing bits beside the open flags.
inline constexpr int open_exclusive = 0x40000000; // nobody else at the same time
inline constexpr int open_single_writer = static_cast<int>(0x80000000);

constexpr bool may_write(int flags) {
    return (flags & posix::WRONLY) != 0;
}

struct open_file : taken_record {
    volume *drive = nullptr;
    node *file = nullptr;
    int flags = 0;
    std::uint32_t position = 0;
    std::string path;
    figure bytes;
};

struct directory_stream : taken_record {
    volume *drive = nullptr;
    cluster start = 0;
    std::uint32_t next = 0; // slot
    std::string pattern = "*.*";
    std::string path;
};

// A fixed number of records. The search begins behind the one that was taken last, so that a number
// isn't used again at once.
template <typename record, std::size_t size> class record_pool {
  public:
    // Null when all are taken.
    record *take() {
        for (std::size_t tries = 0; tries < size; ++tries) {
            record &next = records_[next_++ % size];
            if (next.taken) continue;
            next = {};
            next.mark_taken();
            return &next;
        }
        return nullptr;
    }
    void give_back(record &returned) { returned = {}; }

    std::size_t index_of(const record &one) const {
        return static_cast<std::size_t>(&one - records_.data());
    }
    std::size_t used() const {
        return static_cast<std::size_t>(std::ranges::count(records_, true, &record::taken));
    }
    auto begin() { return records_.begin(); }
    auto end() { return records_.end(); }
    auto begin() const { return records_.begin(); }
    auto end() const { return records_.end(); }
    static constexpr std::size_t count() { return size; }

  private:
    std::array<record, size> records_{};
    std::size_t next_ = 0;
};

struct engine_records {
    record_pool<drive_record, 64> drives;
    record_pool<open_file, 512> files;
    record_pool<directory_stream, 256> streams;
};

// Under "FS CRIT", which nobody holds while waiting for a drive.
os_guarded<engine_records> &records();

// Creates the semaphores, the first time. 1, or 0 when they can't be had.
int rtfs_engine_start();

// Null with the reason in `status`: -OS_EBUSY when the device has a volume already, -OS_ENFILE when
// all 64 are taken.
volume *take_drive(dte *device, int &status);
// The drive is held, so that whoever holds it finds it whole or not at all.
void give_back_drive(volume &drive);
// The number of the volume on a device, -1 when there is none.
int find_drive(const char *device_name);
// Null when the drive that is held has gone.
volume *drive_with(int number);

// Null when all 512, or 256, are taken.
open_file *take_file(std::string path, int flags);
void give_back_file(open_file &file);
directory_stream *take_stream(std::string path);
void give_back_stream(directory_stream &stream);

// How a file is open, by anybody.
struct sharing {
    bool writer = false;
    bool single_writer = false;
    bool exclusive = false;
};
sharing sharing_of(const volume &drive, const node &file);
bool is_being_listed(const volume &drive, cluster start);

void rtfs_resources_dump(std::FILE *stream);

} // namespace fat
