// Puts pictures into the segments of the logical output framestores: live ones straight from the
// cameras, and decoded ones, with their private areas and titles.
//
// Monitors and connections decide what each segment shows; the framestore driver does the work.
// Any thread may call.
#pragma once

#include "pictures/picture/picture.h"
#include "vout/framestore/framestore.h"

#include <cstddef>

inline constexpr int most_vout_segments = 32; // of a channel

// The settings of titles and private areas; once, before the stored settings are loaded.
void decoder_register_vars();
// Prepares a channel, 0 to 17, once; the others do so by themselves.
int init_decoder(int channel);

// The layout that the channel's monitor shows.
void decoder_set_layout(int channel, int layout);

// ---------------------------------------------------------------- pictures

// -2 the layout has no such segment, -3 no geometry, -5 the framestore refuses, -1 anything else.
// vo_decode_status_text (vout/port) explains them.

// The camera's own pictures, until something else is shown there.
int live_image_fstore(int channel, int segment, int camera);

// A coded picture: header, comment and data in one piece of memory that both processors see.
struct decoder_picture {
    const pic_struct *header = nullptr;
    const std::byte *comment = nullptr;
    const std::byte *data = nullptr;
    int source = 0;              // 0 to 17: at most two pictures of a source are under way
    const char *site = "";       // where it comes from, for the title
    std::uint32_t timestamp = 0; // milliseconds, by which pictures are paced; 0 is shown at once
    fsto_lens lens{};            // of its camera; pictures from files are shown without
};
// Called exactly once for each call of decode_image_fstore, refused ones too; until then the
// picture stays as it is. `status` is fsto_request's. It must not wait.
using decoder_done = void (*)(int channel, int segment, int camera, void *argument, int status);
int decode_image_fstore(int channel, int segment, const decoder_picture &picture, decoder_done done,
                        void *argument);

// Ends the live picture in the segment, and waits until that has ended. 0 or -1.
int decoder_halt_segment(int channel, int segment, int camera);
// Black. `force` also when nothing is known to be shown there.
int decoder_clear_segment(int channel, int segment, bool force);
int decoder_clear_channel(int channel);

// How the lens of the segment's live camera bends lines, until something else is shown there.
int decoder_set_lens(int channel, int segment, const fsto_lens &lens);

// Called when the framestore gets no picture of a live camera, once until it gets one again. The
// monitors show so. Runs in a task; it may wait.
void decoder_set_camfail_hook(void (*hook)(int channel, int segment, int camera));
