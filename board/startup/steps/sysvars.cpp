#include "board/startup/steps/steps.h"

#include "alarms/rstext/rstext.h"
#include "sysvars/serialset/serialset.h"

// Sets up the serial ports' settings, then the variables of rstext.
void create_serial_variables() {
    ser_init();
    rs_create_variables();
}
