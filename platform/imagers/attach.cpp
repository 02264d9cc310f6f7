#include "platform/imagers/imagers.h"

#include "platform/imagers/internal.h"
#include "platform/machine/machine.h"

namespace imagers {

void attach() {
    attach_tw9910(static_cast<int>(machine::number("board.cameras", 4)));
}

} // namespace imagers
