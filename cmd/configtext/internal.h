// Inside the configuration text: its lines.
#pragma once

#include <span>
#include <string>

struct config_line {
    const char *label; // null: the value is text of its own
    std::string (*value)();
};
std::span<const config_line> config_lines();

// "K0": which board this is.
std::string config_platform();
