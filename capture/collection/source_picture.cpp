/*
 * Improves a raw picture in a fixed order: private areas are covered, then live pictures have
 * their noise filtered over time and their two fields blended. Covering comes first, so the filter
 * is only given covered pictures to remember. A failed cover drops the picture, while after a
 * failed filter or blend the work goes on without that step. The settings are looked at anew for
 * each picture, and the filter's memory is kept for each camera.
 */
#include "capture/collection/source_picture.h"

#include "runtime/numbers/numbers.h"
#include "sysvars/registry/sysvars.h"

#include <array>

namespace collecting {

namespace {

sv_word deinterlace{0};
sv_word deinterlace_type{0};
sv_word noise_filter{0};
std::array<sv_word, 2> fisheye_margins{};

const sv_definition settings[] = {
    {"deinterlace_mask", SV_UNSIGNED, &deinterlace, 4, 1, nullptr,
     "Cameras whose full pictures are freed of the combs that movement makes; bit 0 is camera 1"},
    {"deinterlace_type_mask", SV_UNSIGNED, &deinterlace_type, 4, 1, nullptr,
     "How: by blending both fields, or with a bit of 0 by showing one"},
    {"filter_3d_ip_en_mask", SV_UNSIGNED, &noise_filter, 4, 1, nullptr,
     "Cameras whose noise is filtered out over time; bit 0 is camera 1"},
    {"fisheye_mask_width", SV_UNSIGNED | SV_INDEXED | SV_NOT_BUILT, fisheye_margins.data(), 4,
     fisheye_margins.size(), nullptr, "What is covered around a fish-eye's round picture"},
};

// Cameras count from 1 and bits from 0: camera 3 is bit 2, or 0x4.
bool is_set(const sv_word &mask, int camera) {
    return mask32_test_bit(mask, static_cast<unsigned>(camera - 1));
}

std::atomic<cover_source> covers{nullptr};

bool cover(visual_context context, int camera, const image_descriptor &picture) {
    const cover_source find = covers;
    if (find == nullptr) return true;
    constexpr std::uint32_t black = 0x800080;
    const image_cover_mask mask = find(camera, picture.width, picture.height);
    // Null bits mean either that nothing is to be hidden or that the mask had no memory;
    // has_failed tells which, and only the first lets the picture go on.
    if (mask.bits == nullptr) return !mask.has_failed;
    return image_cover(context, picture, mask.bits, mask.stride, black) == 0;
}

// What the filter remembers of a camera.
std::array<image_descriptor *, most_collected_cameras> remembered;

// Null tells the caller to go on with the fresh picture. The image returned still belongs to
// `remembered`, and the camera's next call changes or frees it.
const image_descriptor *filtered(visual_context context, int camera,
                                 const image_descriptor &fresh) {
    image_descriptor *&kept = remembered[camera - 1];
    // Switched off, the filter gives its memory back, and the null left behind makes it begin anew
    // when switched on again.
    if (!is_set(noise_filter, camera)) {
        image_free(std::exchange(kept, nullptr));
        return nullptr;
    }
    // A new size can't be mixed with the old memory, so the filter starts over from a copy of the
    // fresh picture.
    if (kept == nullptr || kept->width != fresh.width || kept->height != fresh.height) {
        image_free(kept);
        kept = image_create(fresh.width, fresh.height, 0, image_format::ycc422i_601);
        // The first picture has none before it.
        if (kept == nullptr || image_scale(context, fresh, *kept) != 0) return nullptr;
    }
    return image_filter_3d(context, fresh, *kept) == 0 ? kept : nullptr;
}

// Half as high, each line made of both fields'.
collected_image *blended(visual_context context, const image_descriptor &picture) {
    collected_image *const made = make_image(picture.width, picture.height / 2);
    // This returns both null and a finished picture; only a failed scaling goes on to the release.
    if (made == nullptr || image_scale(context, picture, made->picture) == 0) return made;
    release_image(made);
    return nullptr;
}

} // namespace

void register_picture_settings() {
    sv_register(SV_IMAGE, settings);
}

// With a deinterlace mask of 0x5 and a type mask of 0x1, camera 1 is blended and camera 3 shows
// one field.
bool takes_one_field(int camera) {
    return is_set(deinterlace, camera) && !is_set(deinterlace_type, camera);
}

source_picture improved_source(visual_context context, const collection &one) {
    const int camera = one.request.camera;
    // From here the image owns the record's buffer, so each way out must pass the image on or
    // release it.
    source_picture source{.image = wrap_buffer(one)};
    image_descriptor &picture = source.image->picture;
    if (!cover(context, camera, picture)) {
        release_image(source.image);
        return {};
    }
    if (one.request.kind != COLLECTION_LIVE) return source;
    if (const image_descriptor *const clean = filtered(context, camera, picture)) {
        // Only the description changes: the image still owns the grabbed buffer and frees it, but
        // its pixels are now the filter's. That is why it is marked as lent.
        picture = *clean;
        source.is_lent = true;
    }
    if (!one.both_fields || !is_set(deinterlace, camera)) return source;
    if (collected_image *const smooth = blended(context, picture)) {
        release_image(source.image);
        // The blended picture has memory of its own, so the mark falls back to false and a stream
        // may take it as it is.
        source = {.image = smooth};
    }
    return source;
}

} // namespace collecting

void img_collection_set_covers(cover_source source) {
    collecting::covers = source;
}

static std::atomic<mask64> covered_cameras{0};

void img_collection_set_covered(int camera, bool is_covered) {
    const mask64 bit = mask64{1} << static_cast<unsigned>(camera - 1);
    // Each change is one atomic step on one bit, so calls for other cameras at the same time
    // aren't lost.
    is_covered ? covered_cameras |= bit : covered_cameras &= ~bit;
}

bool img_collection_is_covered(int camera) {
    return mask64_test_bit(covered_cameras, static_cast<unsigned>(camera - 1));
}
