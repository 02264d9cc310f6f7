/*
 * Compares a rectangle of the small picture with an earlier state of the same rectangle and raises
 * an alarm when enough pixels differ. A detector first fits a picture into its buffer, then
 * look_at_zones() hands it to the zones that are on. Each zone keeps its own reference and decides
 * by its type when to replace it. Alarms are held for a while after a trigger, and pass_time() has
 * to be called for them to run out. The active bits in the results are a copy that note_active()
 * gathers anew when zones may have changed.
 */
#include "analytics/motion/detector.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace motion_detection {

namespace {

constexpr std::uint64_t hold_ms = 2000;

vmd_zone_config within_limits(vmd_zone_config config) {
    config.x0 = std::clamp(config.x0, 0, vmd_width - 1);
    config.y0 = std::clamp(config.y0, 0, vmd_height - 1);
    // Clamped against x0 and not 0, so crossed corners still leave a zone at least one pixel wide.
    config.x1 = std::clamp(config.x1, config.x0, vmd_width - 1);
    config.y1 = std::clamp(config.y1, config.y0, vmd_height - 1);
    config.pixel_percent = std::clamp(config.pixel_percent, 1, 100);
    config.count_percent = std::clamp(config.count_percent, 1, 100);
    return config;
}

} // namespace

// ---------------------------------------------------------------- a zone

bool zone::configure(const vmd_zone_config &wanted) {
    const vmd_zone_config next = within_limits(wanted);
    if (next == config_) return false;
    config_ = next;
    const int size = (next.x1 - next.x0 + 1) * (next.y1 - next.y0 + 1);
    // Rounded to the nearest grey step: 20 percent gives 5170 / 100 = 51.
    pixel_threshold_ = (next.pixel_percent * 256 + 50) / 100;
    // Rounded up: 10 percent of 25 pixels gives 349 / 100 = 3.
    count_threshold_ = (size * next.count_percent + 99) / 100;
    // The old reference may have another size or place, so the next picture has to become a new
    // one before anything is compared.
    is_first_ = true;
    if (is_on()) {
        current_.resize(static_cast<std::size_t>(size));
        reference_.resize(static_cast<std::size_t>(size));
    }
    return std::exchange(is_active_, false);
}

void zone::copy(const small_picture &picture) {
    auto to = current_.begin();
    for (int y = config_.y0; y <= config_.y1; ++y)
        to = std::copy_n(picture.begin() + y * vmd_width + config_.x0, config_.x1 - config_.x0 + 1,
                         to);
}

int zone::count_changes() const {
    int count = 0;
    for (std::size_t i = 0; i < current_.size(); ++i) {
        const int difference = current_[i] - reference_[i];
        // The two sides differ by one: at a threshold of 51 a pixel counts from 52 brighter, but
        // from 51 darker.
        count += difference > pixel_threshold_ || difference <= -pixel_threshold_ ? 1 : 0;
    }
    return count;
}

// Goes a quarter of the way: from 100 towards 200 over 125, 143 and 157. The shift rounds down, so
// the reference stops up to 3 below a brighter pixel but reaches a darker one fully.
void zone::follow_slowly() {
    for (std::size_t i = 0; i < current_.size(); ++i)
        reference_[i] =
            static_cast<std::uint8_t>(reference_[i] + ((current_[i] - reference_[i]) >> 2));
}

