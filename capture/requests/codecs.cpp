// Which codec compresses which camera: settings that an installer may change at any time.
#include "board/hwconfig/hwconfig.h"
#include "cameras/resolution/resolution.h"
#include "capture/allocation/allocation.h"
#include "capture/requests/internal.h"
#include "runtime/assertions/assertions.h"
#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <string>

using namespace imgrequest;

namespace {

// Codecs count from 1 in these; 0 is none.
struct codec_settings {
    per_camera own{};       // rec_chan
    per_camera recoder{};   // recoder_chan
    per_camera analytics{}; // analytics_chan
    per_camera ip{};        // ip_cam_codec_map
};
codec_settings settings;

bool is_camera(int camera, const char *function) {
    if (camera >= 1 && camera <= sys_camera_count()) return true;
    log_printf(LOG_DEBUG, "IMGREQUEST: %s() invalid camera %d\n", function, camera);
    return false;
}

std::size_t index_of(int camera) {
    return static_cast<std::size_t>(camera - 1);
}

// What a user set by hand may be any number, and settings may come from a unit with more codecs.
// Nobody serves a codec that isn't there: the first one has its cameras, and an only one has all.
int codec_from(std::uint32_t setting) {
    const auto codecs = static_cast<std::uint32_t>(std::clamp(hw_config.codecs, 1, most_codecs));
    if (codecs == 1) return 0;
    if (setting == 0) return -1;
    return setting <= codecs ? static_cast<int>(setting) - 1 : 0;
}

int codec_from_or_default(const per_camera &chosen, int camera) {
    const std::uint32_t setting = chosen[index_of(camera)];
    return setting != 0 ? codec_from(setting) : imgrequest_default_codec_for_camera(camera);
}

std::array<std::atomic<void (*)()>, 4> codecs_hooks{};

void tell_codecs_changed() {
    for (const auto &each : codecs_hooks)
        if (const auto hook = each.load()) hook();
}

// Cameras in turn to the codecs of the mask.
void assign(int cameras, std::uint32_t codec_mask) {
    int codec = -1;
    for (int camera = 1; camera <= most_cameras; ++camera) {
        do codec = (codec + 1) % most_codecs;
        while (!mask32_test_bit(codec_mask, static_cast<unsigned>(codec)));
        settings.own[index_of(camera)] =
            camera <= cameras ? static_cast<std::uint32_t>(codec) + 1 : 0;
    }
}

std::string assignment() {
    std::string codecs;
    for (int camera = 1; camera <= sys_camera_count(); ++camera)
        codecs += int_to_dec_str(imgrequest_default_codec_for_camera(camera), 2) + " ";
    return codecs;
}

int codecs_command(tn_session *session) {
    std::FILE *const output = OS_THREAD_STDOUT_GET();
    int codecs = 0;
    int cameras = 0;
    unsigned mask = 0;
    const int words = std::sscanf(session->line, "%*s %9d %9d %8x", &codecs, &cameras, &mask);
    if (words <= 0) {
        std::fprintf(output, "Codec assignment by camera : %s\r\n ", assignment().c_str());
    } else if (words == 3) {
        imgrequest_assign_codecs(codecs, cameras, mask);
        std::fprintf(output, "Codec assignment by camera (%d, %d, 0x%x): %s\r\n", codecs, cameras,
                     mask, assignment().c_str());
    } else {
        std::fprintf(output, "Usage: CODECS to list current assignment\r\n"
                             "Usage: CODECS codecs cams mask to test assignment\r\n");
    }
    return 0;
}

std::atomic<imgrequest_profile_resolution> profile_resolution{nullptr};

} // namespace

