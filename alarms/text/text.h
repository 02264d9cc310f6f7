// Text of tills, cash machines and the like: captured line by line, stored with the recordings of
// its time, matched against keywords, and found again beside the pictures.
//
// A channel is a text input and the camera that looks at its till; both count from 1. Any thread.
#pragma once

#include "runtime/numbers/numbers.h"

#include <cstdint>
#include <string>
#include <string_view>

inline constexpr int text_channels = 32;

// The settings, before the stored ones are read.
void text_vars_create();
// From here on "/tool/pipe/TEXT00" to "TEXT31" are read. After the image store.
void text_capture_start();

// A line of vehicle or position data. It is captured like any other one where "ti_do_aux_text" says
// so.
void text_post_aux_text(int channel, std::string_view line);

// ---------------------------------------------------------------- finding it again

struct captured_line {
    std::uint32_t time = 0; // UTC, seconds
    int channel = 0;
    std::string text; // without its line end

    bool operator==(const captured_line &) const = default;
};

struct text_query {
    std::uint32_t from = 0, to = 0; // both included
    mask64 channels = ~mask64{0};
    std::string words = {}; // anywhere in the line, whatever the case; "" is in every one
};

// Hands each matching line to `found`, in the order in which they were captured, until that or
// `go_on`, which is asked for every partition, answers false. How many partitions were searched.
struct text_visitor {
    virtual ~text_visitor() = default;
    virtual bool found(const captured_line &line) = 0;
    virtual bool go_on() { return true; }
};
int text_search(const text_query &query, text_visitor &visitor);

// ---------------------------------------------------------------- comparing numbers in lines

enum text_comparison : std::uint32_t {
    TEXT_ANY = 0,
    TEXT_EQUAL = 1,
    TEXT_NOT_EQUAL = 2,
    TEXT_LESS = 3,
    TEXT_GREATER = 4,
    TEXT_AT_MOST = 5,
    TEXT_AT_LEAST = 6,
};
// Whether the line contains the word, and a number behind it that compares so with `value`. No line
// contains an empty word.
bool text_matches(std::string_view line, std::string_view word, std::uint32_t comparison,
                  double value);
