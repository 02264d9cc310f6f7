// What the reports of touch screens mean.
#pragma once

#include "usb/hid/hid.h"

#include <array>
#include <functional>
#include <optional>
#include <span>
#include <vector>

// The last place of a screen, whatever its own numbers are.
inline constexpr int touch_edge = 16383;

// One kind of report. What a screen hasn't got is empty.
struct touch_format {
    std::uint8_t report_id = 0; // 0: packets have none
    std::optional<hid_field> tip;
    std::optional<hid_field> in_range;
    std::array<std::optional<hid_field>, 3> places; // x, y, z
    std::vector<hid_field> buttons;
};

// Those that tell a place.
std::vector<touch_format> find_touch_formats(const hid_description &description);

// Remembers what was told last, and tells of changes, as events of usb/pointers.
class touch_decoder {
  public:
    using telling = std::function<void(int event, std::uint32_t value)>;
    explicit touch_decoder(telling tell) : tell_(std::move(tell)) {}

    void decode(std::span<const std::uint8_t> packet, const std::vector<touch_format> &formats);
    // Five bytes of screens that don't describe themselves.
    void decode_legacy(std::span<const std::uint8_t> packet);

  private:
    void tell_place(int x, int y);
    void tell_buttons(std::uint32_t pressed, std::uint32_t known);

    const telling tell_;
    std::array<int, 3> last_{-1, -1, -1}; // nothing was told yet
    std::uint32_t pressed_ = 0;           // bit n: button n
};
