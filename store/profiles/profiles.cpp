/*
 * Sets up all that profiles need and answers questions about them by number or by name. Start-up
 * registers the settings, creates the requesters, hands two callbacks to other code, and only then
 * reports the profiles as valid. A query checks its indexes, has the whole profile put together
 * anew and picks one field of it, so no profile is kept here. The callbacks count cameras from 1,
 * while the queries take indexes from 0.
 */
#include "store/profiles/profiles.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/resolution/resolution.h"
#include "capture/common_compress/common_compress.h"
#include "runtime/text/text.h"
#include "store/profiles/internal.h"
#include "store/profiles/settings.h"

#include <algorithm>
#include <atomic>
#include <limits>

namespace profiles {

namespace {

std::atomic<bool> is_valid{false};

bool is_camera(int index) {
    return index >= 0 && index < profile_cameras;
}

// PROFILE_VALID belongs to no single profile: both callers answer it beforehand, and here it would
// end in -1 like an unknown number.
int parameter_of(const collection_profile &profile, int parameter) {
    switch (parameter) {
    case PROFILE_BIT_RATE: return profile.bit_rate;
    case PROFILE_QUALITY: return profile.quality;
    case PROFILE_MPEG_INTERVAL: return profile.mpeg_interval;
    case PROFILE_GOV_LENGTH: return profile.gov_length;
    case PROFILE_JPEG_SIZE: return profile.jpeg_size;
    case PROFILE_JPEG_INTERVAL: return profile.jpeg_interval;
    case PROFILE_RESOLUTION: return profile.resolution;
    case PROFILE_COMPRESSION: return profile.compression;
    default: return -1;
    }
}

int pixels_of(int resolution) {
    int width = 0;
    int height = 0;
    compress_res_size(resolution, &width, &height);
    // A code without a width gives 0, which profile_level_from_name takes for "no such size".
    return width > 0 ? width * height : 0;
}

// For resolutions that are named "REC", "HI", "MED" and "LO".
int resolution_by_name(int camera, const char *name, bool is_mpeg) {
    if (!is_camera(camera - 1)) return -1;
    // During an event this is the size of the event profile.
    if (stricmp(name, "REC") == 0) return current_record_profile(camera - 1).resolution;
    return transmission_profile(camera - 1, profile_level_from_name(name, is_mpeg, camera - 1))
        .resolution;
}

// As viewers of that level get their pictures.
bool describe_for_viewers(int camera, int level, schedule_stream *stream) {
    if (!may_transcode() || !is_camera(camera - 1) || level < 0 || level >= profile_levels)
        return false;
    const collection_profile wanted = transmission_profile(camera - 1, level);
    // Nothing has been written yet, so the caller's stream stays as it was.
    if (wanted.resolution < 0) return false;
    stream->resolution = wanted.resolution;
    stream->gov_length = wanted.gov_length;
    stream->pictures[0] = {.compression = compression_type_of(wanted.compression),
                           .target = wanted.target(),
                           .quality = wanted.quality,
                           .interval = wanted.interval()};
    return true;
}

} // namespace

// Setting i is kept in storage i, so both need the same order, and storage at least as many
// entries. Pointers into it are registered: it has to outlive the settings.
void register_profile(const std::string &group, std::span<const profile_setting> settings,
                      std::span<camera_values> storage) {
    const int cameras = std::clamp(hw_config.cameras, 1, profile_cameras);
    const int own = create_sysvar_group(group.starts_with("global") ? "recprof" : "txprofs");
    for (std::size_t i = 0; i < settings.size(); ++i) {
        const profile_setting &each = settings[i];
        // Fills the places of all 32 cameras, though only those of the clamped count can be set by
        // name.
        std::ranges::fill(storage[i], each.otherwise);
        const std::string name = group + each.suffix;
        const sv_definition row[] = {{name.c_str(), SV_SIGNED | SV_INDEXED, storage[i].data(), 4,
                                      cameras, nullptr, each.help}};
        sv_register(own, row);
    }
}

} // namespace profiles

using namespace profiles;

// Settings come before the requesters, whose control function reads them. The flag comes last, so
// that whoever sees PROFILE_VALID as 1 finds everything in place.
void rec_profile_init() {
    create_transmission_settings();
    create_record_settings();
    create_channel_settings();
    create_pretrigger_settings();
    create_descriptions();
    create_requesters();
    imgrequest_set_profile_resolution(resolution_by_name);
    picture_calls.transmission = describe_for_viewers;
    is_valid = true;
}

int profile_get_param(int parameter, int camera_index, int level) {
    if (parameter == PROFILE_VALID) return is_valid ? 1 : 0;
    if (!is_camera(camera_index) || level < 0 || level >= profile_levels) return -1;
    return parameter_of(transmission_profile(camera_index, level), parameter);
}

int profile_get_record_param(int parameter, int camera_index, int state) {
    if (parameter == PROFILE_VALID) return is_valid ? 1 : 0;
    // The state becomes an array index in record_profile, which throws for one out of range.
    if (!is_camera(camera_index) || state < 0 || state > 1) return -1;
    return parameter_of(record_profile(camera_index, state), parameter);
}

int profile_level_from_name(std::string_view word, bool mpeg, int camera_index) {
    const int highest = mpeg ? PROFILE_MPEG_HI : PROFILE_JPEG_HI;
    constexpr std::string_view names[] = {"HI", "MED", "LO"};
    // Levels of one kind follow each other from HI to LO: "MED" for MPEG is 3 + 1 = 4.
    for (int step = 0; step < 3; ++step)
        if (stricmp(word, names[step]) == 0) return highest + step;

    int wanted = 0;
    for (int code = 0; code < RES_CODES; ++code)
        if (stricmp(word, imgrequest_resolution_name(code)) == 0) wanted = pixels_of(code);
    if (wanted == 0 || !is_camera(camera_index)) return highest;
    int best = highest;
    int least = std::numeric_limits<int>::max();
    // Looks for the smallest level that is large enough. With 400, 100 and 25 thousand pixels and
    // 100 wanted, HI is taken first, MED replaces it, and LO is too small. Of equal sizes the
    // higher level stays, and if none is large enough, the highest does.
    for (int level = highest; level < highest + 3; ++level) {
        const int pixels = pixels_of(transmission_profile(camera_index, level).resolution);
        if (pixels < wanted || pixels >= least) continue;
        best = level;
        least = pixels;
    }
    return best;
}
