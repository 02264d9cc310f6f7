// What the sources of this module share.
#pragma once

#include "cameras/capabilities/capabilities.h"

#include <vector>

namespace capabilities {

// "key=value" items, joined by "&".
class items {
  public:
    items() = default;
    explicit items(std::string_view text) : text_(text) {}

    // The value, or nothing.
    std::optional<std::string_view> find(std::string_view key) const;
    int number(std::string_view key, int otherwise) const;

    // An item that there is no room for is left out.
    void add(std::string_view key, std::string_view value);
    void add(std::string_view key, int value) { add(key, std::to_string(value)); }
    const std::string &text() const { return text_; }

  private:
    std::string text_;
};

camera_ratio parse_ratio(std::string_view text, char separator, camera_ratio otherwise);
std::string ratio_text(camera_ratio ratio, char separator);

// The codes of the sizes that a camera of this size can also deliver, the largest first.
std::vector<int> smaller_sizes(int width, int height, camera_ratio aspect);

// What a "camera" element tells.
std::optional<camera_capabilities> from_xml(std::string_view camera_xml,
                                            const camera_capabilities &otherwise);

} // namespace capabilities
