// Orders go to the board one at a time, each until it is acknowledged. What got lost is requested
// again, since the wanted state of each output is known.
#include "alarms/panel/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>

namespace panel {

os_guarded<board> the_board("COMMS_BOARD");

namespace {

constexpr std::int64_t answer_ms = 4000;
constexpr std::int64_t idle_ms = 10'000;

void drop_orders(board &of) {
    of.orders.clear();
    of.is_sent = of.is_repeated = false;
    set_playing(of, 0);
}

void give_up(board &of) {
    if (of.line != line_state::disconnected)
        log_printf(LOG_ERROR, "COMMS: timeout waiting for ACK to %s\n",
                   of.orders.front().text.c_str());
    of.line = line_state::disconnected;
    drop_orders(of);
    of.since_ms = kernel::now_ms();
}

} // namespace

void connect(board &to) {
    to.has_port = true;
    to.line = line_state::opening;
    drop_orders(to);
    request_all(to);
}

void disconnect(board &from) {
    from.has_port = false;
    from.line = line_state::disconnected;
    drop_orders(from);
}

bool add_order(board &to, order wanted) {
    constexpr std::size_t most = 64;
    if (!to.has_port || to.line == line_state::disconnected) return false;
    // Only the newest tone counts: with many alarms at once no siren's relay waits behind theirs.
    const auto waiting = std::find_if(
        to.orders.begin() + (to.is_sent ? 1 : 0), to.orders.end(), [&](const order &each) {
            return wanted.device == PANEL_AUDIO && each.device == PANEL_AUDIO;
        });
    if (waiting != to.orders.end()) {
        *waiting = std::move(wanted);
        return true;
    }
    if (to.orders.size() >= most) return false;
    to.orders.push_back(std::move(wanted));
    return true;
}

void request_all(board &of) {
    constexpr const char *last = "M\\AUX_OUTPUTS";
    if (!of.orders.empty() && of.orders.back().text == last) return; // it's under way
    of.devices[PANEL_SUPERVISION].inputs |= status_unknown;
    // Nothing tells which tone sounds now.
    device &audio = of.devices[PANEL_AUDIO];
    audio.confirmed = static_cast<std::uint16_t>(~audio.requested);
    for (const char *text : {"M\\SYN", "M\\ALARMS\\0", "M\\ALARMS\\1", "M\\ALARMS\\2",
                             "M\\READ_RELAYS", "M\\READ_STU", "M\\AUX_INPUTS", last})
        add_order(of, {.text = text});
}

void end_order(board &of, bool done) {
    if (!of.is_sent) return;
    const order ended = std::move(of.orders.front());
    of.orders.pop_front();
    of.is_sent = of.is_repeated = false;
    of.since_ms = kernel::now_ms();
    device &changed = of.devices.at(static_cast<std::size_t>(ended.device));
    if (done)
        changed.confirmed = static_cast<std::uint16_t>((changed.confirmed & ~ended.mask) |
                                                       (ended.value & ended.mask));
    else if (ended.device == PANEL_MESSAGE)
        set_playing(of, 0);
}

// Once more, in case it came broken.
void refuse_order(board &of) {
    if (!of.is_sent) return;
    if (!of.is_repeated) {
        of.is_repeated = true;
        of.is_sent = false;
        return;
    }
    log_printf(LOG_ERROR, "COMMS: exceeded max retry on %s\n", of.orders.front().text.c_str());
    end_order(of, false);
}

std::string next_line(board &of) {
    const std::int64_t now = kernel::now_ms();
    if (of.is_sent) {
        if (now - of.since_ms < answer_ms) return "";
        give_up(of);
    }
    if (of.orders.empty()) {
        if (now - of.since_ms < idle_ms) return "";
        repeat_requests(of);
        if (of.orders.empty()) of.orders.push_back({.text = "M\\SYN"});
    }
    of.is_sent = true;
    of.since_ms = now;
    return "\x1b" + of.orders.front().text + "\n";
}

} // namespace panel
