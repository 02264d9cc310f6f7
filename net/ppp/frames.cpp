#include "net/ppp/frames.h"

#include <array>
#include <utility>

namespace ppp {

namespace {

constexpr std::uint8_t flag = 0x7e;
constexpr std::uint8_t escape = 0x7d;
constexpr std::uint8_t flip = 0x20;
constexpr std::size_t longest_frame = 1500 + 6;

constexpr std::uint16_t first_sum = 0xffff;
constexpr std::uint16_t good_sum = 0xf0b8; // of a frame with its own checksum

constexpr std::array<std::uint16_t, 256> make_sums() {
    std::array<std::uint16_t, 256> sums{};
    for (unsigned i = 0; i < sums.size(); ++i) {
        unsigned sum = i;
        for (int bit = 0; bit < 8; ++bit) sum = (sum & 1) != 0 ? sum >> 1 ^ 0x8408 : sum >> 1;
        sums[i] = static_cast<std::uint16_t>(sum);
    }
    return sums;
}
constexpr auto sums = make_sums();

std::uint16_t add(std::uint16_t sum, std::uint8_t byte) {
    return static_cast<std::uint16_t>(sum >> 8 ^ sums[(sum ^ byte) & 0xff]);
}

void append_escaped(buffer &line, std::uint8_t byte) {
    if (byte >= 0x20 && byte != flag && byte != escape) return line.push_back(byte);
    line.push_back(escape);
    line.push_back(byte ^ flip);
}

} // namespace

void append_frame(buffer &line, std::uint16_t protocol, view packet) {
    std::uint16_t sum = first_sum;
    const auto put = [&](int value) {
        const auto byte = static_cast<std::uint8_t>(value);
        sum = add(sum, byte);
        append_escaped(line, byte);
    };
    line.push_back(flag);
    for (const int byte : {0xff, 0x03, protocol >> 8, protocol & 0xff}) put(byte);
    for (const std::uint8_t byte : packet) put(byte);
    const int check = sum ^ 0xffff;
    put(check & 0xff);
    put(check >> 8);
    line.push_back(flag);
}

void frame_reader::read(view line,
                        const std::function<void(std::uint16_t protocol, view packet)> &take) {
    for (const std::uint8_t byte : line) {
        if (byte == escape) {
            escaped_ = true;
        } else if (byte != flag) {
            const bool was_escaped = std::exchange(escaped_, false);
            if (frame_.size() < longest_frame + 2)
                frame_.push_back(was_escaped ? byte ^ flip : byte);
            else
                too_long_ = true;
        } else {
            const buffer frame = std::exchange(frame_, {});
            const bool is_broken = std::exchange(escaped_, false);
            if (std::exchange(too_long_, false) || is_broken || frame.size() < 6) continue;
            std::uint16_t sum = first_sum;
            for (const std::uint8_t each : frame) sum = add(sum, each);
            if (sum != good_sum || frame[0] != 0xff || frame[1] != 0x03) continue;
            take(static_cast<std::uint16_t>(frame[2] << 8 | frame[3]),
                 view(frame).subspan(4, frame.size() - 6));
        }
    }
}

} // namespace ppp
