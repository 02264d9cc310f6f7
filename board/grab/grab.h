// The camera grab service: keeps frames coming from the video-input port and hands them to whoever
// asked for their camera.
//
// For boards without the grab engine that cameras/grab drives: this one has it, so nobody calls
// this.
//
// Requests and releases work in every context. A buffer may have several users; each releases it.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr int grab_mode_frames = 3; // both fields interleaved; other modes: one field each

struct grab_settings {
    int mode = grab_mode_frames;
    // Of the video standard.
    int lines = 288;
    int pixels = 720;
    // Bit n: camera n + 1 has a front end.
    std::uint32_t (*channel_mask)() = nullptr;
    // Whose picture the port delivers now; null: the mask's first camera.
    int (*current_camera)() = nullptr;
};

// Starts the service, or starts it again after cgrab_disable. 0, or -1 without memory or port.
int cgrab_init(const grab_settings &settings);

// Stops the port while the video standard or the mode changes. Threads that ask for a picture wait
// until the service is started again.
void cgrab_disable();

inline constexpr std::uint32_t grab_buffer_magic = 0xC974B123;

struct grab_buffer {
    std::uint32_t magic = 0; // while it is handed out
    std::byte *data = nullptr;
    int users = 0;
    int mode = 0;
    int line_bytes = 0;
    int lines = 0; // of a field
    int pixels = 0;
    std::uint32_t age = 0; // counts the pictures
};

enum grab_status { GRAB_DONE = 0, GRAB_TIMED_OUT = 2 };

// The caller keeps it until it is called back, which happens exactly once.
struct grab_request {
    int camera = 1;                                // to 32
    int kind = 0;                                  // 1: 4CIF, which needs whole frames
    void (*done)(grab_request *request) = nullptr; // in a deferred routine
    void *context = nullptr;
    int status = GRAB_DONE;
    grab_buffer *buffer = nullptr; // the caller's to release; null after a time-out
    // The service's.
    std::uint32_t deadline = 0;
    grab_request *next = nullptr;
};

// 0, or -1 when the request is refused and won't be called back.
int cgrab_request(grab_request *request);

void cgrab_release(grab_buffer *buffer);
