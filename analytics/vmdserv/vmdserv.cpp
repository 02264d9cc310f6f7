#include "analytics/vmdserv/vmdserv.h"

#include "analytics/motion/motion.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <utility>
#include <vector>

vmd_stream_services vmd_stream_calls;

namespace {

constexpr int bad_camera = -2;
constexpr int table_is_full = -3;

// What analytics send has room for so much text; records have more behind it.
constexpr std::size_t most_data = 4095;
constexpr std::size_t record_sizes[] = {0, 0, 4144, 4140, 4132}; // by their type, with the size

struct camera_state {
    std::optional<vmd_zone_configs> zones;
    std::optional<vmd_activity_config> activity;
};

template <typename Handler> class handler_table {
  public:
    int add(Handler handler) {
        const auto place = std::ranges::find(handlers_, nullptr);
        if (place == handlers_.end()) return table_is_full;
        *place = handler;
        return 0;
    }
    template <typename... Arguments> void call(const Arguments &...arguments) const {
        for (const Handler each : handlers_)
            if (each != nullptr) each(arguments...);
    }

  private:
    std::array<Handler, 10> handlers_{};
};

struct service {
    std::array<camera_state, vmd_most_cameras> cameras;
    handler_table<void (*)(int, const vmd_zone_results &)> zones;
    handler_table<void (*)(int, const vmd_activity_results &)> activity;
    std::array<handler_table<va_result_handler>, 5> analytics;
};

os_guarded<service> &shared() {
    static os_guarded<service> made("VMD_SEM");
    return made;
}

std::atomic<std::uint32_t> watched_for_others{0};

bool is_camera(int camera) {
    return camera >= 1 && camera <= vmd_most_cameras;
}

camera_state &of(service &all, int camera) {
    return all.cameras.at(static_cast<std::size_t>(camera - 1));
}

template <typename Value> const Value *pointer_to(const std::optional<Value> &value) {
    return value ? &*value : nullptr;
}

template <typename Value> std::optional<Value> copy_of(const Value *value) {
    return value != nullptr ? std::optional(*value) : std::nullopt;
}

bool has_work(const vmd_zone_configs *zones) {
    return zones != nullptr && std::ranges::any_of(*zones, [](const vmd_zone_config &each) {
               return each.enabled != 0 && each.type != VMD_OFF;
           });
}

void dispatch(int camera, int type, std::span<const std::byte> result) {
    handler_table<va_result_handler> handlers;
    {
        const auto all = shared().lock();
        if (!of(*all, camera).zones) return;
        handlers = all->analytics.at(static_cast<std::size_t>(type));
    }
    handlers.call(camera, result);
}

} // namespace

int vmd_serv_init(int cameras, bool ntsc) {
    return local_vmd_server_init(cameras, ntsc,
                                 {vmd_serv_zone_results_in, vmd_serv_activity_results_in});
}

// The server hears of each setting under the lock, so that the last one counts there, too.
int vmd_serv_set_mode(int camera, int mode) {
    if (!is_camera(camera)) return bad_camera;
    const auto all = shared().lock();
    local_vmd_server_set_mode(camera, mode != CAMERA_OFF && mode != CAMERA_REMOTE);
    return 0;
}

int vmd_serv_set_vmd(int camera, const vmd_zone_configs *zones) {
    if (!is_camera(camera)) return bad_camera;
    bool is_new = false;
    {
        const auto all = shared().lock();
        camera_state &own = of(*all, camera);
        is_new = std::exchange(own.zones, copy_of(zones)) != own.zones;
        local_vmd_server_set_vmd(camera, zones);
    }
    if (is_new) vmd_stream_calls.want_results(camera, has_work(zones));
    return 0;
}

int vmd_serv_set_activity(int camera, const vmd_activity_config *activity) {
    if (!is_camera(camera)) return bad_camera;
    {
        const auto all = shared().lock();
        of(*all, camera).activity = copy_of(activity);
        local_vmd_server_set_activity(camera, activity);
    }
    vmd_stream_calls.set_up_activity(camera, activity);
    return 0;
}

void vmd_serv_watch_for_others(std::uint32_t cameras) {
    watched_for_others = cameras;
}

bool vmd_serv_is_for_others(int camera) {
    return is_camera(camera) && (watched_for_others >> (camera - 1) & 1) != 0;
}

int vmd_serv_end_zones(int camera) {
    return local_vmd_server_end_zones(camera);
}

int vmd_serv_get_image(int camera, std::span<std::uint8_t> pixels, int kind) {
    return local_vmd_server_get_image(camera, pixels, kind);
}

int vmd_serv_register_zone_handler(void (*handler)(int, const vmd_zone_results &)) {
    return shared().lock()->zones.add(handler);
}

int vmd_serv_register_activity_handler(void (*handler)(int, const vmd_activity_results &)) {
    return shared().lock()->activity.add(handler);
}

int vmd_serv_register_analytics_handler(va_result_type type, va_result_handler handler) {
    return shared().lock()->analytics.at(static_cast<std::size_t>(type)).add(handler);
}

void vmd_serv_zone_results_in(int camera, const vmd_zone_results &results) {
    if (!is_camera(camera)) return;
    const auto handlers = [camera] {
        const auto all = shared().lock();
        return of(*all, camera).zones ? all->zones : decltype(all->zones){};
    }();
    handlers.call(camera, results);
}

void vmd_serv_activity_results_in(int camera, const vmd_activity_results &results) {
    if (!is_camera(camera)) return;
    const auto handlers = [camera] {
        const auto all = shared().lock();
        return of(*all, camera).activity ? all->activity : decltype(all->activity){};
    }();
    handlers.call(camera, results);
}

void analytics_results_dispatcher(int camera, std::span<const std::byte> message) {
    constexpr std::size_t word = 4;
    if (!is_camera(camera) || message.size() < word) return;
    std::uint32_t type = bytes::load_le32(message.data());
    if (type >= VA_TEXT && type <= VA_OTHER_PLATE)
        message = message.subspan(word);
    else
        type = VA_TEXT;
    if (message.size() < word) return;
    const std::uint32_t size = bytes::load_le32(message.data());
    if (size > most_data) {
        log_printf(LOG_DEBUG,
                   "VMD_SERV: analytics_results_dispatcher - Analytics metadata size (%u) exceeds "
                   "buff space (%d) datatype %u, cam_no %d (line %d)\n",
                   size, static_cast<int>(most_data + 1), type, camera, __LINE__);
        return;
    }
    if (type == VA_TEXT) {
        const std::span text =
            message.subspan(word).first(std::min<std::size_t>(size, message.size() - word));
        if (!text.empty()) dispatch(camera, VA_TEXT, text);
        return;
    }
    std::vector<std::byte> record(message.begin(), message.end());
    record.resize(record_sizes[type]);
    dispatch(camera, static_cast<int>(type), record);
}
