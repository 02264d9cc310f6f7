// Inside fs/api: the tables of mounts and of open files.
#pragma once

#include "fs/api/api.h"
#include "fs/api/hold_count.h"
#include "fs/paths/names.h"

#include "runtime/sync/guarded.h"

#include <array>
#include <memory>

// ---------------------------------------------------------------- mounts

inline constexpr std::size_t fs_most_mounts = 256;

// Every call to the driver is counted, so that an unmount can wait until none runs.
struct mount_entry : mte {
    hold_count calls; // opened by a successful mount
    os_sem idle;      // posted when the last call leaves a closed mount
    char thread[os_name_size] = {};
    std::int64_t mounted = 0; // seconds since 1970
    std::atomic<std::int64_t> last_reference{0};

    void leave() {
        if (calls.leave()) os_sem_post(&idle);
    }
    void wait_until_idle() {
        while (!calls.is_idle()) OS_SEM_WAIT(&idle);
    }
};

using mount_table = fs_name_map<std::shared_ptr<mount_entry>>;
os_guarded<mount_table> &fs_mounts();

// A call to a mount's driver. Empty when no mount covers the path.
class mount_call {
  public:
    explicit mount_call(std::string_view normalised_path);
    ~mount_call() {
        if (mount_ != nullptr) mount_->leave();
    }
    mount_call(const mount_call &) = delete;
    mount_call &operator=(const mount_call &) = delete;

    explicit operator bool() const { return mount_ != nullptr; }
    const std::shared_ptr<mount_entry> &mount() const { return mount_; }
    const fs_ops &ops() const { return mount_->type->ops; }
    // What the driver gets: the path behind the mount point, without a '/' at its end.
    const char *rest() const { return rest_.c_str(); }

  private:
    std::shared_ptr<mount_entry> mount_;
    std::string rest_;
};

// Whether the file calls may be used here and now.
bool fs_is_ready();

// ---------------------------------------------------------------- open files

inline constexpr std::size_t fs_most_files = 2048;

struct file_entry : fte {
    hold_count users; // open while the descriptor is valid
    std::atomic<bool> driver_has_it{false};
    std::shared_ptr<mount_entry> lies_on;
    bool is_directory = false;
    int index = 0;
    char thread[os_name_size] = {};
    std::int64_t opened = 0; // seconds since 1970
    std::atomic<std::int64_t> last_reference{0};
    std::atomic<std::uint64_t> bytes{0};
};

std::array<file_entry, fs_most_files> &fs_files();

// The lowest free entry, held by the caller and not yet open; null when all are taken.
file_entry *fs_take_file(const std::shared_ptr<mount_entry> &mount, const char *path,
                         bool is_directory);
// Lets go of an entry; the last one to leave a closed file frees it.
void fs_leave_file(file_entry &file);
// Hands the file back to its driver, unless somebody has done so already.
int fs_close_driver_file(file_entry &file);

// Closes whatever is open on a mount that takes no more calls.
void fs_close_files_of(const mount_entry &mount);
