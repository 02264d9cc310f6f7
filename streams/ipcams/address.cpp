// What stands in a type's addresses between "<" and ">".
#include "streams/ipcams/internal.h"

#include "runtime/numbers/numbers.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <ctime>
#include <iterator>

namespace {

struct values {
    int camera;
    std::string_view address;
    int resolution;
    int fps; // 1 or more
};

std::string resolution_text(const values &of) {
    const ipcam_type *const type = ipcam_type_of(of.camera);
    if (type == nullptr) return {};
    return of.resolution == 1 ? type->res_med : of.resolution == 2 ? type->res_low : type->res_high;
}

// Milliseconds from one picture to the next, of which some cameras take only these.
int usual_interval(int fps) {
    constexpr int intervals[] = {1000, 1000, 500, 333, 250, 200, 166, 125, 125, 100, 100,
                                 66,   66,   66,  66,  66,  33,  33,  33,  33,  33,  33,
                                 33,   33,   33,  33,  33,  33,  33,  33,  33};
    return fps < static_cast<int>(std::size(intervals)) ? intervals[fps] : 1000;
}

struct marker {
    std::string_view name;
    std::string (*text)(const values &of);
};
constexpr marker markers[] = {
    {"ip", [](const values &of) { return std::string(of.address); }},
    {"res", resolution_text},
    {"rand", [](const values &) { return std::to_string(random32() >> 1); }},
    {"net-time", [](const values &) { return std::to_string(std::time(nullptr)); }},
    {"cam",
     [](const values &of) { return std::to_string(std::max(ipcam_number_get(of.camera), 1)); }},
    {"fps", [](const values &of) { return std::to_string(of.fps); }},
    {"jvcfps", [](const values &of) { return std::to_string(usual_interval(of.fps)); }},
    {"iqeyefps", [](const values &of) { return str_printf("%g", 1.0 / of.fps); }},
    {"canonfps", [](const values &of) { return std::to_string(of.fps * 1000); }},
    {"bw", [](const values &of) { return std::to_string(ipcams::bandwidth_of(of.camera)); }},
};

} // namespace

std::string ipcam_build_url(int camera, std::string_view pattern, std::string_view address,
                            int resolution) {
    const values of{.camera = camera,
                    .address = address,
                    .resolution = resolution,
                    .fps = std::clamp(ipcams::fps_of(camera), 1, 1000)};
    std::string url;
    for (;;) {
        const std::size_t begin = pattern.find('<');
        url += pattern.substr(0, begin);
        if (begin == pattern.npos) return url;
        const std::size_t end = pattern.find('>', begin);
        const std::string_view name = pattern.substr(begin + 1, end - begin - 1);
        const auto found = std::ranges::find(markers, name, &marker::name);
        if (found != std::end(markers)) url += found->text(of);
        if (end == pattern.npos) return url;
        pattern.remove_prefix(end + 1);
    }
}

namespace ipcams {

page page_of(std::string url, const std::string &host) {
    constexpr std::string_view scheme = "http://";
    const bool names_host = url.starts_with(scheme) || url.starts_with(host + "/");
    if (url.starts_with(scheme)) url.erase(0, scheme.size());
    const std::size_t slash = names_host ? url.find('/') : 0;
    page found{.host = names_host ? url.substr(0, slash) : host, .path = ""};
    const std::size_t begin = slash == url.npos ? url.npos : url.find_first_not_of('/', slash);
    if (begin != url.npos) found.path = url.substr(begin);
    return found;
}

} // namespace ipcams
