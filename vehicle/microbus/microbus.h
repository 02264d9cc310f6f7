// A vehicle's touch screen on a serial line, the microbus, as one more pointer: "TSCREEN_mbus0". It
// is on the first port whose usage is "Microbus ANPR".
#pragma once

void microbus_settings_init();
void microbus_start();
