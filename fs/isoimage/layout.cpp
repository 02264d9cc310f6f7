/*
 * Works out how long the folders are and at which sector each folder and file begins. iso_lay_out
 * goes through the tree level by level, places the folders behind the path tables, then the files,
 * and adds the tail. It relies on path_table_bytes and the sizes of the files, and leaves its
 * results in the nodes.
 */
#include "fs/isoimage/image.h"

std::uint32_t iso_record_length(std::string_view name) {
    const auto length = static_cast<std::uint32_t>(33 + name.size());
    // Lengths are even: "README.TXT;1" gives 33 + 12 = 45, so 46.
    return length + length % 2;
}

std::uint32_t iso_table_record_length(std::string_view name) {
    const auto length = static_cast<std::uint32_t>(8 + name.size());
    return length + length % 2;
}

namespace {

// Whole sectors: a record that doesn't fit into the rest of one begins the next.
std::uint32_t folder_size(const iso_node &folder) {
    std::uint32_t end = 2 * iso_record_length("."); // for itself and its parent
    for (const auto &[name, each] : folder.entries) {
        const std::uint32_t length = iso_record_length(name);
        // With end at 2,000 a record of 78 bytes would reach 2,078, so it begins at 2,048.
        if (end % iso_sector + length > iso_sector) end = iso_sectors(end) * iso_sector;
        end += length;
    }
    return iso_sectors(end) * iso_sector;
}

} // namespace

iso_layout iso_lay_out(iso_image &image) {
    iso_layout layout;
    layout.table_sectors = iso_sectors(image.path_table_bytes);
    layout.sectors = iso_first_table + 2 * layout.table_sectors;
    const auto place = [&](iso_node &each) {
        each.first_sector = layout.sectors;
        layout.sectors += iso_sectors(each.size);
    };
    layout.folders.push_back(&image.root);
    // By index, since push_back may move the elements.
    for (std::size_t i = 0; i < layout.folders.size(); ++i) { // it grows meanwhile
        iso_node &folder = *layout.folders[i];
        folder.folder_number = static_cast<std::uint16_t>(i + 1);
        folder.size = folder_size(folder);
        place(folder);
        for (const auto &[name, each] : folder.entries)
            if (each->is_folder) layout.folders.push_back(each.get());
    }
    // An empty file takes no sector and shares its first_sector with whatever comes next.
    for (const iso_node *folder : layout.folders)
        for (const auto &[name, each] : folder->entries)
            if (!each->is_folder) place(*each);
    layout.sectors += iso_tail_sectors;
    return layout;
}
