// What the description of a camera says about its lens.
#include "vout/decoder/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <cstdio>
#include <optional>
#include <tuple>
#include <utility>

#include <pugixml.hpp>

namespace decoder {

namespace {

// The position of the type's name among the names that the sender knows.
int type_index(pugi::xml_node type) {
    // Points into the document, so it is good for as long as that lives.
    const std::string_view name = type.text().get();
    const std::vector<std::string> names = str_split(type.attribute("opt").value(), ',');
    const auto found = std::ranges::find(names, name);
    // With the names "a,b,c" the type "b" gives 1. A name that isn't listed gives 0, the same as
    // the first one.
    return found != names.end() ? static_cast<int>(found - names.begin()) : 0;
}

std::optional<std::pair<int, int>> read_pair(pugi::xml_node element, const char *format,
                                             const char *what) {
    std::pair<int, int> found;
    // Both numbers must be there: "12x" converts one and counts as unreadable, as does an element
    // that is missing, whose text is empty.
    if (std::sscanf(element.text().get(), format, &found.first, &found.second) == 2) return found;
    log_printf(LOG_DEBUG, "DECODER: could not read %s from XML\n", what);
    return std::nullopt;
}

constexpr int most_pixels = 4096;

bool is_within(const std::pair<int, int> &both, int least, int most) {
    return std::min(both.first, both.second) >= least && std::max(both.first, both.second) <= most;
}

} // namespace

std::optional<fsto_lens> parse_lens(std::string_view xml) {
    pugi::xml_document document;
    const bool is_sound = document.load_buffer(xml.data(), xml.size());
    // Searches the whole tree, so the list may lie at any depth. Children of a null node are null
    // again, which is why the one test of the type covers every step before it.
    const pugi::xml_node list = document.find_node(
        [](pugi::xml_node each) { return std::string_view(each.name()) == "cameraList"; });
    const pugi::xml_node camera = list.child("camera");
    const pugi::xml_node element = camera.child("lens");
    const pugi::xml_node type = element.child("lensType");
    if (!is_sound || !type) {
        log_printf(LOG_DEBUG, "DECODER: xml error\n");
        return std::nullopt;
    }
    fsto_lens lens;
    lens.type = type_index(type);
    // Other units say what they like, and the pictures are bent by it.
    if (lens.type != 0) {
        // A missing pitch reads as 0, and 120 becomes 90.
        lens.pitch = std::clamp(element.child("lensPitch").text().as_int(), -90, 90);
        const double ratio =
            element.child("lensProjectedDiameterToSensorHeightRatio").text().as_double();
        // A missing ratio reads as 0 and fails this test, so the default stays.
        if (ratio > 0 && ratio < 100) lens.ratio = ratio;
        const auto centre = read_pair(element.child("lensCentre"), "%dx%d", "lensCentre");
        // Taken as a pair or not at all: "5000x200" leaves both coordinates at their defaults.
        if (centre && is_within(*centre, 0, most_pixels))
            std::tie(lens.centre_x, lens.centre_y) = *centre;
    }
    // Cameras that don't know it say 0:0.
    const auto aspect = read_pair(camera.child("pixelAspectRatio"), "%d:%d", "aspect ratio");
    // Outside the branch above, because pixels needn't be square for a lens of type 0 either.
    if (aspect && is_within(*aspect, 1, 1000))
        std::tie(lens.pixel_aspect_x, lens.pixel_aspect_y) = *aspect;
    return lens;
}

} // namespace decoder
