// What the profiles tell: on the console, and to pages that let users choose.
#include "store/profiles/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/frontend/frontend.h"
#include "cameras/resolution/resolution.h"
#include "runtime/commands/commands.h"
#include "runtime/threads/threads.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <string>

namespace profiles {

namespace {

constexpr const char *line = "-----------------------------------------------------\r\n";
// Levels 0 to 2 are shown as JPEG, those from 3 on as streams.
constexpr int steps = 3; // of JPEG and of streams

int show_transmission(tn_session *session) {
    // It stays 1 when the line has no number.
    int camera = 1;
    // The command's own name is skipped. Nine digits at most fit an int, and the clamp then brings
    // the number into range, as transmission_profile() needs a right index: TXPROFS 3 asks for
    // camera 2, counted from 0.
    std::sscanf(session->line, "%*s %9d", &camera);
    camera = std::clamp(camera, 1, profile_cameras);
    std::FILE *const output = OS_THREAD_STDOUT_GET();
    // The format holds the common end of both words, so only V or Inv is put before it.
    std::fprintf(output, "%sTransmission Profiles%salid\r\n", line,
                 profile_get_param(PROFILE_VALID, 0, 0) == 1 ? " V" : " Inv");
    for (int level = 0; level < profile_levels; ++level) {
        const collection_profile each = transmission_profile(camera - 1, level);
        if (level < steps)
            std::fprintf(output, "JPEG res=%d, JPEG size %d\r\n", each.resolution, each.jpeg_size);
        else
            std::fprintf(output, "MPEG res=%d, MPEG comp type %d\r\n", each.resolution,
                         each.compression);
    }
    return 0;
}

// Lists all cameras for normal times first and then all for events, with the state as index into
// `states`.
int show_recording(tn_session *) {
    constexpr const char *states[] = {"Norm:", "Evnt:"};
    std::FILE *const output = OS_THREAD_STDOUT_GET();
    std::fprintf(output, "%sRecord Profiles%salid\r\n", line,
                 profile_get_param(PROFILE_VALID, 0, 0) == 1 ? " V" : " Inv");
    for (int state = 0; state < 2; ++state)
        for (int camera = 0; camera < std::min(hw_config.cameras, profile_cameras); ++camera) {
            const collection_profile each = record_profile(camera, state);
            std::fprintf(output,
                         "%s Cam %d, Comp=%d, res=%d\r\n"
                         "MPEG: bitrate=%d, quality=%d, ms=%d, i framerate=%d\r\n"
                         "JPEG: targ size=%d, ms=%d\r\n",
                         states[state], camera + 1, each.compression, each.resolution,
                         each.bit_rate, each.quality, each.mpeg_interval, each.gov_length,
                         each.jpeg_size, each.jpeg_interval);
        }
    return 0;
}

// The table below needs an address even for a constant, so these exist as variables.
sv_int resolutions{RES_CODES};
sv_int states{2}; // normal, event
sv_int types{PROFILE_VALID};

// What a camera's pictures are scaled from.
std::int32_t collected_resolution() {
    int width = 0;
    int lines = 0;
    const bool is_sensor =
        hw_config.image_sensors && dmsd_get_max_res(0, hw_config.ntsc ? 1 : 0, &width, &lines) == 0;
    return is_sensor ? compress_res_from_size(width, lines, false) : RES_4CIF;
}

} // namespace

void create_descriptions() {
    tn_cmd_add("TXPROFS", show_transmission, "Display transmission profiles\r\n");
    tn_cmd_add("INTPROFS", show_recording, "Display internal profiles\r\n");

    // Both are static because they are reached through pointers later: the table points to
    // `texts`, and that into the characters of `names`.
    static std::array<std::string, RES_CODES> names;
    static std::array<char *, RES_CODES> texts;
    for (std::size_t code = 0; code < names.size(); ++code) {
        names[code] = imgrequest_resolution_name(static_cast<int>(code));
        // The pointer is taken after the assignment, which may move the characters. The string
        // mustn't be changed afterwards.
        texts[code] = names[code].data();
    }
    // These values follow from the program and the hardware, so they are neither kept nor open to
    // change.
    constexpr int fixed = SV_NO_STORE | SV_READ_ONLY;
    static const sv_definition table[] = {
        {"rec_prof_max_res", SV_SIGNED | fixed, &resolutions, 4, 1, nullptr,
         "How many resolution codes there are"},
        {"rec_prof_max", SV_SIGNED | fixed, &states, 4, 1, nullptr,
         "How many profiles a camera is recorded with: for normal times and for events"},
        {"rec_prof_type_max", SV_SIGNED | fixed, &types, 4, 1, nullptr,
         "How many values a profile has"},
        {"mpixel_collector_res", SV_F_SINT | fixed, sv_function(collected_resolution), 4, 1,
         nullptr, "Resolution code of the pictures that the cameras deliver"},
        {"rec_prof_res_names", SV_STRING | SV_INDEXED | fixed, texts.data(), 8, RES_CODES, nullptr,
         "Their names"},
    };
    sv_register(create_sysvar_group("recprof"), table);
}

} // namespace profiles
