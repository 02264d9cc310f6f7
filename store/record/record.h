// Recording: one task for each record domain takes the pictures of its cameras, as their profiles
// say, and writes them into the image store. It begins when the unit is up, without any setting.
//
// For threads. Cameras count from 1.
#pragma once

#include "pictures/images/images.h"
#include "runtime/numbers/numbers.h"
#include "store/realms/realms.h"

#include <array>
#include <cstdint>
#include <string_view>

// Starts the store and then the record tasks, which the video configuration asks for. Once.
void record_init();

// ---------------------------------------------------------------- from other services

// A picture, audio record or layout that isn't a camera's own goes into the recording of a domain,
// or of all. 0, or -1 when there is none or it is behind.
int record_add(rec_domain domain, const img_struct *img);
// One picture of the camera at once, with the text in its header. `resolution` is a name like
// "CIF", or "REC", "HI", "MED" or "LO" of the camera's profiles. It comes some time later, or never
// when the unit isn't recording.
void async_record(int camera, std::string_view resolution, std::string_view text,
                  const char *file = __builtin_FILE(), int line = __builtin_LINE());

// Cameras that record with their event profile, in addition to those of the other kinds.
enum alarm_mask_kind : int {
    ALARM_MASK_MOTION = 0,
    ALARM_MASK_INPUTS = 1,
    ALARM_MASK_ZONES = 2,
    ALARM_MASK_SCRIPTS = 3,
};
void as_alarm_mask_changed(mask64 cameras, int kind);

// ---------------------------------------------------------------- control

// While it is paused nothing is recorded.
void record_set_paused(bool paused);
bool record_is_paused();

// 0 once everything up to now lies in a partition that is closed and can be copied, or -1.
// `number`: 1 or 2.
int record_move_to_next_write_partition(int number);

enum record_events : std::uint32_t {
    RECORD_PICTURES = 1,
    RECORD_CHANGED = 2, // look again at what to record
    RECORD_FLUSH = 4,
    RECORD_TEXT = 8, // store the captured text
};
// To the tasks of the domains of the mask (1 and 2): those that run.
std::uint32_t record_set_event_flag(std::uint32_t domains, std::uint32_t events);

// ---------------------------------------------------------------- questions

bool record_active();
std::uint32_t record_enabled_mask(); // 1: the primary domain is recording, 2: the secondary
mask64 record_cameras();             // that are being recorded
// 1 or 0; -1 for a domain that there isn't. `domain` from 0.
int record_camera_in_domain(int domain, int camera);

// The camera pictures that a domain, from 0, stored in the last sixty seconds.
struct record_minute {
    std::uint32_t pictures = 0;
    std::uint32_t jpeg = 0;
    std::uint32_t key = 0; // of videos, and those that build on them
    std::uint32_t between = 0;
    std::array<std::uint32_t, 64> cameras{}; // the pictures of each
};
record_minute record_last_minute(int domain);
