// A disc as the place that archives go to.
#include "transfer/archive/disc.h"

#include "transfer/archive/target.h"

namespace archives {

disc_state look_at_disc() {
    return {};
}

bool eject_disc() {
    return false;
}

std::unique_ptr<archive_target> open_disc(std::uint32_t, result *why) {
    *why = RUN_NO_DRIVE;
    return nullptr;
}

} // namespace archives
