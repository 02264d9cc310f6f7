// A mounted FAT volume: its device, its table, the directories in memory and the entries in use.
// Whoever calls anything here holds the drive (drives.h).
#pragma once

#include "fs/fat/chain.h"
#include "fs/fat/directory.h"
#include "fs/fat/space.h"

#include <cstdint>
#include <memory>
#include <string_view>
#include <unordered_map>

struct mte;

namespace fat {

// An entry in use, shared by everybody who has the file open.
struct node {
    cluster parent = 0; // the directory's start
    std::uint32_t slot = 0;
    std::uint32_t size = 0;
    chain clusters;
    int users = 0;
    bool changed = false; // size or chain differ from the entry on the medium
    bool lost = false;    // the checker removed the entry
};

// Why a volume counts as in use. Whoever mounts it after a power cut runs the checker then, which
// takes back what belongs to nobody.
enum unfinished_work : unsigned {
    work_found = 1, // at the mount; the checker didn't get to its end
    work_moving = 2,
    work_growing = 4,
    work_freeing = 8,
    work_asked = 16, // by a service, for its own work
};

class volume {
  public:
    volume(int drive_number, dte *device) : number(drive_number), disk(device) {}

    const int number;
    medium disk;
    boot_record boot;
    layout where;
    fat_table table;
    free_space space{disk, table};

    bool mounted = false;
    bool write_protected = false;
    std::uint64_t media_size = 0;
    std::uint16_t media_changes = 0;
    unsigned unfinished = 0; // unfinished_work, as the medium's mark says

    std::uint32_t clusters_for(std::uint64_t size) const {
        return static_cast<std::uint32_t>((size + where.cluster_bytes() - 1) /
                                          where.cluster_bytes());
    }

    // The directory that begins at this cluster, 0 or the root's own for the root. Valid until the
    // operation ends. Null with the reason in `status`.
    directory *open_directory(cluster start, int &status);
    // The directory that a path leads to: -OS_ENOENT when something on the way is missing,
    // -OS_ENOTDIR when it isn't a directory.
    directory *find_directory(std::string_view path, int &status);

    node &use(directory &parent, const entry &named);
    void release(node &used);
    // Null when nobody has it open.
    node *in_use(cluster parent, std::uint32_t slot);
    void moved(cluster parent, std::uint32_t slot, cluster new_parent, std::uint32_t new_slot);
    auto &nodes() { return nodes_; }

    // A directory that was deleted.
    void drop_directory(cluster start);
    // Between operations: gives memory back when the directories take too much.
    void tidy();
    // A directory couldn't be written: what it holds in memory isn't true.
    void distrust_directories() { distrusted_ = true; }
    // What is on the medium as well is read again when it is needed.
    void drop_unchanged();
    // The medium may have changed below: everything is read again. Entries in use are looked up
    // anew, and marked as lost when they are gone.
    void forget();

  private:
    static std::uint64_t key(cluster parent, std::uint32_t slot) {
        return std::uint64_t{parent} << 32 | slot;
    }
    void drop_directories();
    void set_up(node &used, slot own) const;
    bool look_up_again(node &used);

    struct held_directory {
        std::unique_ptr<directory> contents;
        std::size_t memory = 0; // when it was opened last; it grows with every new name
    };
    std::unordered_map<cluster, held_directory> directories_;
    std::size_t directory_memory_ = 0; // of all of them
    bool distrusted_ = false;
    std::unordered_map<std::uint64_t, node> nodes_;
};

// Run at the start of every operation: is this still the medium that was mounted? Sets the volume
// up on first use. 0, -OS_ENXIO, -OS_ENOMEDIUM, -OS_EBADFORMAT or -OS_EMEDIACHANGED.
int rtfs_check_drive(volume &drive);
// The boot sector and where it says that everything lies.
int read_boot(volume &drive);
// Reads it and everything that follows from it.
int _rtfs_dskinit(volume &drive);

} // namespace fat
