// The monitors: what each segment of a monitor's layout shall show, from which source, and the
// pictures that tell the guard why there is none.
//
// The settings "connections" and "commands" say it, or another module through setup_segment;
// vout/connections brings the pictures. A monitor's number is that of its logical output
// framestore, from 0. Any thread may call.
#pragma once

#include "store/records/records.h"
#include "vout/decoder/decoder.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

inline constexpr int most_monitors = 18;

enum vout_connection_type : int {
    VOUT2_NONE = 0,
    VOUT2_LOCAL_LIVE = 1, // this unit's cameras, straight from the inputs
    VOUT2_REMOTE_LIVE = 2,
    VOUT2_LOCAL_REPLAY = 3,
    VOUT2_REMOTE_REPLAY = 4,
    VOUT2_LOCAL_AUX_LIVE = 5, // this unit's cameras beyond the 32nd
};

// What a segment shall show.
struct vout_segment_state {
    std::string url;             // host, "/", path; without the camera. Empty: nothing
    int local_camera = 0;        // of this unit, from 1; 0 none
    int server_camera = 0;       // the same camera's number at its source; 0 whichever it sends
    std::uint32_t words[2] = {}; // the caller's; segments that differ here share no connection
    // Gets every block of bytes that is read from the source; below 0: never again. Not called any
    // more once setup_segment has returned with something else.
    int (*data)(void *argument, const std::byte *bytes, std::size_t length) = nullptr;
    void *argument = nullptr;
    bool is_transient = false; // a viewer's: it ends with him, or when something else is shown
    bool is_alarm = false;     // what a program chooses meanwhile waits for its end
    bool is_silent = false;    // a live camera of this unit isn't heard
    int type = VOUT2_NONE;     // follows from the URL
    // Of the places that want the same live camera the highest one has it. 0: put there last.
    std::uint64_t turn = 0;
};

// ---------------------------------------------------------------- start-up

// Creates the settings. Does nothing on a board without monitor outputs.
void init_voutput(int monitors);
int vout_monitor_count();
// Starts the tasks. 0 or -1.
[[nodiscard]] int create_pic_buffer_queue();

// ---------------------------------------------------------------- what is shown

// 0, or -1 for a monitor or segment that doesn't exist. An update follows by itself.
int voutput2_set_layout(int monitor, int layout);
// A transient source in the first segment has the whole monitor; the chosen layout comes back with
// its end, or when it is chosen again.
int vout_show_alone(int monitor);
int vout_layout(int monitor); // the first one where its mode lacks the chosen one
int setup_segment(int monitor, int segment, const vout_segment_state &wanted);
// As it was set up: set up again, it is as before.
vout_segment_state vout_wanted(int monitor, int segment);
// Gives an HTTP client the login that the settings have for another unit.
void vout_log_in(int url, std::string_view host);
// A place where nothing is shown any more shows again what the setting "connections" names, or on a
// monitor that shows nothing at all the first camera.
void vout_follow_setting(int monitor, int segment);

// Whether anything but the temporary live picture is wanted on a monitor.
bool vout_is_connected(int monitor);
// "vout_enable_mask": its segments are connected to their sources.
bool vout_is_enabled(int monitor);
// Whether what comes from other units for it is to be recorded.
bool vout_is_recorded(int monitor);

// ---------------------------------------------------------------- pictures for segments

// Memory that both processors see, counted: the last one to let go gives it back.
struct pic_buffer {
    std::byte *memory = nullptr; // header, comment, data
    std::size_t size = 0;
    int links = 0; // the module's
};
// One holder; waits for a buffer that is free, and null once `aborted` says so, or without memory.
pic_buffer *get_pic_buffer(std::size_t size, bool (*aborted)(void *argument), void *argument);
void retain_pic_buffer(pic_buffer *buffer);
void release_pic_buffer(pic_buffer *buffer);

// Decodes a picture into a segment by way of the framestore's task. Takes over one holder's share
// of the buffer. `done` is called exactly once, also when the answer is -1.
struct vout_decode {
    int monitor = 0;
    int segment = 0;
    pic_buffer *buffer = nullptr;
    std::uint32_t timestamp = 0;
    fsto_lens lens{};
    char site[32] = {};
    // Asked just before the picture goes to the decoder; the segment may show something else now.
    bool (*is_wanted)(const vout_decode &request) = nullptr;
    decoder_done done = nullptr;
    void *argument = nullptr;
};
int vout_queue_decode(const vout_decode &request);

// While one exists no new picture gets to the monitor's decoder: for whoever changes what it shows.
class vout_pause {
  public:
    explicit vout_pause(int monitor);
    ~vout_pause();
    vout_pause(const vout_pause &) = delete;
    vout_pause &operator=(const vout_pause &) = delete;

  private:
    int monitor_;
};

// Hands what was read for a segment to its caller's function. `words` are those of the segment for
// which it was read: it may have another source by now.
void vout_pass_data(int monitor, int segment, std::span<const std::uint32_t, 2> words,
                    std::span<const std::byte> bytes);

// ---------------------------------------------------------------- pictures that tell why

// "connecting.jpg" and its kin, after a delay, unless vout_forget_status comes first.
struct vout_status {
    int monitor = 0;
    int segment = 0;
    int camera = 0;
    std::string_view file = {};
    int delay_ms = 0;
};
void vout_show_status(const vout_status &status);
// They aren't true any more: a picture has come, or the segment shows something else.
void vout_forget_status(int monitor, int segment);

// What is wanted is compared with what runs, 100 ms from now.
void vout_schedule_update();
// vout/connections does so. Runs in the task "ERR_DISPLAY".
void vout_set_update_hook(void (*update)());

// ---------------------------------------------------------------- sound
//
// The service of the audio outputs sets these when it starts, and calls vout_schedule_update. Until
// then nothing is heard.

struct vout_sound_services {
    // What comes with a monitor's pictures, as it is coded. While it waits the pictures wait, too.
    // `due` is where it belongs among the timestamps of recorded pictures; 0 for live sound.
    std::atomic<void (*)(int monitor, const aud_header &sound, std::span<const std::uint8_t> coded,
                         std::uint32_t due)>
        play{nullptr};
    // This unit's own cameras that the monitor shows live from now on, place by place.
    std::atomic<void (*)(int monitor, std::span<const int> cameras)> show_live{nullptr};
    // The address of another unit, with which to talk from now on; empty: none. Outputs count from
    // 0, two a monitor.
    std::atomic<void (*)(int output, const std::string &address)> listen{nullptr};
};
extern vout_sound_services vout_sound_calls;
