// Whose turn it is, and the way to the drivers.
#include "telemetry/manager/manager.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "telemetry/lines/lines.h"
#include "telemetry/manager/internal.h"

#include <atomic>
#include <utility>
#include <vector>

namespace telemetry {

namespace {

constexpr std::int64_t others_wait_ms = 1000;

os_mutex command{"TLM_CMD"}; // one request at a time; held while a dome is asked
std::array<camera_state, tlm_cameras> cameras;

// What everybody may read meanwhile.
os_guarded<std::array<tlm_camera_state, tlm_cameras>> published("TLM_STATE");

os_guarded<std::vector<void (*)(int)>> watchers("TLM_UPDATE");

int priority(int client) {
    return client & 0xff;
}

// ---------------------------------------------------------------- what others learn

// Bits of "tlm_flags".
int flags_of(const camera_state &camera) {
    int flags = 0;
    if ((camera.aux & 1 << 1) != 0) flags |= 1;
    if ((camera.aux & 1 << 2) != 0) flags |= 2;
    if ((camera.aux & 1 << 3) != 0) flags |= 4;
    if ((camera.aux & 1 << 5) != 0 || camera.patrol != 0) flags |= 0x10;
    if ((camera.aux & 1 << 4) != 0 || camera.autopan != 0) flags |= 0x20;
    return flags;
}

bool publish(const camera_state &camera) {
    (*published.lock())[camera.index] = {.protocol = camera.protocol,
                                         .aux = camera.aux,
                                         .menu_open = camera.menu_open,
                                         .patrol = camera.patrol,
                                         .autopan = camera.autopan,
                                         .motion = camera.motion | camera.under_way,
                                         .preset = camera.preset,
                                         .owner = camera.owner};
    const int flags = flags_of(camera);
    return set.flags[camera.index].exchange(flags) != flags;
}

void tell_watchers(int camera) {
    sv_mark_changed(("tlm_flags[" + std::to_string(camera) + "]").c_str());
    const std::vector<void (*)(int)> told = *watchers.lock();
    for (const auto watcher : told) watcher(camera);
}

// ---------------------------------------------------------------- who steers

void release(camera_state &camera) {
    if (camera.ops != nullptr) {
        if (camera.motion != 0) stop_camera(camera);
        close_menu(camera);
    }
    camera.owner = 0;
    camera.last_command_ms = 0;
}

int claim(camera_state &camera, int client) {
    const std::int64_t now = kernel::now_ms();
    if (camera.owner != client) {
        for (camera_state &other : cameras)
            if (other.owner == client) {
                release(other);
                publish(other);
            }
        if (camera.owner != 0) {
            if (priority(client) <= priority(camera.owner) &&
                now - camera.last_command_ms < others_wait_ms)
                return TLM_CAMERA_BUSY;
            release(camera);
        }
        camera.owner = client;
    }
    camera.last_command_ms = now;
    return TLM_SUCCESS;
}

// Somebody who keeps a key pressed that does nothing would fill the log.
bool is_worth_a_line(camera_state &camera, int failure) {
    constexpr std::int64_t again_ms = 10'000;
    const std::int64_t now = kernel::now_ms();
    if (failure == camera.told_failure && now - camera.told_ms < again_ms) return tlm_verbose();
    camera.told_failure = failure;
    camera.told_ms = now;
    return failure != TLM_UNSUPPORTED || tlm_verbose();
}

} // namespace

int with_camera(int camera, int client, const char *what, const camera_work &work) {
    if (camera < 0 || camera >= tlm_cameras || priority(client) < 1 || priority(client) > 6)
        return TLM_BAD_PARAMETER;
    int result = TLM_SUCCESS;
    bool is_news = false;
    bool is_logged = false;
    {
        const os_mutex_guard hold(command);
        camera_state &state = cameras[camera];
        state.index = camera;
        if (state.ops == nullptr) return TLM_OFF;
        result = claim(state, client);
        if (result == TLM_SUCCESS) result = work(state);
        is_news = publish(state);
        is_logged = result != TLM_SUCCESS && is_worth_a_line(state, result);
    }
    if (is_news) tell_watchers(camera);
    if (is_logged)
        log_printf(LOG_DEBUG, "TLM_MGR: %s failure on camera %d, Reason: %s\n", what, camera + 1,
                   tlm_reason(result));
    if (result == TLM_SUCCESS && tlm_verbose())
        log_printf(LOG_DEBUG, "TLM_MGR: Camera %d, %s\n", camera + 1, what);
    return result;
}

int copy_state(int camera, camera_state &state) {
    if (camera < 0 || camera >= tlm_cameras) return TLM_BAD_PARAMETER;
    const os_mutex_guard hold(command);
    state = cameras[camera];
    return TLM_SUCCESS;
}

void take_state(int camera, const tlm_camera_state &state) {
    bool is_news = false;
    {
        const os_mutex_guard hold(command);
        camera_state &own = cameras[camera];
        own.index = camera;
        own.motion = state.motion;
        own.patrol = state.patrol;
        own.autopan = state.autopan;
        own.preset = state.preset;
        is_news = publish(own);
    }
    if (is_news) tell_watchers(camera);
}

// ---------------------------------------------------------------- drivers

void take_settings(camera_state &camera) {
    const auto n = static_cast<std::size_t>(camera.index);
    camera.address = address_of(camera.index);
    camera.fixed_zoom_speed =
        n < set.fixed_zoom_speeds.size() ? set.fixed_zoom_speeds[n].load() : 0;
}

static int run_and_send(camera_state &camera, tlm_operation operation, int value, int state,
                        std::string_view text, bool ends_motion) {
    take_settings(camera);
    if (camera.address < 0) return TLM_BAD_PARAMETER;
    tlm_script script;
    const int result = operation({camera, value, state, text}, script);
    if (result != TLM_SUCCESS || script.is_empty()) return result;
    return tlm_send(camera.protocol, camera.index, script, ends_motion);
}

int run(camera_state &camera, tlm_operation operation, int value, int state,
        std::string_view text) {
    return run_and_send(camera, operation, value, state, text, false);
}

int run_stop(camera_state &camera, tlm_operation operation, int value, int state) {
    return run_and_send(camera, operation, value, state, {}, true);
}

void stop_camera(camera_state &camera) {
    if (camera.moves()) look_back(camera.index);
    camera.pan_speed = camera.tilt_speed = 0;
    camera.motion = camera.under_way = 0;
    run_stop(camera, camera.ops->stop_all);
}

// Domes that can't be asked have the menu that was opened.
void close_menu(camera_state &camera) {
    const bool can_be_asked = tlm_protocol_table[camera.protocol].poll_mode == 1;
    const int answer = can_be_asked ? run(camera, camera.ops->status_poll) : TLM_UNSUPPORTED;
    if (answer == 1 || (answer < 0 && camera.menu_open)) run(camera, camera.ops->menu_exit);
    camera.menu_open = false;
}

bool uses_port(int protocol, int port) {
    return mask64_test_bit(tlm_ports_of(protocol), static_cast<unsigned>(port));
}

} // namespace telemetry

