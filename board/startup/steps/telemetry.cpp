#include "board/startup/steps/steps.h"

#include "telemetry/frontend/frontend.h"
#include "telemetry/manager/manager.h"

// Creates the variables of manager and front end; start_telemetry() starts both in that order, in
// safe mode too.
void create_telemetry_variables() {
    add_telem_sysvars();
    add_telem_frontend_sysvars();
}

void start_telemetry() {
    tlm_system_init();
    telem_frontend_start();
}
