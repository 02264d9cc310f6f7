#include "cameras/resolution/resolution.h"

#include "board/hwconfig/hwconfig.h"
#include "board/rpc/rpc.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <string>

namespace {

// PAL, then NTSC, in every table here.
constinit std::array<sv_word, 2> widths{704U, 704U};
constinit std::array<sv_word, 2> heights{512U, 480U};

// ---------------------------------------------------------------- fixed sizes to choose from

struct option {
    std::uint32_t width, height;
};
struct standard {
    const char *name;
    std::array<option, 4> options;
    std::uint32_t count;
};
constexpr std::uint32_t default_option = 1;
constexpr std::array<standard, 2> standards = {{
    {"PAL", {{{640, 512}, {704, 512}, {640, 576}, {704, 576}}}, 4},
    {"NTSC", {{{640, 480}, {704, 480}}}, 2},
}};

constinit sv_word use_fixed{0};
constinit std::array<sv_word, 2> chosen{default_option, default_option};
constinit std::array<sv_word, 2> option_counts{standards[0].count, standards[1].count};
sv_word most_resolutions;

constexpr int names = 10;
constexpr int name_size = 16;

std::string option_name(const option &size) {
    return std::to_string(size.width) + " x " + std::to_string(size.height);
}

void choose(const sv_change &change) {
    if (use_fixed == 0) {
        log_printf(LOG_DEBUG, "COMMON_COMPRESS: allow free resolutions settings\n");
        return;
    }
    const int which = change.index;
    const standard &all = standards.at(which);
    std::uint32_t index = chosen.at(which);
    const bool legal = index < all.count;
    if (!legal) {
        log_printf(LOG_DEBUG, "COMMON_COMPRESS: attempting to select illegal %s res option %d\n",
                   all.name, index);
        chosen.at(which) = index = default_option;
    }
    const auto [width, height] = all.options.at(index);
    const std::string name = option_name(all.options.at(index));
    if (legal)
        log_printf(LOG_DEBUG, "COMMON_COMPRESS: setting %s %s\n", all.name, name.c_str());
    else
        log_printf(LOG_DEBUG, "COMMON_COMPRESS: default %s res option to %d (%s)\n", all.name,
                   index, name.c_str());
    widths.at(which) = width;
    heights.at(which) = height;
    sv_mark_changed("sys_hres");
    sv_mark_changed("sys_vres");
}

// A page that sends its form back chooses the size that there is.
void follow_size(const sv_change &change) {
    const standard &all = standards.at(change.index);
    for (std::uint32_t n = 0; n < all.count; ++n)
        if (all.options.at(n).width == widths.at(change.index) &&
            all.options.at(n).height == heights.at(change.index))
            chosen.at(change.index) = n;
}

void create_names(const char *variable, const standard &all) {
    char **const texts = sv_create_string_array(
        SV_IMAGE, variable, names, name_size, SV_NO_STORE | SV_READ_ONLY, nullptr, nullptr,
        "Names of the picture sizes of this video standard");
    if (texts == nullptr) return;
    for (std::uint32_t n = 0; n < all.count; ++n)
        strncpy_term({texts[n], name_size}, option_name(all.options.at(n)));
}

char firmware_version[80];

} // namespace

std::uint32_t sys_hres(bool ntsc) {
    return widths[ntsc ? 1 : 0];
}
std::uint32_t sys_vres(bool ntsc) {
    return heights[ntsc ? 1 : 0];
}

void compress_res_init() {
    constexpr int array = SV_UNSIGNED | SV_INDEXED;
    // Television's pictures come in parts of one size only.
    most_resolutions = hw_config.image_sensors ? RES_CODES : RES_QCIF + 1;
    const sv_definition table[] = {
        {"sys_hres", array, &widths, 4, 2, follow_size,
         "Width of a full picture in PAL and in NTSC, in pixels; 704 x 512 above 720"},
        {"sys_vres", array, &heights, 4, 2, follow_size,
         "Its height, in lines. Without effect where the cameras are image sensors, which have a "
         "shape of their own"},
        {"use_fixed_res_options", SV_UNSIGNED, &use_fixed, 4, 1, nullptr,
         "1: full pictures have one of the sizes that \"current_sys_res\" chooses, 0: any size"},
        {"current_sys_res", array | SV_NO_STORE, &chosen, 4, 2, choose,
         "The chosen size in PAL and in NTSC, as an index into \"pal_name\" and \"ntsc_name\""},
        {"pal_res_options", SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY, &option_counts[0], 4, 1,
         nullptr, "How many sizes there are to choose from in PAL"},
        {"ntsc_res_options", SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY, &option_counts[1], 4, 1,
         nullptr, "How many sizes there are to choose from in NTSC"},
        {"max_resolutions", SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY, &most_resolutions, 4, 1,
         nullptr, "How many resolution codes the unit's cameras know, from 0"},
    };
    sv_register(SV_IMAGE, table);
    create_names("pal_name", standards[0]);
    create_names("ntsc_name", standards[1]);
}

void compress_versions_init() {
    const std::uint32_t version = dsp_interface_version();
    strncpy_term(firmware_version,
                 std::to_string(version >> 16) + "." + std::to_string(version & 0xffff));
    constexpr int text = SV_STRING | SV_NO_STORE | SV_READ_ONLY;
    const sv_definition table[] = {
        {"codec_version", text, firmware_version, sizeof firmware_version, 1, nullptr,
         "Version of the firmware that compresses pictures"},
        {"framestore_version", text, firmware_version, sizeof firmware_version, 1, nullptr,
         "Version of the firmware that shows pictures; the same one"},
    };
    sv_register(SV_IMAGE, table);
}
