#include "vout/connections/connections.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "vout/config/config.h"
#include "vout/connections/internal.h"

#include <algorithm>
#include <array>

namespace {

using connection_ref = std::shared_ptr<vout_connection>;

// ---------------------------------------------------------------- what is wanted

wanted_monitor read_wishes(int monitor) {
    wanted_monitor wanted = {.layout = vout_layout(monitor), .segments = {}};
    const int count = voutconfig_get_layout_segments(monitor, wanted.layout);
    for (int segment = 0; segment < count; ++segment)
        wanted.segments.push_back(vout_is_enabled(monitor) ? vout_wanted(monitor, segment)
                                                           : vout_segment_state{});
    return wanted;
}

connection_ref describe(const vout_segment_state &state) {
    const std::string whole = state.url + "&";
    const auto says = [&](const char *word) { return whole.find(word) != std::string::npos; };
    auto made = std::make_shared<vout_connection>();
    made->type = state.type;
    made->url = state.url;
    std::ranges::copy(state.words, made->words);
    const bool is_replay = state.type == VOUT2_LOCAL_REPLAY || state.type == VOUT2_REMOTE_REPLAY;
    made->is_one_shot =
        says("fields=1&") || says("control=stop&") || (is_replay && !says("control="));
    return made;
}

// One connection serves all segments, of any monitor, that show cameras of the same source. A
// single picture is one camera's.
void join(std::vector<connection_ref> &groups, int monitor, int segment,
          const wanted_monitor &wishes) {
    const vout_segment_state &state = wishes.segments.at(static_cast<std::size_t>(segment));
    const int camera = state.server_camera;
    const mask64 bit = camera > 0 ? mask64{1} << (camera - 1) : 0;
    if (state.type == VOUT2_NONE || is_local_live(state)) return;
    auto group = std::ranges::find_if(groups, [&](const connection_ref &each) {
        const mask64 shared = each->is_one_shot ? bit : ~mask64{0};
        return bit != 0 && (each->cameras & shared) != 0 && each->type == state.type &&
               each->url == state.url && std::ranges::equal(each->words, state.words);
    });
    if (group == groups.end()) group = groups.insert(group, describe(state));
    (*group)->cameras |= bit;
    (*group)->routes.push_back({monitor, segment, camera});
    (*group)->layouts.push_back(wishes.layout);
}

// ---------------------------------------------------------------- what runs

// Which cameras go to which monitor; their places there may change while the connection runs.
std::vector<std::pair<int, int>> cameras_of(const std::vector<vout_route> &routes) {
    std::vector<std::pair<int, int>> cameras;
    for (const vout_route &route : routes) cameras.emplace_back(route.monitor, route.camera);
    std::ranges::sort(cameras);
    const auto rest = std::ranges::unique(cameras);
    cameras.erase(rest.begin(), rest.end());
    return cameras;
}

bool serves(const vout_connection &running, const vout_connection &wanted) {
    if (running.type != wanted.type || running.url != wanted.url ||
        running.cameras != wanted.cameras || !std::ranges::equal(running.words, wanted.words))
        return false;
    const bool same_places = running.routes == wanted.routes;
    // What has ended, or is only a single picture, doesn't come again for a new place.
    if (running.is_one_shot || running.is_over)
        return same_places && running.layouts == wanted.layouts;
    // A new place has to begin with a key picture. New connections get one at once, while the next
    // one of a running stream may be half a minute away.
    if (running.type == VOUT2_REMOTE_LIVE && running.has_predicted && !same_places) return false;
    return cameras_of(running.routes) == cameras_of(wanted.routes);
}

// A running connection and its new places.
struct kept_connection {
    connection_ref connection;
    std::vector<vout_route> routes;
    std::vector<int> layouts;
};

// Those that nobody wants any more stop; what runs already is taken out of `wanted`.
std::vector<kept_connection> keep_wanted(std::vector<connection_ref> &wanted) {
    std::vector<kept_connection> kept;
    std::vector<connection_ref> ended;
    {
        const auto list = vout_connections.lock();
        for (const connection_ref &running : *list) {
            const auto same = std::ranges::find_if(
                wanted, [&](const connection_ref &each) { return serves(*running, *each); });
            std::vector<vout_route> routes;
            if (same == wanted.end()) {
                ended.push_back(running);
            } else {
                routes = (*same)->routes;
                kept.push_back({running, routes, (*same)->layouts});
                wanted.erase(same);
            }
            // No picture goes to an old place while the monitors change.
            std::erase_if(running->routes, [&](const vout_route &each) {
                return std::ranges::find(routes, each) == routes.end();
            });
        }
    }
    for (const connection_ref &each : ended) {
        each->is_stopped = true;
        os_event_flag_set(&each->events, connection_wake, OS_EVENT_OR);
        connection_abort(*each);
    }
    return kept;
}

void run(std::intptr_t, void *argument) {
    const std::unique_ptr<connection_ref> own(static_cast<connection_ref *>(argument));
    connection_run(**own);
    connection_wait_decoded(**own);
    (*own)->is_over = true;
}

void start(const connection_ref &connection) {
    constexpr std::size_t stack_size = 0x4000;
    constexpr std::array types = {"NONE", "LL", "RL", "LR", "RR", "LA"};
    const std::size_t host_end = connection->url.find('/');
    if (host_end == std::string::npos)
        log_printf(LOG_DEBUG, "VOUTPUT2: connection_task bad ipstr %s\n", connection->url.c_str());
    const std::string host =
        host_end != std::string::npos ? connection->url.substr(0, host_end) : "BADIP";
    const std::string name =
        str_printf("VO_%s_%.15s_%08X", types.at(static_cast<std::size_t>(connection->type)),
                   host.c_str(), static_cast<unsigned>(connection->cameras));
    auto own = std::make_unique<connection_ref>(connection);
    if (create_task(name.c_str(), run, 0, own.get(), stack_size, 9) != nullptr) {
        static_cast<void>(own.release()); // the task's
        return;
    }
    std::erase(*vout_connections.lock(), connection);
    vout_schedule_update(); // which tries again
}

} // namespace

void voutput_update_connections() {
    std::vector<wanted_monitor> monitors;
    std::vector<connection_ref> wanted;
    for (int monitor = 0; monitor < vout_monitor_count(); ++monitor) {
        const wanted_monitor &wishes = monitors.emplace_back(read_wishes(monitor));
        for (int segment = 0; segment < static_cast<int>(wishes.segments.size()); ++segment)
            join(wanted, monitor, segment, wishes);
    }
    std::vector<kept_connection> kept = keep_wanted(wanted);
    for (int monitor = 0; monitor < vout_monitor_count(); ++monitor)
        monitor_update(monitor, monitors.at(static_cast<std::size_t>(monitor)));
    {
        const auto list = vout_connections.lock();
        *list = wanted;
        for (auto &[connection, routes, layouts] : kept) {
            // The guard needn't wait for the end of a long pause to see something there.
            if (connection->routes != routes || connection->layouts != layouts)
                os_event_flag_set(&connection->events, connection_wake, OS_EVENT_OR);
            connection->routes = std::move(routes);
            connection->layouts = std::move(layouts);
            list->push_back(connection);
        }
    }
    for (const connection_ref &each : wanted) start(each);
}

int vout_connection_count() {
    return static_cast<int>(vout_connections.lock()->size());
}

void vout_connections_init() {
    monitors_init();
    relay_init();
    vout_set_update_hook(voutput_update_connections);
    vout_schedule_update();
}
