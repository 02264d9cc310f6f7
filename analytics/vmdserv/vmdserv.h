// Who detects motion for a camera, and who hears of it: this unit looks at its own cameras and at
// those of the network, and other units tell what they found in those whose pictures come from
// there.
//
// Cameras count from 1. Any thread. Results: 0, -2 for a camera that there isn't, -3 when a table
// is full.
#pragma once

#include "analytics/motion/results.h"

#include <cstddef>
#include <span>

int vmd_serv_init(int cameras, bool ntsc);

// `mode`: as vidfncs_camera_mode has it.
int vmd_serv_set_mode(int camera, int mode);
// Null ends the detection; then nobody hears of results that still come.
int vmd_serv_set_vmd(int camera, const vmd_zone_configs *zones);
int vmd_serv_set_activity(int camera, const vmd_activity_config *activity);
// Ends the alarms of an own camera's zones; what moves on begins new ones.
int vmd_serv_end_zones(int camera);
// Small pictures of the unit's own cameras: `kind` as in analytics/motion. The number of bytes.
int vmd_serv_get_image(int camera, std::span<std::uint8_t> pixels, int kind);

// Cameras, the first one in bit 0, that another unit shows. It wants to hear of all their zones,
// which raise no alarm here. It takes up to a second.
void vmd_serv_watch_for_others(std::uint32_t cameras);
bool vmd_serv_is_for_others(int camera);

// ---------------------------------------------------------------- results
//
// Handlers run one after the other on the thread that brings the results, which are theirs for the
// call. Up to ten of each kind.

int vmd_serv_register_zone_handler(void (*handler)(int camera, const vmd_zone_results &));
int vmd_serv_register_activity_handler(void (*handler)(int camera, const vmd_activity_results &));

// What analytics found: a text of XML, or a record of fixed size with its end filled up by zeroes.
enum va_result_type : int { VA_TEXT = 1, VA_PLATE = 2, VA_SMOKE = 3, VA_OTHER_PLATE = 4 };
using va_result_handler = void (*)(int camera, std::span<const std::byte> result);
int vmd_serv_register_analytics_handler(va_result_type type, va_result_handler handler);

// ---------------------------------------------------------------- where results come in

void vmd_serv_zone_results_in(int camera, const vmd_zone_results &results);
void vmd_serv_activity_results_in(int camera, const vmd_activity_results &results);
// A message as units send it: type, size and data, the numbers with their low byte first. One of
// the first type may lack it.
void analytics_results_dispatcher(int camera, std::span<const std::byte> message);

// What streams from other units do for this module. Their service sets its entries when it starts.
// The calls come for every camera with each change, and return at once.
struct vmd_stream_services {
    // The camera's unit is to tell what moves in the zones of "vmd_chan", or no longer.
    void (*want_results)(int camera, bool wanted) = [](int, bool) {};
    // How it is to watch its grid; null: not at all.
    void (*set_up_activity)(int camera, const vmd_activity_config *activity) =
        [](int, const vmd_activity_config *) {};
    // A picture that helps somebody to set a camera up: a whole JPEG file.
    void (*post_picture)(int camera, const char *name, int width, int height,
                         std::span<const std::uint8_t> jpeg) = [](int, const char *, int, int,
                                                                  std::span<const std::uint8_t>) {};
};
extern vmd_stream_services vmd_stream_calls;
