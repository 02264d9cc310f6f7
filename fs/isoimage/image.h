// Inside fs/isoimage: the tree of a disc's files and folders, and where each of them goes.
#pragma once

#include "fs/isoimage/isoimage.h"

#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

inline constexpr std::uint32_t iso_sector = 2048;
constexpr std::uint32_t iso_sectors(std::uint64_t bytes) {
    return static_cast<std::uint32_t>((bytes + iso_sector - 1) / iso_sector);
}

struct iso_node {
    std::string name; // as it stands on the disc: "README.TXT;1"
    iso_node *parent = nullptr;
    std::uint32_t time = 0; // seconds since 1970 of the local figures, as all files have them
    std::uint32_t size = 0; // bytes; of a folder once it is laid out

    bool is_folder = false;
    // In the order of the disc.
    std::map<std::string, std::unique_ptr<iso_node>, std::less<>> entries;
    std::uint64_t record_bytes = 0; // of all entries

    std::string source;
    bool is_source_ours = false; // and deleted with the image

    // Set by the burn.
    std::uint32_t first_sector = 0;
    std::uint16_t folder_number = 0;
};

struct iso_image {
    std::string volume;          // 32 characters
    std::uint32_t capacity = 0;  // sectors
    std::string temporary_drive; // "/HDD0"
    iso_node root;
    int files = 0;
    int folders = 0;
    std::uint32_t path_table_bytes = 0;
    std::uint64_t data_sectors = 0; // of files and folders
    std::atomic<std::int32_t> burn_progress{0};
    std::atomic<std::int32_t> verify_progress{0};

    std::uint64_t used_sectors() const;
};

// ---------------------------------------------------------------- the layout

// Zeros at both ends, and the two descriptors behind those at the beginning.
inline constexpr std::uint32_t iso_system_sectors = 16;
inline constexpr std::uint32_t iso_first_table = iso_system_sectors + 2;
inline constexpr std::uint32_t iso_tail_sectors = 16;

struct iso_layout {
    std::vector<iso_node *> folders; // in the order of the path tables
    std::uint32_t table_sectors = 0; // of each of the two tables
    std::uint32_t sectors = 0;       // with the tail
};
iso_layout iso_lay_out(iso_image &image);

// ---------------------------------------------------------------- records

std::uint32_t iso_record_length(std::string_view name);
// A folder's path table record.
std::uint32_t iso_table_record_length(std::string_view name);

// Calls `work(file)` for every file until one answers something else than 0, which is returned.
template <typename operation> int iso_for_each_file(iso_node &folder, operation work) {
    for (const auto &[name, each] : folder.entries) {
        const int status = each->is_folder ? iso_for_each_file(*each, work) : work(*each);
        if (status != 0) return status;
    }
    return 0;
}