using namespace telemetry;

// ---------------------------------------------------------------- protocols

// The frames before and after the pause are for domes that are still busy with the first.
static int begin_protocol(camera_state &camera) {
    constexpr int pause_ms = 50;
    camera.motion = camera.under_way = 0;
    look_back(camera.index);
    if (const int result = run(camera, camera.ops->init); result != TLM_SUCCESS) return result;
    if (const int result = run_stop(camera, camera.ops->stop_all); result == TLM_NO_PORT)
        return result;
    run_stop(camera, camera.ops->stop_patrol);
    run_stop(camera, camera.ops->patrol_goto_preset);
    camera.patrol = camera.autopan = 0;
    kernel::thread_sleep(pause_ms);
    return run_stop(camera, camera.ops->stop_all);
}

int tlm_change_protocol(int camera, int client, int protocol) {
    if (camera < 0 || camera >= tlm_cameras || priority(client) < 1 || priority(client) > 6 ||
        protocol < 0 || protocol >= tlm_protocols)
        return TLM_BAD_PARAMETER;
    int result = TLM_SUCCESS;
    bool is_news = false;
    {
        const os_mutex_guard hold(command);
        camera_state &state = cameras[camera];
        state.index = camera;
        if (state.ops != nullptr && state.protocol != protocol) {
            if (result = claim(state, client); result != TLM_SUCCESS) return result;
            stop_camera(state);
            close_menu(state);
            run(state, state.ops->release_camera);
        }
        state.protocol = protocol;
        state.ops = tlm_protocol_table[protocol].ops;
        if (state.ops != nullptr)
            result = begin_protocol(state);
        else
            release(state); // nobody steers it any more
        is_news = publish(state);
    }
    if (is_news) tell_watchers(camera);
    if (protocol == 0) tlm_inhibit_vmd(camera, 0); // nobody would end it any more
    log_printf(LOG_DEBUG, "TLM_MGR: Camera %d telemetry protocol changed to type %s result: %s\n",
               camera + 1, tlm_protocol_table[protocol].name, tlm_reason(result));
    return result;
}

