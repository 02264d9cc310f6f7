// The cameras' capabilities as XML, which recordings and viewers keep.
#include "cameras/capabilities/internal.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"

#include <array>
#include <cmath>
#include <sstream>

#include <pugixml.hpp>

namespace {

constexpr std::array lens_types = {"Normal", "FishEye", "FishEyeDepressive"};
constexpr int last_telemetry_protocol = 39;

using attributes = std::initializer_list<std::pair<const char *, std::string>>;

pugi::xml_node add(pugi::xml_node to, const char *name, const std::string &text,
                   const attributes &with = {}) {
    pugi::xml_node added = to.append_child(name);
    for (const auto &[key, value] : with) added.append_attribute(key) = value.c_str();
    if (!text.empty()) added.text() = text.c_str();
    return added;
}

void add_lens(pugi::xml_node camera, const camera_lens &lens) {
    const std::size_t type = lens.type == 0 ? 0 : lens.type == 1 ? 1 : 2;
    pugi::xml_node element = camera.append_child("lens");
    add(element, "lensType", lens_types[type],
        {{"opt", "Normal,FishEye,FishEyeDepressive"}, {"def", "Normal"}});
    if (type == 0) return;
    add(element, "lensPitch", std::to_string(lens.pitch), {{"range", "-90~90"}, {"def", "0"}});
    add(element, "lensProjectedDiameterToSensorHeightRatio",
        str_printf("%.2f", lens.ratio_x100 / 100.0), {{"def", "1.0"}});
    add(element, "lensCentre", std::to_string(lens.centre_x) + "x" + std::to_string(lens.centre_y),
        {{"def", "0x0"}});
}

void add_camera(pugi::xml_node list, int number) {
    const std::string text = capability_str_get(number);
    const camera_capabilities known = capability_str_parse(text).value_or(camera_capabilities());
    const bool is_on = !text.empty() && vidfncs_camera_mode(number) != CAMERA_OFF;
    pugi::xml_node camera = list.append_child("camera");
    add(camera, "id", std::to_string(number),
        {{"range", "1~" + std::to_string(hw_config.cameras)}});
    add(camera, "enabled", is_on ? "true" : "false", {{"opt", "true,false"}});
    add(camera, "videoResolutionWidth", std::to_string(known.hres));
    add(camera, "videoResolutionHeight", std::to_string(known.vres));
    add(camera, "cameraAspectRatio", capabilities::ratio_text(known.aspect, ':'), {{"def", "4:3"}});
    add(camera, "pixelAspectRatio", capabilities::ratio_text(known.pixel_aspect, ':'),
        {{"def", "0:0"}});
    add_lens(camera, known.lens);
    add(camera, "telmProtocol", std::to_string(known.telemetry_protocol),
        {{"range", "0~" + std::to_string(last_telemetry_protocol)}});
}

std::string time_stamp(std::uint32_t seconds, std::uint32_t milliseconds) {
    return time_text(seconds, "%Y-%m-%dT%H:%M:%S") + str_printf(".%03uZ", milliseconds % 1000);
}

} // namespace

std::string capability_str_to_xml(mask64 cameras, std::uint32_t seconds,
                                  std::uint32_t milliseconds) {
    pugi::xml_document document;
    pugi::xml_node info = document.append_child("infoList").append_child("info");
    add(info, "timeStamp", time_stamp(seconds, milliseconds));
    pugi::xml_node list = info.append_child("cameraList");
    for (int camera = 1; camera <= sys_camera_count(); ++camera)
        if (mask64_test_bit(cameras, static_cast<unsigned>(camera - 1))) add_camera(list, camera);
    std::ostringstream text;
    document.save(text, "", pugi::format_raw);
    return text.str();
}

namespace capabilities {

std::optional<camera_capabilities> from_xml(std::string_view camera_xml,
                                            const camera_capabilities &otherwise) {
    pugi::xml_document document;
    if (!document.load_buffer(camera_xml.data(), camera_xml.size())) return std::nullopt;
    const pugi::xml_node camera = document.child("camera");
    camera_capabilities told = otherwise;
    told.hres = camera.child("videoResolutionWidth").text().as_int(told.hres);
    told.vres = camera.child("videoResolutionHeight").text().as_int(told.vres);
    told.aspect = parse_ratio(camera.child("cameraAspectRatio").text().get(), ':', told.aspect);
    told.pixel_aspect =
        parse_ratio(camera.child("pixelAspectRatio").text().get(), ':', told.pixel_aspect);
    told.telemetry_protocol = camera.child("telmProtocol").text().as_int();

    const pugi::xml_node lens = camera.child("lens");
    const std::string_view type = lens.child("lensType").text().get();
    told.lens = {};
    for (std::size_t i = 0; i < lens_types.size(); ++i)
        if (type == lens_types[i]) told.lens.type = static_cast<int>(i);
    if (told.lens.type == 0) return told;
    told.lens.pitch = lens.child("lensPitch").text().as_int();
    const double ratio = lens.child("lensProjectedDiameterToSensorHeightRatio").text().as_double(1);
    if (ratio > 0 && ratio < 100) told.lens.ratio_x100 = static_cast<int>(std::lround(ratio * 100));
    const camera_ratio centre = parse_ratio(lens.child("lensCentre").text().get(), 'x', {});
    told.lens.centre_x = centre.horizontal;
    told.lens.centre_y = centre.vertical;
    return told;
}

} // namespace capabilities