namespace imgrequest {

void create_settings() {
    assign(sys_camera_count(),
           (std::uint32_t{1} << std::clamp(hw_config.codecs, 1, most_codecs)) - 1);
    std::vector<int> codecs;
    for (int camera = 1; camera <= sys_camera_count(); ++camera)
        codecs.push_back(imgrequest_default_codec_for_camera(camera));
    const bool allocated = feature_codec_allocation(codecs);
    for (std::size_t i = 0; i < codecs.size(); ++i)
        settings.own[i] = static_cast<std::uint32_t>(codecs[i] + 1);
    // The file decides at each start, also against what was stored before there was one.
    const int by_file = allocated ? SV_NO_STORE | SV_READ_ONLY : 0;
    const int cameras = std::max(sys_camera_count(), 1);
    constexpr int array = SV_UNSIGNED | SV_INDEXED;
    const sv_definition table[] = {
        {"rec_chan", array | by_file, &settings.own, 4, cameras,
         [](const sv_change &) { tell_codecs_changed(); },
         "The codec of each camera, from 1; 0: none, so it gives no pictures; an only codec has "
         "them all"},
        {"recoder_chan", array, &settings.recoder, 4, cameras, nullptr,
         "Kept for pages; nothing depends on it"},
        {"analytics_chan", array, &settings.analytics, 4, cameras, nullptr,
         "Kept for pages; nothing depends on it"},
        {"ip_cam_codec_map", array, &settings.ip, 4, cameras, nullptr,
         "The codec of an IP camera; 0: as in \"rec_chan\""},
    };
    sv_register(SV_IMAGE, table);
}

void add_command() {
    tn_cmd_add("CODECS", codecs_command, "<# codecs> <# cams> <codec mask> \r\n");
}

} // namespace imgrequest

int imgrequest_default_codec_for_camera(int camera) {
    if (!is_camera(camera, "imgrequest_default_codec_for_camera")) return -1;
    const bool is_ip = safe_config.camera_types[index_of(camera)] > 2;
    const std::uint32_t ip = settings.ip[index_of(camera)];
    return codec_from(is_ip && ip != 0 ? ip : settings.own[index_of(camera)].load());
}

int imgrequest_recoder_codec_for_camera(int camera) {
    if (!is_camera(camera, "imgrequest_recoder_codec_for_camera")) return -1;
    return codec_from_or_default(settings.recoder, camera);
}

int imgrequest_analytics_codec_for_camera(int camera) {
    if (!is_camera(camera, "imgrequest_analytics_codec_for_camera")) return -1;
    return codec_from_or_default(settings.analytics, camera);
}

void imgrequest_assign_codecs(int codecs, int cameras, std::uint32_t codec_mask) {
    codec_mask &= (std::uint32_t{1} << most_codecs) - 1;
    if (codecs == 0 || cameras <= 0 || codec_mask == 0) return;
    assign(cameras, codec_mask);
    log_printf(LOG_DEBUG, "IMGREQUEST: rec_chan (%d,%d,%x) : %s\n", codecs, cameras, codec_mask,
               assignment().c_str());
    tell_codecs_changed();
    sv_post_change("rec_chan");
}

void imgrequest_add_codecs_hook(void (*hook)()) {
    for (auto &each : codecs_hooks) {
        void (*none)() = nullptr;
        if (each.compare_exchange_strong(none, hook) || none == hook) return;
    }
    OS_ASSERT(false, 0);
}

// ---------------------------------------------------------------- resolutions

void imgrequest_set_profile_resolution(imgrequest_profile_resolution function) {
    profile_resolution = function;
}

int imgrequest_resolution_code(std::string_view name, bool mpeg, int camera) {
    const std::string word = str_upper_copy(name.substr(0, 7));
    for (int code = 0; code < RES_CODES; ++code)
        if (word.substr(0, 3) == compress_res_name(code)) return code;

    const imgrequest_profile_resolution of_profile = profile_resolution;
    if (of_profile != nullptr && (word == "REC" || word == "HI" || word == "MED" || word == "LO")) {
        const int code = of_profile(camera, word.c_str(), mpeg);
        if (code >= 0) return code;
    }
    log_printf(LOG_DEBUG,
               "IMGREQUEST: attempting to get resolution code for non-existant type : %s, cam %d\n",
               word.c_str(), camera);
    return RES_4CIF;
}
