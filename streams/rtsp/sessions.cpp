#include "streams/rtsp/sessions.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <random>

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

// True when it was a pause that ended it.
bool send_until_pause(session &own) {
    bool was_paused = false;
    rtp_viewer viewer;
    viewer.camera = own.camera;
    viewer.address = own.viewer;
    viewer.port = own.port;
    viewer.source = own.id;
    viewer.goes_on = [&own, &was_paused, last_check = std::uint32_t{0}]() mutable {
        was_paused = own.is_paused;
        if (own.is_over || was_paused || is_silent(own)) return false;
        if (timer_ticks_since(last_check) < 1000) return true;
        last_check = timer_get_ticks();
        return may_watch(own);
    };
    viewer.is_alive = [&own] { own.last_sign = timer_get_ticks(); };
    rtp_send_to_viewer(own.ports, viewer);
    return was_paused && !own.is_over;
}

void send(std::intptr_t, void *argument) {
    const std::unique_ptr<session_ref> held(static_cast<session_ref *>(argument));
    session &own = **held;
    while (send_until_pause(own)) {
        const auto all = sessions().lock();
        own.is_playing = !own.is_paused; // he may play again already
        if (!own.is_playing) return;
    }
    end(*held);
    own.is_playing = false;
}

bool is_free(const session_ref &place) {
    return place == nullptr || place->is_over || (!place->is_playing && is_silent(*place));
}

// Whoever asks for sessions in a loop and plays none of them keeps nobody out, and one machine
// doesn't get the last places.
session_ref *find_place(table &all, const ip_address &viewer) {
    constexpr std::size_t most_of_one = 224;
    const auto is_his = [&viewer](const session_ref &each) {
        return !is_free(each) && each->is_playing && each->viewer == viewer;
    };
    if (std::ranges::count_if(all.slots, is_his) >= static_cast<std::ptrdiff_t>(most_of_one))
        return nullptr;
    session_ref *oldest = nullptr;
    for (std::size_t tried = 0; tried < all.slots.size(); ++tried) {
        session_ref &place = all.slots[all.counter++ % all.slots.size()];
        if (is_free(place)) return &place;
        if (place->is_playing) continue;
        if (oldest == nullptr ||
            timer_ticks_since(place->last_sign) > timer_ticks_since((*oldest)->last_sign))
            oldest = &place;
    }
    return oldest;
}

} // namespace

bool add(const session_ref &session, const session_ref &former) {
    const auto all = sessions().lock();
    session->last_sign = timer_get_ticks();
    session_ref *const place =
        former != nullptr ? &all->slots[former->id & 0xFF] : find_place(*all, session->viewer);
    if (place == nullptr) return false;
    const auto slot = static_cast<std::uint32_t>(place - all->slots.data());
    session->id = former != nullptr ? former->id : (std::random_device()() & 0xFFFFFF00) | slot;
    if (*place != nullptr) (*place)->is_over = true;
    *place = session;
    return true;
}

session_ref find(const std::string &text, const ip_address &from) {
    const auto id = static_cast<std::uint32_t>(std::strtoul(text.c_str(), nullptr, 16));
    const auto all = sessions().lock();
    const session_ref &found = all->slots[id & 0xFF];
    if (found == nullptr || found->id != id || found->viewer != from || found->is_over ||
        is_silent(*found)) {
        log_printf(LOG_DEBUG, "MULTICAST: No unicast_session for session\n");
        return nullptr;
    }
    found->last_sign = timer_get_ticks();
    return found;
}

bool play(const session_ref &session) {
    {
        const auto all = sessions().lock();
        session->is_paused = false;
        if (session->is_playing.exchange(true)) return true;
    }
    auto *const held = new session_ref(session);
    if (create_task("RTPUNI", send, 0, held, 16384, 10) != nullptr) return true;
    delete held;
    session->is_playing = false;
    return false;
}

void pause(const session_ref &session) {
    const auto all = sessions().lock();
    session->is_paused = true;
}

void end(const session_ref &session) {
    session->is_over = true;
    const auto all = sessions().lock();
    session_ref &place = all->slots[session->id & 0xFF];
    if (place == session) place.reset();
}

} // namespace rtsp
