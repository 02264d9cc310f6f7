#include "platform/imagers/sensor.h"

#include "platform/chip/gpio.h"
#include "platform/chip/map.h"

#include <algorithm>

namespace imagers {

namespace {

constexpr std::int64_t picture_ns = 40'000'000;
sensor *the_sensor;

} // namespace

void sensor::connect(sensor &only, std::uint8_t address) {
    the_sensor = &only;
    chip::board_i2c().attach(address, only);
    chip::board_pins().listen(chip::imager_reset_pin, [](bool high) {
        if (!high) the_sensor->was_reset_ = true;
    });
    const videoin::standard signal = {only.size_.height, only.size_.width, picture_ns,
                                      picture_ns * 9 / 10};
    videoin::plug(
        0, signal,
        [](std::int64_t, unsigned line, std::span<std::byte> pixels) {
            the_sensor->paint(line, pixels);
        },
        [](std::int64_t picture) { return the_sensor->begin_picture(picture); });
}

void sensor::wake_up() {
    if (!was_reset_.exchange(false)) return;
    registers_.clear();
    exposure_.set_target(exposure::usual_brightness);
    exposure_.follow_light();
    reset();
}

std::uint32_t sensor::read(std::uint32_t number) {
    std::lock_guard hold(lock_);
    wake_up();
    return read_value(place_of(number));
}

void sensor::write(std::uint32_t number, std::uint32_t value) {
    std::lock_guard hold(lock_);
    wake_up();
    registers_[place_of(number)] = value;
    value_written(place_of(number), value);
}

bool sensor::begin_picture(std::int64_t number) {
    std::unique_lock hold(lock_);
    wake_up();
    shown_ = how_it_looks();
    const double colour = shown_.grey ? 0 : 1;
    levels_.set({.contrast = exposure_.brightness() / exposure::usual_brightness,
                 .brightness = 0,
                 .blue = colour,
                 .red = colour});
    hold.unlock();
    return camera_->look(shown_.size, number * picture_ns / 1'000'000);
}

void sensor::paint(unsigned line, std::span<std::byte> pixels) {
    if (line >= shown_.size.height) return;
    camera_->paint(shown_.flipped ? shown_.size.height - 1 - line : line, pixels);
    levels_.apply(pixels);
    if (!shown_.mirrored) return;
    // Read from the right, Cb Y Cr Y is Y Cr Y Cb.
    const auto shown = pixels.first(std::size_t{2} * shown_.size.width);
    std::ranges::reverse(shown);
    for (auto pair = shown.begin(); pair != shown.end(); pair += 4)
        std::rotate(pair, pair + 3, pair + 4);
}

} // namespace imagers
