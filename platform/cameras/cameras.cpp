/*
 * Chooses what each camera sees from its entry in the machine file, and wraps that view in a dome
 * if one is set up. It also tells the daylight, reading its sources again at most every 200 ms or
 * so, however often it is asked.
 */
#include "platform/cameras/cameras.h"

#include "platform/cameras/dome.h"
#include "platform/kernel/kernel.h"
#include "platform/machine/machine.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <fstream>
#include <optional>

namespace cameras {

namespace {

class unplugged : public view {
  public:
    bool has_signal() override { return false; }
    bool look(frame_size, std::int64_t) override { return false; }
    void paint(unsigned, std::span<std::byte>) override {}
};

std::string path_behind(const std::string &entry, std::size_t word) {
    // Skips extra spaces before the path. With nothing behind the word the search finds no
    // position, and the minimum keeps `substr` within the entry.
    const std::string path =
        entry.substr(std::min(entry.find_first_not_of(' ', word), entry.size()));
    return path.starts_with('/') ? path : machine::home() + "/" + path;
}

std::optional<double> read_light(const std::string &text) {
    char *end = nullptr;
    const double percent = std::strtod(text.c_str(), &end);
    if (end == text.c_str()) return {};
    constexpr double starlight = 0.0005;
    // Percent becomes a factor with limits: "20" gives 0.2, "0" gives 0.0005 and "2000" gives 10.
    return std::clamp(percent / 100, starlight, 10.0);
}

} // namespace

static std::unique_ptr<view> open_plain(int camera) {
    const std::string entry = machine::text("cameras.camera" + std::to_string(camera), "none");
    if (entry == "scene") return make_scene(camera);
    if (entry.starts_with("picture ")) return make_film(path_behind(entry, 8), false);
    if (entry.starts_with("video ")) return make_film(path_behind(entry, 6), true);
    return std::make_unique<unplugged>();
}

std::unique_ptr<view> open(int camera) {
    return through_dome(camera, open_plain(camera));
}

double daylight() {
    constexpr std::int64_t look_again_ms = 200;
    // Shared by all threads without a lock; two that come at the same moment may both read the
    // file.
    static std::atomic<std::int64_t> next_look{0};
    static std::atomic<double> light{1};
    const std::int64_t now = kernel::now_ms();
    if (now < next_look) return light;
    next_look = now + look_again_ms;
    std::string text;
    std::ifstream file(machine::home() + "/light");
    // A missing file, an empty one or a first line without a number falls back to the machine
    // file, and if that has no number either, to full daylight.
    if (!file || !std::getline(file, text) || !read_light(text))
        text = machine::text("cameras.light");
    light = read_light(text).value_or(1);
    return light;
}

} // namespace cameras
