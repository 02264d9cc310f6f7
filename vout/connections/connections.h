// Brings the pictures that the monitors want: one task for each source, which reads its stream and
// hands every picture to the segments that show its camera.
//
// Sources are this unit's cameras and recordings, and the picture functions of other units.
#pragma once

// Once, after create_pic_buffer_queue.
void vout_connections_init();

// Starts and ends connections until they are what the segments want. Ended ones leave on their own.
// For "ERR_DISPLAY".
void voutput_update_connections();

// How many run; 0 to 32 a monitor.
int vout_connection_count();
