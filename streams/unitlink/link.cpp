/*
 * Gets the pictures of other units' cameras by telling those units what is wanted, again and again
 * until they have heard it. Opening a stream makes a unit_link with a task of its own, which
 * starts the receiving and then delivers wishes. Callers only note a wish under the lock of
 * wishes_ and post has_news_; the task takes one at a time and lets go of the lock before it talks
 * to the unit, so nobody waits for the network. Requests and settings that fail are noted again
 * and retried after a growing pause.
 */
#include "streams/unitlink/link.h"

#include "cameras/capabilities/capabilities.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/timers/timers.h"
#include "streams/packets/packets.h"
#include "streams/unitlink/client.h"
#include "streams/unitlink/watching.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>

namespace unitlink {

namespace {

// Weak references, so that the list keeps no link alive: a link belongs to its task and to whoever
// is using it.
os_guarded<std::vector<std::weak_ptr<unit_link>>> &links() {
    static os_guarded<std::vector<std::weak_ptr<unit_link>>> all("ip_stream_links");
    return all;
}

// Returns strong references, so callers can work with the links after the lock is gone. Entries of
// links that have ended are removed on the way; one whose stream is closed but whose task still
// runs stays listed and is left out of the result.
std::vector<link_ref> open_links() {
    std::vector<link_ref> open;
    const auto all = links().lock();
    std::erase_if(*all, [&open](const std::weak_ptr<unit_link> &each) {
        const link_ref link = each.lock();
        if (link != nullptr && link->goes_on()) open.push_back(link);
        return link == nullptr;
    });
    return open;
}

// ---------------------------------------------------------------- the source of the streams

// The one named "image" is this unit's own, for its peer.
int start_stream(const stream_ref &stream) {
    if (stream_name_of(*stream) == "image") return 0;
    const auto made = std::make_shared<unit_link>(stream);
    // Without a task the link goes away here, before the stream has been given a writer or the
    // list an entry.
    if (!made->start()) return OS_ENOMEM;
    stream_attach(stream, STREAM_HAS_WRITER);
    links().lock()->push_back(made);
    return 0;
}

// Returns 0 as soon as the wish is noted, not when the other unit has heard it. The record is
// copied because the flag for UDP is added to it; tell_next_stream() needs that flag to know when
// it may fall back to the other way.
int request_stream(const stream_ref &stream, void *record) {
    stream_request request = *static_cast<const stream_request *>(record);
    if (!is_for_others(request.stream)) return -OS_EINVAL;
    if (stream_kind_of(*stream) == STREAM_UDP) request.flags |= STREAM_REQ_UDP;
    for (const link_ref &each : open_links())
        if (each->stream() == stream) return each->want(request), 0;
    return -OS_EINVAL;
}

} // namespace

void bring_streams() {
    for (const stream_kind each : {STREAM_TCP, STREAM_UDP})
        stream_set_source(each, {.start = start_stream, .request = request_stream});
}

void want_settings(int camera) {
    for (const link_ref &each : open_links())
        if (comes_from(camera, each->host())) each->want_settings(camera);
}

void show_text(int camera, const std::string &line) {
    for (const link_ref &each : open_links())
        if (comes_from(camera, each->host())) each->show_text(camera, line);
}

// ---------------------------------------------------------------- a link

bool unit_link::start() {
    // Tells tasks for the same host apart; after 99 comes 0. A long host name may push the number
    // out, as the name is cut to os_name_size - 1.
    static std::atomic<unsigned> count{0};
    // The task gets a reference on the heap, which keeps the link alive until run() returns. If no
    // task can be created, own frees it.
    auto own = std::make_unique<link_ref>(shared_from_this());
    const std::string name = str_printf("str_req_%s_%u", host().c_str(), ++count % 100);
    const auto run_link = [](std::intptr_t, void *argument) {
        const std::unique_ptr<link_ref> link(static_cast<link_ref *>(argument));
        (*link)->run();
    };
    if (create_task(name.substr(0, os_name_size - 1).c_str(), run_link, 0, own.get(), 16384, 10) ==
        nullptr)
        return false;
    static_cast<void>(own.release()); // the task's own from now on
    return true;
}

void unit_link::want(const stream_request &request) {
    {
        const auto all = wishes_.lock();
        wish &own = all->streams[{request.camera, request.stream}];
        // A newer request for the same camera and stream replaces the older one and counts as
        // untold. Only an update keeps has_begun: any other state makes the stream begin anew, and
        // its settings are told once more.
        own = {.request = request, .has_begun = own.has_begun && request.state == STREAM_UPDATE};
    }
    has_news_.post();
}

void unit_link::want_settings(int camera) {
    // Camera 1 is bit 0 and camera 64 is bit 63, so camera must lie between 1 and 64. Asking twice
    // before the task comes round sets the same bit and tells once.
    wishes_.lock()->cameras |= std::uint64_t{1} << (camera - 1);
    has_news_.post();
}

void unit_link::show_text(int camera, std::string line) {
    constexpr std::size_t most = 20;
    {
        const auto all = wishes_.lock();
        if (all->texts.size() == most) all->texts.pop_front();
        all->texts.emplace_back(camera, std::move(line));
    }
    has_news_.post();
}

void unit_link::want_all() {
    {
        const auto all = wishes_.lock();
        // A unit that starts anew has nothing to cancel, so cancellations it has heard are
        // forgotten here. Those still untold stay.
        std::erase_if(all->streams, [](const auto &each) {
            return each.second.request.state == STREAM_CANCEL && each.second.is_told;
        });
        for (auto &[key, each] : all->streams) each.is_told = each.has_begun = false;
    }
    // Outside the block above, since want_settings() takes the lock itself.
    for (int camera = 1; camera <= sys_camera_count(); ++camera)
        if (comes_from(camera, host())) want_settings(camera);
    has_news_.post();
}

// Repeats the requests as they stand. has_begun is left alone, so the settings don't go out again
// with them.
void unit_link::want_key_pictures() {
    {
        const auto all = wishes_.lock();
        for (auto &[key, each] : all->streams)
            if (each.request.state != STREAM_CANCEL) each.is_told = false;
    }
    has_news_.post();
}

bool unit_link::is_usable(std::span<const std::uint8_t> record) {
    constexpr std::int64_t ask_again_ms = 5000;
    // The usual case, which costs no parsing. After a loss all 64 bits are set, and each one stays
    // until its own camera sends a key picture.
    if (incomplete_ == 0) return true;
    const auto packet = stream_packet_parse(record);
    const bool is_picture =
        packet && (packet->type == STREAM_PICTURE || packet->type == STREAM_PICTURE_2 ||
                   packet->type == STREAM_PICTURE_3);
    if (!is_picture || packet->payload.size() < pic_header_size) return true;
    const pic_struct picture = pic_header_load(packet->payload.first<pic_header_size>());
    // Camera 0 becomes a huge number and camera 99 becomes 98; both are over 63 and pass, as there
    // is no bit to look up.
    const auto bit = static_cast<unsigned>(picture.camera - 1);
    if (bit >= 64 || !mask64_test_bit(incomplete_, bit)) return true;
    if (is_key_picture(picture)) {
        mask64_clear_bit(incomplete_, bit);
        return true;
    }
    const std::int64_t now = kernel::now_ms();
    // One question serves all cameras of the link, so it is asked at most every 5 seconds, however
    // many pictures are held back. 0 means it hasn't been asked yet.
    if (asked_for_keys_ == 0 || now - asked_for_keys_ >= ask_again_ms) {
        asked_for_keys_ = now;
        want_key_pictures();
    }
    return false;
}

// True when a request has been told and another may follow; false when none is left or the unit
// couldn't be reached, which ends the loop in run() until the next pause is over.
bool unit_link::tell_next_stream() {
    std::pair<int, int> key;
    stream_request request;
    bool begins = false;
    {
        const auto all = wishes_.lock();
        const auto found = std::ranges::find_if(
            all->streams, [](const auto &each) { return !each.second.is_told; });
        if (found == all->streams.end()) return false;
        // Marked before the unit is asked, while the lock is held: a want() that comes during the
        // conversation sets it back, and the newer request is told next.
        found->second.is_told = true;
        key = found->first;
        request = found->second.request;
        begins = !std::exchange(found->second.has_begun, true) && request.state != STREAM_CANCEL;
    }
    std::array<std::uint8_t, stream_request_size> body{};
    // Zeroed, so that an answer which fills in nothing reads as 0 below, like that of a unit that
    // says nothing of its camera.
    std::array<std::uint8_t, capability_size> capability{};
    stream_request_store(request, body);
    const bool is_told = ask_unit(host(), CMD_STREAM_REQUEST, body, capability) == 0;
    // Who may have the camera, but not that way, gets it the other way.
    if (is_told && capability[0] == 0 && (request.flags & STREAM_REQ_UDP) != 0 &&
        request.state != STREAM_CANCEL && fetch_capability(request.camera))
        img_streams_leave_udp(host());
    else if (is_told && capability[0] == 0)
        log_printf(LOG_DEBUG,
                   "IP_STREAMS: %s says nothing of its camera %d: it may not have it, or serve "
                   "another unit\n",
                   host().c_str(), request.source_camera);
    else if (is_told)
        log_printf(LOG_DEBUG,
                   "IP_STREAMS: stream_command_writer() completed for camera %d %s flags 0x%08X\n",
                   request.camera, host().c_str(), request.flags);
    // Only now: with what was wanted before, the other unit forgets how to watch the cameras.
    if (is_told && begins) want_settings(request.camera);
    if (is_told) return true;
    const auto all = wishes_.lock();
    wish &own = all->streams[key];
    own.has_begun = false; // that unit may be starting anew
    // If the request has changed meanwhile, want() has already marked the new one as untold.
    if (own.request == request) own.is_told = false;
    return false;
}

bool unit_link::tell_next_settings() {
    int camera = 0;
    {
        const auto all = wishes_.lock();
        if (all->cameras == 0) return false;
        // Takes the lowest camera out of the mask: from binary 0110 comes camera 2, and 0110 &
        // 0101 leaves 0100.
        camera = std::countr_zero(all->cameras) + 1;
        all->cameras &= all->cameras - 1;
    }
    if (!tell_settings(camera)) {
        // Set again by itself rather than by restoring the old mask, which would lose cameras
        // added in the meantime.
        wishes_.lock()->cameras |= std::uint64_t{1} << (camera - 1);
        return false;
    }
    capability_str_update_config_strs(camera);
    offer_relays(camera);
    return true;
}

// The text is out of the queue before it is sent and doesn't return when that fails, so each is
// tried once.
bool unit_link::tell_next_text() {
    std::pair<int, std::string> text;
    {
        const auto all = wishes_.lock();
        if (all->texts.empty()) return false;
        text = std::move(all->texts.front());
        all->texts.pop_front();
    }
    return tell_text(text.first, text.second);
}

bool unit_link::has_wishes() {
    const auto all = wishes_.lock();
    return all->cameras != 0 || !all->texts.empty() ||
           std::ranges::any_of(all->streams, [](const auto &each) { return !each.second.is_told; });
}

// Its name may mean another address by now.
bool unit_link::has_moved() const {
    // A name that can't be resolved just now doesn't count as moved, so the receiving goes on at
    // the old address.
    const std::optional<ip_address> now = address_of(host());
    return now && *now != address;
}

void unit_link::run() {
    constexpr int first_pause_ms = 1000, last_pause_ms = 4000; // nothing is recorded meanwhile
    const auto receive = stream_kind_of(*stream_) == STREAM_UDP ? receive_by_udp : receive_by_tcp;
    while (!receive(shared_from_this())) { // the port may be free later
        if (!goes_on()) return;
        kernel::thread_sleep(last_pause_ms);
    }
    constexpr std::uint32_t minute = 60'000;
    std::uint32_t last_look = timer_get_ticks();
    for (int pause_ms = first_pause_ms; goes_on();) {
        // A new wish ends the pause early; otherwise it is the time until the next attempt.
        has_news_.wait(pause_ms);
        if (stream_kind_of(*stream_) == STREAM_UDP && timer_ticks_since(last_look) >= minute) {
            last_look = timer_get_ticks();
            if (has_moved()) receive(shared_from_this());
        }
        // Streams go first because telling a new one notes its camera's settings, which the last
        // loop then delivers in the same round.
        while (goes_on() && tell_next_stream()) {
        }
        while (goes_on() && tell_next_text()) {
        }
        while (goes_on() && tell_next_settings()) {
        }
        // While something stays untold the pause grows from 1000 to 2000 and 4000 ms; once all is
        // told it is 1000 again.
        pause_ms = has_wishes() ? std::min(2 * pause_ms, last_pause_ms) : first_pause_ms;
    }
}

} // namespace unitlink
