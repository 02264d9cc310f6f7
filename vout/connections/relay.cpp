#include "delivery/live/live.h"
#include "delivery/replay/replay.h"
#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"
#include "vout/connections/internal.h"
#include "web/realms/realms.h"

#include <algorithm>
#include <array>
#include <bit>
#include <functional>

namespace {

// What the connection reads on its way to the viewer, who may be slower than the monitor.
class relay {
  public:
    // For the connection's task.
    int add(std::string_view bytes) {
        constexpr std::size_t most_waiting = 8 << 20;
        {
            const auto text = waiting_.lock();
            if (text->size() + bytes.size() > most_waiting) is_too_slow_ = true;
            if (is_too_slow_) return -1;
            text->append(bytes);
        }
        os_sem_post(&news_);
        return 0;
    }

    // Until the viewer goes away or may not see it any more, or the monitor shows something else.
    void serve(int socket, int monitor, int segment, const std::function<bool()> &may_see) {
        constexpr int ticks = 100;
        constexpr std::uint32_t look_ms = 1000;
        std::uint32_t last_look = timer_get_ticks();
        constexpr int patience_ms = 10'000;
        std::string begin = "HTTP/1.0 200 Document follows\r\n"; // the rest is the other unit's
        while (is_connected(socket) && !is_too_slow_ &&
               vout_wanted(monitor, segment).argument == this) {
            os_sem_timedwait(&news_, ticks);
            if (timer_ticks_since(last_look) >= look_ms) {
                if (!may_see()) break;
                last_look = timer_get_ticks();
            }
            const std::string bytes = std::exchange(*waiting_.lock(), {});
            if (bytes.empty()) continue;
            const std::array<sock_block, 2> blocks = {begin, bytes};
            if (sock_write(socket, blocks, patience_ms) != 0) break;
            begin.clear();
        }
        log_printf(LOG_DEBUG, "DISP_PIC: proxymode client closed socket\n");
    }

  private:
    static bool is_connected(int socket) {
        char ignored = 0;
        const int count = sock_read(socket, &ignored, 1, 0);
        return count > 0 || (count < 0 && errno == EAGAIN);
    }

    os_guarded<std::string> waiting_{"RELAY"};
    os_sem news_;
    std::atomic<bool> is_too_slow_{false};
};

int pass_on(void *argument, const std::byte *bytes, std::size_t length) {
    return static_cast<relay *>(argument)->add({reinterpret_cast<const char *>(bytes), length});
}

bool is_host(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char each) {
        return std::isalnum(static_cast<unsigned char>(each)) != 0 || each == '.' || each == '-' ||
               each == ':';
    });
}

// A monitor belongs to the guard, and this unit's logins open all cameras of other units: neither
// is for people who may see some cameras only.
bool sees_all_cameras(const realm_visit &visit, camera_kind kind) {
    return std::countr_one(visit.cameras(kind)) >= sys_camera_count();
}

// The same request to the other unit, without what this unit does about it.
std::string url_of(const http_request &request, const char *function) {
    constexpr std::array<std::string_view, 7> own = {
        "slaveip", "opchan", "proxymode", "proxypri", "proxyretry", "query_only", "dbproxy"};
    std::string url = request.value("slaveip") + "/" + function + "?";
    for (std::size_t i = 0; i < request.arguments.size(); ++i) {
        const std::string_view name = request.arguments[i].name;
        if (std::ranges::find(own, name) != own.end()) continue;
        url.append(url.ends_with('?') ? "" : "&").append(name).append("=");
        url.append(http_url_encode(request.values[i]));
    }
    return url;
}

// Has the monitor show what the viewer sees, until he goes away or for good.
class shared_picture {
  public:
    shared_picture(int monitor, const std::string &url, relay &viewer, bool is_transient)
        : monitor_(monitor), viewer_(viewer), is_transient_(is_transient) {
        // Each viewer has a connection of his own, whose answer he sees from its beginning.
        static std::atomic<std::uint32_t> viewers{0};
        setup_segment(monitor_, segment,
                      {.url = url,
                       .words = {++viewers, 0},
                       .data = pass_on,
                       .argument = &viewer_,
                       .is_transient = is_transient});
    }
    ~shared_picture() {
        const kernel::cancel_hold to_its_end;
        vout_segment_state shown = vout_wanted(monitor_, segment);
        if (shown.argument != &viewer_) return; // somebody else has the monitor now
        if (is_transient_) shown = {};
        shown.data = nullptr;
        shown.argument = nullptr;
        setup_segment(monitor_, segment, shown);
        if (is_transient_) vout_follow_setting(monitor_, segment);
    }
    shared_picture(const shared_picture &) = delete;
    shared_picture &operator=(const shared_picture &) = delete;

    // What a viewer has left there for good. What guards and alarms show stays.
    static void end(int monitor) {
        if (vout_wanted(monitor, segment).words[0] == 0) return;
        setup_segment(monitor, segment, {});
        vout_follow_setting(monitor, segment);
    }

    static constexpr int segment = 0;

  private:
    const int monitor_;
    relay &viewer_;
    const bool is_transient_;
};

void show(const http_request &request, const char *function, camera_kind kind) {
    const realm_visit visit(request.realm, request.user);
    const auto may_see = [&] { return sees_all_cameras(visit, kind); };
    if (!may_see()) {
        http_send_response_code(request.socket, HTTP_FORBIDDEN);
        return;
    }
    const int monitor = request.number("opchan");
    const std::string &mode = request.value("proxymode");
    const bool is_transient = stricmp(mode, "transient") == 0;
    const bool is_end = stricmp(mode, "disconnect") == 0;
    const auto take_monitor = [&] {
        if (is_end) return monitor >= 0 && monitor < vout_monitor_count() ? 0 : -1;
        return is_transient ? vout_show_alone(monitor) : voutput2_set_layout(monitor, 0);
    };
    if (!is_host(request.value("slaveip")) || take_monitor() != 0) {
        http_send_not_found(request.socket, "There is no such unit (slaveip), or no such monitor "
                                            "here (opchan).");
        return;
    }
    if (is_end) {
        log_printf(LOG_DEBUG, "DISP_PIC: proxymode disconnect\n");
        shared_picture::end(monitor);
        http_respond(request.socket, http_text_type("text/html"), "");
        return;
    }
    log_printf(LOG_DEBUG, "DISP_PIC: proxymode %s, connecting segment\n",
               is_transient ? "transient" : "permanent");
    relay viewer;
    const shared_picture shown(monitor, url_of(request, function), viewer, is_transient);
    viewer.serve(request.socket, monitor, shared_picture::segment, may_see);
}

} // namespace

void relay_init() {
    live_calls.monitor = [](const http_request &request) {
        show(request, "zr_display_pic.cgi", camera_kind::live);
    };
    replay_calls.monitor = [](const http_request &request) {
        show(request, "zr_replay_pic.cgi", camera_kind::replay);
    };
}
