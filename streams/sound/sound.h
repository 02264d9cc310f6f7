// Sound on its way: from the unit's inputs and from other units to recordings, viewers, monitors
// and players.
//
// A channel is an input of the unit. Those of the cameras have their numbers, from 0; behind them
// come inputs that no camera has, and what other units say. Each is read and coded once for all who
// listen, and only while somebody does. For threads.
#pragma once

#include "net/sockets/sockets.h"
#include "pictures/images/images.h"
#include "runtime/numbers/numbers.h"
#include "web/realms/realms.h"

struct seqcam_context;

// After init_audio, the recording and the web server.
void sound_start();

inline constexpr int first_other_channel = 32;
inline constexpr int network_channel = 36;

// Whether anything could be heard there.
bool sound_has_channel(int channel);
// Whether players of the camera, from 1, can have sound: also another unit's camera brings its own.
bool sound_comes_with(int camera);
// What somebody who may see some cameras only may hear of these channels: the sound of those
// cameras. Inputs without a camera are for people who may see all.
mask64 sound_allowed(mask64 channels, const realm_visit &visit, camera_kind kind);

// Somebody who listens. One thread uses it.
class sound_listener {
  public:
    explicit sound_listener(mask64 channels);
    ~sound_listener();
    sound_listener(const sound_listener &) = delete;
    sound_listener &operator=(const sound_listener &) = delete;

    void set_channels(mask64 channels);
    // The next record of any channel (`generic`, see store/records): about 20 a second from each.
    // Empty when none comes within `ticks`.
    img_ref read(int ticks);

  private:
    mask64 channels_;
    seqcam_context *context_;
};
