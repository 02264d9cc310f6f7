// The unit's general settings, and those without effect: forms and scripts hold them, so they keep
// their value, and docs/settings.md says that nothing goes by them. A service that comes registers
// its own variable, which is used from then on, and takes the row out of here.
#include "board/startup/internal.h"

#include "board/bootwords/bootwords.h"
#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "board/monitor/monitor.h"
#include "board/systemstate/systemstate.h"
#include "board/watchdog/watchdog.h"
#include "runtime/timers/timers.h"
#include "sysvars/forms/forms.h"
#include "sysvars/pending/pending.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"

#include <cstdlib>
#include <cstring>

namespace {

// ---------------------------------------------------------------- with a meaning of their own

std::uint32_t force_safe_mode = 0;

// The work is done by this hook and not by the stored number: 1 or any other non-zero value forces
// safe mode through the watchdog, and 0 clears the count of boots.
void on_force_safe_mode(const sv_change &change) {
    if (change.number != 0)
        wdog_force_engmode();
    else
        boot_clear_count();
}

// The variable's storage is the field in eeprom_boot itself, so the new password is already there.
// The copy keeps the pending record in step, which would otherwise still hold the old one. The
// whole field is copied, whatever the length of the text, and nothing is written to the EEPROM
// here.
void on_password(const sv_change &) {
    std::memcpy(eeprom_boot_pending.password, eeprom_boot.password, sizeof eeprom_boot.password);
}

// Writes the whole record as it stands in memory, so a password changed before goes with it. The
// argument isn't used.
void save_boot_record(const char *) {
    eeprom_write_boot(eeprom_boot);
}

// The table below points at these two, so they have to be static. Unlike most rows there, theirs
// lack SV_NO_STORE.
char user_data[64];
char user_type[32];

// Scripts see the bare number of the enumeration, so renumbering its values would change what they
// read.
std::uint32_t give_safe_mode() {
    return static_cast<std::uint32_t>(safe_mode);
}

// Only the low byte of the boot word is the count, and the rest is masked off: 0x0203 reads as 3.
std::uint32_t give_boot_count() {
    return boot_word_read(BOOT_WORD_COUNTERS) & 0xff;
}

// GPS, and a radar on one of the ports.
std::uint32_t give_features() {
    // Gives 1 without a radar and 0x4001 with one. The port is looked up at each call, so a change
    // of its usage shows at the next one.
    return 0x1U | (ser_port_of_usage("Radar") != 0 ? 0x4000U : 0U);
}

// For values that the unit works out or knows itself: they are neither stored nor set from
// outside.
constexpr int shown = SV_NO_STORE | SV_READ_ONLY;

// Rows with sv_function() have no storage: SV_F_UINT asks the function for the value, and
// SV_FUNCTION runs it as an action. The others point at memory, whose size comes from sizeof where
// it is an array, so that a changed length can't leave the row behind. A hook in the last column
// but one is for settings that must do something when they change.
const sv_definition own_variables[] = {
    {"EEPROM_SAVE", SV_FUNCTION | SV_NO_STORE, sv_function(save_boot_record), 0, 1, nullptr,
     "Stores the boot record"},
    {"features", SV_F_UINT | shown, sv_function(give_features), 4, 1, nullptr,
     "Bit 0: this unit knows GPS; bit 14: a radar is attached"},
    {"force_engmode", SV_UNSIGNED | SV_NO_STORE, &force_safe_mode, 4, 1, on_force_safe_mode,
     "1: the next start is in safe mode"},
    {"ms", SV_F_UINT | shown, sv_function(timer_get_ticks), 4, 1, nullptr,
     "Milliseconds since the start"},
    {"password", SV_STRING | SV_NO_STORE | SV_NO_ECHO, eeprom_boot.password,
     sizeof eeprom_boot.password, 1, on_password, "Login password of the console, up to 8"},
    {"safemode", SV_F_UINT | shown, sv_function(give_safe_mode), 4, 1, nullptr,
     "Why the unit runs in safe mode, 0 when it doesn't"},
    {"sticky_boot_count", SV_F_UINT | shown, sv_function(give_boot_count), 4, 1, nullptr,
     "Restarts, up to 255"},
    {"user_data", SV_STRING, user_data, sizeof user_data, 1, nullptr, "Free for scripts"},
    {"user_type", SV_STRING, user_type, sizeof user_type, 1, nullptr, "Free for scripts"},
};

// ---------------------------------------------------------------- without effect

struct kept_variable {
    const char *name;
    // Type and properties together; keep() adds SV_NOT_BUILT, so the rows leave it out.
    int flags;
    int size; // of an element
    // 1 for a plain variable; rows with more than one element carry SV_INDEXED as well.
    int count;
    const char *help;
};

// The two types in the tables below. Numbers have a size of 4 there; for texts the size is that of
// the buffer.
constexpr int number = SV_UNSIGNED;
constexpr int text = SV_STRING;

// The rows hold no address and no hook, since keep() supplies the storage and nothing happens on a
// change. A name that is registered already is passed over, so a row is only a fallback.
constexpr kept_variable kept_variables[] = {
    {"copyright_date", text | shown, 16, 1, "Year of the software"},
    {"notice_1", text | shown, 64, 1, "Copyright notice"},
    {"notice_2", text | shown, 64, 1, "Copyright notice"},
    {"notice_3", text | shown, 64, 1, "Copyright notice"},

    {"vibration_lo", number, 4, 1, "Vibration below which nothing is reported"},
    {"vibration_hi", number, 4, 1, "Vibration above which an alarm is raised"},

    {"calerror0", number | shown, 4, 1, "Calibration errors of video decoder 1"},
    {"calerror1", number | shown, 4, 1, "Calibration errors of video decoder 2"},
    {"calerror2", number | shown, 4, 1, "Calibration errors of video decoder 3"},
    {"calerror3", number | shown, 4, 1, "Calibration errors of video decoder 4"},
    {"dropped_img_requests", number | shown, 4, 1, "Pictures that nobody had time for"},
    {"system_current_pps", number | shown, 4, 1, "Pictures a second"},
    {"rec_bitmaps_mask", number | SV_INDEXED, 4, 2, "Cameras recorded with their bitmaps"},
    {"vid_hints_enabled", number, 4, 1, "1: a start notes where on its drive each recording is"},
    {"rtsp_display_stream", number | SV_INDEXED, 4, 32, "The stream of each camera for monitors"},

    {"img_stream_stats", number, 4, 1, "Statistics of cameras' streams"},
    {"stream_crc_count", number | SV_NO_STORE, 4, 1, "Packets of streams with a wrong checksum"},
    {"stream_byte_count", number | SV_NO_STORE, 4, 1, "The same with a wrong length"},
    {"stream_purge_count", number | SV_NO_STORE, 4, 1, "Streams that had to find a packet anew"},
    {"stream_overrun_count", number | SV_NO_STORE, 4, 1, "Streams that overtook their reader"},
    {"stream_vmux_checksum", number, 4, 1, "1: a video multiplexer's packets have a checksum"},
    {"stream_ehost_checksum", number, 4, 1, "1: those between codec processors have one"},
    {"ip_stream_remote_site_id", text | shown, 50, 1,
     "Name of the unit that shows this one's cameras"},

    {"arp_cache_size", number, 4, 1, "Neighbours in the network that the unit remembers"},
    {"autoip_vgid_mask", number, 4, 1, "Virtual networks with an address of the unit's choice"},
    {"daemon_min_free_heap", number, 4, 1, "Free memory, in bytes, that new connections need"},
    {"ether_rtto", number, 4, 1, "Milliseconds until TCP sends something again"},
    {"eth0_rx_ratelim", number, 4, 1, "Most that the first port receives in a second"},
    {"eth0_tx_ratelim", number, 4, 1, "Most that it sends"},
    {"eth1_rx_ratelim", number, 4, 1, "Most that the second port receives in a second"},
    {"eth1_tx_ratelim", number, 4, 1, "Most that it sends"},
    {"ombrix_capable", number, 4, 1, "1: cameras have ports of their own"},
    {"tcp_reass_limit", number, 4, 1, "TCP packets that may wait for an earlier one"},
    {"tcp_resume_timeout", number, 4, 1, "How long a broken TCP connection may be taken up again"},

    {"workgroup", text, 32, 1, "Workgroup of the file shares"},
    {"download_file_list", text, 64, 1, "List of the files to fetch"},

    {"log_backup", text, 64, 1, "Name of the log file's backup"},
    {"log_filename", text, 64, 1, "Name of the log file"},
    {"log_filesize", number, 4, 1, "Size at which the log file is backed up"},
    {"reclaim_heap", number | SV_NO_STORE, 4, 1, "1: gives unused memory back"},
    {"RAM_test", number | SV_NO_STORE, 4, 1, "Result of the memory test"},

    {"hide_mouse_cursor", number, 4, 1, "1: no cursor on the monitors"},
    {"language", text, 32, 1, "Language of the pages"},
    {"RESPONSE", text | SV_NO_STORE, 64, 1, "Answer to the last form"},
    {"pan_speed", number | SV_NO_STORE, 4, 1, "0 to 15"},
    {"tilt_speed", number | SV_NO_STORE, 4, 1, "0 to 15"},
    {"loader_ver", text | shown, 64, 1, "Version of the boot loader"},
    {"webpage_version", text | SV_NO_STORE, 80, 1, "Version of the web pages"},
    {"pc_app_sw_version", text | SV_NO_STORE, 32, 1, "Version of the PC application"},
};

// Apart from the others because they are needed earlier, and with their stored values:
// create_browser_variables() registers and loads them in one go.
constexpr kept_variable browser_variables[] = {
    {"force_audio_disabled", number, 4, 1, "1: pages offer no sound"},
    {"browser_startup_mode", number, 4, 1, "How the local browser starts"},
    {"browser_display_mode", number, 4, 1, "What the local browser shows"},
    {"browser_switch_mode", number, 4, 1, "How the local browser changes pages"},
    {"default_decoder_mode", number, 4, 1, "How pictures are decoded"},
};

// The storage lives as long as the program.
void keep(const kept_variable &variable) {
    // Comes before the storage is allocated, so a name that is taken costs nothing. It only works
    // when services register first: for one that comes later, the name is already in use by the
    // kept variable.
    if (find_sysvar(variable.name) != nullptr) return; // its service has come
    const int flags = variable.flags | SV_NOT_BUILT;
    // The type is only a part of the flags and has to be masked out before it is compared. An
    // array of texts is created by a call of its own, without storage from here; all else shares
    // the way below.
    if (variable.count > 1 && (variable.flags & SV_TYPE_MASK) == SV_STRING) {
        sv_create_string_array(SV_SYSTEM, variable.name, variable.count, variable.size, flags,
                               nullptr, nullptr, variable.help);
        return;
    }
    const auto count = static_cast<std::size_t>(variable.count);
    // Zeroed, so numbers start at 0 and texts empty until something is loaded or set. The elements
    // lie in one block: rtsp_display_stream takes 32 * 4 = 128 bytes.
    void *storage = std::calloc(count, static_cast<std::size_t>(variable.size));
    // No hook: a new value is kept, and nothing is called for it.
    const sv_definition row{variable.name,  flags,   storage,      variable.size,
                            variable.count, nullptr, variable.help};
    sv_register(SV_SYSTEM, {&row, 1});
}

} // namespace

// The video steps that follow read them.
void create_browser_variables() {
    for (const kept_variable &each : browser_variables) {
        keep(each);
        // Loading goes by name, so the variable has to be registered first. It also happens when
        // keep() left the name to a service. Without it the steps that follow would find the zeros
        // of fresh storage.
        sv_load_specific(0, each.name);
    }
}

void create_general_variables() {
    // These go in without the test that keep() makes, so their names must not be registered by
    // anyone else.
    sv_register(SV_SYSTEM, own_variables);
    pending_create_variables();
    system_state_vars_create();
    system_monitor_vars_create();
}

// Belongs after the services have created their variables. Called earlier, it would take their
// names, as keep() judges only by what is registered at that moment. No values are loaded here,
// unlike in create_browser_variables().
void keep_settings_of_missing_services() {
    for (const kept_variable &each : kept_variables) keep(each);
}
