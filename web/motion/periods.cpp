/*
 * Decides which activity cells count for a camera, and joins pictures with movement into periods
 * that end after a pause longer than the dwell time.
 */
#include "web/motion/periods.h"

#include <cstdlib>
#include <string>
#include <utility>

namespace motion {

masks::masks(std::string_view text) {
    // Cameras that the text doesn't name count all cells.
    for (cells &each : counted_) each.fill(0xFFFF);
    for (std::size_t at = text.find("cam"); at != text.npos; at = text.find("cam", at + 1)) {
        // Behind the last "cam" the length comes from npos and is huge; substr cuts it at the end
        // of the text.
        const std::string line(text.substr(at + 3, text.find("cam", at + 1) - at - 3));
        const char *rest = line.c_str();
        char *end = nullptr;
        const long camera = std::strtol(rest, &end, 10);
        if (camera < 1 || camera > most_cameras) continue;
        cells &counted = counted_[static_cast<std::size_t>(camera - 1)];
        // Rows that the text leaves out don't count: "cam1,0002" keeps one cell of the first row.
        counted.fill(0);
        for (std::uint16_t &row : counted) {
            if (*end != ',') break;
            rest = end + 1;
            row = static_cast<std::uint16_t>(std::strtoul(rest, &end, 16));
        }
    }
}

bool masks::moves(std::size_t camera, const cells &activity, std::size_t rows) const {
    for (std::size_t row = 0; row < rows; ++row)
        if ((activity[row] & counted_.at(camera)[row]) != 0) return true;
    return false;
}

void periods::take(std::size_t camera, std::uint32_t time, bool moves,
                   std::vector<change> &changes) {
    state &now = cameras_.at(camera);
    // Backwards in time the distance counts all the same.
    const auto still = static_cast<std::int64_t>(time) - now.last;
    // With a dwell of 5 and movement at 19, 24 still belongs to the period, while 25 ends it,
    // dated 19.
    if (now.is_active && std::abs(still) > dwell_) {
        now.is_active = false;
        changes.push_back({camera, false, now.last});
    }
    if (!moves) return;
    if (!now.is_active) changes.push_back({camera, true, time});
    now = {true, time};
}

void periods::end(std::vector<change> &changes) {
    // The flag is cleared on the way, so a second call adds nothing.
    for (std::size_t camera = 0; camera < cameras_.size(); ++camera)
        if (std::exchange(cameras_[camera].is_active, false))
            changes.push_back({camera, false, cameras_[camera].last});
}

} // namespace motion
