#include "telemetry/keys/keys.h"

#include "runtime/text/text.h"
#include "telemetry/protocols/protocols.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>

namespace {

// ---------------------------------------------------------------- single characters

struct motion_key {
    char key;
    std::uint32_t motion;
};
constexpr motion_key motion_keys[] = {
    {'1', TLM_ZOOM_IN},   {'3', TLM_ZOOM_OUT},  {'C', TLM_STOP_ZOOM},  {'7', TLM_FOCUS_NEAR},
    {'9', TLM_FOCUS_FAR}, {'0', TLM_IRIS_OPEN}, {'5', TLM_IRIS_CLOSE}, {'D', TLM_STOP_FOCUS},
    {'4', TLM_PAN_LEFT},  {'6', TLM_PAN_RIGHT}, {'B', TLM_STOP_PAN},   {'2', TLM_TILT_UP},
    {'8', TLM_TILT_DOWN}, {'A', TLM_STOP_TILT}, {'#', TLM_STOP_ALL},
};

constexpr char slowest_tilt = 'K';
constexpr char slowest_pan = 'k';
constexpr int speeds = 16;

std::optional<tlm_key_request> single_key(char key) {
    for (const motion_key &each : motion_keys)
        if (each.key == key) return tlm_key_request{tlm_key::motion, static_cast<int>(each.motion)};
    if (key >= slowest_tilt && key < slowest_tilt + speeds)
        return tlm_key_request{tlm_key::tilt_speed, key - slowest_tilt};
    if (key >= slowest_pan && key < slowest_pan + speeds)
        return tlm_key_request{tlm_key::pan_speed, key - slowest_pan};
    return {};
}

std::string speed_key(char slowest, int speed) {
    return speed >= 0 && speed < speeds ? std::string(1, static_cast<char>(slowest + speed)) : "";
}

// ---------------------------------------------------------------- behind a star

// The digits that name the command, and how many its numbers have. Where two say the same, the
// first that has room is written.
struct form {
    tlm_key key;
    std::string_view name;
    int first_width, second_width = 0;

    std::size_t length() const {
        return name.size() + static_cast<std::size_t>(first_width + second_width);
    }
};
constexpr form forms[] = {
    {tlm_key::monitor, "1", 2},
    {tlm_key::camera, "2", 2},
    {tlm_key::camera, "801", 4},
    {tlm_key::aux, "4", 1, 1},
    {tlm_key::sequence, "60", 1},
    {tlm_key::goto_preset, "9", 2},
    {tlm_key::goto_preset, "882", 3},
    {tlm_key::store_preset, "7", 2},
    {tlm_key::store_preset, "884", 3},
    {tlm_key::clear_preset, "883", 3},
    {tlm_key::preset_function, "879", 2, 1},
    {tlm_key::tour, "854", 3},
    {tlm_key::dome_scan, "858", 3},
    {tlm_key::zone, "814", 1, 2},
    {tlm_key::menu, "851", 3},
    {tlm_key::menu_select, "852", 3},
    {tlm_key::auto_focus, "873", 3},
    {tlm_key::auto_iris, "874", 3},
    {tlm_key::colour_mono, "875", 3},
    {tlm_key::maintenance, "859", 3},
    {tlm_key::reset, "881", 3},
    {tlm_key::absolute_pan_tilt, "802", 3, 3},
    {tlm_key::relative_pan_tilt, "82", 2, 2},
    {tlm_key::zoom_in_by, "8300", 2},
    {tlm_key::zoom_out_by, "8310", 2},
};

// An unknown command has digits, too, which mustn't move anything.
std::size_t expected_digits(std::string_view digits) {
    for (const form &each : forms)
        if (digits.starts_with(each.name)) return each.length();
    return digits[0] == '8' ? 6 : 3;
}

std::optional<tlm_key_request> read_digits(std::string_view digits) {
    for (const form &each : forms) {
        if (!digits.starts_with(each.name)) continue;
        const std::string numbers(digits.substr(each.name.size()));
        const auto first_width = static_cast<std::size_t>(each.first_width);
        return tlm_key_request{each.key, std::atoi(numbers.substr(0, first_width).c_str()),
                               std::atoi(numbers.substr(first_width).c_str())};
    }
    return {};
}

std::string digits_of(int number, int width) {
    if (width == 0) return "";
    const std::string digits = number < 0 ? "" : str_printf("%0*d", width, number);
    return digits.size() == static_cast<std::size_t>(width) ? digits : "";
}

} // namespace

std::string tlm_write_keys(const tlm_key_request &request) {
    switch (request.key) {
    case tlm_key::motion:
        for (const motion_key &each : motion_keys)
            if (each.motion == static_cast<std::uint32_t>(request.first)) return {each.key};
        return {};
    case tlm_key::pan_speed: return speed_key(slowest_pan, request.first);
    case tlm_key::tilt_speed: return speed_key(slowest_tilt, request.first);
    default: break;
    }
    for (const form &each : forms) {
        if (each.key != request.key) continue;
        const std::string keys = "*" + std::string(each.name) +
                                 digits_of(request.first, each.first_width) +
                                 digits_of(request.second, each.second_width);
        if (keys.size() == 1 + each.length()) return keys;
    }
    return {};
}

std::optional<tlm_key_request> tlm_key_reader::take(char key) {
    if (key == '*') {
        after_star_ = true;
        digits_.clear();
        return {};
    }
    if (!after_star_) return single_key(key);
    if (key < '0' || key > '9') {
        after_star_ = false;
        return {};
    }
    digits_ += key;
    if (digits_.size() < expected_digits(digits_)) return {};
    after_star_ = false;
    return read_digits(digits_);
}
