// The grab engine: takes pictures of the cameras into memory. It switches the front end to the
// wanted camera, waits until the picture stands still and collects its fields.
//
// Requests come from any thread and in any context. Their callbacks run one after the other in a
// deferred routine and must not wait.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// Run once, with 0 for PAL and 1 for NTSC. 0, or -1 when the front end is silent: it is tried again
// every 10 seconds, and requests are refused until then.
int img_grab_init(int standard);

enum img_grab_operation {
    IMG_GRAB_PICTURE = 0,
    IMG_GRAB_CAMERA_TEST = 1, // ends with 0 when the camera has a signal
    IMG_GRAB_HALT = 2,        // ends every request of all cameras, then itself
    IMG_GRAB_VIDEO_RATE = 3,  // counts the signal's fields in a second
    IMG_GRAB_COMPRESSED = 4,  // bytes as the camera sends them, into buffer 0
};

// A sensor sends whole pictures: they go into buffer 0, whatever fields are asked for.
enum img_grab_fields {
    IMG_GRAB_FIRST_FIELD = 0,  // into buffer 0
    IMG_GRAB_SECOND_FIELD = 1, // into buffer 1
    IMG_GRAB_BOTH_FIELDS = 2,  // of one frame, each into its buffer
};

enum img_grab_status {
    IMG_GRAB_DONE = 0,
    IMG_GRAB_ABANDONED = -1, // halted, or taken back by img_grab_set_run
    IMG_GRAB_NO_SIGNAL = -2,
    IMG_GRAB_BAD_REQUEST = -4,
    IMG_GRAB_BUSY = -5, // the request is still in use, or too many wait
};

// The caller fills in the first part and keeps the request until its callback.
struct img_grab {
    int operation = IMG_GRAB_PICTURE;
    int camera = 1;
    int fields = IMG_GRAB_BOTH_FIELDS;
    // The window, in lines of a field and pixels of the source.
    int start_line = 0;
    int start_pixel = 0;
    int lines = 0;
    int pixels = 0;
    // From the chip's arena, as display buffers are. Two bytes a pixel: Cb Y Cr Y.
    std::array<std::byte *, 2> buffers{};
    int line_bytes = 0; // from one line of a buffer to its next
    void (*callback)(img_grab *request) = nullptr;
    void *context = nullptr;

    // Valid in the callback.
    int result = IMG_GRAB_DONE;
    std::uint32_t seconds = 0;      // when the picture was taken: UTC since 1970 ...
    std::uint32_t milliseconds = 0; // ... and the free-running count of the same moment
    int field_rate = 0;             // what IMG_GRAB_VIDEO_RATE found

    // The engine's.
    bool in_use = false;
    std::uint32_t first_field = 0;
    int tries = 0;
};

// 0: the callback will run, exactly once. Otherwise it won't: IMG_GRAB_BAD_REQUEST for a request
// that makes no sense, or another code that fsto_strerror explains. `queue` is 1.
[[nodiscard]] int img_grab_request(img_grab *request, int queue);

// With `on` 0 it takes a request back that hasn't begun, which then ends as abandoned. 0, or -1 for
// one that isn't in use.
int img_grab_set_run(img_grab *request, int on);

// Has the function called, in the deferred routine, whenever a request has shown whether its camera
// has a signal.
void img_grab_watch(void (*watcher)(int camera, bool has_signal));
