#include "vehicle/gps/gps.h"

#include "fs/posix/posix.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/threads/threads.h"
#include "vehicle/gps/internal.h"
#include "vehicle/routes/routes.h"

#include <array>
#include <string>

namespace gps {

namespace {

std::string input_path;

void gps_task(std::intptr_t, void *) {
    const int input = posix::open(input_path.c_str(), posix::RDONLY);
    if (input < 0) {
        log_printf(LOG_ERROR, "GPS_DRV: Unable to open %s, aborting gps_task\n",
                   input_path.c_str());
        gps_set_nav_warning(NAV_PORT_CLOSED);
        return;
    }
    log_printf(LOG_DEBUG, "GPS_DRV: Opened input path %s for gps task\n", input_path.c_str());
    gps_set_nav_warning(NAV_NO_DATA);
    nmea_lines lines;
    for (std::array<char, 4096> bytes;;) {
        const int count = posix::read(input, bytes.data(), bytes.size());
        if (count > 0)
            lines.add({bytes.data(), static_cast<std::size_t>(count)}, take_line);
        else
            OS_SLEEP(1);
    }
}

void gps_monitor_task(std::intptr_t, void *) {
    for (;; OS_SLEEP(os_ticks_per_second())) {
        look_for_silence();
        keep_clock();
    }
}

std::intptr_t set_clock_at_the_end(std::intptr_t value) {
    gps_time_sync(sync_reason::shutdown);
    return value;
}

void start(const char *name, os_task_entry entry) {
    constexpr std::size_t stack_size = 8192;
    constexpr int priority = 10;
    if (create_task(name, entry, 0, input_path.data(), stack_size, priority) == nullptr)
        log_printf(LOG_ERROR, "GPS: Failed to create %s\n", name);
}

} // namespace

} // namespace gps

void gps_init(const char *input_path) {
    using namespace gps;
    log_printf(LOG_DEBUG, "GPS: GPS initialising\n");
    gps::input_path = input_path;
    const int routes = gps_read_routes("/appdrive/etc/routes.ini");
    tell(ROUTES_FOUND, routes);
    log_printf(LOG_DEBUG, "GPS: found %d GPS routes\n", routes);
    register_self_test();
    shutdown_hook_add(set_clock_at_the_end);
    start("GPS", gps_task);
    start("GPS_MON", gps_monitor_task);
    start("GPS_MCAST", gps_multicast_task);
    start("GPS_LOG", gps_logging_task);
    log_printf(LOG_DEBUG, "GPS: Initialisation of GPS completed.\n");
}
