// What the files of the AD7523's driver share.
#pragma once

#include "vout/hdmi/edid.h"
#include "vout/hdmi/internal.h"

namespace hdmi::ad7523 {

// Colours and sound as the monitor wants them; whatever comes from the video port is sent.
void set_up_audio_video(const hdmi_sink_caps &caps);

// Two channels of 16-bit samples over I2S, at the rate that was chosen last.
void write_audio_format();

} // namespace hdmi::ad7523
