/*
 * Creates the variables of the image store in every mode, and starts recording only outside safe
 * mode. In safe mode the reason goes to the log and to the status line instead, so that somebody
 * at a monitor sees why nothing is recorded.
 */
#include "board/startup/steps/steps.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "store/realms/realms.h"
#include "store/record/record.h"
#include "store/writeonce/writeonce.h"
#include "vout/statusline/statusline.h"
#include "web/storeinfo/storeinfo.h"

void create_image_store() {
    store_vars_create();
    wonce_vars_create();
    storeinfo_init();
}

void start_image_store() {
    if (safe_mode != SAFE_MODE_NONE) {
        const std::string text =
            str_printf("Safe mode %s - not recording", safe_mode_name(safe_mode));
        log_printf(LOG_ERROR, "%s\n", text.c_str());
        status_line_add_message(text, -1);
        return;
    }
    wonce_init(); // it may keep the recording from starting
    record_init();
}
