// The order in which the unit's services come up. Services create their variables before the master
// form file gives them their stored values, and later ones read what earlier ones produced: a row
// moves only for a reason.
#include "board/startup/internal.h"
#include "board/startup/startup.h"
#include "board/startup/steps/steps.h"

#include "alarms/events/events.h"
#include "alarms/panel/panel.h"
#include "alarms/relays/relays.h"
#include "alarms/reporting/reporting.h"
#include "alarms/rstext/rstext.h"
#include "alarms/sql/sql.h"
#include "alarms/status/status.h"
#include "analytics/privmask/privmask.h"
#include "analytics/vmd/vmd.h"
#include "basic/processes/interpreter.h"
#include "board/dma/dma.h"
#include "board/phases/phases.h"
#include "cameras/camfail/camfail.h"
#include "cameras/detect/cam_detect.h"
#include "cameras/resolution/resolution.h"
#include "cmd/configtext/configtext.h"
#include "cmd/drivealloc/drivealloc.h"
#include "delivery/ciphers/ciphers.h"
#include "delivery/live/live.h"
#include "delivery/replay/replay.h"
#include "drives/setup/setup.h"
#include "fs/api/api.h"
#include "net/firewall/firewall.h"
#include "net/lldp/lldp.h"
#include "net/modem/modem.h"
#include "net/snmp/snmp.h"
#include "net/url/url.h"
#include "qnc/loader/loader.h"
#include "runtime/interrupts/interrupts.h"
#include "store/profiles/profiles.h"
#include "streams/audio/audio.h"
#include "sysvars/clock/clock.h"
#include "sysvars/core/core.h"
#include "sysvars/forms/forms.h"
#include "sysvars/pending/pending.h"
#include "sysvars/serialpaths/serialpaths.h"
#include "sysvars/serialset/serialset.h"
#include "telemetry/cbus/cbus.h"
#include "transfer/syslog/syslog.h"
#include "vehicle/gps/gps.h"
#include "vehicle/microbus/microbus.h"
#include "vehicle/radar/radar.h"
#include "vehicle/sms/sms.h"
#include "vout/statusline/statusline.h"
#include "vout/vidinit/vidinit.h"
#include "web/https/https.h"

