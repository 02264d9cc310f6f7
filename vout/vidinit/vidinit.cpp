#include "vout/vidinit/vidinit.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/capabilities/capabilities.h"
#include "cameras/frontend/frontend.h"
#include "cameras/grab/img_grab.h"
#include "cameras/iproc/iproc.h"
#include "cameras/lens/lens.h"
#include "cameras/privacy/privacy.h"
#include "cameras/vidfncs/vidfncs.h"
#include "capture/local_compress/local_compress.h"
#include "capture/requests/imgrequest.h"
#include "pictures/jfif/jfif.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"
#include "vout/config/config.h"
#include "vout/connections/connections.h"
#include "vout/decoder/decoder.h"
#include "vout/display/display.h"
#include "vout/framestore/framestore.h"
#include "vout/framestore/framestore_driver.h"
#include "vout/monitors/monitors.h"
#include "vout/osd/osd.h"
#include "vout/statusline/statusline.h"
#include "vout/vidinit/internal.h"

vidinit_settings vidinit_chosen;

namespace {

void start_cameras() {
    board_get_hw_type(); // the services below ask what its cameras deliver
    imgrequest_init();
    vidfncs_init();
    privacy_init();
    capability_str_init();
    jfif_init();
    log_printf(LOG_DEBUG, "VIDINIT: Initialise GRAB\r\n");
    if (const int status = img_grab_init(hw_config.ntsc ? 1 : 0); status != 0)
        log_printf(LOG_DEBUG, "VIDINIT: Error initialising grab driver (%s)\r\n",
                   fsto_strerror(status));
    if (local_compress_init(hw_config.ntsc) != 0)
        log_printf(LOG_DEBUG, "VIDINIT: Error initialising local_compress\n");
    autoiris_init();
}

void register_settings() {
    static const sv_definition table[] = {
        {"vidinit_timeout", SV_UNSIGNED, &vidinit_chosen.timeout, 4, 1, nullptr,
         "Minutes for which the network settings lie over the monitor's picture, also when "
         "something else than the first camera is shown; 0: for ever"},
        {"vidinit_banner", SV_UNSIGNED, &vidinit_chosen.banner, 4, 1, nullptr,
         "1: a starting unit shows its network settings on the monitor"},
        {"vidinit_banner_timeout", SV_UNSIGNED, &vidinit_chosen.banner_timeout, 4, 1, nullptr,
         "Minutes after which they disappear in any case; 0: never"},
        {"max_system_res", SV_UNSIGNED, &vidinit_chosen.max_system_res, 4, 1, nullptr,
         "The system's largest picture size, kept for clients"},
    };
    sv_register(SV_SYSTEM, table);
}

void start_monitor() {
    constexpr int monitors = 1;
    decoder_register_vars();
    if (safe_mode == SAFE_MODE_NONE) {
        init_voutput(monitors);
        if (create_pic_buffer_queue() == 0) vout_connections_init();
    }
    register_settings();
    const vout_mode_geometry geometry = voutconfig_get_config(0);
    log_printf(LOG_DEBUG, "VIDINIT: Initialise FSTO (framestore count %d)\r\n", monitors);
    fsto_channel_register(0, &fsto_cw_ops);
    if (const int status = fsto_channel_start(0, hw_config.ntsc, &geometry); status != 0)
        log_printf(LOG_DEBUG, "VIDINIT: Error starting framestore (%d)\n", status);
    else if (display_init(0, geometry) != 0)
        log_printf(LOG_ERROR, "VIDINIT: the monitor can't be started\n");
    osd_initialise(0);
    status_line_set_output(osd_status_line_show);
    add_pattern_commands();
}

} // namespace

void vidinit_attach() {
    log_printf(LOG_DEBUG, "MAIN: Init video\n");
    start_cameras();
    start_monitor();
}

void vidinit_start() {
    create_task("temp_fsto", show_temporary_display, 0, nullptr, 16384, 10);
}
