// The position that pictures show, and their text of it. Both go out together, so that no picture
// mixes two positions.
#include "vehicle/gps/internal.h"

#include "cameras/vidfncs/vidfncs.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"

#include <atomic>
#include <mutex>
#include <utility>

namespace gps {

namespace {

std::mutex lock;
gps_position shown;
std::string shown_lines;
std::int64_t shown_since = 0;

// Whatever happens to the threads behind it.
bool is_present() {
    return shown.valid && kernel::now_ms() - shown_since < longest_fix_ms;
}

void explain(bool has_position) {
    constexpr int pictures = 60;
    static std::atomic<int> count{0};
    if (count++ % pictures != 0) return;
    if (has_position)
        log_printf(LOG_DEBUG, "GPS_DRV: GPS strings are being added to image headers.\n");
    else
        log_printf(LOG_DEBUG, "GPS_DRV: Navigation Warning: %d\n",
                   static_cast<int>(present_warning()));
}

} // namespace

void show(gps_position position, std::string lines, std::int64_t since) {
    position.valid = true;
    const std::lock_guard hold(lock);
    shown = std::move(position);
    shown_lines = std::move(lines);
    shown_since = since;
}

void show_nothing() {
    const std::lock_guard hold(lock);
    shown.valid = false;
}

void write_comment(int, std::string &text, std::uint32_t *) {
    bool has_position = false;
    {
        const std::lock_guard hold(lock);
        has_position = is_present();
        if (has_position) text += shown_lines;
    }
    if (settings.idebug != 0) explain(has_position);
}

void write_remote_comment(int camera, std::string &text, std::uint32_t *) {
    constexpr std::string_view names[] = {
        "GPSTime: ", "Lat: ", "Long: ", "Speed: ", "Km/h: ", "Course: ", "Magnetic: ", "Zone: "};
    vidfncs_copy_source_lines(camera, names, text);
}

} // namespace gps

bool gps_present_position(gps_position &position) {
    const std::lock_guard hold(gps::lock);
    position = gps::is_present() ? gps::shown : gps_position();
    return position.valid;
}
