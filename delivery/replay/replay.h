// Recorded pictures over the web: "replay_pic.cgi" plays what the cameras recorded, at any pace and
// both ways, until the viewer goes away or the recordings end.
//
// A viewer's requests carry a number of his own, `id`. Each request goes on where the one before it
// has stopped, and ends that one if it still runs: so players pause, step and turn round.
#pragma once

#include "delivery/formats/formats.h"
#include "runtime/numbers/numbers.h"
#include "web/realms/realms.h"

#include <cstdint>
#include <memory>

// Adds the CGI function and its command. After the image store's variables and the web server.
void rep_serv_init();

// Where a viewer stands: the time of the last picture that he got, and its place in the store.
struct replay_place {
    int realm = -1; // none
    int file = 0;
    int img = 0;
    std::uint32_t seconds = 0;
    std::uint32_t milliseconds = 0; // within the second

    explicit operator bool() const { return realm >= 0; }
    std::int64_t in_milliseconds() const { return std::int64_t{seconds} * 1000 + milliseconds; }
};
// Without a place when nobody replays under that number, or nothing was sent to him yet.
replay_place rep_get_position(int id);

// ---------------------------------------------------------------- what other services add
//
// Each sets its own entry when it starts. Until then a viewer who asks for it is refused.

// Recorded sound that goes with the pictures.
class replay_sound {
  public:
    virtual ~replay_sound() = default;
    // Sends what was recorded up to this time: a picture_stream_result.
    virtual int send(picture_stream &stream, std::uint32_t seconds, std::uint32_t milliseconds) = 0;
};

struct replay_audio {
    int channel = 0;     // 1 or 2, or 0 for those of the mask
    mask64 channels = 0; // those of the cameras, and from bit 32 on the others
    mask64 cameras = 0;  // that are replayed
    bool is_inline = false;
    ip_address peer{};
    realm_visit visit; // whose channels these may be is still to be asked
};

struct replay_services {
    std::unique_ptr<replay_sound> (*audio)(const replay_audio &wanted) = nullptr;
    // These answer the whole request: to show it on a monitor of this unit, and to pass on what
    // another unit has recorded of a camera.
    void (*monitor)(const http_request &request) = nullptr;
    void (*passed_on)(const http_request &request, int camera) = nullptr;
};
extern replay_services replay_calls;
