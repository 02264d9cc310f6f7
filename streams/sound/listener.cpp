#include "board/hwconfig/hwconfig.h"
#include "cameras/capabilities/capabilities.h"
#include "cameras/vidfncs/vidfncs.h"
#include "capture/sequence/seqcam.h"
#include "streams/audio/audio.h"
#include "streams/ipcams/ipcams.h"
#include "streams/sound/internal.h"

#include "sysvars/core/core.h"

#include <algorithm>

bool sound_has_channel(int channel) {
    if (channel < 0 || channel > network_channel || audio_required() == 0) return false;
    return channel == network_channel || audio_channel_map(0, channel, 1) >= 0;
}

bool sound_comes_with(int camera) {
    if (sound_has_channel(camera - 1)) return true;
    if (vidfncs_camera_mode(camera) != CAMERA_REMOTE) return false;
    const auto told = capability_str_parse(capability_str_get(camera));
    const int number_there = std::max(ipcam_number_get(camera), 1);
    return told && mask64_test_bit(told->audio_inputs, static_cast<unsigned>(number_there - 1));
}

mask64 sound_allowed(mask64 channels, const realm_visit &visit, camera_kind kind) {
    constexpr mask64 cameras = (mask64{1} << first_other_channel) - 1;
    const mask64 own = visit.cameras(kind);
    const int count = sys_camera_count();
    const mask64 all = count < 64 ? (mask64{1} << count) - 1 : ~mask64{0};
    return channels & ((own & cameras) | ((own & all) == all ? ~cameras : 0));
}

sound_listener::sound_listener(mask64 channels)
    : channels_(channels),
      context_(seqcam_init({.accept = channels, .queue_size = 40, .drop_and_restart = true})) {
    sound::want_channels(channels_, 0);
}

sound_listener::~sound_listener() {
    sound::want_channels(0, channels_);
    if (context_ != nullptr) seqcam_destroy(context_);
}

void sound_listener::set_channels(mask64 channels) {
    if (channels == channels_) return;
    if (context_ != nullptr) seqcam_set_params(context_, channels);
    sound::want_channels(channels & ~channels_, channels_ & ~channels);
    channels_ = channels;
}

img_ref sound_listener::read(int ticks) {
    img_ref record;
    if (context_ == nullptr || seqcam_read(context_, &record, nullptr) == 0 || ticks == 0)
        return record;
    std::uint32_t occurred = 0;
    seqcam_wait(context_, SEQCAM_COLLECTED, &occurred, ticks);
    seqcam_read(context_, &record, nullptr);
    return record;
}
