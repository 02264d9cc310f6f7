/*
 * Starts the parts that carry sound; where audio_required gives 0, only viewers are served.
 */
#include "streams/sound/sound.h"

#include "streams/audio/audio.h"
#include "streams/sound/internal.h"
#include "streams/sound/sessions.h"

void sound_start() {
    sound::serve_viewers();
    if (audio_required() == 0) return;
    sound::start_inputs();
    sound::serve_monitors();
    sound::serve_streams();
    sound_sessions_start();
}
