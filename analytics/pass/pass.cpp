/*
 * Turns one camera picture into analytics text. A picture first feeds the background model, and
 * until that reports ready the result is empty. Then up to two branches work on it: one looks for
 * objects in the model's differences when cycle() says so, the other follows foreground objects
 * and counts who crosses a wire. Both screen against regions fitted to the picture's size and
 * write into one document. Model and tracker live on between calls, so a camera's pictures have to
 * come in order.
 */
#include "analytics/pass/pass.h"

#include "analytics/metadata/metadata.h"
#include "runtime/logger/logger.h"

#include <algorithm>

namespace {

region_table regions_of(const analysis_settings &settings, int width, int height) {
    region_table made;
    for (std::size_t k = 0; k < made.size(); ++k)
        made[k] = make_region(settings.regions[k], width, height);
    return made;
}

void log_crossings(int camera, const blob_tracker &tracker, std::span<const crossing> crossings) {
    std::array<wire_counts, analytics_regions> of_picture{};
    for (const crossing &each : crossings) {
        wire_counts &own = of_picture.at(static_cast<std::size_t>(each.region));
        ++(each.goes_out ? own.out : own.in);
    }
    for (int region = 0; region < analytics_regions; ++region) {
        const wire_counts &own = of_picture.at(static_cast<std::size_t>(region));
        const wire_counts &total = tracker.total(region);
        if (own.in == 0 && own.out == 0) continue;
        // The counts are unsigned: 1 in and 3 out wrap around, and the cast brings back -2.
        log_printf(LOG_DEBUG,
                   "REGIONS: tripwire_counter - cam=%d, region=%d, IN=%u, OUT=%u, BAL=%d (TOTAL "
                   "IN=%u, OUT=%u)\n",
                   camera, region + 1, own.in, own.out, static_cast<int>(own.in - own.out),
                   total.in, total.out);
    }
}

} // namespace

void camera_analysis::rest() {
    background_.reset();
    tracker_.forget_tracks();
}

std::string camera_analysis::analyse(const std::uint8_t *luma, int width, int height, int stride,
                                     const analysis_settings &settings, std::uint64_t now_ms) {
    if (width < 3 || height < 3) return {};
    // A model holds for one size, and tracks are places in the old picture, so both start afresh
    // when the size changes. After rest() the model is missing and has to learn anew.
    if (!background_ || background_->width() != width || background_->height() != height) {
        background_ = std::make_unique<background_model>(width, height);
        tracker_.forget_tracks();
    }
    if (background_->update(luma, stride, settings.background) != background_model::state::ready)
        return {};

    const region_table regions = regions_of(settings, width, height);
    const view_scaling scaling(settings.view, width, height);
    const view_scaling *const sizes = settings.scales_sizes ? &scaling : nullptr;
    analytics_document document(camera_, width, height);
    std::uint32_t hit = 0;

    // cycle() stands first so that it is called for each ready picture, even while finds_objects
    // is off.
    if (background_->cycle(now_ms, settings.background) && settings.finds_objects) {
        auto objects = find_objects(background_->differences(), width, height);
        if (const int found = screen_objects(regions, REGION_AREA, objects, sizes, &hit);
            found > 0) {
            log_printf(
                LOG_DEBUG,
                "VIDEO_ANALYTICS_APPLICATION: Objects left/removed=%d, %zu candidates on cam "
                "%d\r\n",
                found, objects.size(), camera_);
            document.add_objects(regions, objects, hit);
        }
    }
    if (settings.finds_crossings) {
        constexpr std::size_t most_objects = 10;
        auto objects = find_objects(background_->foreground(), width, height);
        screen_objects(regions, REGION_WIRE, objects, sizes, &hit);
        // Before the cut to ten, so that objects no region accepted take no places: of 30 found
        // and 12 accepted, the first ten accepted ones are followed.
        std::erase_if(objects, [](const object_rect &each) {
            return std::ranges::count(each.status, REGION_ACCEPTED) == 0;
        });
        if (objects.size() > most_objects) objects.resize(most_objects);
        // Called with an empty list too, so the tracker learns of pictures without objects.
        // count() comes after it, to work on the updated tracks.
        tracker_.update(regions, objects, settings.movement, settings.stands_on_foot);
        if (const auto crossings = tracker_.count(regions); !crossings.empty()) {
            log_crossings(camera_, tracker_, crossings);
            document.add_crossings(regions, crossings);
        }
        document.add_tracks(tracker_.tracks());
    }
    return document.finish();
}
