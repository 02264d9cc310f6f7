/*
 * Publishes facts about the board as system variables and writes a configuration report on
 * request. At start the facts are copied into static storage, and a table of definitions pointing
 * into that storage is registered. The stored choice of text encoding is then loaded and passed
 * back to the hardware configuration, which is why the start-up steps can't be reordered. The
 * console command builds the whole report in memory, from a heading and the lines that
 * config_lines supplies, before storing it under a name made from the platform and the product.
 */
#include "cmd/configtext/configtext.h"

#include "board/contacts/contacts.h"
#include "board/hwconfig/hwconfig.h"
#include "cameras/resolution/resolution.h"
#include "cmd/configtext/internal.h"
#include "cmd/engmode/engmode.h"
#include "fs/tree/tree.h"
#include "runtime/commands/commands.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"
#include "sysvars/forms/forms.h"
#include "sysvars/registry/sysvars.h"

#include <string>
#include <string_view>

namespace {

// ---------------------------------------------------------------- the variables

// What they show of the board, which doesn't change while the unit runs.
struct {
    // The texts are copied into fixed arrays because the table below needs addresses and sizes
    // that hold for the whole run.
    char loader[80];
    // Room for eight characters and the terminating null.
    char platform[9];
    char product[80];
    char version[80];
    // This and the next field are constants that several rows of the table share, so changing one
    // changes every variable that points at it.
    std::uint32_t yes = 1;
    std::uint32_t none = 0;
    std::int32_t no_browser = 0;
    std::uint32_t codecs = 0;
    std::uint32_t codec_mask = 0;
    std::uint32_t largest_picture = RES_HD_1080;
    std::uint32_t serial_ports = 0;
    std::uint32_t relays = 0;
} board;

sv_word relay_options{0};
// Kept outside the board's description because it can be set, and its stored value is loaded at
// start.
sv_word unicode{1};

// Has to run before the stored settings are loaded, because it also gives the unicode variable its
// default.
void describe_board() {
    const loader_versions loader = engmode_read_loader_version();
    // Both versions are joined, so "1.2" and "1.3" become "1.2 /1.3". An empty first version gives
    // "none", whatever the second one says.
    strncpy_term(board.loader, loader.first[0] != '\0'
                                   ? std::string(loader.first) + " /" + loader.second
                                   : std::string("none"));
    strncpy_term(board.platform, config_platform());
    strncpy_term(board.product, hw_config.display_name);
    strncpy_term(board.version, hw_config.version);
    board.codecs = static_cast<std::uint32_t>(hw_config.codecs);
    // One bit for each codec, from the lowest up: 4 codecs give (1 << 4) - 1 = 15. The shift needs
    // a count below 32.
    board.codec_mask = (1U << hw_config.codecs) - 1;
    board.serial_ports = hw_config.serial_ports_mask;
    board.relays = static_cast<std::uint32_t>(board_relays());
    unicode = hw_config.utf8 ? 1 : 0;
}

constexpr int number = SV_UNSIGNED | SV_READ_ONLY;
constexpr int text = SV_STRING | SV_READ_ONLY;

// Each row ties a name to the address and size of its storage. The rows hold addresses, not
// values, so the storage may be filled after the table exists. A text takes its size from its
// array, a number is 4 bytes.
const sv_definition variables[] = {
    {"boot_sw_version", SV_STRING | SV_NO_STORE, board.loader, sizeof board.loader, 1, nullptr,
     "Versions of the boot loader"},
    {"coax_telm_type", number, &board.none, 4, 1, nullptr, "Telemetry over the cameras' cables"},
    {"compress_codec_mask", number, &board.codec_mask, 4, 1, nullptr, "Codecs that compress"},
    {"decompress_codec_mask", number, &board.yes, 4, 1, nullptr, "Codecs that decompress"},
    {"qv_web", SV_SIGNED | SV_READ_ONLY, &board.no_browser, 4, 1, nullptr,
     "1: the unit shows pages itself"},
    {"jpeg_enabled", number, &board.yes, 4, 1, nullptr, "1: pictures may be JPEG"},
    {"n_codecs", number, &board.codecs, 4, 1, nullptr, "Codecs"},
    {"max_supported_resolution", number, &board.largest_picture, 4, 1, nullptr,
     "Code of the largest picture"},
    {"mpeg_enabled", number, &board.yes, 4, 1, nullptr, "1: pictures may be MPEG-4"},
    {"platform", text, board.platform, sizeof board.platform, 1, nullptr, "The board"},
    {"product", text, board.product, sizeof board.product, 1, nullptr, "What the unit is called"},
    {"relay_local", number, &board.relays, 4, 1, nullptr, "Relays on the board"},
    {"relay_local_options", SV_UNSIGNED | SV_NOT_BUILT, &relay_options, 4, 1, nullptr,
     "What the board's relays are used for"},
    {"relay_exp", number, &board.none, 4, 1, nullptr, "Relays on an expansion board"},
    {"ipcam_support", number, &board.yes, 4, 1, nullptr, "1: network cameras are supported"},
    {"serial_port_mask", number, &board.serial_ports, 4, 1, nullptr, "Mask of the serial ports"},
    {"sw_version", text, board.version, sizeof board.version, 1, nullptr,
     "Version of the firmware"},
    {"unicode", SV_UNSIGNED, &unicode, 4, 1, nullptr,
     "1: texts are UTF-8; holds from the next start on"},
    {"decoder", number, &board.yes, 4, 1, nullptr, "1: other units' cameras can be shown"},
    {"partial_full_duplex", number, &board.none, 4, 1, nullptr, "1: replay slows recording down"},
    {"product_variant", SV_UNSIGNED | SV_NO_STORE, &board.none, 4, 1, nullptr,
     "1: a variant for another market"},
};

// ---------------------------------------------------------------- the text

std::string configuration(const std::string &file) {
    // The file's name is passed in only because the heading quotes it; nothing is written here.
    const std::string platform = config_platform();
    std::string all =
        "Configuration data for " + hw_config.display_name + " on platform " + platform + "\r\n\n";
    all += "Platform:\t" + platform + " \r\nDMSD / Sensor:\t" + hw_config.front_end + "\r\n";
    all += "Created @ " + file + " " + utc_offset_text(sys_utc_offset()) + "\r\n";
    all += "===============================\r\n\n";
    for (const config_line &line : config_lines()) {
        // Such a value goes in exactly as it is, without tab or line end, so it must bring its
        // own. Section headings can be made this way.
        if (line.label == nullptr) {
            all += line.value();
            continue;
        }
        const std::string_view label = line.label;
        all += label;
        // A label "Codecs" with the value "4" becomes "Codecs:", a tab and "4". "Local LCD
        // type:(#5)" already has a colon inside and gets no second one.
        if (label.find(':') == label.npos) all += ':'; // some have their own
        all += '\t' + line.value() + "\r\n";
    }
    return all;
}

// The platform "K0" and the product "Karto" give /rdd0/K0_Karto.txt. The name is the same each
// time, so a later run writes to the same file. The command returns 0 even when storing fails, for
// instance without a RAM disk; only the message tells.
int write_text(tn_session *) {
    const std::string path = "/rdd0/" + config_platform() + "_" + hw_config.display_name + ".txt";
    if (fs_store_text(path, configuration(path)) == 0)
        tn_printf("Expanding config data into file %s\r\n", path.c_str());
    else
        tn_printf("Failed to create config data file %s\r\r\n", path.c_str());
    return 0;
}

} // namespace

void config_text_init() {
    // First the defaults, then the registration, then the stored value: loading by name needs the
    // variable to be registered, and describing the board afterwards would overwrite what was
    // loaded.
    describe_board();
    sv_register(SV_SYSTEM, variables);
    sv_load_specific(0, "unicode"); // before anybody reads texts
    // The hardware configuration takes over the loaded choice once, here. Setting the variable
    // later doesn't reach it through this code, hence the next start in the help text.
    hw_config.utf8 = unicode != 0;
    tn_cmd_add("CONFIG_TEXT", write_text, "Expand config data into text file\r\n");
}
