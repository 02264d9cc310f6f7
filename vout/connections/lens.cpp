// How the cameras' lenses bend lines: what sources say of theirs, and what is known of this unit's.
#include "cameras/capabilities/capabilities.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/core/core.h"
#include "vout/connections/internal.h"

#include <algorithm>
#include <cstdio>
#include <optional>
#include <tuple>
#include <utility>

#include <pugixml.hpp>

namespace {

// The position of the type's name among the names that the sender knows.
int type_index(pugi::xml_node type) {
    const std::string_view name = type.text().get();
    const std::vector<std::string> names = str_split(type.attribute("opt").value(), ',');
    const auto found = std::ranges::find(names, name);
    return found != names.end() ? static_cast<int>(found - names.begin()) : 0;
}

std::optional<std::pair<int, int>> read_pair(pugi::xml_node element, const char *format,
                                             const char *what) {
    std::pair<int, int> found;
    if (std::sscanf(element.text().get(), format, &found.first, &found.second) == 2) return found;
    log_printf(LOG_DEBUG, "DECODER: could not read %s from XML\n", what);
    return std::nullopt;
}

constexpr int most_pixels = 4096;

bool is_within(const std::pair<int, int> &both, int least, int most) {
    return std::min(both.first, both.second) >= least && std::max(both.first, both.second) <= most;
}

std::optional<fsto_lens> lens_in(pugi::xml_node camera) {
    const pugi::xml_node element = camera.child("lens");
    const pugi::xml_node type = element.child("lensType");
    if (!type) return std::nullopt;
    fsto_lens lens;
    lens.type = type_index(type);
    // Other units say what they like, and the pictures are bent by it.
    if (lens.type != 0) {
        lens.pitch = std::clamp(element.child("lensPitch").text().as_int(), -90, 90);
        const double ratio =
            element.child("lensProjectedDiameterToSensorHeightRatio").text().as_double();
        if (ratio > 0 && ratio < 100) lens.ratio = ratio;
        const auto centre = read_pair(element.child("lensCentre"), "%dx%d", "lensCentre");
        if (centre && is_within(*centre, 0, most_pixels))
            std::tie(lens.centre_x, lens.centre_y) = *centre;
    }
    // Cameras that don't know it say 0:0.
    const auto aspect = read_pair(camera.child("pixelAspectRatio"), "%d:%d", "aspect ratio");
    if (aspect && is_within(*aspect, 1, 1000))
        std::tie(lens.pixel_aspect_x, lens.pixel_aspect_y) = *aspect;
    return lens;
}

} // namespace

void connection_note_lenses(vout_connection &connection, std::string_view xml) {
    pugi::xml_document document;
    document.load_buffer(xml.data(), xml.size());
    const pugi::xml_node list = document.find_node(
        [](pugi::xml_node each) { return std::string_view(each.name()) == "cameraList"; });
    if (!list.child("camera")) log_printf(LOG_DEBUG, "VOUTPUT2: xml error\n");
    for (const pugi::xml_node camera : list.children("camera")) {
        const int number = camera.child("id").text().as_int(1);
        const auto lens = lens_in(camera);
        if (lens && number > 0 && number <= most_cameras) connection.lenses[number] = *lens;
    }
}

fsto_lens connection_lens(const vout_connection &connection, int camera) {
    const auto told = connection.lenses.find(camera);
    if (told != connection.lenses.end()) return told->second;
    return connection.type == VOUT2_LOCAL_REPLAY ? lens_of_own_camera(camera) : fsto_lens();
}

fsto_lens lens_of_own_camera(int camera) {
    fsto_lens lens;
    camera_capabilities known;
    if (capability_str_get_lens_params(camera, &known) != 0) return lens;
    if (known.lens.type != 0)
        lens = {.type = known.lens.type,
                .pitch = known.lens.pitch,
                .ratio = known.lens.ratio_x100 / 100.0,
                .centre_x = known.lens.centre_x,
                .centre_y = known.lens.centre_y};
    if (known.pixel_aspect.horizontal > 0 && known.pixel_aspect.vertical > 0) {
        lens.pixel_aspect_x = known.pixel_aspect.horizontal;
        lens.pixel_aspect_y = known.pixel_aspect.vertical;
    }
    return lens;
}
