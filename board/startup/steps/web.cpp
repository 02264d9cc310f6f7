/*
 * Sets up the user accounts, the web server and then the pages that no service adds for itself. It
 * has no condition on safe mode, so the unit can be administered there as well.
 */
#include "board/startup/steps/steps.h"

#include "analytics/privmask/privmask.h"
#include "basic/web/web.h"
#include "drives/setup/setup.h"
#include "net/firewall/firewall.h"
#include "sysvars/forms/forms.h"
#include "web/aoe/aoe.h"
#include "web/arptable/arptable.h"
#include "web/hmac/hmac.h"
#include "web/motion/motion.h"
#include "web/realms/realms.h"
#include "web/seclog/seclog.h"
#include "web/server/server.h"
#include "web/snmp/snmp.h"
#include "web/useradmin/useradmin.h"
#include "web/users/users.h"
#include "web/variable/variable.h"

void start_access_control() {
    useracc_init();
    // Four modules keep data on the application drive, and this one callback tells them when it
    // arrives. It is registered after useracc_init(), so the accounts exist by then.
    drv_on_application_drive([] {
        sv_drive_arrived();
        useracc_drive_arrived();
        firewall_drive_arrived();
        priv_mask_drive_arrived();
    });
    realm_register_variables();
    web_server_init();
    activity_cgi_add();
    basic_cgi_add();
    aoe_cgi_add();
    arp_table_cgi_add();
    snmp_cgi_add();
    variable_cgi_add();
    sec_log_init();
    useradmin_init();
    hkm_init();
}
