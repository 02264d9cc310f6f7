#include "board/startup/steps/steps.h"

#include "board/hwconfig/hwconfig.h"
#include "store/realms/realms.h"
#include "store/record/record.h"
#include "store/writeonce/writeonce.h"
#include "web/storeinfo/storeinfo.h"

void create_image_store() {
    store_vars_create();
    wonce_vars_create();
    storeinfo_init();
}

void start_image_store() {
    if (safe_mode != SAFE_MODE_NONE) return;
    wonce_init(); // it may keep the recording from starting
    record_init();
}
