// Inside fs/isoimage: the bytes of a disc that aren't in any file.
#pragma once

#include "fs/isoimage/image.h"
#include "fs/isoimage/stream.h"

// When the disc is burnt, on the clocks on the wall.
struct iso_date {
    std::int64_t seconds = 0;
    std::int32_t utc_offset = 0;
};

int iso_write_descriptors(disc_stream &disc, const iso_image &image, const iso_layout &layout,
                          const iso_date &now);
int iso_write_path_tables(disc_stream &disc, const iso_layout &layout);
int iso_write_folder(disc_stream &disc, const iso_node &folder, std::int32_t utc_offset);
