/*
 * Lays an installer's codec allocation over the caller's list of codecs and keeps the chosen
 * analytics features for later queries. feature_codec_allocation() sets up the settings, reads the
 * INI file that "codec_file" names and lets make_plan() turn its text into a plan, from which
 * codecs, features and the last fault are copied out. Both ways of returning false leave codecs
 * and features as they were, and still hand a line to write_report(). The features are atomics, so
 * feature_camera_mask() can read them from another thread; until a file was taken it gives 0.
 */
#include "capture/allocation/allocation.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "capture/allocation/internal.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "sysvars/core/core.h"
#include "sysvars/forms/forms.h"

#include <algorithm>
#include <cstdio>

using namespace allocation;

namespace {

char file_name[26];    // "codec_file"
sv_word is_allowed{0}; // "codec_allocation"
sv_word last_error{0}; // "codec_allocation_error"
// Indexed by camera from 0, while feature_camera_mask() counts cameras from 1.
std::array<std::atomic<std::uint32_t>, most_cameras> features;

// Used as a printf format with file_name as its one argument, so a percent sign added to this text
// has to be doubled.
constexpr char report_begin[] = "Logfile for codec allocation\r\n"
                                "=============================\r\n\n"
                                "Codec INI file:- \"%s\"\r\n\n"
                                "Feature bitmask\r\n"
                                "0 - encoder only, no analytics feature\r\n"
                                "0x01 - ANPR\r\n"
                                "0x02 - Object left / removed\r\n"
                                "0x04 - Tripwire\r\n"
                                "0x08 - External ANPR\r\n"
                                "0x10 - Fire / smoke\r\n"
                                "0x20 - ZRK ANPR\r\n\n";

// Registers first and loads second, because the load asks for "codec_file" by the name that the
// table brings in.
void create_settings() {
    is_allowed = hw_config.codecs > 1 ? 1 : 0;
    constexpr int shown = SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY;
    const sv_definition table[] = {
        {"codec_file", SV_STRING, file_name, sizeof file_name, 1, nullptr,
         "The file that says which codec compresses which camera, without its \".ini\""},
        {"codec_allocation", shown, &is_allowed, 4, 1, nullptr,
         "1: this unit has several codecs, so there may be such a file"},
        {"codec_allocation_error", shown, &last_error, 4, 1, nullptr,
         "What was last found wrong in it: 1 a codec has too many cameras, 2 features that don't "
         "go "
         "together, 3 a camera that can't reach the codec, 5 \"usage\" isn't before \"inputs\""},
    };
    sv_register(SV_FEATURES, table);
    sv_load_specific(0, "codec_file");
}

// Every codec of this board reaches every camera.
std::vector<capacity> board_capacities(int cameras) {
    // Each codec starts with as many free inputs as there are cameras, and with its routing bits
    // all set.
    const capacity each{cameras, ~mask64{0}};
    // A board that reports 0 codecs still gets one entry.
    return {static_cast<std::size_t>(std::max(hw_config.codecs, 1)), each};
}

std::string tables_of(const plan &made) {
    const auto list = [](const auto &values, const char *format) {
        std::string text;
        // Long enough for both formats: the longest number, -2147483648, takes 11 characters, then
        // come the space and the terminator.
        char item[16];
        for (const auto value : values) {
            std::snprintf(item, sizeof item, format, value);
            text += item;
        }
        return text;
    };
    return "\r\nArray of logical codecs by camera number\r\nrec_chan[] = " +
           list(made.codecs, "%02d ") + "\r\n\r\nArray of analytic features by camera number\r\n" +
           list(made.features, "%#02x ") + "\r\n\r\nArray of analytic features by codec\r\n" +
           list(made.by_codec, "%#02x ") + "\r\n";
}

// Mode "w" replaces the report of an earlier start. If the file can't be opened, that is only
// logged and the allocation holds all the same.
void write_report(const std::string &text) {
    const std::string path = path_join(eeprom_boot.logdrive, "/logs/allocation.txt");
    std::FILE *const file = posix::fopen(path.c_str(), "w");
    if (file == nullptr) {
        log_printf(LOG_DEBUG, "FEATURE: failed to create log file for codec allocation\n");
        return;
    }
    std::fprintf(file, report_begin, file_name);
    // Written with fputs because the text quotes section names from the installer's file, and a
    // percent sign there must not act as a format.
    std::fputs(text.c_str(), file);
    std::fclose(file);
}

} // namespace

bool feature_codec_allocation(std::vector<int> &codecs) {
    create_settings();
    if (is_allowed == 0) {
        write_report("User defined codec allocation not valid on this platform\r\n");
        return false;
    }
    const std::string path =
        path_join(eeprom_boot.appdrive, "/etc/codec/" + std::string(file_name) + ".ini");
    // An empty name skips the read and is told as a file that wasn't found.
    const auto text = file_name[0] != 0 ? fs_read_text(path.c_str()) : std::nullopt;
    if (!text) {
        log_printf(LOG_DEBUG, "FEATURE: file %s not found\n", path.c_str());
        write_report("File " + path + " not found\r\n");
        return false;
    }
    const int cameras = static_cast<int>(codecs.size());
    plan made = make_plan(*text, cameras, board_capacities(cameras));
    // A camera is still at -1 only when exclusive features fill all codecs; it then keeps the
    // codec that the caller gave it.
    for (std::size_t i = 0; i < codecs.size(); ++i)
        if (made.codecs[i] < 0) made.codecs[i] = codecs[i];
    codecs = made.codecs;
    // Copies one entry per camera with no limit of its own, so the caller's list may hold at most
    // most_cameras entries.
    std::ranges::copy(made.features, features.begin());
    last_error = static_cast<std::uint32_t>(made.last_fault);
    write_report(made.report + tables_of(made));
    return true;
}

std::uint32_t feature_camera_mask(int camera) {
    // Camera 1 reads entry 0; a number outside 1 to most_cameras gives 0 and never reaches the
    // array.
    return camera >= 1 && camera <= most_cameras
               ? features[static_cast<std::size_t>(camera - 1)].load()
               : 0;
}
