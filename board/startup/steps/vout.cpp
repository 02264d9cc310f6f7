#include "board/startup/steps/steps.h"

#include "board/hwconfig/hwconfig.h"
#include "vout/config/config.h"

void configure_monitors() {
    const bool reduced = safe_mode != SAFE_MODE_NONE; // an installer's modes may be the reason
    voutconfig_init(reduced ? "" : "/appdrive/etc/voutconfig.ini");
    voutconfig_restrict_modes(reduced);
}
