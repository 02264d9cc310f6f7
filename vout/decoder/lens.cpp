// What the description of a camera says about its lens.
#include "vout/decoder/internal.h"

#include "runtime/logger/logger.h"

#include <cstdio>
#include <optional>
#include <tuple>
#include <utility>

#include <pugixml.hpp>

namespace decoder {

namespace {

// The position of the type's name among the names that the sender knows.
int type_index(pugi::xml_node type) {
    const std::string_view name = type.text().get();
    std::string_view names = type.attribute("opt").value();
    for (int index = 0; !names.empty(); ++index) {
        const std::size_t end = std::min(names.find(','), names.size());
        if (names.substr(0, end) == name) return index;
        names.remove_prefix(std::min(end + 1, names.size()));
    }
    return 0;
}

std::optional<std::pair<int, int>> read_pair(pugi::xml_node element, const char *format,
                                             const char *what) {
    std::pair<int, int> found;
    if (std::sscanf(element.text().get(), format, &found.first, &found.second) == 2) return found;
    log_printf(LOG_DEBUG, "DECODER: could not read %s from XML\n", what);
    return std::nullopt;
}

} // namespace

std::optional<fsto_lens> parse_lens(std::string_view xml) {
    pugi::xml_document document;
    const bool is_sound = document.load_buffer(xml.data(), xml.size());
    const pugi::xml_node list = document.find_node(
        [](pugi::xml_node each) { return std::string_view(each.name()) == "cameraList"; });
    const pugi::xml_node camera = list.first_child();
    const pugi::xml_node element = camera.child("lens");
    const pugi::xml_node type = element.child("lensType");
    if (!is_sound || !type) {
        log_printf(LOG_DEBUG, "DECODER: xml error\n");
        return std::nullopt;
    }
    fsto_lens lens;
    lens.type = type_index(type);
    if (lens.type != 0) {
        lens.pitch = element.child("lensPitch").text().as_int();
        const double ratio =
            element.child("lensProjectedDiameterToSensorHeightRatio").text().as_double();
        if (ratio > 0) lens.ratio = ratio;
        if (const auto centre = read_pair(element.child("lensCentre"), "%dx%d", "lensCentre"))
            std::tie(lens.centre_x, lens.centre_y) = *centre;
    }
    // Cameras that don't know it say 0:0.
    const auto aspect = read_pair(camera.child("pixelAspectRatio"), "%d:%d", "aspect ratio");
    if (aspect && aspect->first > 0 && aspect->second > 0)
        std::tie(lens.pixel_aspect_x, lens.pixel_aspect_y) = *aspect;
    return lens;
}

} // namespace decoder
