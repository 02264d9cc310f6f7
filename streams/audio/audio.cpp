#include "streams/audio/audio.h"

#include "alarms/services/services.h"
#include "board/hwconfig/hwconfig.h"
#include "cameras/capabilities/capabilities.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "streams/audio/internal.h"
#include "streams/sounddev/sounddev.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"

void init_audio() {
    log_printf(LOG_DEBUG, "AUDIO: init_audio ##########################\n");
    rem_audio_init();
    capability_calls.mode_changed = audio_assoc_update;
    capability_calls.audio_inputs = [] {
        return static_cast<std::uint32_t>(hw_config.audio_inputs);
    };
    capability_calls.audio_outputs = [] {
        return static_cast<std::uint32_t>(hw_config.audio_outputs);
    };
    for (int camera = 1; camera <= sys_camera_count(); ++camera) // their texts tell the channels
        if (vidfncs_camera_mode(camera) <= CAMERA_ON) capability_str_update_config_strs(camera);
    if (audio_required() != 0) {
        audio::apply_soon();
        audio::add_commands();
    }
    alarm_calls.play_message = [](int message, int output, int volume) {
        const std::string name = str_printf("message%02d.wav", message);
        return audio_play_file(("messages/" + name).c_str(), name.c_str(), volume, output);
    };
    alarm_calls.play_tone = [](int tone, int level) {
        return tone > 0 ? audio_play_tone(tone, level > 0) : 0;
    };
    sv_post_change("aud_features");
    sv_post_change("aud_assoc_map");
}

void audio_assoc_update(int camera) {
    if (camera >= 1 && camera <= 32) sv_post_change("aud_assoc_map");
}
