#include "vout/hdmi/hdmi.h"

// No driver looks for a transmitter yet: the board has none.

int hdmi_select_and_call() {
    return 0;
}

int hdmi_set_audio_rate(int) {
    return -1;
}

int hdmi_hotplug_state() {
    return 0;
}
