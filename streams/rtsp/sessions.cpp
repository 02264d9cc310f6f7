#include "streams/rtsp/sessions.h"

#include "net/firewall/firewall.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <optional>
#include <random>
#include <utility>

namespace rtsp {

namespace {

struct table {
    std::array<session_ref, 256> slots; // by the lowest byte of the identifier
    std::uint32_t counter = 0;
};
os_guarded<table> &sessions() {
    static os_guarded<table> all("rtsp");
    return all;
}

bool is_free(const session_ref &place) {
    return place == nullptr || place->is_over || (!place->is_playing && place->is_silent());
}

// Whoever asks for sessions in a loop and plays none of them keeps nobody out, and one machine
// doesn't get the last places.
session_ref *find_place(table &all, const ip_address &viewer) {
    constexpr std::size_t most_of_one = 224;
    const auto is_his = [&viewer](const session_ref &each) {
        return !is_free(each) && each->is_playing && each->address == viewer;
    };
    if (std::ranges::count_if(all.slots, is_his) >= static_cast<std::ptrdiff_t>(most_of_one))
        return nullptr;
    for (session_ref &each : all.slots) // it may hold four sockets
        if (each != nullptr && is_free(each)) each.reset();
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

// The one whose place it took, or null; nothing when there was no room.
std::optional<session_ref> put(const session_ref &session, const session_ref &former) {
    const auto all = sessions().lock();
    session->last_sign = timer_get_ticks();
    session_ref *const place =
        former != nullptr ? &all->slots[former->id & 0xFF] : find_place(*all, session->address);
    if (place == nullptr) return std::nullopt;
    const auto slot = static_cast<std::uint32_t>(place - all->slots.data());
    session->id = former != nullptr ? former->id : (std::random_device()() & 0xFFFFFF00) | slot;
    if (former != nullptr && former->camera == session->camera) session->ears = former->ears;
    return std::exchange(*place, session);
}

} // namespace

bool add(const session_ref &session, const session_ref &former) {
    const auto replaced = put(session, former);
    if (replaced && *replaced != nullptr) { // without a word: the new one may be at the same ports
        rtp_stop(*replaced);
        rtp_sound_stop(*replaced);
        (*replaced)->is_over = true;
    }
    return replaced.has_value();
}

session_ref find(const std::string &text, const ip_address &from) {
    const auto id = static_cast<std::uint32_t>(std::strtoul(text.c_str(), nullptr, 16));
    const auto all = sessions().lock();
    const session_ref &found = all->slots[id & 0xFF];
    if (found == nullptr || found->id != id || found->address != from || found->is_over ||
        found->is_silent()) {
        log_printf(LOG_DEBUG, "MULTICAST: No unicast_session for session\n");
        return nullptr;
    }
    found->last_sign = timer_get_ticks();
    return found;
}

void set_ears(const session_ref &session, rtp_ears_ref ears) {
    const auto all = sessions().lock();
    session->ears = std::move(ears);
}

bool play(const session_ref &session) {
    session->is_playing = true;
    const rtp_ears_ref ears = [&session] {
        const auto all = sessions().lock();
        return session->ears;
    }();
    const bool is_heard = ears == nullptr || rtp_sound_start(session, ears);
    return is_heard && (session->port == 0 || rtp_start(session));
}

void pause(const session_ref &session) {
    rtp_stop(session);
    rtp_sound_stop(session);
    session->is_playing = false;
}

void end(const session_ref &session) {
    rtp_stop(session);
    rtp_sound_stop(session);
    session->is_over = true;
    const auto all = sessions().lock();
    session_ref &place = all->slots[session->id & 0xFF];
    if (place == session) place.reset();
}

void session::is_alive() {
    last_sign = timer_get_ticks();
}

// Nor is he heard whom the firewall has shut out since.
bool session::is_silent() const {
    constexpr std::uint32_t longest_silence = 60'000; // players speak every 30 to 55 seconds
    return timer_ticks_since(last_sign) >= longest_silence || firewall_shuts_out(address);
}

bool session::goes_on() {
    const auto bit = static_cast<unsigned>(camera - 1);
    // What a camera sends that is switched off shows when it is on again.
    const bool has_other_codec =
        port != 0 && mask64_test_bit(sys_nonlive_cam_mask(), bit) && codec != rtp_codec_of(camera);
    is_over = is_over || is_silent() || has_other_codec ||
              !mask64_test_bit(visit.cameras(camera_kind::live), bit);
    return !is_over;
}

} // namespace rtsp
