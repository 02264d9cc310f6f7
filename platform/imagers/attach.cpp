/*
 * Finds the chip that the machine file names in a table and attaches it; a name that isn't in the
 * table attaches none.
 */
#include "platform/imagers/imagers.h"

#include "platform/chip/map.h"
#include "platform/imagers/internal.h"
#include "platform/machine/machine.h"

#include <string>

namespace imagers {

static constexpr front_end_chip all_chips[] = {
    {"tw9910", attach_tw9910},
    {"mt9v136", attach_mt9v136},
    {"mt9d131", attach_mt9d131},
    {"ov10633", attach_ov10633},
};

std::span<const front_end_chip> chips() {
    return all_chips;
}

iris &lens() {
    static iris &only = *new iris; // moves until the process is gone
    return only;
}

void attach() {
    const std::string chosen = machine::front_end();
    // With the other front ends the iris sits at the PWM registers, where writes set its duty.
    if (chosen != "tw9910") chip::attach_device(chip::pwm_base, 0x10, lens());
    for (const front_end_chip &each : all_chips)
        if (chosen == each.name) each.attach();
}

} // namespace imagers
