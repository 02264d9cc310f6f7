// The lines of the configuration text, in their order. What this board hasn't got reads FALSE or 0;
// a service that comes fills in its own.
#include "cmd/configtext/internal.h"

#include "board/contacts/contacts.h"
#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "cameras/resolution/resolution.h"
#include "cmd/services/services.h"
#include "runtime/text/text.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"

#include <algorithm>
#include <array>

namespace {

std::string yes_no(bool is_true) {
    return is_true ? "TRUE" : "FALSE";
}
std::string mask(std::uint32_t bits) {
    return str_printf("0x%x", bits);
}
std::string variable(const char *name) {
    std::array<char, 80> value{};
    if (find_sysvar(name) != nullptr) sv_sysvar_value(name, value.data(), value.size());
    return value.data();
}

// Services that have started have their settings.
template <const char *name> std::string has() {
    return yes_no(find_sysvar(name) != nullptr);
}
constexpr char network_cameras[] = "ip_cam_url";
constexpr char rtsp[] = "rtsp_available";
constexpr char motion_channels[] = "vmd_channels";

std::string number_of(const char *name) {
    const std::string value = variable(name);
    return value.empty() ? "0" : value;
}

std::string used_vlans() {
    std::uint32_t used = 0;
    const std::vector<std::string> ids = str_split(variable("vlan_id"), ',');
    for (std::size_t n = 0; n < ids.size(); ++n)
        if (!ids[n].empty() && ids[n] != "0") used |= 1U << n;
    return mask(used);
}

std::string yes() {
    return yes_no(true);
}
std::string no() {
    return yes_no(false);
}
std::string zero() {
    return "0";
}
std::string no_mask() {
    return mask(0);
}
std::string channels(std::uint64_t mask) {
    return str_printf("0x%09llX", static_cast<unsigned long long>(mask));
}
std::string nothing() {
    return {};
}

std::string heading(const char *name) {
    constexpr std::size_t width = 38;
    const std::string begin = "==== " + std::string(name) + " ";
    return "\n" + begin + std::string(width - std::min(width, begin.size()), '=') + "\r\n";
}

std::string serial_ports() {
    std::string text;
    for (int port = 0; port < serial_port_count; ++port) {
        serial_settings settings;
        std::uint32_t usage = 0;
        if (ser_get_settings(port, &settings, &usage) != 0) continue;
        text += str_printf("Serial port %d capabilities:-\r\n\t%s, %u baud\r\n", port + 1,
                           ser_usage_name(usage), settings.baud);
    }
    return text;
}

std::vector<int> dialled_ports() {
    std::vector<int> found;
    for (int port = 0; port < serial_port_count; ++port)
        if (ser_usage(port) == SERIAL_PPP) found.push_back(port);
    return found;
}

std::string dialled_port_list() {
    std::string text = "PPP to serial port mappings:-\r\n";
    const std::vector<int> ports = dialled_ports();
    for (std::size_t n = 0; n < ports.size(); ++n)
        text += str_printf("\tPPP_Link%zu->ppp%zu->Com%d\r\n", n + 1, n, ports[n] + 1);
    return text;
}

std::string resolutions() {
    std::string text = "Supported resolutions:\r\n";
    for (int code = 0; code < RES_CODES; ++code) {
        int width = 0;
        int height = 0;
        compress_res_size(code, &width, &height);
        const std::string name(imgrequest_resolution_name(code));
        if (width > 0) text += str_printf("\t%s %dx%d\r\n", name.c_str(), width, height);
    }
    return text;
}

constexpr config_line lines[] = {
    {nullptr, [] { return std::string("Runtime configuration after hardware detection\r\n"); }},
    {"Default username (#1)", nothing},
    {"Command line prompt", [] { return hw_config.console_prompt; }},
    {"Product", [] { return hw_config.display_name; }},
    {"Software version", [] { return hw_config.version; }},
    {"Development build", [] { return yes_no(hw_config.development_build); }},
    {"Bootloader version", [] { return std::string("0.0"); }},
    {"Bootloader version (#2)", [] { return variable("boot_sw_version"); }},
    {"Bootloader capabilities", no_mask},
    {"Application name (#1)", [] { return std::string(eeprom_boot.application); }},
    {"Main board", config_platform},
    {"Default SFM filename", [] { return hw_config.default_form_name; }},
    {"Webpage version (#5)", [] { return variable("webpage_version"); }},
    {"PC Applications version number (#5)", [] { return variable("pc_app_sw_version"); }},
    {"Use master formfile", [] { return yes_no(hw_config.keeps_form_files); }},

    {nullptr, [] { return heading("Disks"); }},
    {"Drives supported(#3)", [] { return std::string("SD, disk, RAM, flash"); }},
    {"Support SATA drives", no},
    {"Maximum number of SATA ports", zero},
    {"Support PATA drives", no},
    {"Maximum number of PATA drives", zero},
    {"Maximum number of retries at IDE read and write commands (#3)", zero},
    {"CD drive detected", no},
    {"Drive mapping:(#4)", [] { return std::to_string(hw_config.platform); }},
    {"Single IDE drive", no},
    {"Delay in seconds to wait at boot for drive to be ready",
     [] { return std::to_string(hw_config.drive_settle_seconds); }},
    {"Type of flash filing system fitted -1=none, 0=JFFS2", zero},
    {"SATA device checking", [] { return std::string("0x0 0x0 0x0 0x0"); }},
    {"PATA device checking", [] { return std::string("0x0 0x0 0x0 0x0"); }},

    {nullptr, [] { return heading("Cameras"); }},
    {"Maximum number of supported cameras", [] { return std::to_string(sys_camera_count()); }},
    {"Maximum number of analog cameras",
     [] { return std::to_string(hw_config.image_sensors ? 0 : hw_config.camera_inputs); }},
    {"Maximum number of IP cameras", [] { return std::to_string(hw_config.ip_cameras); }},
    {"Number of non-visible cameras", zero},

    {nullptr, [] { return heading("Audio"); }},
    {"Bitmask of audio inputs", [] { return channels(hw_config.audio_inputs); }},
    {"Bitmask of audio outputs", [] { return channels(hw_config.audio_outputs); }},
    {"Camera associated audio inputs", [] { return channels(hw_config.audio_inputs); }},
    {"Variable rate audio supported", [] { return yes_no(hw_config.audio_inputs != 0); }},
    {"Hardware supports MIC bias", [] { return yes_no(hw_config.microphone_controls); }},
    {"Platform will handle audio from remote codecs", no},
    {"Framestore card collects audio", no},

    {nullptr, [] { return heading("Custom scripts"); }},
    {"ZUdadu scripting supported & script loaded",
     [] { return yes_no(cmd_calls.basic_is_running()); }},
    {"Default ZUdadu script name", [] { return cmd_calls.basic_program_name(); }},
    {"Lumetra supported", no},

    {nullptr, [] { return heading("Optional Hardware"); }},
    {"Power management hardware supported", no},
    {"Advanced Power management support", no},
    {"Accelerometers fitted & supported", no},
    {"LCD panel supported", no},
    {"Local LCD type:(#5)", zero},
    {"Keyboard support", no},
    {"485 keyboard enabled", no},
    {"Front panel keyboard/IR support", no},
    {"Platform allows flexible LED configuration", no},
    {"Front panel HDD LED enabled", no},
    {"Local LED indicates fault", no},
    {"Local LED indicates alarm", no},
    {"Use local buzzer for alarms", no},
    {"Platform has hardware RTC", yes},
    {"Platform has dome specific features", no},
    {"Platform has SDI input", no},
    {"Platform has Digital input", no},

    {nullptr, [] { return heading("Telemetry"); }},
    {"Telemetry supported", yes},
    {"Serial telemetry supported", yes},
    {"Coaxial telemetry supported:(#5)", zero},
    {"Number of preset on alarm channels:(#5)", zero},
    {"BBV PIC telemetry preset offset:(#5)", zero},
    {"Point & Go telemetry enabled", no},

    {nullptr, [] { return heading("Alarms & Relays"); }},
    {"Enhanced communicator supported", no},
    {"Number of on-board alarm contacts", [] { return std::to_string(board_contacts()); }},
    {"Direct alarm input", no},
    {"Use highest number alarm as set contact", no},
    {"Bitmask of EOL capable inputs", no_mask},
    {"Hardware uses ADC alarm hardware", no},
    {"Number of on-board relay outputs", [] { return std::to_string(board_relays()); }},
    {"Number of relays on internal expansion board", zero},
    {"Local relay configuration (Dravik Express)", zero},
    {"Default port to use for network alarm responder", zero},
    {"Max number of inputs on bitbash pcb:(#5)", zero},
    {"Enable advanced alarms menu/webpages options:(#5)", no},
    {"Bitmask of the use of cbus devices we want the product to use:(#5)", no_mask},
    {"Alarm expansion board config", [] { return std::string("Unknown (0)"); }},
    {"Product uses Gen1 event logging", no},
    {"Platform has tacho specific inputs", no},

    {nullptr, [] { return heading("Serial ports"); }},
    {"Bitmask of supported serial ports", [] { return mask(hw_config.serial_ports_mask); }},
    {"Bitmask of serial ports available to the application",
     [] { return mask(hw_config.serial_ports_mask); }},
    {"bitmask of allowed port configurations", [] { return mask(hw_config.serial_usages_mask); }},
    {"Serial port to for debug in safe mode",
     [] { return std::to_string(hw_config.console_port); }},
    {"Default serial port baudrate", [] { return std::to_string(hw_config.default_baud); }},
    {"SCI port disabled / not fitted", yes},
    {nullptr, serial_ports},
    {"Number of UARTS / slave slot", zero},

    {nullptr, [] { return heading("Networking and PPP"); }},
    {"PPP support 0=disabled,1=enabled,2=dial out", [] { return std::string("2"); }},
    {"Number of PPP ports", [] { return std::to_string(dialled_ports().size()); }},
    {nullptr, dialled_port_list},
    {"Product supports 100BaseT", yes},
    {"Product supports SMB (Network Neighbourhood)", no},
    {"Number of Ethernet ports", [] { return std::to_string(hw_config.ethernet_ports); }},
    {"Primary Ethernet port", zero},
    {"Number of Ethernet VLANS", [] { return number_of("vlans_available"); }},
    {"Bitmask of enabled VLANS", used_vlans},
    {"Eth0 default factory IP", [] { return std::string("0.0.0.0"); }},
    {"Eth0 default factory subnet mask", [] { return std::string("0.0.0.0"); }},
    {"Eth0 default factory gateway address", [] { return std::string("0.0.0.0"); }},
    {"Maximum number of network buffers", zero},

    {nullptr, [] { return heading("Codecs & Framestores"); }},
    {"Number of codec cards", zero},
    {"Bitmask of compression codecs", [] { return mask((1U << hw_config.codecs) - 1); }},
    {"Number of local compress channels", [] { return std::to_string(hw_config.codecs); }},
    {"Number of ehost slace compress channels", zero},
    {"Supports user allocation of cameras, analytics, & codecs", yes},
    {"Use non-standard codec slot allocation", no},
    {"Bitmask of VMUX capable codecs", no_mask},
    {"Bitmask of codecs not using VMUX (decoder)", no_mask},
    {"Supports network connected codecs", no},
    {"Bitmask of Ethernet capable codecs", no_mask},
    {"Framestore supported", yes},
    {"Bitmask of framestore codecs", [] { return mask(1); }},
    {"Bitmask of collector framestore codecs", no_mask},
    {"Bitmask of logical framestores on local CPU", [] { return mask(1); }},
    {"Framestore receives BT656 data", no},
    {"Slave codec", no},
    {"Needs slave codec", no},
    {"Cameras per codec",
     [] {
         return std::to_string((hw_config.camera_inputs + hw_config.codecs - 1) / hw_config.codecs);
     }},
    {"Decoder capable system", yes},
    {"Decoder only system", no},
    {"NRT system", no},

    {nullptr, [] { return heading("Video partitions"); }},
    {"Recording of images enabled", [] { return yes_no(safe_mode == SAFE_MODE_NONE); }},
    {"Default video partition size", zero},
    {"Default video partition reserved bytes", zero},
    {"Create video partitions on data drive", yes},

    {nullptr, [] { return heading("Display"); }},
    {"Framestore 1 display type", [] { return std::to_string(hw_config.display_type); }},
    {"Framestore 2 display type", zero},
    {"First field interlace", [] { return std::string("Odd"); }},
    {"Overlay plane to use for non-PinP layouts",
     [] { return std::to_string(hw_config.overlay_plane); }},
    {"Force reduced framestore mode (Techwell)", no},
    {"Use reduced framestore mode in live (Techwell)", no},
    {"Use reduced framestore mode in replay (Techwell)", no},
    {"Hide the mouse pointer", no},
    {"Run Microbrowser on host", no},
    {"Full duplex replay supported", yes},

    {nullptr, [] { return heading("Misc"); }},
    {"VMD enabled", has<motion_channels>},
    {"Number of VMD channels", [] { return number_of(motion_channels); }},
    {"VMD channel type 0=jpeg 1=niad:(#5)", zero},
    {"Default HRES setting", [] { return std::to_string(hw_config.default_picture_width); }},
    {"Main board video standard", [] { return std::string(hw_config.ntsc ? "NTSC" : "PAL"); }},
    {"Fast textsearch enabled", no},
    {"Video hints enabled", no},
    {"Maximum image buffer size", [] { return std::to_string(hw_config.coded_picture_memory); }},
    {"File mode recording in use", no},
    {"Maximum number of image collection buffers", zero},
    {"Number of display buffer memory segments",
     [] { return std::to_string(hw_config.disp_buff_alloc); }},
    {"Maximum queued requests per codec", zero},
    {"Maximum number of active grab/compress requests",
     [] { return std::to_string(hw_config.max_outstanding_grabs); }},
    {"Maximum number of active stream grab/compress requests", zero},
    {"Minimum time between grab/compress requests", [] { return std::string("0mS"); }},
    {"Size of image compress buffer",
     [] { return std::to_string(hw_config.coded_picture_memory); }},
    {"Mega pixel camera sensor", [] { return yes_no(hw_config.image_sensors); }},
    {"Force the unit to only use a specific Video Standard:(#5)", no},
    {"MPEG4 support enabled", yes},
    {"H264 support enabled", yes},
    {"JPEG support enabled", yes},
    {"RTSP support available", has<rtsp>},
    {"Maximum resolution supported", [] { return variable("max_supported_resolution"); }},
    {"Iris control", [] { return yes_no(hw_config.image_sensors); }},
    {"IP camera support enabled", has<network_cameras>},
    {"Network video recorder", no},
    {"Encoder/Decoder calibration stored in flash", yes},
    {"Local camera video collection disabled", [] { return yes_no(hw_config.cameras_disabled); }},
    {"Image streaming enabled", yes},
    {"Live/record streaming sharing enabled", yes},
    {"Buffer size for image streams", [] { return std::string("0K"); }},
    {"Record encryption cipher", zero},
    {"Transmit encryption cipher", zero},
    {"QV menu:(#5)", no},
    {"Unicode support enabled", [] { return yes_no(hw_config.utf8); }},
    {"Time to show ip data on spot screen:(#5)", [] { return variable("vidinit_banner_timeout"); }},
    {"QV web product:(#5)", no},
    {"Minimum heap block size before critical warning",
     [] { return variable("warn_min_heap_block"); }},
    {"Minimum heap block size before restart", zero},
    {"Use low level for CFHDD_LOCK shutdown", no},

    // A line for each feature of the browser would come here; this board has none of them.
    {nullptr, [] { return std::string("Flags:\r\n"); }},
    {"Autoip range 169.125.x.10-255", no},
    {"Use flash boot/app area protection", no},
    {"Use as an ANPR system", no},
    {"Disable automatic camera detection", no},
    {"Disable look-ahead write for PAR file recording", no},
    {"Seclog file size", [] { return std::to_string(2 << 20); }},
    {nullptr, resolutions},

    {nullptr,
     [] {
         return std::string("\nNotes:\r\n"
                            "#1 Not used on Generation3\r\n"
                            "#2 Not yet implemented\r\n"
                            "#3 Gen2 Filesystem - could be removed\r\n"
                            "#4 Drive mapping\r\n"
                            "\t0 SD cards, 1 to 8 other boards\r\n"
                            "#5 Imported from QEXN+, may not be required\r\n");
     }},
};

} // namespace

std::span<const config_line> config_lines() {
    return lines;
}

std::string config_platform() {
    return "K" + std::to_string(hw_config.platform);
}
