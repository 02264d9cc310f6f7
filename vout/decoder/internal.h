// What the files of the decoder share.
//
// A channel's record is locked while its segments change hands, so that clears, halts and pictures
// reach the framestore in the order in which they were asked for. Submitting never waits; whoever
// waits for a place among a source's pictures or for a halt does it without the record.
#pragma once

#include "runtime/sync/guarded.h"
#include "vout/config/config.h"
#include "vout/decoder/decoder.h"
#include "vout/osd/osd.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

namespace decoder {

enum class content { nothing, live, decoded };

struct placed_text {
    int column = 0;
    int row = 0;
    std::string text{};
};

struct segment_state {
    content shows = content::nothing;
    int camera = 0;
    bool is_live = false; // a live request runs; a picture from a file may lie over it
    privacy_zone private_area{};
    vout_segment place{};    // where it was shown last
    fsto_lens lens{};        // of its camera
    fsto_lens used_lens{};   // as the framestore knows it
    bool shows_file = false; // as it is, without the lens
    // Name and time, and what they say once the picture is there that they belong to.
    std::array<osd_line, 2> lines;
    std::array<placed_text, 2> texts;
};

struct channel_state {
    int layout = 0;
    std::array<segment_state, most_vout_segments> segments;
    bool is_ours = false; // the monitor shows nothing but what came through here
    osd_line title;
};
// Null for a channel that doesn't exist.
os_guarded<channel_state> *find_channel(int channel);

// The segment's place in the layout: 0, -2 when the layout has none, -3 without a size.
int find_place(int channel, const channel_state &state, int segment, vout_segment *place);

// ---------------------------------------------------------------- requests.cpp

// Belongs to the framestore from its submission to its last completion.
struct request {
    fsto_request framestore{};
    int channel = 0;
    decoder_done done = nullptr; // of a picture
    void *argument = nullptr;
    int source = -1;                // whose place among the pictures under way it holds; -1 none
    std::uint32_t serial = 0;       // of a live request
    std::uint32_t turn = 0;         // of the segment, when it was made
    std::shared_ptr<os_sem> halted; // posted when it is over
};
std::unique_ptr<request> make_request(int channel, int operation, int segment, int camera,
                                      const vout_segment &place);
// The framestore's answer. When it refuses, the request is gone, and nobody was told.
int submit(std::unique_ptr<request> made, int repeats = 1);

// At most two pictures of a source are under way. False when none was done for ten seconds.
bool claim_source(int channel, int source);
void release_source(int channel, int source);

// The segment turns black: what is asked for from now on comes after it.
void begin_turn(int channel, int segment);
// Until the monitor shows those that have come. Only then has_picture() knows of them.
void wait_for_pictures(int channel);
// Whether anything has come since.
bool has_picture(int channel, int segment);

// Makes the request the segment's live one: only its failures count from now on.
void follow_live(request &made);
bool is_current(int channel, int segment, std::uint32_t serial);
bool has_failed(int channel, int segment);

// ---------------------------------------------------------------- events.cpp

// What completions and callbacks of settings leave to the task "DEC_EVENTS", because it may wait.
void start_events();
void post_camera_failure(int channel, int segment, int camera, std::uint32_t serial);
void post_private_areas_changed();
void post_texts_changed();

// A live picture that is back has its lens again, and pictures that have come their texts.
void update_live(int channel); // decoder.cpp
// Live pictures are asked for anew where the settings say something else about their private areas.
void update_private_areas(int channel); // decoder.cpp

// ---------------------------------------------------------------- private_areas.cpp

// What the picture's text says, unless the settings suppress it; `last` where that can't be read.
privacy_zone private_area_in(const decoder_picture &picture, const privacy_zone &last);
void register_private_areas();

// ---------------------------------------------------------------- texts.cpp
//
// With the channel's record locked.

void register_titles();
// Where it has changed.
void draw_title(int channel, channel_state &state);
// The two lines over a picture.
void describe_picture(int channel, int segment, channel_state &state,
                      const decoder_picture &picture);
void describe_live(int channel, channel_state &state);
// Those of segments that have their picture.
void show_texts(int channel, channel_state &state);
void erase_lines(segment_state &one);

} // namespace decoder
