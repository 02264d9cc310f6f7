// What the files of the framestore driver share.
//
// Requests wait in `state`. "DECOMP" decodes pictures, the cameras bring theirs, and the task
// "FSTO_VECS" scales them, gives them to the display and calls the requests' owners. It does what
// it is told in order, so that nothing overtakes a clear or a halt.
#pragma once

#include "capture/collection/img_collection.h"
#include "pictures/dispbuff/dispbuff.h"
#include "runtime/sync/guarded.h"
#include "vout/framestore/framestore.h"

#include <array>
#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

namespace framestores {

// Monitors that are composed here; they count from 0.
inline constexpr int framestore_count = 1;
bool exists(int framestore);

// ---------------------------------------------------------------- pictures and their places

// A picture before it is scaled, shared by the segments that show it.
struct raw_picture {
    raw_picture() = default;
    ~raw_picture();
    raw_picture(const raw_picture &) = delete;
    raw_picture &operator=(const raw_picture &) = delete;

    image_descriptor image;
    int camera = 0;
    bool is_from_file = false; // tells why the camera's own isn't there
    // What its memory belongs to.
    PICREQ collected{};
    DISP_BUFF *buffer = nullptr;
};
using raw_ref = std::shared_ptr<const raw_picture>;

struct place {
    int segment = 0;
    disp_area area{}; // in pixels of the output
    int plane = 0;
    privacy_zone private_area{};
    std::uint32_t timestamp = 0;
    std::uint64_t moment = 0; // of state::moment, when the picture was asked for
};

// ---------------------------------------------------------------- requests

// An accepted request, until its last completion.
struct pending {
    fsto_request *request = nullptr;
    int left = 0; // completions, or fsto_endless
    std::uint64_t moment = 0;
};

struct segment_state {
    std::uint64_t ended = 0; // nothing that was asked for before this moment is shown any more
    int scaling = 0;         // live pictures that wait for "FSTO_VECS"
    int decoded_camera = 0;  // whose stream the decoder goes on with; 0: it waits for a key picture
    fsto_lens lens;
    fsto_scale_info info;
    std::uint32_t mode = 0; // display_mode_bits
    // What it shows, as far as there is memory to keep it.
    raw_ref picture;
    place where;
    std::uint32_t scaled_at = 0; // milliseconds
};

struct state {
    bool initialised = false;
    vout_mode_geometry geometry;
    std::uint64_t moment = 1; // counts clears and halts

    std::vector<pending> live;
    std::deque<pending> coded; // wait for the decoder
    int decoding = 0;          // pictures between the decoder and the display

    // While a halt waits for the decoder.
    pending halt;
    std::vector<pending> halted;
    std::deque<pending> after_halt;

    std::array<segment_state, fsto_segments> segments;
    std::array<raw_ref, most_collected_cameras> substitutes; // of the cameras' pictures
};
os_guarded<state> &shared();

place place_of(const state &all, const pending &one);

// Hands a sound request to whoever serves it.
void dispatch(state &all, const pending &one);

// ---------------------------------------------------------------- "FSTO_VECS" (scaling.cpp)

struct job {
    // A picture is shown, a clear makes the segment black. Without either only the owner is called.
    raw_ref picture{};
    bool is_clear = false;
    place where{};

    pending whose{}; // no request: nobody is called
    int status = FSTO_DONE;
    bool is_last = false;
    bool from_decoder = false; // which goes on afterwards
};
void post(job next);
// 0 or -1.
int start_scaling();

// The state must not be locked for these two.
void start_next_decompress();
void complete(const job &finished);

// ---------------------------------------------------------------- views (view.cpp)

void register_mirrors();

// Fills the output with what the segment shows of the picture: zoomed, mirrored or straightened.
// 0 or -1. For "FSTO_VECS" alone.
int fill_segment(const raw_picture &picture, const place &where, const fsto_lens &lens,
                 DISP_BUFF &output, fsto_scale_info &info);

// ---------------------------------------------------------------- what is told about segments

// Tells those who follow the segments.
void tell_scale(int segment, const fsto_scale_info &info);
int set_scale_callback(int framestore, fsto_scale_callback callback, void *argument);
int remove_scale_callback(int framestore, fsto_scale_callback callback);

// ---------------------------------------------------------------- cameras (live.cpp)

// Live requests have come or gone.
void update_cameras();
int start_cameras_task();

} // namespace framestores
