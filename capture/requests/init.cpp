/*
 * Brings the scheduler up: command, picture heap, settings and generator, in that order. The
 * initialised flag comes last, since attaching is refused until it is set; once it is, further
 * calls return 0 at once.
 */
#include "board/hwconfig/hwconfig.h"
#include "capture/requests/internal.h"
#include "runtime/logger/logger.h"

using namespace imgrequest;

namespace {

// Network cameras send all their pictures, and large ones.
std::size_t pictures_in_heap() {
    // Two network cameras give 160 + 64 * 2 = 288 pictures.
    return 160 + 64 * static_cast<std::size_t>(hw_config.ip_cameras);
}

} // namespace

int imgrequest_init() {
    {
        const auto all = shared().lock();
        if (all->initialised) return 0;
    }
    add_command();
    if (img_heap_create(pictures_in_heap()) != 0) {
        log_printf(LOG_DEBUG, "IMGREQUEST: Failed to allocate room for %d pictures\n",
                   static_cast<int>(pictures_in_heap()));
        return -1;
    }
    create_settings();
    start_generator();
    shared().lock()->initialised = true;
    return 0;
}
