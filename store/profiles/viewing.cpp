// What viewers get: three levels of JPEG pictures and three of streams.
#include "store/profiles/internal.h"
#include "store/profiles/settings.h"

#include "cameras/resolution/resolution.h"
#include "sysvars/core/core.h"

namespace profiles {

namespace {

// The enumerators index a step's settings, so their order must be that of `jpeg_settings` below,
// which is registered with the same array. JPEG_SETTINGS comes last because it is the count.
enum jpeg_setting { JPEG_SIZE, JPEG_MS, JPEG_QUALITY, JPEG_RES, JPEG_SETTINGS };
enum mpeg_setting { MPEG_RATE, MPEG_COMP, MPEG_MS, MPEG_QUALITY, MPEG_RES, MPEG_SETTINGS };
constexpr int steps = 3; // HI, MED, LO

// Indexed by step, then setting, then camera: `jpeg[1][JPEG_MS]` holds the intervals of all
// cameras at MED.
std::array<std::array<camera_values, JPEG_SETTINGS>, steps> jpeg;
std::array<std::array<camera_values, MPEG_SETTINGS>, steps> mpeg;
// One value for each step, shared by all cameras, unlike the settings above.
std::array<sv_int, steps> gov_length{50, 50, 50};
sv_int share_recording{0};
sv_int no_transcoding{0};

// Scripts set the sizes of all cameras at once.
int usual_size(int step) {
    // Holds addresses, so a call reads the size as it is at that moment. The index isn't checked
    // here: `step` must be 0 to 2, which `jpeg_profile` has ensured with `at` before it calls.
    const sv_word *const sizes[] = {&safe_config.high_size, &safe_config.med_size,
                                    &safe_config.low_size};
    return static_cast<int>(*sizes[step]);
}

// A size of 0 or less falls back to the unit's size for that step. The coding is fixed here, while
// a stream's is a setting of each camera.
collection_profile jpeg_profile(int camera, int step) {
    const auto &set = jpeg.at(static_cast<std::size_t>(step));
    const int size = value_of(set[JPEG_SIZE], camera);
    return {.quality = value_of(set[JPEG_QUALITY], camera),
            .jpeg_size = size > 0 ? size : usual_size(step),
            .jpeg_interval = value_of(set[JPEG_MS], camera),
            .resolution = value_of(set[JPEG_RES], camera),
            .compression = PROFILE_JPEG};
}

collection_profile mpeg_profile(int camera, int step) {
    const auto &set = mpeg.at(static_cast<std::size_t>(step));
    return {.bit_rate = value_of(set[MPEG_RATE], camera),
            .quality = value_of(set[MPEG_QUALITY], camera),
            .mpeg_interval = value_of(set[MPEG_MS], camera),
            .gov_length = gov_length.at(static_cast<std::size_t>(step)),
            .resolution = value_of(set[MPEG_RES], camera),
            .compression = value_of(set[MPEG_COMP], camera)};
}

} // namespace

// Levels 0 to 2 are JPEG at HI, MED and LO, 3 to 5 streams in the same order: level 4 becomes step
// 1, the MED stream. Level 6 or a negative one makes `at` throw std::out_of_range, as does a
// camera outside the array.
collection_profile transmission_profile(int camera, int level) {
    return level < steps ? jpeg_profile(camera, level) : mpeg_profile(camera, level - steps);
}

// The variable states the ban, so its initial 0 permits transcoding.
bool may_transcode() {
    return no_transcoding == 0;
}

bool shares_record_streams() {
    return share_recording != 0;
}

void create_transmission_settings() {
    struct step_defaults {
        const char *name;
        int resolution;
        int jpeg_ms;
        int mpeg_ms;
        int bit_rate;
    };
    // In the order of the steps, since the loop pairs `defaults[step]` with `jpeg[step]` and
    // `mpeg[step]`. An interval of 40 ms gives 25 pictures a second, 200 ms gives 5.
    constexpr step_defaults defaults[] = {
        {"hi", RES_4CIF, 40, 40, 1'000'000},
        {"med", RES_CIF, 40, 40, 400'000},
        {"lo", RES_QCIF, 200, 160, 100'000},
    };
    for (std::size_t step = 0; step < steps; ++step) {
        const step_defaults &each = defaults[step];
        const std::string name = each.name;
        const profile_setting jpeg_settings[] = {
            {"jpegsize", 0, "Bytes of a JPEG picture of each camera; 0: the unit's usual size"},
            {"ms", each.jpeg_ms, "Milliseconds from one JPEG picture to the next; 0: no pictures"},
            {"quality", 0, "Its Q factor, 1 to 255; 0: whatever meets the size"},
            {"res", each.resolution, "Its resolution code"},
        };
        // Prefix, step and suffix make up the name: `jpeg_tx_prof_hi_` with `ms` is
        // `jpeg_tx_prof_hi_ms`.
        register_profile("jpeg_tx_prof_" + name + "_", jpeg_settings, jpeg[step]);
        // Keep this in the order of `mpeg_setting`: a swapped line would put, say, a bit rate
        // where `mpeg_profile` reads the coding.
        const profile_setting mpeg_settings[] = {
            {"bitrate", each.bit_rate, "Bits a second of each camera's stream"},
            {"comp", PROFILE_H264, "1: MPEG-4, 3: MPEG-4 in groups of pictures, 4: H.264"},
            {"ms", each.mpeg_ms, "Milliseconds from one picture to the next; 0: no pictures"},
            {"quality", 0, "1 (best) to 31; 0: whatever meets the bit rate"},
            {"res", each.resolution, "Its resolution code"},
        };
        register_profile("mpeg_tx_prof_" + name + "_", mpeg_settings, mpeg[step]);
    }
    // These aren't kept for each camera, so they bypass `register_profile` and their defaults are
    // the initial values of the variables above.
    const sv_definition table[] = {
        {"tx_prof_gop_hi_ratio", SV_SIGNED, &gov_length[0], 4, 1, nullptr,
         "Pictures of a stream from one key picture to the next, at the level HI"},
        {"tx_prof_gop_med_ratio", SV_SIGNED, &gov_length[1], 4, 1, nullptr, "The same for MED"},
        {"tx_prof_gop_lo_ratio", SV_SIGNED, &gov_length[2], 4, 1, nullptr, "The same for LO"},
        {"disable_transcode", SV_SIGNED | SV_NOT_BUILT, &no_transcoding, 4, 1, nullptr,
         "1: pictures are never coded again for viewers who want them smaller"},
        {"share_rec_stream", SV_SIGNED, &share_recording, 4, 1, nullptr,
         "1: viewers get the recorded pictures where these have the size and coding that they "
         "want, "
         "and come at least as often"},
    };
    sv_register(create_sysvar_group("txprofs"), table);
}

} // namespace profiles
