/*
 * Picks, camera by camera, which intermediate pictures of the analysis go out as JPEGs. The
 * console command and the registered setting work on the same array of bit masks, and
 * va_debug_images_post reads the camera's mask and encodes the pictures whose bits are set in it.
 * va_debug_images_init has to run first, as it makes both the setting and the command known.
 */
#include "analytics/debugimages/debugimages.h"

#include "analytics/settings/settings.h"
#include "analytics/vmdserv/vmdserv.h"
#include "pictures/jfif/jfif.h"
#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <optional>
#include <vector>

namespace {

// Camera 1 is at index 0. The registry is given the address of this array, so it has to stay where
// it is.
std::array<sv_word, analytics_cameras> chosen;

enum image : std::uint32_t {
    DIFFERENCE = 0x1,
    BACKGROUND = 0x2,
    SOURCE = 0x4,
    OLDER_BACKGROUND = 0x8000,
    NEWER_BACKGROUND = 0x10000,
    BACKGROUND_DIFFERENCE = 0x20000,
};

// ---------------------------------------------------------------- the command

constexpr int all_cameras = 100;

// Values from 0 to 31 are bit positions: 2 gives 0x4, the picture itself. From 100 on they stand
// for ready masks: 101 gives 0x38004, which is SOURCE with both older and newer backgrounds and
// BACKGROUND_DIFFERENCE. Other values, negative ones included, give nullopt, which can't be
// mistaken for a mask.
std::optional<std::uint32_t> mask_of(int bits) {
    if (bits >= 0 && bits <= 31) return std::uint32_t{1} << bits;
    switch (bits) {
    case 100: return ~std::uint32_t{0};
    case 101: return 0x38004; // what is left behind
    case 102: return 0x7;     // wires
    case 103: return 0x7fde;
    case 104: return 0x58007;
    case 105: return 0xc0026;
    default: return std::nullopt;
    }
}

// Formats once for two readers: the console wants "\r\n" at the end, the log "\n".
template <typename... Values> void tell(std::FILE *output, const char *format, Values... values) {
    const std::string text = str_printf(format, values...);
    std::fprintf(output, "%s\r\n", text.c_str());
    log_printf(LOG_DEBUG, "%s\n", text.c_str());
}

int choose(tn_session *session) {
    std::FILE *const output = OS_THREAD_STDOUT_GET();
    char name[16];
    int camera = 0, bits = 0, on = 0;
    // The width of 15 leaves room for the end mark in name. With fewer than four fields, as for
    // the bare command, the usage is shown and no mask changes.
    if (std::sscanf(session->line, "%15s %d %d %d ", name, &camera, &bits, &on) != 4) {
        std::fprintf(
            output,
            "Usage: VA_DB_IMG camera bits on_off\r\n"
            "\tcamera - specify camera no. if within [1, MAX_CAMERAs], for all cameras if 100\r\n"
            "\tbits - bit position in va_dbg_img_enabled if within [0, 31], for specific bits mask "
            "if >=100\r\n"
            "\t\t\t - enable/disable all dbg imags if bits=100; for all of ObjectLeft, Tripwire, "
            "VSD, BOD, Other relevent imgs when bits is 101, 102, 103, 104, 105, respectively\r\n"
            "\ton_off - 1 <on> or 0 <off>\r\n");
        return 0;
    }
    std::fprintf(output, "VA_DB_IMG now for camera %d\r\n", camera);
    const auto mask = mask_of(bits);
    // Both refusals come before the loop, so a wrong bits or camera value leaves the masks as they
    // were.
    if (!mask) return tell(output, "Unavailable option of bits %d", bits), 0;
    if (camera != all_cameras && (camera < 1 || camera > analytics_cameras))
        return tell(output, "Unavailable option of camera %d", camera), 0;
    for (int each = 1; each <= analytics_cameras; ++each) {
        if (camera != all_cameras && camera != each) continue;
        sv_word &own = chosen[static_cast<std::size_t>(each - 1)];
        // Other bits stay as they are: with 0x4 set, switching on 102 gives 0x7, and switching off
        // bit 2 after that leaves 0x3.
        own = on != 0 ? own | *mask : own & ~*mask;
    }
    // For "Stop" the inverted mask is printed, so switching off bit 2 shows FFFFFFFB.
    tell(output, "%s dbg images (%X) for camera %d", on != 0 ? "Start" : "Stop",
         on != 0 ? *mask : ~*mask, camera);
    // The loop wrote to the array directly, past the registry, so the change has to be told by the
    // setting's name.
    sv_post_change("va_dbg_img_enabled");
    return 0;
}

// ---------------------------------------------------------------- the pictures

// A map of what is there, 0 or 1 for each pixel, is shown black and white.
struct plane {
    const char *name;
    const std::uint8_t *pixels;
    int stride;
    bool is_map;
};

std::vector<std::uint8_t> as_jpeg(const plane &shown, int width, int height) {
    constexpr int quality = 95;
    const auto grey = [&shown](int x, int y) {
        // Rows are stride bytes apart, which can be more than the width. The offset is computed in
        // ptrdiff_t, so that it can't overflow an int.
        const std::uint8_t level = shown.pixels[std::ptrdiff_t{y} * shown.stride + x];
        // Levels 0 and 1 would both look black, so in a map a 1 becomes 255. In other pictures a 1
        // stays 1.
        const std::uint8_t bright = shown.is_map && level != 0 ? 255 : level;
        return jfif_colour{bright, bright, bright};
    };
    return jfif_paint(width, height, grey, quality);
}

} // namespace

