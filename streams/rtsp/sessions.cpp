#include "streams/rtsp/sessions.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <array>
#include <cstdlib>

namespace rtsp {

namespace {

constexpr std::uint32_t longest_silence = 60'000; // players speak every 30 to 55 seconds

struct table {
    std::array<session_ref, 256> slots; // by the lowest byte of the identifier
    std::uint32_t counter = 0;
};
os_guarded<table> &sessions() {
    static os_guarded<table> all("rtsp");
    return all;
}

bool is_silent(const session &each) {
    return timer_ticks_since(each.last_sign) >= longest_silence;
}

bool may_watch(const session &each) {
    return mask64_test_bit(each.visit.cameras(camera_kind::live),
                           static_cast<unsigned>(each.camera - 1));
}

void send(std::intptr_t, void *argument) {
    const std::unique_ptr<session_ref> held(static_cast<session_ref *>(argument));
    session &own = **held;
    rtp_viewer viewer;
    viewer.camera = own.camera;
    viewer.address = own.viewer;
    viewer.port = own.port;
    viewer.source = own.id;
    viewer.goes_on = [&own, last_check = std::uint32_t{0}]() mutable {
        if (own.is_over || own.is_paused || is_silent(own)) return false;
        if (timer_ticks_since(last_check) < 1000) return true;
        last_check = timer_get_ticks();
        return may_watch(own);
    };
    viewer.is_alive = [&own] { own.last_sign = timer_get_ticks(); };
    rtp_send_to_viewer(own.ports, viewer);
    own.is_playing = false;
    if (!own.is_paused) end(*held);
}

} // namespace

bool add(const session_ref &session) {
    constexpr std::uint32_t slots = 256;
    const auto all = sessions().lock();
    session->last_sign = timer_get_ticks();
    for (std::uint32_t tried = 0; tried < slots; ++tried) {
        const std::uint32_t slot = all->counter++ % slots;
        session_ref &place = all->slots[slot];
        if (place != nullptr && !place->is_over && (place->is_playing || !is_silent(*place)))
            continue;
        session->id = (random32() & 0xFFFFFF00) | slot;
        place = session;
        return true;
    }
    return false;
}

session_ref find(const std::string &text, const ip_address &from) {
    const auto id = static_cast<std::uint32_t>(std::strtoul(text.c_str(), nullptr, 16));
    const auto all = sessions().lock();
    const session_ref &found = all->slots[id & 0xFF];
    if (found == nullptr || found->id != id || found->viewer != from || found->is_over) {
        log_printf(LOG_DEBUG, "MULTICAST: No unicast_session for session\n");
        return nullptr;
    }
    found->last_sign = timer_get_ticks();
    return found;
}

void play(const session_ref &session) {
    session->is_paused = false;
    if (session->is_playing.exchange(true)) return;
    auto *const held = new session_ref(session);
    if (create_task("RTPUNI", send, 0, held, 16384, 10) != nullptr) return;
    delete held;
    session->is_playing = false;
}

void end(const session_ref &session) {
    session->is_over = true;
    const auto all = sessions().lock();
    session_ref &place = all->slots[session->id & 0xFF];
    if (place == session) place.reset();
}

} // namespace rtsp
