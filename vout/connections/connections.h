// Brings the pictures that the monitors want: one task for each source, which reads its stream and
// hands every picture to the segments that show its camera.
//
// Sources are this unit's cameras and recordings, and the picture functions of other units.
#pragma once

#include "store/records/records.h"

#include <cstdint>
#include <span>

// Once, after create_pic_buffer_queue.
void vout_connections_init();

// Starts and ends connections until they are what the segments want. Ended ones leave on their own.
// For "ERR_DISPLAY".
void voutput_update_connections();

// How many run; 0 to 32 a monitor.
int vout_connection_count();

// The service of the audio outputs sets its entry when it starts. Until then sound that comes with
// pictures is dropped.
struct vout_sound_services {
    // What comes for a monitor, as it is coded. It may wait; the connection's pictures wait, too.
    void (*play)(int monitor, const aud_header &sound,
                 std::span<const std::uint8_t> coded) = nullptr;
};
extern vout_sound_services vout_sound_calls;
