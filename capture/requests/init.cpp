#include "capture/requests/internal.h"
#include "runtime/logger/logger.h"

using namespace imgrequest;

namespace {

constexpr std::size_t pictures_in_heap = 160;

} // namespace

int imgrequest_init() {
    {
        const auto all = shared().lock();
        if (all->initialised) return 0;
    }
    add_command();
    if (img_heap_create(pictures_in_heap) != 0) {
        log_printf(LOG_DEBUG,
                   "IMGREQUEST: Failed to allocate config.max_collect_buffs*size (%d*%d)\n",
                   static_cast<int>(pictures_in_heap), static_cast<int>(pic_max_size()));
        return -1;
    }
    create_settings();
    start_generator();
    shared().lock()->initialised = true;
    return 0;
}
