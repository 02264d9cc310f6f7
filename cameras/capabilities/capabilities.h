// What each camera offers: sizes, codecs, lens, inputs and outputs. Other units and viewers read it
// as a text of items, "hres=704&vres=576&...", which also is the setting "camconfig".
//
// Cameras count from 1. For threads.
#pragma once

#include "runtime/numbers/numbers.h"

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

inline constexpr std::size_t capability_str_size = 512; // with the end mark

struct camera_ratio {
    int horizontal = 0;
    int vertical = 0;
    bool operator==(const camera_ratio &) const = default;
};

struct camera_lens {
    int type = 0;       // 0 normal, 1 fish-eye, 2 fish-eye that looks down
    int pitch = 0;      // degrees, -90 to 90
    int ratio_x100 = 0; // the picture circle's diameter against the sensor's height
    int centre_x = 0;   // pixels
    int centre_y = 0;
    bool operator==(const camera_lens &) const = default;
};

struct camera_capabilities {
    int hres = 0;
    int vres = 0;
    camera_ratio aspect{4, 3};
    camera_ratio pixel_aspect{};
    int telemetry_protocol = 0;
    camera_lens lens;
    int udp = 0;
    int supported_streams = 17;
    int custom_resolution = 0;
    int relays = 0;
    std::uint32_t audio_inputs = 0; // of its unit; bit 0 belongs to camera 1
};

// ---------------------------------------------------------------- the texts

// Creates the settings, before "stored settings".
int capability_str_init();

// Empty when the camera has none.
std::string capability_str_get(int camera);
// 0, or -1 when the camera has none.
int capability_str_get_lens_params(int camera, camera_capabilities *capabilities);

// Nothing when a size is missing.
std::optional<camera_capabilities> capability_str_parse(std::string_view text);

// Forgets the text, which is then made anew.
int capability_str_reset(int camera);
// Makes the camera's text anew, or fetches that of another unit's camera. 0 or -1.
int capability_str_update_config_strs(int camera);

// The same without asking another unit. `stream` tells of a camera of the network what it sends
// from now on, the "camera" element how another unit describes its own. 1 when the text has
// changed, 0, or -1.
struct capability_stream {
    int width = 0;
    int height = 0;
    int vid_format = 0;
};
int capability_str_build(int camera, const capability_stream *stream = nullptr,
                         std::string_view camera_xml = {});

// The cameras of the mask as an XML document, as recordings and viewers keep it.
std::string capability_str_to_xml(mask64 cameras, std::uint32_t seconds,
                                  std::uint32_t milliseconds);

// ---------------------------------------------------------------- what others know
//
// Each service sets its own entries when it starts.

// Cameras' texts are made while others still start.
struct capability_services {
    std::atomic<int (*)(int camera)> telemetry_protocol{[](int) { return 0; }};
    std::atomic<int (*)()> alarms{[] { return 0; }};
    std::atomic<int (*)()> relays{[] { return 0; }};
    std::atomic<std::uint32_t (*)()> audio_inputs{[]() -> std::uint32_t { return 0; }};
    // Whether this unit codes the camera's pictures as JPEG, whatever it sends itself.
    std::atomic<bool (*)(int camera)> makes_jpeg{[](int) { return false; }};
    std::atomic<std::uint32_t (*)()> audio_outputs{[]() -> std::uint32_t { return 0; }};
    // The text of another unit's camera. May wait.
    std::atomic<std::optional<std::string> (*)(int camera)> fetch{
        [](int) { return std::optional<std::string>(); }};
    // A text has changed. Runs with the variables locked.
    std::atomic<void (*)(int camera)> changed{[](int) {}};
    // A camera was switched on or off, or comes from elsewhere.
    std::atomic<void (*)(int camera)> mode_changed{[](int) {}};
};
extern capability_services capability_calls;