zone::finding zone::look(const small_picture &picture, std::uint64_t ms) {
    const std::uint64_t now = ms / 1000;
    copy(picture);
    if (std::exchange(is_first_, false)) {
        refreshed_ = now;
        // Makes the pixels just copied the reference without copying them again. What lands in
        // current_ is overwritten by the next look.
        std::swap(current_, reference_);
        return {};
    }
    const int count = count_changes();
    // A threshold of all pixels can't be exceeded.
    const bool is_over = count > count_threshold_ || count == static_cast<int>(current_.size());
    finding found{.triggers = is_over, .new_reference = is_over};
    switch (config_.type) {
    // For this type refreshed_ is set on every look, so it differs from now at the first picture
    // of a new second, which then becomes the reference.
    case VMD_MOVES: found.new_reference = is_over || now != refreshed_; break;
    // Here refreshed_ is the last second without enough change. If that was 14 and seconds is 2,
    // the zone triggers at 17 at the earliest.
    case VMD_STAYS:
        found.triggers = found.new_reference =
            is_over && now > refreshed_ + static_cast<std::uint64_t>(std::max(config_.seconds, 0));
        break;
    case VMD_DRIFTS: found.new_reference = true; break;
    default: break;
    }
    if (config_.type == VMD_DRIFTS)
        follow_slowly();
    else if (found.new_reference)
        std::swap(current_, reference_);
    // Has to come after the switch, which still compares with the old value.
    if (!is_over || config_.type == VMD_MOVES) refreshed_ = now;
    if (found.triggers) {
        is_active_ = true;
        // A later trigger moves the end: one at 160 holds until 2160, another at 320 until 2320.
        active_until_ = ms + hold_ms;
    }
    return found;
}

// ---------------------------------------------------------------- a camera

void detector::fit(const grey_picture &picture) {
    // Without pixels only no_image changes; the last picture and its figures stay.
    results_.no_image = picture.pixels == nullptr ? 1 : 0;
    if (picture.pixels == nullptr) return;
    const int columns = std::min(picture.width, vmd_width);
    const int rows = std::min(picture.height, height_);
    const int left = (picture.width - columns) / 2;
    const int top = (picture.height - rows) / 2;
    // Otherwise the margins around a small picture would keep parts of a larger one before it.
    if (columns < vmd_width || rows < height_) picture_.fill(0);
    std::uint64_t sum = 0;
    std::uint64_t squares = 0;
    for (int y = 0; y < rows; ++y) {
        const std::uint8_t *const from =
            picture.pixels + static_cast<std::ptrdiff_t>(top + y) * picture.stride + left;
        std::uint8_t *const to =
            picture_.data() + ((height_ - rows) / 2 + y) * vmd_width + (vmd_width - columns) / 2;
        for (int x = 0; x < columns; ++x) {
            to[x] = from[x];
            sum += from[x];
            squares += static_cast<unsigned>(from[x]) * from[x];
        }
    }
    const auto count = static_cast<std::uint64_t>(columns) * static_cast<std::uint64_t>(rows);
    const std::uint64_t mean = count != 0 ? sum / count : 0;
    results_.mean = static_cast<std::uint32_t>(mean);
    // The mean is rounded down, so sum * mean can't exceed squares and the unsigned difference
    // doesn't wrap. For pixels of 10 and 20 it is (500 - 30 * 15) / 2 = 25.
    results_.variance = count != 0 ? static_cast<std::uint32_t>((squares - sum * mean) / count) : 0;
    results_.width = static_cast<std::uint32_t>(picture.width);
    results_.height = static_cast<std::uint32_t>(picture.height);
    results_.left = static_cast<std::uint32_t>(left);
    results_.top = static_cast<std::uint32_t>(top);
}

void detector::look_at_zones(std::uint64_t ms) {
    for (zone &each : zones_) {
        if (!each.is_on() || !each.look(picture_, ms).new_reference) continue;
        // No zone compares with this copy, as each has its own reference. Two zones that replace
        // theirs on the same picture add 2 to references.
        reference_ = picture_;
        ++results_.references;
    }
    note_active();
}

void detector::pass_time(std::uint64_t ms) {
    for (zone &each : zones_) each.pass_time(ms);
    note_active();
}

bool detector::configure(const vmd_zone_configs &wanted) {
    bool ended = false;
    // configure() stands before the ||, so that every zone gets its settings even after one has
    // ended an alarm.
    for (std::size_t i = 0; i < zones_.size(); ++i)
        ended = zones_.at(i).configure(wanted.at(i)) || ended;
    note_active();
    return ended;
}

void detector::end_alarms() {
    for (zone &each : zones_) each.end_alarm();
    note_active();
}

void detector::note_active() {
    results_.active = 0;
    for (std::size_t i = 0; i < zones_.size(); ++i)
        results_.active |= zones_.at(i).is_active() ? 1U << i : 0;
}

} // namespace motion_detection