int tlm_init_cameras(int client, std::span<const int> protocols) {
    int result = TLM_SUCCESS;
    for (std::size_t n = 0; n < protocols.size() && n < tlm_cameras; ++n)
        if (const int failed = tlm_change_protocol(static_cast<int>(n), client, protocols[n]);
            failed != TLM_SUCCESS)
            result = failed;
    return result;
}

int tlm_cam_protocol(int camera) {
    tlm_camera_state state;
    return tlm_get_camera_state(camera - 1, &state) == TLM_SUCCESS ? state.protocol : 0;
}

void telemetry::stop_and(const std::function<bool(const tlm_camera &camera)> &is_concerned,
                         const std::function<void()> &change) {
    const os_mutex_guard hold(command);
    for (camera_state &each : cameras) {
        if (each.ops == nullptr || each.motion == 0 || !is_concerned(each)) continue;
        stop_camera(each);
        publish(each);
    }
    change();
}

int tlm_release_port(int port) {
    if (port < 0 || port >= static_cast<int>(set.port_protocols.size())) return TLM_BAD_PARAMETER;
    const int protocol = tlm_port_protocol(port);
    if (protocol == 0) return TLM_SUCCESS;
    stop_and([port](const tlm_camera &each) { return uses_port(each.protocol, port); },
             [port] { tlm_set_port_protocol(port, 0); });
    log_printf(LOG_DEBUG, "TLM_MGR: Released port %d from telemetry protocol %s\n", port + 1,
               tlm_protocol_table[protocol].name);
    return TLM_SUCCESS;
}

int tlm_assign_port(int port, int, int protocol) {
    if (protocol < 1 || protocol >= tlm_protocols) return TLM_BAD_PARAMETER;
    if (const int result = tlm_release_port(port); result != TLM_SUCCESS) return result;
    // They may have moved by the line of another protocol.
    stop_and([protocol](const tlm_camera &each) { return each.protocol == protocol; },
             [port, protocol] { tlm_set_port_protocol(port, protocol); });
    log_printf(LOG_DEBUG, "TLM_MGR: Assigning port %d to protocol %s\n", port + 1,
               tlm_protocol_table[protocol].name);
    return TLM_SUCCESS;
}

// ---------------------------------------------------------------- what others learn

int tlm_get_camera_state(int camera, tlm_camera_state *state) {
    if (camera < 0 || camera >= tlm_cameras) return TLM_BAD_PARAMETER;
    *state = (*published.lock())[camera];
    return TLM_SUCCESS;
}

int tlm_get_camera(int camera, tlm_camera *copy) {
    camera_state state;
    if (const int result = copy_state(camera, state); result != TLM_SUCCESS) return result;
    take_settings(state);
    *copy = state;
    return TLM_SUCCESS;
}

int tlm_register_update(void (*callback)(int camera)) {
    watchers.lock()->push_back(callback);
    return TLM_SUCCESS;
}
