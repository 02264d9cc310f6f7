// The raw picture of a collection, made better before it is scaled: privacy areas covered, noise
// and the combs of interlaced movement taken out, as users set it.
#pragma once

#include "capture/collection/internal.h"

namespace collecting {

void register_picture_settings();

// Whether pictures of that camera are made of one field only.
bool takes_one_field(int camera);

// For the thread "imgcollp" alone.
struct source_picture {
    // One use for the caller; null when private areas couldn't be covered.
    collected_image *image = nullptr;
    // The next picture of the camera is written over it: it may only be scaled.
    bool is_lent = false;
};
source_picture improved_source(visual_context context, const collection &one);

} // namespace collecting
