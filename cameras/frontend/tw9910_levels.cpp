/*
 * Turns user levels and stored calibration into the register values for each decoder input.
 * tw9910_load_calibration picks the video standard and fills the calibration from defaults and
 * EEPROM; the setters change levels or calibration in memory, and tw9910_colours_of combines the
 * two whenever a driver asks. Nothing here writes to the decoder, so a change shows only after its
 * colours have been fetched and sent again. Loading comes first, because saving and the defaults
 * go by the standard it has set.
 */
#include "cameras/frontend/tw9910_levels.h"

#include "board/eeprom/eeprom.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <cstring>

namespace {

using calibration = std::array<int, 4>;
// PAL, then NTSC, each in the order of tw9910_calibration_value: contrast, brightness, blue, red.
// The stored bytes have the same order.
constexpr std::array<calibration, 2> defaults = {{{128, 0, 96, 85}, {100, 0, 134, 134}}};

// Indexed by the level's name.
using level_set = std::array<int, 3>;

// Changed with interrupts masked.
int standard = 0;
std::array<calibration, tw9910_inputs> calibrations = {defaults[0], defaults[0], defaults[0],
                                                       defaults[0]};
// All levels start at 0, which leaves the calibrated values as they are.
std::array<level_set, tw9910_inputs> levels{};

// A stored record holds a pair of inputs: its version, their number, two bytes of nothing, then
// four bytes for each.
constexpr std::uint8_t record_version = 1;
constexpr int inputs_of_record = 2;
constexpr std::size_t record_header = 4;
using record_bytes = std::array<std::uint8_t, sizeof(eeprom_cal_entry)>;

bool is_input(int input) {
    return input >= 0 && input < tw9910_inputs;
}
bool is_value(int index) {
    return index >= TW9910_CONTRAST && index <= TW9910_RED;
}

// Inputs 0 and 1 are in entry 0, inputs 2 and 3 in entry 1. On false the calibration of the pair
// is untouched and keeps the defaults filled in before.
bool load_pair(int first) {
    eeprom_cal_entry entry{};
    if (eeprom_get_cal_entry(static_cast<unsigned>(first / inputs_of_record),
                             static_cast<unsigned>(standard), &entry) != 0)
        return false;
    record_bytes record;
    std::memcpy(record.data(), entry.data(), record.size());
    if (record[0] != record_version || record[1] != inputs_of_record) return false;
    for (int n = 0; n < inputs_of_record; ++n) {
        const std::uint8_t *const stored = &record[record_header + 4U * static_cast<unsigned>(n)];
        // Brightness alone is signed: a stored 0xFB is read as -5, where the gains would take it
        // as 251.
        calibrations[static_cast<std::size_t>(first + n)] = {
            stored[0], static_cast<std::int8_t>(stored[1]), stored[2], stored[3]};
    }
    return true;
}

bool save_pair(int first) {
    // The bytes that aren't named here become zero.
    record_bytes record = {record_version, inputs_of_record};
    for (int n = 0; n < inputs_of_record; ++n)
        std::ranges::transform(calibrations[static_cast<std::size_t>(first + n)],
                               &record[record_header + 4U * static_cast<unsigned>(n)],
                               [](int value) { return static_cast<std::uint8_t>(value); });
    // Its version also asks for the record to be stored in flash.
    eeprom_cal_entry entry;
    std::memcpy(entry.data(), record.data(), record.size());
    return eeprom_set_cal_entry(static_cast<unsigned>(first / inputs_of_record),
                                static_cast<unsigned>(standard), &entry) == 0;
}

} // namespace

tw9910_colours tw9910_colours_of(int input) {
    // Keeps calibration and levels from changing between the reads, so that the four results
    // belong together. The input isn't checked and must be 0 to 3.
    kernel::interrupt_mask masked;
    const calibration &gains = calibrations[static_cast<std::size_t>(input)];
    const auto [contrast, brightness, colour] = levels[static_cast<std::size_t>(input)];
    const auto scaled = [](int level, int gain) {
        // Level -8 gives 0, level 0 the gain itself and level 8 twice the gain, cut off at 255.
        // With a gain of 128, level 4 gives 12 * 128 / 8 = 192.
        return static_cast<std::uint8_t>(std::clamp((level + 8) * gain / 8, 0, 255));
    };
    return {.brightness = static_cast<std::uint8_t>(
                std::clamp(2 * brightness + gains[TW9910_BRIGHTNESS], -128, 127)),
            .contrast = scaled(contrast, gains[TW9910_CONTRAST]),
            .blue = scaled(colour, gains[TW9910_BLUE]),
            .red = scaled(colour, gains[TW9910_RED])};
}

bool tw9910_set_level(int camera, tw9910_level which, int value) {
    if (!is_input(camera - 1)) return false;
    kernel::interrupt_mask masked;
    levels[static_cast<std::size_t>(camera - 1)][static_cast<std::size_t>(which)] =
        std::clamp(value, -8, 8);
    return true;
}

void tw9910_load_calibration(int video_standard) {
    standard = video_standard != 0 ? 1 : 0;
    calibrations.fill(defaults[static_cast<std::size_t>(standard)]);
    bool complete = true;
    // load_pair stands before && so that the second pair is still loaded when the first has
    // failed. A pair that loads keeps its stored values whatever becomes of the other.
    for (int first = 0; first < tw9910_inputs; first += inputs_of_record)
        complete = load_pair(first) && complete;
    if (complete) return;
    log_printf(LOG_DEBUG,
               "TW9910_DRV: load_cal_values(), missing or invalid calibration data for decoder "
               "%d\r\n",
               0);
    log_printf(LOG_DEBUG, "TW9910_DRV: load_cal_values(), using default settings\r\n");
}

int tw9910_save_calibration() {
    bool saved = true;
    for (int first = 0; first < tw9910_inputs; first += inputs_of_record)
        saved = save_pair(first) && saved;
    log_printf(LOG_DEBUG,
               saved ? "VID_DEC: Saved calibrated values for decoder %d\r\n"
                     : "VID_DEC: Failed to save calibration data for decoder %d\r\n",
               0);
    return saved ? 0 : 1;
}

int tw9910_default_calibration(int value_index) {
    return is_value(value_index)
               ? defaults[static_cast<std::size_t>(standard)][static_cast<std::size_t>(value_index)]
               : 0;
}

int tw9910_get_calibration(int input, int value_index) {
    if (!is_input(input) || !is_value(value_index)) return 0;
    return calibrations[static_cast<std::size_t>(input)][static_cast<std::size_t>(value_index)];
}

void tw9910_set_calibration(int input, int value_index, int value) {
    if (!is_input(input) || !is_value(value_index)) return;
    // Brightness is an offset with a sign, the others are gains. The limits keep each value within
    // the byte that save_pair stores.
    const bool is_signed = value_index == TW9910_BRIGHTNESS;
    kernel::interrupt_mask masked;
    calibrations[static_cast<std::size_t>(input)][static_cast<std::size_t>(value_index)] =
        is_signed ? std::clamp(value, -128, 127) : std::clamp(value, 0, 255);
}
