// The form of the texts.
#include "cameras/capabilities/internal.h"
#include "cameras/resolution/resolution.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>

namespace capabilities {

namespace {

int parse_number(std::string_view text, int otherwise) {
    int value = otherwise;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

} // namespace

std::optional<std::string_view> items::find(std::string_view key) const {
    std::string_view rest = text_;
    while (!rest.empty()) {
        const std::string_view item = rest.substr(0, rest.find('&'));
        rest.remove_prefix(std::min(item.size() + 1, rest.size()));
        if (item.size() > key.size() && item.starts_with(key) && item[key.size()] == '=')
            return item.substr(key.size() + 1);
    }
    return std::nullopt;
}

int items::number(std::string_view key, int otherwise) const {
    const auto value = find(key);
    return value ? parse_number(*value, otherwise) : otherwise;
}

void items::add(std::string_view key, std::string_view value) {
    if (text_.size() + key.size() + value.size() + 2 >= capability_str_size) return;
    if (!text_.empty()) text_ += '&';
    text_.append(key).append("=").append(value);
}

camera_ratio parse_ratio(std::string_view text, char separator, camera_ratio otherwise) {
    const std::size_t middle = text.find(separator);
    if (middle == text.npos) return otherwise;
    return {parse_number(text.substr(0, middle), otherwise.horizontal),
            parse_number(text.substr(middle + 1), otherwise.vertical)};
}

std::string ratio_text(camera_ratio ratio, char separator) {
    return std::to_string(ratio.horizontal) + separator + std::to_string(ratio.vertical);
}

std::vector<int> smaller_sizes(int width, int height, camera_ratio aspect) {
    struct size {
        int code, width, height;
    };
    const int own = compress_res_from_size(width, height, true);
    std::vector<size> sizes;
    for (int code = 0; code < RES_CODES; ++code) {
        size each{code, 0, 0};
        compress_res_size(code, &each.width, &each.height);
        // The sizes of a television picture are parts of each other; the others have its shape.
        const bool fits = own <= RES_QCIF
                              ? code >= own && code <= RES_QCIF
                              : code > RES_QCIF && each.width <= width && each.height <= height &&
                                    std::int64_t{aspect.vertical} * each.width ==
                                        std::int64_t{aspect.horizontal} * each.height;
        if (code == own || (fits && each.width > 0)) sizes.push_back(each);
    }
    std::ranges::stable_sort(sizes, std::greater(),
                             [](const size &each) { return each.width * each.height; });
    std::vector<int> codes;
    codes.reserve(sizes.size());
    for (const size &each : sizes) codes.push_back(each.code);
    return codes;
}

} // namespace capabilities

std::optional<camera_capabilities> capability_str_parse(std::string_view text) {
    const capabilities::items items(text);
    camera_capabilities found;
    found.hres = items.number("hres", 0);
    found.vres = items.number("vres", 0);
    if (found.hres <= 0 || found.vres <= 0) return std::nullopt;
    const auto value = [&](std::string_view key) { return items.find(key).value_or(""); };
    found.aspect = capabilities::parse_ratio(value("aspect_ratio"), ':', found.aspect);
    found.pixel_aspect = capabilities::parse_ratio(value("pixel_aspect"), ':', {});
    found.telemetry_protocol = items.number("telm_cam_protocol", 0);
    found.lens.type = items.number("lens_type", 0);
    constexpr int usual_ratio = 120;
    found.lens.ratio_x100 = usual_ratio;
    if (found.lens.type != 0) {
        found.lens.pitch = items.number("lens_pitch", 0);
        const double ratio = std::strtod(std::string(value("lens_ratio")).c_str(), nullptr);
        if (ratio > 0 && ratio < 100)
            found.lens.ratio_x100 = static_cast<int>(std::lround(ratio * 100));
        const camera_ratio centre = capabilities::parse_ratio(value("lens_centre"), 'x', {});
        found.lens.centre_x = centre.horizontal;
        found.lens.centre_y = centre.vertical;
    }
    found.udp = items.number("udp", 0);
    found.supported_streams = items.number("supported_streams", found.supported_streams);
    found.custom_resolution = items.number("custom_res", 0);
    found.relays = items.number("relays", 0);
    found.audio_inputs = static_cast<std::uint32_t>(
        std::strtoul(std::string(value("audio_in")).c_str(), nullptr, 16));
    return found;
}
