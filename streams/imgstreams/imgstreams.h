// Cameras whose pictures come as streams: opens the stream of each one while somebody wants its
// pictures, and hands out what comes. Also the door for those who want a stream of one of this
// unit's own cameras, as other units do.
//
// Cameras count from 1. For threads.
#pragma once

#include "store/records/records.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

// The settings, before "stored settings". 0 or -1.
int img_streams_init();
// The task "streamrx", once the cameras are there.
void img_streams_start();

// ---------------------------------------------------------------- what is asked of a source

enum stream_state : int {
    STREAM_CANCEL = 0,
    STREAM_START = 1,
    STREAM_UPDATE = 2, // of a stream that runs
    STREAM_DETECTION = 3,
};
enum stream_request_flags : std::uint32_t {
    STREAM_REQ_UDP = 0x4000,
    STREAM_REQ_REFRESH_ALL_STREAMS = 0x8000,
};
struct stream_request {
    int stream = 0;        // a code of imgrequest, 0 to 31
    int camera = 0;        // the number by which whoever asks knows the camera ...
    int source_camera = 0; // ... and the source does
    int state = STREAM_START;
    int compression = 0; // compression_type (capture/requests)
    int resolution = 0;  // a resolution code
    int interval = 0;    // milliseconds
    int quality = 0;
    int target = 0; // bytes of a JPEG picture, or bits a second
    int gov_length = 0;
    std::uint32_t flags = 0;
    std::uint16_t sequence = 0; // 0: none
    bool operator==(const stream_request &) const = default;
};

// As it travels to other units.
inline constexpr std::size_t stream_request_size = 76;
stream_request stream_request_load(std::span<const std::uint8_t, stream_request_size> from);
void stream_request_store(const stream_request &request,
                          std::span<std::uint8_t, stream_request_size> to);

// Has a stream of one of this unit's cameras started, changed or ended, for another unit; `camera`
// is the number by which that unit knows it. 0 or -1.
int img_stream_request(const stream_request &request);

// ---------------------------------------------------------------- streams that this unit reads

// "/stream/ip/HOST" or "/stream/udp/HOST" for another unit's camera, "/stream/rtsp/7" for one that
// speaks RTSP. Empty when the camera doesn't come as a stream.
std::string stream_get_name(int camera);
// That unit sends nothing by UDP. Its cameras come by TCP until "enable_udp_streams" is set again.
void img_streams_leave_udp(const std::string &host);

// What other services do with packets that aren't pictures. Each sets its own entry when it starts.
// They run in "streamrx" and mustn't wait.
struct img_stream_services {
    // Sound that came with the stream of a camera, as it is coded.
    void (*sound)(int camera, const aud_header &sound, std::span<const std::uint8_t> samples) =
        [](int, const aud_header &, std::span<const std::uint8_t>) {};
};
extern img_stream_services img_stream_calls;
