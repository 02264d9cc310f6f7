// The board's HDMI transmitter, if it has one.
//
// The display driver polls it; the first call looks for the chip. Any thread may call, but only one
// at a time until that call has returned.
#pragma once

// Looks for the chip at the first call. 1 when a monitor is plugged in, 0 when none is, or when
// there is no transmitter.
int hdmi_select_and_call();
// 0, or -1 without a transmitter or for a rate that it doesn't know.
int hdmi_set_audio_rate(int hertz);
// Whether a monitor is plugged in, as the transmitter's task last saw it.
int hdmi_hotplug_state();
