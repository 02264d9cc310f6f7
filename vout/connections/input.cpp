#include "vout/connections/input.h"

#include <algorithm>

bool stream_input::has_more() {
    if (begin_ < end_) return true;
    begin_ = 0;
    end_ = more_(buffer_);
    return end_ > 0;
}

bool stream_input::append_some(std::vector<std::uint8_t> &into) {
    if (!has_more()) return false;
    const auto ready = waiting();
    into.insert(into.end(), ready.begin(), ready.end());
    begin_ = end_;
    return true;
}

void stream_input::give_back(std::vector<std::uint8_t> &from, std::size_t count) {
    begin_ -= count;
    from.resize(from.size() - count);
}

bool stream_input::append(std::vector<std::uint8_t> &into, std::size_t count) {
    constexpr std::size_t step = 65536;
    const std::size_t buffered = std::min(count, end_ - begin_);
    const auto ready = waiting().first(buffered);
    into.insert(into.end(), ready.begin(), ready.end());
    begin_ += buffered;
    for (std::size_t left = count - buffered; left > 0;) {
        const std::size_t used = into.size();
        into.resize(used + std::min(left, step));
        const std::size_t came = more_(std::span(into).subspan(used));
        into.resize(used + came);
        if (came == 0) return false;
        left -= came;
    }
    return true;
}

bool stream_input::append_until(std::vector<std::uint8_t> &into, std::string_view mark,
                                std::size_t most) {
    const std::size_t first = into.size();
    std::size_t looked_at = first;
    // Little at first: marks may follow each other closely.
    for (std::size_t step = 256; has_more(); step = std::min(2 * step, buffer_.size())) {
        const auto ready = waiting().first(std::min(waiting().size(), step));
        into.insert(into.end(), ready.begin(), ready.end());
        const auto found = std::search(into.begin() + static_cast<std::ptrdiff_t>(looked_at),
                                       into.end(), mark.begin(), mark.end(),
                                       [](std::uint8_t a, char b) { return a == std::uint8_t(b); });
        if (found != into.end()) {
            const auto end = static_cast<std::size_t>(found - into.begin()) + mark.size();
            begin_ += ready.size() - (into.size() - end);
            into.resize(end);
            return true;
        }
        begin_ += ready.size();
        // The mark may have begun.
        looked_at = std::max(first, into.size() - std::min(into.size(), mark.size() - 1));
        if (into.size() - first > most) return false;
    }
    return false;
}

std::optional<std::string> stream_input::line(std::size_t longest) {
    std::string text;
    while (has_more()) {
        const auto ready = waiting();
        const auto end = std::ranges::find(ready, std::uint8_t{'\n'});
        text.append(ready.begin(), end);
        if (text.size() > longest) return std::nullopt;
        begin_ += static_cast<std::size_t>(end - ready.begin());
        if (end == ready.end()) continue;
        ++begin_;
        if (text.ends_with('\r')) text.pop_back();
        return text;
    }
    return std::nullopt;
}
