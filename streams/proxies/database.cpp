// The cameras as the closed network's database lists them, read anew when it says that it changed.
#include "alarms/sql/sql.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "streams/proxies/internal.h"

#include <array>
#include <cstdlib>
#include <map>
#include <string_view>

namespace {

constexpr int most_logical = 4096;
constexpr const char *database = "ombrixtv.sql";

using camera_list = std::map<int, obx_proxy_detail>; // by logical channel, from 0

struct cache {
    camera_list cameras;
    std::uint32_t version = 0;
    bool is_read = false;
};
os_guarded<std::array<cache, 2>> &caches() { // live and replay
    static os_guarded<std::array<cache, 2>> all("OBX_PROXY");
    return all;
}

int number_of(const char *value) {
    return value != nullptr && std::string_view(value) != "NULL" ? std::atoi(value) : -1;
}
std::string text_of(const char *value) {
    return value != nullptr && std::string_view(value) != "NULL" ? value : "";
}

int take_number(void *argument, int columns, char **values, char **) {
    if (columns > 0) *static_cast<int *>(argument) = number_of(values[0]);
    return 0;
}

int take_camera(void *argument, int columns, char **values, char **) {
    if (columns < 5) return 1;
    const int logical = number_of(values[3]);
    if (logical < 0 || logical >= most_logical) {
        log_printf(LOG_DEBUG, "OBX_PROXY: illegal logical camera number %d\n", logical);
        return 0;
    }
    (*static_cast<camera_list *>(argument))[logical] = {.device_zeroconf = text_of(values[0]),
                                                        .device_address = text_of(values[1]),
                                                        .device_web_port = number_of(values[2]),
                                                        .camera_logical_chan = logical,
                                                        .device = number_of(values[4])};
    return 0;
}

bool ask(const std::string &query, sql_row_handler handler, void *argument) {
    if (sqlite_local_query(database, query, handler, argument) == 0) return true;
    log_printf(LOG_DEBUG, "DISP_PIC: Failed to execute SQL query %s\n", query.c_str());
    return false;
}

// Those whose pictures come from a device of this unit's network.
bool read_cameras(const char *column, camera_list &cameras) {
    int master = -1;
    return ask("SELECT device_id FROM devices WHERE device_controller_id=-1", take_number,
               &master) &&
           ask(str_printf("SELECT device_zeroconf, device_address, device_web_port, "
                          "camera_logical_chan, %s FROM cameras INNER JOIN devices WHERE "
                          "cameras.%s=devices.device_id AND cameras.device_id=%d ORDER BY "
                          "camera_logical_chan",
                          column, column, master),
               take_camera, &cameras);
}

} // namespace

int obx_proxy_camera_get(int camera, bool live, obx_proxy_detail *found) {
    *found = {};
    if (proxies::mode() == proxies::MODE_OFF) {
        log_printf(LOG_DEBUG, "OBX_PROXY: Video proxy disabled, not permitting\n");
        return -1;
    }
    if (camera < 1) {
        log_printf(LOG_DEBUG, "OBX_PROXY: Invalid camera num %d for proxy, not permitting\n",
                   camera);
        return -1;
    }
    const auto all = caches().lock();
    cache &own = (*all)[live ? 0 : 1];
    const std::uint32_t version = proxies::database_version();
    if (!own.is_read || own.version != version) {
        camera_list cameras;
        if (read_cameras(live ? "camera_live_id" : "camera_replay_id", cameras)) {
            log_printf(LOG_DEBUG, "OBX_PROXY: Update cached camera proxies\n");
            own = {.cameras = std::move(cameras), .version = version, .is_read = true};
        }
    }
    const auto known = own.cameras.find(camera - 1);
    if (known == own.cameras.end()) return -1;
    if (known->second.camera_phys_chan < 0)
        ask(str_printf("SELECT camera_phys_chan FROM cameras WHERE camera_logical_chan=%d AND "
                       "device_id=%d",
                       camera - 1, known->second.device),
            take_number, &known->second.camera_phys_chan);
    *found = known->second;
    return 0;
}

std::string obx_proxy_address(const obx_proxy_detail &camera) {
    const bool has_second = !camera.device_address.empty();
    const bool takes_second = proxies::mode() == proxies::MODE_SECOND ||
                              (proxies::mode() == proxies::MODE_EITHER && has_second);
    return takes_second ? camera.device_address : camera.device_zeroconf;
}
