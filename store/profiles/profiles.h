// Collection profiles: size, format and pace in which pictures of each camera are collected, for
// recording and for viewers. Whoever watches a camera at a level shares its pictures with everybody
// else at that level.
//
// Profiles are settings, and a change holds from the next picture on. Cameras count from 1, and
// those of indexes from 0. Any thread may call.
#pragma once

#include "capture/requests/imgrequest.h"
#include "runtime/numbers/numbers.h"

#include <cstdint>
#include <optional>
#include <string_view>

inline constexpr int profile_cameras = 32;

// Creates the settings and the requesters. Once, after the video and before "stored settings".
void rec_profile_init();

// ---------------------------------------------------------------- what is set

enum profile_level : int {
    PROFILE_JPEG_HI = 0,
    PROFILE_JPEG_MED = 1,
    PROFILE_JPEG_LO = 2,
    PROFILE_MPEG_HI = 3, // MPEG-4 or H.264: see PROFILE_COMPRESSION
    PROFILE_MPEG_MED = 4,
    PROFILE_MPEG_LO = 5,
};
inline constexpr int profile_levels = 6;

enum profile_parameter : int {
    PROFILE_BIT_RATE = 0,      // bits a second
    PROFILE_QUALITY = 1,       // 0: whatever meets the bit rate or the size
    PROFILE_MPEG_INTERVAL = 2, // milliseconds
    PROFILE_GOV_LENGTH = 3,    // pictures from one key picture to the next
    PROFILE_JPEG_SIZE = 4,     // bytes
    PROFILE_JPEG_INTERVAL = 5, // milliseconds
    PROFILE_RESOLUTION = 6,    // a resolution code
    PROFILE_COMPRESSION = 7,   // profile_compression
    PROFILE_VALID = 8,         // 1 once the profiles can be used
};
enum profile_compression : int {
    PROFILE_JPEG = 0,
    PROFILE_MPEG4 = 1,
    PROFILE_MPEG4_GOV = 3,
    PROFILE_H264 = 4,
};
// Of what viewers get; -1 for what there isn't.
int profile_get_param(int parameter, int camera_index, int level);
// Of what is recorded. State 0 is normal, 1 an event's.
int profile_get_record_param(int parameter, int camera_index, int state);

// From "HI", "MED" or "LO", or a resolution's name like "CIF": the camera's level that has it, or
// the next larger one. The highest for anything else.
int profile_level_from_name(std::string_view word, bool mpeg, int camera_index = 0);

// The last key picture of a network camera's video, where viewers of videos get that as it came;
// nothing where this unit codes it, and before the first.
std::optional<pic_struct> profile_original_video(int camera);

// ---------------------------------------------------------------- viewers

// The cameras that one viewer watches.
struct profile_session;

struct profile_viewer {
    mask64 cameras = 0; // those that are switched off are left out
    int level = PROFILE_JPEG_HI;
    int queue = -1; // the viewer's own buffer queue, into which the pictures go
    // After each picture, in the codecs' threads: status 0, or 1 when the queue was full. Then the
    // camera's pictures go on with a key picture, once there is room.
    collection_complete complete = nullptr;
    void *argument1 = nullptr;
    void *argument2 = nullptr;
    bool one_by_one = false; // only the first camera, until profile_live_step_dwell_cam
};

// Null when it can't be done.
profile_session *profile_attach_live(const profile_viewer &viewer);
// The same, but cameras that are recorded as the level wants them, and as often, aren't compressed
// once more; unless the setting "share_rec_stream" is 0.
profile_session *profile_share_rec(const profile_viewer &viewer);
// Ends either. No callback runs once it has returned; the queue stays the viewer's.
int profile_detach_live(profile_session *session);

// On to the session's next camera, which is returned.
int profile_live_step_dwell_cam(profile_session *session);
// Begins the camera's pictures anew, with a key picture; camera 0: of all that were cut off because
// the queue was full, or whose recording can't be shared any more. The cameras that it did.
mask64 profile_restart_live(profile_session *session, int camera);

// ---------------------------------------------------------------- recording

// Which of the settings hold: the unit is unset, set or in override.
enum profile_schedule : int { PROFILE_UNSET = 0, PROFILE_SET = 1, PROFILE_OVERRIDE = 2 };
void profile_select_schedule(int schedule);
int profile_present_schedule();
// Cameras that can be recorded: switched on, with a codec and an interval.
mask64 profile_recordable_cameras();
// Those of them that the schedule records.
mask64 profile_recorded_cameras();
// Others have a say, too: the schedule doesn't record these.
void profile_leave_out(int schedule, mask64 cameras);

// Milliseconds from one recorded picture of the camera to the next; 0: none is taken.
std::uint32_t profile_record_interval(int camera);
// The scheduler's requester for the pictures that are recorded; -1 for a camera that there isn't.
int profile_record_requester(int camera);

// Their recorded videos go on with a key picture. Never waits. Cameras of the network send one when
// they like.
void profile_record_key_pictures(mask64 cameras);

// Lets cameras that have a pre-trigger buffer fill it, and the others not. One thread calls it now
// and then.
void profile_follow_pretrigger();

// An event makes the camera record with its event profile.
void profile_set_event(int camera, bool on);
bool profile_is_event(int camera);
