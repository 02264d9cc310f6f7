/*
 * Brings up sound once the cameras are known: it gives the capability code its hooks, rebuilds
 * each camera's text and starts the rest only where there is an input or output.
 */
#include "streams/audio/audio.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/capabilities/capabilities.h"
#include "runtime/logger/logger.h"
#include "streams/audio/internal.h"
#include "streams/sounddev/sounddev.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"

void init_audio() {
    log_printf(LOG_DEBUG, "AUDIO: init_audio ##########################\n");
    rem_audio_init();
    // Set before the loop below, whose texts depend on the channel counts; these are read from
    // hw_config at each call.
    capability_calls.mode_changed = audio_assoc_update;
    capability_calls.audio_inputs = [] {
        return static_cast<std::uint32_t>(hw_config.audio_inputs);
    };
    capability_calls.audio_outputs = [] {
        return static_cast<std::uint32_t>(hw_config.audio_outputs);
    };
    for (int camera = 1; camera <= sys_camera_count(); ++camera) // their texts tell the channels
        capability_str_build(camera);
    if (audio_required() != 0) {
        audio::apply_soon();
        audio::add_commands();
    }
    sv_post_change("aud_features");
    sv_post_change("aud_assoc_map");
}

void audio_assoc_update(int camera) {
    // Cameras outside 1 to 32, such as 0, are ignored.
    if (camera >= 1 && camera <= 32) sv_post_change("aud_assoc_map");
}