void va_debug_images_init() {
    const sv_definition table[] = {
        {"va_dbg_img_enabled", SV_UNSIGNED | SV_INDEXED, chosen.data(), 4, analytics_cameras,
         nullptr,
         "What each camera's analytics see, as pictures in \"/stream/local/image\": 1 the "
         "foreground, 2 the background, 4 the picture, 131072 what was left or taken, 32768 and "
         "65536 the backgrounds before and after it"},
    };
    sv_register(SV_ANALYTICS, table);
    tn_cmd_add("VA_DB_IMG", choose, "Start/stop va dbg images\r\n");
}

void va_debug_images_post(int camera, const grey_picture &picture, background_model *background) {
    // Camera 0 or one beyond the array makes at() throw instead of reading a neighbour's memory.
    const std::uint32_t wanted = chosen.at(static_cast<std::size_t>(camera - 1));
    if (wanted == 0) return;
    const auto post = [&](std::uint32_t bit, const plane &shown) {
        // Tested before as_jpeg runs, so a picture that wasn't chosen costs no encoding.
        if ((wanted & bit) == 0) return;
        vmd_stream_calls.post_picture(camera, shown.name, picture.width, picture.height,
                                      as_jpeg(shown, picture.width, picture.height));
    };
    // Needs no background, so it goes out even if the check below ends the function.
    post(SOURCE, {"std-src-img", picture.pixels, picture.stride, false});
    // post reads each plane with the picture's width and height. A model of another size would be
    // read askew or beyond its end, so its pictures are left out.
    if (background == nullptr || background->width() != picture.width ||
        background->height() != picture.height)
        return;
    const int width = picture.width;
    // The model's planes are read as rows without padding, hence the width as stride. This one and
    // the differences are maps, the backgrounds are grey pictures.
    post(DIFFERENCE, {"std-diff-img", background->foreground().data(), width, true});
    post(BACKGROUND, {"std-bkg-img", background->background().data(), width, false});
    post(OLDER_BACKGROUND, {"std-lfbkg-img", background->older_background().data(), width, false});
    post(NEWER_BACKGROUND, {"std-cfbkg-img", background->newer_background().data(), width, false});
    post(BACKGROUND_DIFFERENCE, {"std-bdiff-img", background->differences().data(), width, true});
}
