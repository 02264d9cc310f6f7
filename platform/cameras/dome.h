// A dome that turns a camera, with the machine file's "dome1 = com3": it hears Pelco-D on that
// serial line, at the camera's number, keeps presets, and shifts and enlarges what the camera sees.
//
// It has power of its own: when the unit ends it goes on turning, and the next start finds it where
// it is by then. Its file "dome1" in the home folder keeps that.
#pragma once

#include "platform/cameras/cameras.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>

namespace cameras {

// The camera's view through its dome; the view itself when it has none.
std::unique_ptr<view> through_dome(int camera, std::unique_ptr<view> seen);

// What the domes on a line ("com3") hear; nothing without any.
using line_listener = std::function<void(std::span<const std::uint8_t> bytes)>;
line_listener domes_on(const std::string &line);

} // namespace cameras
