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
enum listing { LIVE, REPLAY, BY_DEVICE };
os_guarded<std::array<cache, 3>> &caches() {
    static os_guarded<std::array<cache, 3>> all("OBX_PROXY");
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

// Those that this unit lists, whose pictures come from a device of its network; or those that only
// their own devices list. Older databases know none of the latter, and lack their column.
bool read_cameras(listing which, camera_list &cameras) {
    const char *const column = which == LIVE     ? "camera_live_id"
                               : which == REPLAY ? "camera_replay_id"
                                                 : "device_id";
    int master = -1;
    if (which != BY_DEVICE &&
        !ask("SELECT device_id FROM devices WHERE device_controller_id=-1", take_number, &master))
        return false;
    const std::string listed =
        which == BY_DEVICE ? "camera_device_id=-1" : str_printf("cameras.device_id=%d", master);
    return ask(str_printf("SELECT device_zeroconf, device_address, device_web_port, "
                          "camera_logical_chan, cameras.%s FROM cameras INNER JOIN devices WHERE "
                          "cameras.%s=devices.device_id AND %s ORDER BY camera_logical_chan",
                          column, column, listed.c_str()),
               take_camera, &cameras);
}

// Null for a camera that isn't there.
obx_proxy_detail *find(cache &own, listing which, int camera) {
    const std::uint32_t version = proxies::database_version();
    if (!own.is_read || own.version != version) {
        camera_list cameras;
        if (read_cameras(which, cameras)) {
            log_printf(LOG_DEBUG, "OBX_PROXY: Update cached camera proxies\n");
            own = {.cameras = std::move(cameras), .version = version, .is_read = true};
        }
    }
    const auto known = own.cameras.find(camera - 1);
    return known != own.cameras.end() ? &known->second : nullptr;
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
    const listing first = live ? LIVE : REPLAY;
    obx_proxy_detail *known = find((*all)[first], first, camera);
    if (known == nullptr) known = find((*all)[BY_DEVICE], BY_DEVICE, camera);
    if (known == nullptr) return -1;
    if (known->camera_phys_chan < 0)
        ask(str_printf("SELECT camera_phys_chan FROM cameras WHERE camera_logical_chan=%d AND "
                       "device_id=%d",
                       camera - 1, known->device),
            take_number, &known->camera_phys_chan);
    *found = *known;
    return 0;
}

std::string obx_proxy_address(const obx_proxy_detail &camera) {
    const bool has_second = !camera.device_address.empty();
    const bool takes_second = proxies::mode() == proxies::MODE_SECOND ||
                              (proxies::mode() == proxies::MODE_EITHER && has_second);
    return takes_second ? camera.device_address : camera.device_zeroconf;
}
