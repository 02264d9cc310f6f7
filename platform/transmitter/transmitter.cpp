/*
 * Plays an HDMI transmitter on the I2C bus: 256 registers at one address, and at a second one the
 * piece of monitor data fetched last. attach() makes the chip, plugs in the monitor file's bytes
 * and starts a thread that plugs them in anew when the file's content changes. Plugging and
 * fetching set event bits, the driver's writes clear them, and the interrupt pin is driven anew
 * after each change. The bus, that thread and register_value() meet in the model, under its lock.
 */
#include "platform/transmitter/transmitter.h"

#include "platform/chip/gpio.h"
#include "platform/chip/i2c.h"
#include "platform/chip/map.h"
#include "platform/imagers/registers.h"
#include "platform/kernel/kernel.h"
#include "platform/machine/machine.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <fstream>
#include <mutex>
#include <vector>

namespace transmitter {

namespace {

constexpr std::uint8_t chip_address = 0x72;
constexpr std::uint8_t edid_address = 0x7e;
constexpr std::size_t segment_size = 256;

// `enabled` and `events` are pairs with the register after each: 0x96 is masked by 0x94, and 0x97
// by 0x95.
enum place : std::uint8_t {
    power = 0x41,
    sink = 0x42,
    enabled = 0x94, // which of the events behind it interrupt
    events = 0x96,  // written ones clear them
    segment = 0xc4,
    edid_state = 0xc5,
    read_edid = 0xc9,
    identity = 0xf5,
};
constexpr std::uint8_t hot_plug = 0x40; // of `sink`
constexpr std::uint8_t receiver = 0x20;
constexpr std::uint8_t plug_changed = 0x80; // of `events`
constexpr std::uint8_t sense_changed = 0x40;
constexpr std::uint8_t edid_ready = 0x04;
constexpr std::uint8_t edid_is_there = 0x10; // of `edid_state`
constexpr std::uint8_t read_now = 0x10;      // of `read_edid`

struct kind {
    std::string_view name;
    bool has_identity;
    bool interrupts_low;
    bool reads_by_itself; // whenever a monitor comes or another segment is chosen
};
constexpr kind kinds[] = {
    {"AD7523", true, true, false},
    {"AD9889", false, false, true},
};

class model : public imagers::register_chip {
  public:
    explicit model(const kind &which) : register_chip(1, 1), kind_(which) {
        registers_[enabled] = plug_changed | sense_changed;
        if (which.has_identity) {
            registers_[identity] = 0x75;
            registers_[identity + 1] = 0x24;
        }
        drive_pin();
    }

    void plug(std::span<const std::byte> edid) {
        // Declared before the guard and so destroyed after it: lock_ is free again when this hold
        // ends. write() keeps the same order.
        kernel::interrupt_hold until_told;
        std::lock_guard hold(lock_);
        edid_.assign(edid.begin(), edid.end());
        registers_[sink] = edid_.empty() ? 0 : hot_plug | receiver;
        // Cleared before fetch_edid(), which may set it again. Unplugging raises the same two
        // events as plugging in; `sink` tells them apart.
        registers_[edid_state] = 0;
        registers_[events] |= plug_changed | sense_changed;
        if (!edid_.empty() && kind_.reads_by_itself) fetch_edid();
        drive_pin();
    }

    std::uint8_t edid_byte(std::uint32_t offset) {
        std::lock_guard hold(lock_);
        return fetched_[offset % segment_size];
    }

    unsigned value(std::uint32_t number) {
        std::lock_guard hold(lock_);
        return registers_[number & 0xff];
    }

  private:
    std::uint32_t read(std::uint32_t number) override { return value(number); }

