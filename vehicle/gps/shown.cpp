// The position that pictures show, and their text of it. Both go out together, so that no picture
// mixes two positions.
#include "vehicle/gps/internal.h"

#include "platform/kernel/kernel.h"

#include <mutex>
#include <utility>

namespace gps {

namespace {

// Whatever happens to the threads behind it, a position is never older.
constexpr std::int64_t longest_ms = 7000;

std::mutex lock;
gps_position shown;
std::string shown_lines;
std::int64_t shown_since = 0;

bool is_present() {
    return shown.valid && kernel::now_ms() - shown_since < longest_ms;
}

} // namespace

void show(gps_position position, std::string lines) {
    position.valid = true;
    const std::lock_guard hold(lock);
    shown = std::move(position);
    shown_lines = std::move(lines);
    shown_since = kernel::now_ms();
}

void show_nothing() {
    const std::lock_guard hold(lock);
    shown.valid = false;
}

} // namespace gps

bool gps_present_position(gps_position &position) {
    const std::lock_guard hold(gps::lock);
    position = gps::is_present() ? gps::shown : gps_position();
    return position.valid;
}
