#include "delivery/live/live.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "vout/connections/internal.h"

#include <algorithm>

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

    // Until the viewer goes away.
    void serve(int socket) {
        constexpr int ticks = 100;
        constexpr int patience_ms = 10'000;
        std::string bytes = "HTTP/1.0 200 Document follows\r\n"; // the rest is the other unit's
        bool is_first = true;
        while (is_connected(socket) && !is_too_slow_) {
            os_sem_timedwait(&news_, ticks);
            const std::string more = std::exchange(*waiting_.lock(), {});
            if (more.empty()) continue;
            bytes = std::exchange(is_first, false) ? bytes + more : more;
            const sock_block block(bytes);
            if (sock_write(socket, {&block, 1}, patience_ms) != 0) break;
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

void show(const http_request &request, const std::string &url) {
    constexpr int segment = 0;
    const int monitor = request.number("opchan");
    const std::string &mode = request.value("proxymode");
    if (!is_host(request.value("slaveip")) || voutput2_set_layout(monitor, 0) != 0) {
        http_send_not_found(request.socket, "There is no such unit (slaveip), or no such monitor "
                                            "here (opchan).");
        return;
    }
    if (stricmp(mode, "disconnect") == 0) {
        log_printf(LOG_DEBUG, "DISP_PIC: proxymode disconnect\n");
        setup_segment(monitor, segment, {});
        http_respond(request.socket, http_text_type("text/html"), "");
        return;
    }
    log_printf(LOG_DEBUG, "DISP_PIC: proxymode %s, connecting segment\n",
               stricmp(mode, "transient") == 0 ? "transient" : "permanent");
    relay viewer;
    vout_segment_state wanted = {.url = url, .data = pass_on, .argument = &viewer};
    setup_segment(monitor, segment, wanted);
    viewer.serve(request.socket);
    if (vout_wanted(monitor, segment).argument != &viewer) return; // somebody else has it now
    if (stricmp(mode, "transient") == 0) {
        log_printf(LOG_DEBUG, "DISP_PIC: proxymode transient, stopping segment\n");
        wanted = {};
    }
    wanted.data = nullptr;
    wanted.argument = nullptr;
    setup_segment(monitor, segment, wanted);
    log_printf(LOG_DEBUG, "DISP_PIC: proxymode done\n");
}

} // namespace

void relay_init() {
    live_calls.monitor = show;
}
