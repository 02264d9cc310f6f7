#pragma once

#include "analytics/privmask/pbm.h"
#include "capture/collection/img_collection.h"

#include <memory>

namespace privacy_masks {

inline constexpr int most_masks = 32;

std::string file_name(int camera); // "bg_mask_1.pbm"

using shared_mask = std::shared_ptr<const pbm_bitmap>;
// Both cover the camera. Whether the one of a card that wasn't in since the start is newer than the
// unit's, nobody can tell.
struct present_masks {
    shared_mask own;
    shared_mask brought;

    bool operator==(const present_masks &) const = default;
};
present_masks present(int camera);

// From the next picture on, and after every restart. 0, or -1 when it can't be stored: then the
// mask stays as it was.
int change(int camera, const pbm_bitmap &mask);
int remove(int camera);

// What covers a picture of that size. For "imgcollp", which is done with one when it asks for the
// next.
image_cover_mask cover_of(int camera, int width, int height);

void add_pages();

} // namespace privacy_masks
