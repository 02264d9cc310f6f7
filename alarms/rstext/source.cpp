#include "alarms/rstext/source.h"

#include "fs/posix/posix.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"

#include <cstdio>

namespace rstext {

input_settings inputs;

namespace {

// A longer line is continued in the next one.
constexpr std::size_t longest_line = 1024;

struct text_pipe {
    int handle = -1;
    bool is_full = false;
};

os_guarded<std::array<text_pipe, input_count>> &pipes() {
    static os_guarded<std::array<text_pipe, input_count>> the_pipes("RS pipes");
    return the_pipes;
}

// The pipe stays open, so that a reader finds what came before it. A till that delivers at once
// what it kept is quicker than the reader, who gets his time; only where nobody reads lines are
// lost.
void write_line(std::size_t input, const std::string &line) {
    constexpr int patience_ticks = 100;
    const kernel::cancel_hold hold; // the last line may be written by a destructor
    for (int waited = 0;; ++waited, OS_SLEEP(1)) {
        const auto all = pipes().lock();
        text_pipe &pipe = (*all)[input];
        if (pipe.handle < 0) {
            std::array<char, 24> path{};
            std::snprintf(path.data(), path.size(), "/tool/pipe/TEXT%02d", static_cast<int>(input));
            pipe.handle = posix::open(path.data(), posix::WRONLY);
        }
        const bool is_written = posix::write(pipe.handle, line.data(), line.size()) > 0;
        if (!is_written && !pipe.is_full && waited < patience_ticks) continue;
        if (!is_written && !pipe.is_full)
            log_printf(LOG_DEBUG, "RS: nobody reads the text of input %d, it is lost\n",
                       static_cast<int>(input));
        pipe.is_full = !is_written;
        return;
    }
}

} // namespace

source source_of(std::size_t input) {
    return {static_cast<source_kind>(inputs.kinds[input].load()), inputs.ports[input]};
}

text_feed::~text_feed() {
    for (std::size_t input = 0; input < input_count; ++input) finish(input);
}

void text_feed::take(std::span<const std::uint8_t> bytes) {
    for (std::size_t input = 0; input < input_count; ++input)
        if (source_of(input) == from_) take(input, bytes);
}

void text_feed::take(std::size_t input, std::span<const std::uint8_t> bytes) {
    line &now = lines_[input];
    if (const std::uint32_t chosen = inputs.filters[input]; chosen != now.filter_number) {
        now.filter_number = chosen;
        now.filter = text_filter(chosen);
    }
    for (const std::uint8_t byte : bytes) {
        const int result = now.filter.take(byte);
        if (result >= 0) now.text += static_cast<char>(result);
        if (result == end_line || now.text.size() == longest_line) finish(input);
    }
}

// Empty lines are nothing to show, and the two halves of "\r\n" would make one.
void text_feed::finish(std::size_t input) {
    std::string &text = lines_[input].text;
    if (text.empty()) return;
    text += '\n';
    write_line(input, text);
    text.clear();
}

} // namespace rstext
