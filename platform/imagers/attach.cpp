#include "platform/imagers/imagers.h"

#include "platform/chip/map.h"
#include "platform/imagers/internal.h"
#include "platform/machine/machine.h"

namespace imagers {

iris &lens() {
    static iris &only = *new iris; // moves until the process is gone
    return only;
}

void attach() {
    const std::string chip = machine::front_end();
    if (chip == "tw9910")
        return attach_tw9910(static_cast<int>(machine::number("board.cameras", 4)));
    chip::attach_device(chip::pwm_base, 0x10, lens());
    if (chip == "mt9v136") attach_mt9v136();
    if (chip == "mt9d131") attach_mt9d131();
    if (chip == "ov10633") attach_ov10633();
}

} // namespace imagers
