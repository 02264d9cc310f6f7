// A message: STX, the status bits, the patrol's speed, the target's, the locked one and the
// fastest, ETX.
#include "vehicle/radar/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

namespace radar {

namespace {

constexpr char begin_mark = 0x02;
constexpr char end_mark = 0x03;
constexpr std::size_t message_size = 7;

int speed_at(const std::string &message, std::size_t place) {
    constexpr int slowest = 5; // below, the radar sees things that aren't cars
    const int speed = static_cast<std::uint8_t>(message[place]);
    return speed < slowest ? 0 : speed;
}

} // namespace

// Any byte of a message may look like its beginning: after a bad one the next is looked for behind
// its first byte.
std::optional<reading> message_reader::take(std::uint8_t byte) {
    if (held_.empty() && byte != begin_mark) return std::nullopt;
    held_ += static_cast<char>(byte);
    if (held_.size() < message_size) return std::nullopt;
    if (held_.back() != end_mark) {
        if (is_debugging()) log_printf(LOG_DEBUG, "RADAR: Bad message, No ETX at end of message\n");
        const std::size_t next = held_.find(begin_mark, 1);
        held_.erase(0, next);
        return std::nullopt;
    }
    const reading found{static_cast<std::uint8_t>(held_[1]), speed_at(held_, 2), speed_at(held_, 3),
                        speed_at(held_, 4), speed_at(held_, 5)};
    held_.clear();
    return found;
}

std::string line_of(const reading &now, std::string_view officer, int limit) {
    constexpr std::size_t name_width = 6;
    const std::string name = str_pad_right(utf8_cut(officer, name_width), ' ', name_width);
    std::string line =
        str_printf("[%c] T:%03dKph L:%03dKph F:%03dKph ", now.has(OPPOSITE) ? 'O' : 'S', now.target,
                   now.locked, now.fastest);
    line += now.has(MOVING) ? str_printf("P:%03dKph ", now.patrol) : "P:---Kph ";
    line += " [" + name + "] ";
    return line + (limit > 0 ? str_printf("SL:%03dKph ", limit) : "SL:---Kph ");
}

} // namespace radar
