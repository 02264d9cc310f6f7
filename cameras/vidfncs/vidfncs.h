// The cameras as their users see them: which are switched on, their titles, aliases and picture
// settings, and the text lines that every picture carries.
//
// Created before "stored settings". Cameras count from 1. Any thread.
#pragma once

#include "runtime/numbers/numbers.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

void vidfncs_init();

// ---------------------------------------------------------------- the text of a picture
//
// Services append whole lines; what there is no room for is left out, line by line. A writer may
// add to the flags of the picture's header. It runs for every picture and mustn't wait.
using comment_writer = void (*)(int camera, std::string &text, std::uint32_t *flags);

// The lines in their order. The service that a line belongs to tells its writer when it starts.
enum comment_line : int {
    COMMENT_PRIVATE_AREA, // the first, so that there is always room for it
    COMMENT_ANALYTICS,
    COMMENT_ANALYTICS_STATE,
    COMMENT_TEXT_HINTS,
    COMMENT_ACTIVITY,
    COMMENT_MOTION_ZONES,
    COMMENT_GPS,
    COMMENT_DETECTORS,
    COMMENT_VEHICLE,
    COMMENT_RADAR,
    COMMENT_ACTIVE_ZONES,
    COMMENT_LINES,
};
// `remote` stands for pictures of another unit's camera: what that unit told about itself.
void vidfncs_set_comment_writer(comment_line line, comment_writer own, comment_writer remote = {});

// To be called with the text of each picture of another unit's camera, and with none once the
// camera is no unit's any more.
void vidfncs_follow_source(int camera, std::string_view text);
// For `remote`: appends those lines of the latest such text that begin with one of the names.
void vidfncs_copy_source_lines(int camera, std::span<const std::string_view> names,
                               std::string &text);

// Further lines behind those, in the order in which their services start.
void vidfncs_add_comment_func(comment_writer writer);

inline constexpr std::size_t most_comment = 8192;

// Of a picture of this unit's own camera. Ends with one to four zero bytes, at a multiple of four.
std::string vidfncs_build_comment(int camera, std::uint32_t *flags);

// Of a picture that came as a stream.
struct stream_picture {
    int camera = 0;
    std::string_view site_id;
    std::uint32_t frame_number = 0;
    bool is_passed_on = false; // by another unit
};
std::string vidfncs_build_stream_comment(const stream_picture &picture, std::uint32_t *flags);

// ---------------------------------------------------------------- cameras

std::string vidfncs_get_camera_title(int camera);
// The number by which users call the camera; 0 when it has none.
int vidfncs_get_camera_alias(int camera);

// Which cameras are switched on. The modes follow.
void vidfncs_set_live_cameras(mask64 cameras);

enum camera_mode : int {
    CAMERA_OFF = 0,
    CAMERA_ALTERNATE_INPUT = 1,
    CAMERA_ON = 2,
    CAMERA_IP = 3,
    CAMERA_REMOTE = 4, // of another unit, which describes it itself
    CAMERA_STREAM = 5,
};
int vidfncs_camera_mode(int camera);
// Whether its pictures come over the network, and not from a plug of this unit.
inline bool vidfncs_is_network_camera(int camera) {
    return vidfncs_camera_mode(camera) >= CAMERA_IP;
}

// The video decoder's way to follow "tw9910_ckiller": called at once and with each change, from a
// thread that may wait.
void vidfncs_set_colour_killer(void (*apply)(int level));

// For scripts.
void vid_set_camera_title(int camera, std::string_view title);
void vid_set_camera_mode(int mode, mask64 cameras); // a number that is no mode switches them on
void vid_set_target_size(std::string_view kind, int bytes); // "REC", "HI", "MED" or "LO"
void vid_set_record_mode(std::string_view mode);            // "HI", "MED" or "LO"
