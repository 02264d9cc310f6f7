#include "web/vfile/pages.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/encodings/encodings.h"
#include "runtime/numbers/numbers.h"
#include "sysvars/core/core.h"

namespace {

constexpr const char *style = R"(<style>
html, body { height: 100%; margin: 0; }
body { display: flex; flex-direction: column; background: #15181b; color: #e8ecef;
       font: 16px/1.5 system-ui, sans-serif; }
header { display: flex; flex-wrap: wrap; align-items: baseline; gap: 0 1.5em; padding: .5em 1em; }
h1 { font-size: 1.25em; margin: 0; }
a { color: #8ec5ff; }
img { flex: 1; min-height: 0; object-fit: contain; }
</style>)";

std::string camera_url(int camera) {
    return "/display_pic.cgi?cam=" + std::to_string(camera + 1);
}

} // namespace

// The cameras share one video input: one moves more smoothly than all of them side by side.
std::string first_page() {
    const sv_guard texts;
    const bool is_named = *sys_unit_name() != '\0';
    const std::string unit = html_escape(is_named ? sys_unit_name() : hw_config.display_name);
    const mask64 cameras = sys_cam_mask();
    std::string links;
    std::string picture = "<p>This unit has no camera.</p>";
    for (int camera = most_cameras - 1; camera >= 0; --camera) {
        if (!mask64_test_bit(cameras, static_cast<unsigned>(camera))) continue;
        std::string title = html_escape(sys_camera_title(camera));
        if (title.empty()) title = "Camera " + std::to_string(camera + 1);
        links.insert(0, "<a href=\"" + camera_url(camera) + "\">" + title + "</a>\n");
        picture = "<img src=\"" + camera_url(camera) + "&amp;res=hi\" alt=\"" + title + ", live\">";
    }
    return "<!DOCTYPE html>\n<html lang=\"en\"><head><meta charset=\"utf-8\">\n"
           "<meta name=\"viewport\" content=\"width=device-width\">\n<title>" +
           unit + "</title>\n" + style + "</head><body>\n<header><h1>" + unit + "</h1>\n" + links +
           "</header>\n" + picture + "\n</body></html>\n";
}