    void write(std::uint32_t number, std::uint32_t value) override {
        kernel::interrupt_hold until_written;
        std::lock_guard hold(lock_);
        std::uint8_t &changed = registers_[number & 0xff];
        const auto before = changed;
        const auto now = static_cast<std::uint8_t>(value);
        // Ones clear event bits: 0xc0 written with 0x80 leaves 0x40. Writes to `sink` are ignored,
        // as its value comes from plug().
        if (number == events || number == events + 1)
            changed &= static_cast<std::uint8_t>(~now);
        else if (number != sink)
            changed = now;
        // A fetch starts when read_now goes from 0 to 1, or at a write to `read_edid` after a
        // segment was chosen. Writing 0x10 twice fetches once, unless `segment` was written in
        // between. A kind that reads by itself also fetches at the write to `segment`.
        const bool is_asked = number == read_edid
                                  ? (now & ~before & read_now) != 0 || segment_chosen_
                                  : number == segment && kind_.reads_by_itself;
        if (number == segment) segment_chosen_ = !kind_.reads_by_itself;
        if (is_asked && !edid_.empty()) fetch_edid();
        drive_pin();
    }

    // The caller holds lock_ and drives the pin afterwards. Segment 1 covers bytes 256 to 511 of
    // the monitor's data; what lies past its end reads as 0, since fetched_ is emptied first.
    void fetch_edid() {
        segment_chosen_ = false;
        fetched_ = {};
        const std::size_t begin = registers_[segment] * segment_size;
        for (std::size_t i = 0; i < segment_size && begin + i < edid_.size(); ++i)
            fetched_[i] = std::to_integer<std::uint8_t>(edid_[begin + i]);
        registers_[edid_state] = edid_is_there;
        registers_[events] |= edid_ready;
    }

    void drive_pin() {
        const int due = (registers_[events] & registers_[enabled]) |
                        (registers_[events + 1] & registers_[enabled + 1]);
        // For an AD7523 with 0xc0 in both `events` and `enabled` something is due, so true != true
        // gives false and the pin goes low. With nothing due it rests high.
        chip::board_pins().drive(chip::transmitter_pin, (due != 0) != kind_.interrupts_low);
    }

    const kind &kind_;
    std::mutex lock_;
    std::array<std::uint8_t, 256> registers_{};
    std::vector<std::byte> edid_;
    std::array<std::uint8_t, segment_size> fetched_{};
    bool segment_chosen_ = false;
};

model *chip_there;

class edid_memory : public imagers::register_chip {
  public:
    edid_memory() : register_chip(1, 1) {}

  private:
    std::uint32_t read(std::uint32_t number) override { return chip_there->edid_byte(number); }
    void write(std::uint32_t, std::uint32_t) override {}
};

std::vector<std::byte> read_monitor() {
    constexpr std::streamsize most_bytes = 256 * 128;
    std::ifstream file(machine::home() + "/monitor.edid", std::ios::binary);
    std::vector<std::byte> bytes(most_bytes);
    file.read(reinterpret_cast<char *>(bytes.data()), most_bytes);
    // A missing file gives a count of 0 and so no bytes, which counts as unplugged.
    bytes.resize(static_cast<std::size_t>(file.gcount()));
    return bytes;
}

[[noreturn]] void watch_socket(void *at_power_on) {
    constexpr int look_every_ms = 250;
    auto &plugged = *static_cast<std::vector<std::byte> *>(at_power_on);
    for (;;) {
        if (std::vector<std::byte> now = read_monitor(); now != plugged) {
            plugged = std::move(now);
            plug_monitor(plugged);
        }
        kernel::thread_sleep(look_every_ms);
    }
}

} // namespace

void attach(std::string_view chip) {
    const auto which = std::ranges::find(kinds, chip, &kind::name);
    if (which == std::end(kinds)) return;
    static edid_memory memory;
    // Set before the bus gets `memory`, whose read() goes through this pointer without a check.
    chip_there = new model(*which); // answers until the process is gone
    chip::board_i2c().attach(chip_address, *chip_there);
    chip::board_i2c().attach(edid_address, memory);
}

void attach() {
    attach(machine::text("monitor.transmitter", "none"));
    if (chip_there == nullptr) return;
    // Static because the thread keeps a pointer to it. The chip gets it before the thread starts,
    // as the thread may change it from then on.
    static std::vector<std::byte> plugged = read_monitor();
    plug_monitor(plugged);
    kernel::thread_create("monitor socket", watch_socket, &plugged, 0, 10);
}

void plug_monitor(std::span<const std::byte> edid) {
    if (chip_there != nullptr) chip_there->plug(edid);
}

unsigned register_value(unsigned number) {
    return chip_there != nullptr ? chip_there->value(number) : 0;
}

} // namespace transmitter