namespace {

// Gives a hardware phase the shape that a row needs, a function without parameters or result, by
// moving the number into the template argument. Phases 0 and 1 are not in the table, because
// Application_Initialize has already run them when run_steps begins. Phase 2 comes early, before
// the drives, and phase 4 only after the stored settings have been loaded.
template <int phase> void hardware_phase() {
    hdwr_init_phase(phase);
}

// The rows run one at a time on the main thread, so a row that blocks holds up all below it.
// "stored settings" divides the table: rows that create variables belong above it, rows that work
// with the stored values below. Radar shows the pattern, with radar_settings_init above and
// radar_start further down. "drives" may switch to safe mode, which later rows such as the
// daemons, the recordings and the start-up script take into account. Lambdas stand where a
// function needs an argument or where several calls make up one step.
constexpr startup_step steps[] = {
    {"scheduler", begin_services},
    {"command-language save task", pending_init},
    {"core variables", core_variables_init}, // before any other service creates variables
    {"file layer", [] { fs_init(); }},
    {"coprocessor", hardware_phase<2>},
    {"DMA executive", [] { dma_exec_init(); }},
    {"servant", start_servant}, // reclaims every task that ends from here on
    {"command parser", start_consoles},
    {"drive set-up", drives_init},
    {"SD cards", start_card_slots},
    {"clock",
     [] {
         // Both calls share a row, so no other step can get between setting up the zone and
         // comparing the clocks. They come after the drives have been set up, but before "drives"
         // waits for them to be mounted, so nothing here may count on a file of the application
         // drive.
         clock_zone_init();
         clock_compare();
     }},
    {"random numbers", seed_random_numbers},
    {"watchdog", start_watchdog},
    {"USB attach monitor", start_usb_drives},
    {"drives", wait_for_drives},
    {"disk check", wait_for_disk_checks},
    {"requested upgrade", run_requested_upgrade}, // in place of everything below
    {"network", start_network},
    {"network boot", boot_over_network}, // may bring everybody's settings, the firewall's too
    {"firewall", firewall_init},         // before anybody can reach the unit
    {"HTTP client", [] { url_init(); }},
    {"network drives", start_network_drives},
    {"users and access realms", start_access_control},
    {"camera resolutions", compress_res_init},
    {"monitor configuration", configure_monitors},
    {"upgrade on USB drives", look_for_usb_upgrade},
    {"video", vidinit_attach},
    {"status line", status_line_init},
    {"codec and framestore versions", start_codecs},
    {"configuration text", config_text_init},
    {"browser settings", create_browser_variables},
    {"start-up time", report_start_time},
    {"application drive", report_application_drive},
    {"drive settings", drives_sysvars_init},
    {"drive allocation", drive_alloc_command_init},
    {"upgrade checks", start_upgrades},
    {"IP camera tables", create_stream_settings},
    {"file transfer", create_transfer_settings},
    {"daemon tables"},
    {"alarm receiver"},
    {"syslog collector", syslog_init},
    {"telnet device"},
    {"HTTPS", [] { https_init(); }},
    {"daemons", start_daemons},
    {"debug paths"},
    {"event database", dbase_start},
    {"error log"},
    {"network services", start_time_server},
    {"telemetry variables", create_telemetry_variables},
    {"peripheral bus settings", cbus_settings_init},
    {"privacy masks", priv_mask_init}, // no picture goes out without them
    {"camera detection", cam_detect_start},
    {"camera failure settings", camfail_init},
    {"image store", create_image_store},
    {"record profiles", rec_profile_init},
    {"video ciphers", rep_cipher_vars_init},
    {"live pictures", live_init},
    {"replay", rep_serv_init},
    {"alarm-panel board settings", panel_settings_init},
    {"relay variables", relays_settings_init},
    {"status report settings", status_settings_init},
    {"LED box settings"},
    {"radar settings", radar_settings_init},
    {"microbus settings", microbus_settings_init},
    {"serial variables", create_serial_variables},
    {"text settings", create_text_settings},
    {"general variables", create_general_variables},
    {"local user drivers"},
    {"LLDP settings", lldp_settings_init},
    {"SNMP variables", create_snmp_settings},
    {"alarm responder", create_alarm_settings},
    {"analytics settings", create_analytics_settings},
    {"motion detection settings", vmd_settings_init},
    {"audio driver", start_sound_chip},
    {"GPS settings", gps_settings_init},
    {"BASIC settings", bas_settings_init},
    {"SMS settings", sms_settings_init},
    {"script settings", qnc_startup_init},
    {"stored settings",
     [] {
         // Its place is between the two halves of the table. The rows above have registered their
         // variables by now, so it can tell which settings nobody has claimed; the load below then
         // gives values to the variables that exist. A service that creates a variable in a later
         // row has missed this load.
         keep_settings_of_missing_services();
         sv_load_master(); // the scripts below work with them
     }},
    {"telemetry", start_telemetry},
    {"BASIC", bas_start},
    {"peripheral bus", cbus_start},
    {"start-up script", run_startup_script},
    {"late settings", sv_load_late},
    {"recordings", start_image_store},
    {"serial settings", ser_set_all},
    {"GPS", start_gps},
    {"SMS", [] { sms_driver_start(10); }},
    {"modems", modem_start},
    {"IP watchdog", announce_watchdog},
    {"zones", start_zones},
    {"hardware phase 4", hardware_phase<4>},
    {"I/O expanders", panel_start},
    {"relays", relays_start},
    {"alarms", start_alarms},
    {"analytics", start_analytics},
    {"motion detection", vmd_start},
    {"alarm reporting", alm_dial_init},
    {"mail", start_mails},
    {"archiving", start_archives},
    {"web camera uploads"},
    {"sound", init_audio},
    {"RTP", start_streams},
    {"time range", report_time_range},
    {"serial paths", serial_paths_start},
    {"text capture", start_text_capture},
    {"databases", sqlite_query_init},
    {"serial text server", rs_init},
    {"default script", qnc_start},
    {"start-up log", append_start_log},
    {"user activity log", note_start_for_users},
    {"LED control"},
    {"camera failures", start_camera_detection},
    {"output hook"},
    {"engineering mode"},
    {"virtual files"},
    {"system up", announce_system_up},
    {"LED box"},
    {"radar", radar_start},
    {"microbus", microbus_start},
    {"video outputs", vidinit_start},
    {"status reports", status_start},
    {"system monitor", start_system_monitor},
    {"LLDP", lldp_start},
    {"SNMP", snmp_start},
};

// Works as a gate rather than a counter: it is posted once, when the last row has run, and each
// thread that gets through posts it again for the next.
kernel::semaphore started;

} // namespace

// Blocks until the whole table has run, and returns at once from then on. With three threads
// waiting, the single post wakes one of them, its own post wakes the second, and so on; without
// that post the others would wait for ever. A row must not call this on the main thread, because
// the gate opens only after the last row has returned.
void unit_wait_until_started() {
    started.wait();
    started.post();
}

// Called as the last act of MainThread, with the log, the records and the board description ready.
// The post comes after all rows, so unit_wait_until_started releases its callers later than the
// "system up" row, which has radar, video outputs and others still below it.
void run_main_initialisation() {
    run_steps(steps);
    started.post();
    // The function is declared noreturn, so the thread has to stay here. It has no more work, and
    // the long sleep keeps it from using processor time.
    for (;;) OS_SLEEP(8 * os_ticks_per_second());
}
