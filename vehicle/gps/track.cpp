// Where the unit was, from the texts of its recorded pictures.
#include "vehicle/gps/gps.h"

#include "cameras/vidfncs/vidfncs.h"
#include "fs/tree/tree.h"
#include "pictures/picture/picture.h"
#include "runtime/bytes/bytes.h"
#include "runtime/timers/timers.h"
#include "store/search/search.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "vehicle/gps/internal.h"

#include <algorithm>
#include <memory>
#include <vector>

namespace gps {

namespace {

constexpr const char *track_path = "/logdrive/logs/gps_track.csv";
constexpr std::uint32_t hour = 3600;

struct close_read {
    void operator()(fs_read_control *control) const { fs_close_read(control); }
};

// What follows the name at the beginning of a line.
std::string_view value_in(std::string_view text, std::string_view name) {
    for (std::size_t at = text.find(name); at != std::string_view::npos;
         at = text.find(name, at + 1)) {
        if (at > 0 && text[at - 1] != '\n') continue;
        const std::string_view value = text.substr(at + name.size());
        return value.substr(0, value.find_first_of("\r\n"));
    }
    return "";
}

// Pictures of other units tell where those are.
bool is_own(const pic_struct &picture, std::string_view text) {
    const sv_guard held;
    return vidfncs_camera_mode(picture.camera) != CAMERA_REMOTE &&
           value_in(text, "Site-Id: ") == sys_unit_name();
}

// A line of the track from the first picture at that time; empty when there is none or it doesn't
// say.
std::string point_at(fs_read_control *control, std::uint32_t time, std::uint32_t period) {
    std::vector<std::uint8_t> head(pic_header_size + most_comment); // without the picture itself
    std::size_t length = 0;
    if (fs_find_pic(control, time, -1, 0, nullptr) < 0) return "";
    const int status = fs_find_read_seq(control, head, 0, 0, {.beyond_present = true}, &length);
    if (status != FS_READ_OK && status != FS_READ_TRUNCATED) return "";
    const pic_struct picture = pic_header_load(std::span(head).first<pic_header_size>());
    if (picture.time + period < time || picture.time > time + period) return "";
    const auto comment = std::span(head).subspan(
        pic_header_size, std::min<std::size_t>(most_comment, std::max(picture.comment_length, 0)));
    const std::string_view text = bytes::as_text(comment);
    if (!is_own(picture, text) || value_in(text, "Lat: ").empty()) return "";
    std::string line;
    for (const char *const name : {"GPSTime: ", "Lat: ", "Long: ", "Speed: ", "Course: ", "Zone: "})
        line.append(line.empty() ? "" : ",").append(value_in(text, name));
    return line + "\r\n";
}

} // namespace

} // namespace gps

void gps_make_track(std::FILE *output) {
    using namespace gps;
    std::fprintf(output, "Please wait, extracting data from video partitions....\r\n");
    const std::uint32_t now = timer_wall_seconds();
    const auto period = static_cast<std::uint32_t>(std::clamp<int>(settings.track_period, 1, hour));
    const std::unique_ptr<fs_read_control, close_read> control(fs_open_read());
    std::string track, last;
    for (std::uint32_t time = now - hour; control != nullptr && time <= now; time += period) {
        const std::string point = point_at(control.get(), time, period);
        if (!point.empty() && point != last) track += point;
        last = point;
    }
    if (track.empty())
        std::fprintf(output, "No records found\r\n");
    else if (fs_store_text(track_path, track) == 0)
        std::fprintf(output, "The track is in %s\r\n", track_path);
    else
        std::fprintf(output, "%s can't be written\r\n", track_path);
}
