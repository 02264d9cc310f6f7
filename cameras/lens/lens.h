// The lens control of a unit with a built-in sensor: keeps the picture at its target brightness
// with the iris of a DC lens and the sensor's exposure, and takes the infrared-cut filter out at
// night.
//
// Started before "stored settings". Does nothing on a unit whose cameras come through a decoder.
#pragma once

void autoiris_init();

// Called on the control's thread whenever it becomes day (1) or night (0).
void autoiris_set_daynight_hook(void (*hook)(int day));
