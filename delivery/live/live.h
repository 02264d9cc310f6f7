// Live pictures over the web: "display_pic.cgi" sends those of one camera or of several, until the
// viewer goes away.
//
// Every viewer has a queue of his own, and all of them are served from the same bytes: whoever is
// slow loses only his own pictures.
#pragma once

#include "delivery/formats/formats.h"
#include "runtime/numbers/numbers.h"
#include "web/realms/realms.h"

#include <memory>
#include <string>
#include <string_view>

// Adds the CGI functions. After the video, the profiles and the web server.
void live_init();

// ---------------------------------------------------------------- what other services add
//
// Each sets its own entry when it starts. Until then a viewer who asks for it is refused; only
// without analytics he gets the pictures alone.

// Something that travels with the pictures, as long as the viewer watches.
class live_companion {
  public:
    virtual ~live_companion() = default;
    // Sends what has gathered: a picture_stream_result. Called between the pictures, at least every
    // `pause_ms`.
    virtual int send(picture_stream &stream) = 0;
    virtual int pause_ms() const { return 1000; }
};

struct live_audio {
    mask64 channels = 0;    // those of the cameras, and from bit 32 on the others
    bool is_inline = false; // in the stream of pictures; otherwise in a session of its own
    ip_address peer{};
    realm_visit visit; // whose channels these may be is still to be asked
};

struct live_services {
    std::unique_ptr<live_companion> (*audio)(const live_audio &wanted) = nullptr;
    std::unique_ptr<live_companion> (*analytics)() = nullptr;
    // These answer the whole request: to show a stream on a monitor of this unit, and to pass on
    // the pictures of another unit's camera.
    void (*monitor)(const http_request &request) = nullptr;
    void (*passed_on)(const http_request &request, int camera) = nullptr;
    // Cameras of the network, while somebody watches them: at the level "hi", "med" or "lo", as a
    // video or as single pictures.
    void (*watched)(mask64 cameras, bool begins, std::string_view level,
                    bool is_video) = [](mask64, bool, std::string_view, bool) {};
};
extern live_services live_calls;
