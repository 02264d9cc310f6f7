// Inside fs/iso9660: a mounted writer and the disc that lies in it at the moment.
#pragma once

#include "fs/iso9660/sectors.h"
#include "runtime/sync/sync.h"

#include <string>
#include <string_view>

namespace iso {

// A place in a directory, from which the next record is read.
struct listing {
    extent directory;
    std::uint32_t position = 0;
};

class volume {
  public:
    explicit volume(dte *device) : device_(device), sectors_(device) {}

    os_mutex lock{"ISO9660"}; // for everything below

    // Finds out which disc there is. 0, or why none can be read.
    int check_disc();
    // Another number for each disc: what was opened on another one is gone.
    std::uint32_t disc_number() const { return disc_number_; }
    std::uint64_t size() const { return std::uint64_t{sector_count_} * sector_size; }
    const extent &root() const { return root_; }

    // 0 with the record, whose name is valid until the next call; -OS_ENOENT, -OS_EIO. `real` gets
    // the path as it stands on the disc.
    int find(std::string_view path, record &found, std::string *real = nullptr);
    // 1 with the next record, 0 at the end.
    int next(listing &place, record &found);
    // Whether a record leads to a directory that lies on the disc.
    bool leads_on(const record &each) const;

    dte *device() const { return device_; }

  private:
    int read_disc(std::uint64_t medium_sectors);
    int find_in(listing &place, std::string_view name, record &found);

    static constexpr int deepest = 10;

    dte *device_;
    sector_cache sectors_;
    bool has_disc_ = false;
    std::uint16_t changes_ = 0; // the drive's count when the disc was seen last
    std::uint32_t disc_number_ = 0;
    std::string identity_; // the descriptor's first sector
    std::uint32_t sector_count_ = 0;
    extent root_;
    std::array<listing, deepest> last_found_; // at each level
};

} // namespace iso
