// What the servers and the inputs share.
#pragma once

#include "alarms/rstext/filter.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <cstdint>
#include <span>
#include <string>

namespace rstext {

inline constexpr std::size_t input_count = 32;

enum class source_kind : std::uint32_t { none = 0, serial = 1, ethernet = 2 };

// Where an input has its text from: a serial port, COM1 being 0, or a TCP port.
struct source {
    source_kind kind = source_kind::none;
    std::uint32_t port = 0;
    bool operator==(const source &) const = default;
};

// Variables with an element an input.
struct input_settings {
    std::array<sv_word, input_count> kinds, ports, filters;
};
extern input_settings inputs;

source source_of(std::size_t input);

// One connection or serial port. Every input that has its text from there gets it, each through a
// filter of its own; so two tills at one TCP port don't mix their lines.
class text_feed {
  public:
    explicit text_feed(source from) : from_(from) {}
    ~text_feed(); // what has no end yet is a line too
    text_feed(const text_feed &) = delete;
    text_feed &operator=(const text_feed &) = delete;

    void take(std::span<const std::uint8_t> bytes);

  private:
    struct line {
        std::uint32_t filter_number = 0;
        text_filter filter;
        std::string text;
    };
    void take(std::size_t input, std::span<const std::uint8_t> bytes);
    void finish(std::size_t input);

    source from_;
    std::array<line, input_count> lines_;
};

} // namespace rstext
