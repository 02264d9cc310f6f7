#include "board/startup/steps/steps.h"

#include "alarms/reporting/reporting.h"
#include "alarms/services/services.h"
#include "board/hwconfig/hwconfig.h"
#include "board/systemstate/systemstate.h"
#include "cameras/camfail/camfail.h"
#include "cmd/daemons/daemons.h"
#include "drives/aoemon/aoemon.h"
#include "net/netboot/netboot.h"
#include "net/snmp/snmp.h"
#include "net/sntp/sntp.h"
#include "net/zrnet/zrnet.h"
#include "runtime/logger/logger.h"
#include "sysvars/forms/forms.h"

void start_network() {
    log_printf(LOG_DEBUG, "MAIN: Initialise network\n");
    zrnet_start();
    set_system_up_level(LEVEL_NETWORK);
}

// Without all of the settings the unit runs with its own, which stay here.
void boot_over_network() {
    netboot_init();
    if (!hw_config.network_boot || netboot_parse() != 0) return;
    netboot_wait_for_name();
    if (netboot_load_config() != 0) {
        log_printf(LOG_ERROR, "MAIN: error getting config files from FTP server\n");
        return;
    }
    // Which drives are recorded on is a setting, too, with files of its own. Until people change
    // accounts and the firewall here, what the server says of them holds.
    aoe_keep_claims_with(netboot_take_along);
    sv_set_form_upload([](const char *forms) {
        int result = netboot_save_taken_along(); // first: forms that came since the hook count
        if (netboot_save_folder(forms) != 0) result = -1;
        if (netboot_save_folder("/appdrive/etc/vidcfg") != 0) result = -1;
        return result;
    });
    factory_restore_hook_add([] {
        for (const char *form : {"frm_data/safevars.sfm", "frm_data/master.sfm"})
            netboot_take_along(form, "");
    });
}

void start_time_server() {
    if (!daemon_port_is_blocked(sntp_port)) sntp_serve();
}

void create_snmp_settings() {
    snmp_settings_init();
    snmp_calls.silent_cameras = report_silent_cameras;
    alarm_calls.count = [](int counter) { snmp_alarm_counter_add(counter, 1); };
    camfail_calls.count = [](bool failed) {
        snmp_alarm_counter_add(failed ? SNMP_CAMERA_FAILED : SNMP_CAMERA_RESTORED, 1);
    };
}
