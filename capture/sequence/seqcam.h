// The usual consumer of live pictures: collects a set of cameras one after the other, each for a
// while if wanted, and lets its owner read them. Live pages, recording, streams and monitors use
// it.
//
// One thread owns a context; others may signal it and ask for single pictures.
#pragma once

#include "capture/requests/imgrequest.h"

#include <cstdint>
#include <string>
#include <string_view>

struct seqcam_context;

enum seqcam_events : std::uint32_t { SEQCAM_COLLECTED = 1 }; // the other bits are the owner's

// Called after each picture and when there was nothing to collect, for the first time perhaps
// before seqcam_init returns; mustn't wait. This is where the owner may change the cameras.
using seqcam_hook = void (*)(seqcam_context *context);
// Which of the queued pictures to read next, or null for none yet. The longest queued comes first.
using seqcam_picker = const img_struct *(*)(seqcam_context *context,
                                            std::span<const img_struct *const> queued);

struct seqcam_parameters {
    mask64 sequence = 0;   // collected in turn
    mask64 interleave = 0; // all of these after each one of the sequence
    mask64 accept = 0;     // audio channels taken from streams
    int priority = 0;
    int dwell = 0; // seconds on each camera; 0: on to the next after every picture
    int queue_size = 0;
    int resolution = 0;
    int target = 0;   // bytes of a picture
    int interval = 0; // milliseconds from one collection to the next
    int mode = COLLECT_NORMAL;
    int stream = 8;                // 7, 8 or 17
    bool drop_and_restart = false; // see attachment_flags
    bool wait_for_space = false;
    bool oldest_first = false; // by the pictures' time, not by their arrival
    seqcam_hook hook = nullptr;
    void *user = nullptr;
};

// Null when it can't be done.
seqcam_context *seqcam_init(const seqcam_parameters &parameters);
// Ends the collection without waiting for a slow reader; destroying follows.
void seqcam_disable(seqcam_context *context);
void seqcam_destroy(seqcam_context *context);
void *seqcam_user(const seqcam_context *context);

// Waits for any of the events and clears them: -1 for ever, 0 not at all, else ticks. 0 when there
// was one.
int seqcam_wait(seqcam_context *context, std::uint32_t events, std::uint32_t *occurred, int ticks);
int seqcam_signal(seqcam_context *context, std::uint32_t events);

// 0, or -1 when there is nothing to read. `flags` is as for buffqueue_read and may be null.
int seqcam_read(seqcam_context *context, img_ref *img, std::uint32_t *flags);
// Forgets the queued pictures of one camera.
int seqcam_discard_camera(seqcam_context *context, int camera);

void seqcam_set_cameras(seqcam_context *context, mask64 sequence, mask64 interleave);
mask64 seqcam_cameras(const seqcam_context *context); // both sets
void seqcam_set_params(seqcam_context *context, mask64 accept);
// Returns the picker before.
seqcam_picker seqcam_set_picker(seqcam_context *context, seqcam_picker picker);
void seqcam_queue_status(const seqcam_context *context, int *entries, int *size);
int seqcam_queue(const seqcam_context *context); // the handle, for those who add pictures

// One picture at once. 0 or -1.
int seqcam_async_request(seqcam_context *context, int camera, int resolution,
                         std::string_view alarm_text);

struct seqcam_stream_info {
    std::string resolution; // "4CIF" to "VMD"
    int width = 0;
    int height = 0;
    int frames_per_second = 0;
};
seqcam_stream_info get_stream_info(const seqcam_context *context);
