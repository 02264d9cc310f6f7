// What others ask of the managers.
#include "net/modem/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "net/hosts/hosts.h"
#include "net/interfaces/interfaces.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/serialset/serialset.h"

#include <algorithm>
#include <random>
#include <utility>

namespace modems {

namespace {

// One semaphore for each port: wake_manager() posts it and wait_for_news() sleeps on it. It
// carries no message; what is wanted stands in the port_state and must be written there before the
// post.
std::array<os_sem, port_count> news;

// With three attempts there are two pauses, since the last failure returns at once.
constexpr int attempts = 3;
constexpr int pause_seconds = 15;
// And up to so many more: two units that phone each other at once find both lines busy, and
// mustn't do the same again.
constexpr int more_seconds = 5;
// Longer than any attempt can take.
constexpr int patience_seconds = 240;

// Leaves a request for the port's manager and sleeps until it's answered. The result holds the
// flags that were set; the caller takes one with neither CONNECTED nor FAILED for a timeout.
std::uint32_t attempt(int port, const std::string &profile) {
    log_printf(LOG_DEBUG, "NET_MGR (PPP): Dialling connection %s\n", profile.c_str());
    // Shared with the manager, so the event flags still exist when it answers after this caller
    // has given up waiting.
    auto request = std::make_shared<dial_request>(profile);
    {
        const auto all = ports().lock();
        port_state &state = (*all)[static_cast<std::size_t>(port)];
        if (!state.has_manager) return FAILED;
        // The manager takes "request" at its next look, but "under_way" stands until the answer. A
        // second caller for the same profile therefore waits for the same answer, and one for
        // another profile fails at once.
        if (state.under_way == nullptr)
            state.request = state.under_way = request;
        else if (stricmp(state.under_way->profile, profile) == 0)
            request = state.under_way; // for both
        else
            return FAILED;
    }
    // The lock is released by now. The manager needs it to fetch the request and again to answer,
    // so waiting below with the ports locked would block both.
    wake_manager(port);
    std::uint32_t result = 0;
    OS_EVENT_FLAG_TIMEDWAIT(&request->result, CONNECTED | FAILED | TIMED_OUT, OS_EVENT_ANY, &result,
                            patience_seconds * os_ticks_per_second());
    return result;
}

// True when the port is connected as the profile says; its user counts from then on. Whoever comes
// as the last one leaves keeps the connection, but one mail after the other keeps no alarm from the
// line.
bool join(int port, const std::string &profile, bool is_alarm) {
    const auto all = ports().lock();
    port_state &state = (*all)[static_cast<std::size_t>(port)];
    if (stricmp(state.connected, profile) != 0) return false;
    // While a hang-up is pending and somebody has asked for the line within the last two seconds,
    // only an alarm may still join. Others get false and queue up in wait_for_line().
    if (!is_alarm && state.is_to_hang_up && timer_get_ticks64() < state.awaited_until) return false;
    // This can still call off the hang-up, because the manager takes the flag and clears
    // "connected" under one lock: a join comes either before both or after both, and then finds no
    // connection.
    state.is_to_hang_up = false;
    state.users.push_back(profile);
    return true;
}

// While another call of this unit takes the line, and until the modem is ready again.
bool is_taken(int port, const std::string &profile, bool was_taken) {
    // The number of stage::ready in manager.cpp; the two must stay equal.
    constexpr int ready = 5;
    const auto all = ports().lock();
    const port_state &state = (*all)[static_cast<std::size_t>(port)];
    const auto is_other = [&profile](const std::string &each) {
        return stricmp(each, profile) != 0;
    };
    // The order matters: a request under way decides before the connection that stands. A kept
    // connection doesn't count as taken, as waiting wouldn't end it. With neither, only somebody
    // who has already waited goes on waiting, through the reset, until the modem is ready.
    if (state.under_way != nullptr) return is_other(state.under_way->profile);
    if (!state.connected.empty()) return is_other(state.connected) && !state.is_kept;
    return was_taken && state.state != ready;
}

// Longer than nobody answers.
void wait_for_line(int port, const std::string &profile) {
    constexpr int longest_seconds = 120;
    // In milliseconds, and longer than the one second between two looks, so the mark stays valid
    // while somebody waits and lapses by itself after the last one has gone.
    constexpr std::uint64_t until_next_look = 2000;
    bool was_taken = false;
    // At most 120 looks, a second apart. It returns without saying whether the line is free; the
    // attempt that follows finds out.
    for (int waited = 0; waited < longest_seconds && is_taken(port, profile, was_taken); ++waited) {
        was_taken = true;
        (*ports().lock())[static_cast<std::size_t>(port)].awaited_until =
            timer_get_ticks64() + until_next_look;
        OS_SLEEP(os_ticks_per_second());
    }
}

int port_of_profile(const std::string &profile, const char *purpose) {
    const net_profile *const found = net_profile_find(profile);
    if (found == nullptr) {
        log_printf(LOG_DEBUG, "NET_MGR (PPP): Error - could not find profile %s for %s\n",
                   profile.c_str(), purpose);
        return -1;
    }
    const int port = find_port(found->port);
    if (port < 0)
        log_printf(LOG_DEBUG, "NET_MGR (PPP): Cannot find PPP interface %s for %s\n",
                   found->port.c_str(), purpose);
    return port;
}

// With the ports locked.
void hang_up(int port, port_state &state) {
    log_printf(LOG_DEBUG, "NET_MGR (PPP): Hanging up connection %s\n", port_name(port).c_str());
    // Only a wish: the manager carries it out in its own thread, and until then join() can
    // withdraw it.
    state.is_to_hang_up = true;
    wake_manager(port);
}

// Ends the call whoever still uses it. Their entries in "users" stay until each of them leaves,
// which then hangs up nothing because "connected" is empty.
void hang_up_by_hand(int port) {
    const auto all = ports().lock();
    port_state &state = (*all)[static_cast<std::size_t>(port)];
    state.connected.clear(); // nobody keeps it
    hang_up(port, state);
}

// Hangs up when nobody needs the connection any more.
void leave(int port, const std::string &profile) {
    const auto all = ports().lock();
    port_state &state = (*all)[static_cast<std::size_t>(port)];
    const auto is_named = [](const std::string &name) {
        return [&name](const std::string &each) { return stricmp(each, name) == 0; };
    };
    // Removes one entry only, as a profile stands there once for each user. With two users of the
    // same profile, the first to leave keeps the line up and the second hangs up.
    const auto own = std::ranges::find_if(state.users, is_named(profile));
    if (own != state.users.end()) state.users.erase(own);
    if (!state.is_kept && stricmp(state.connected, profile) == 0 &&
        std::ranges::none_of(state.users, is_named(profile)))
        hang_up(port, state);
}

} // namespace

// Answers FAILED to whoever waits, so that he needn't sit out his whole patience when no manager
// will serve the port.
void refuse_requests(int port) {
    const auto all = ports().lock();
    port_state &state = (*all)[static_cast<std::size_t>(port)];
    state.request = nullptr;
    if (const auto request = std::exchange(state.under_way, nullptr))
        os_event_flag_set(&request->result, FAILED, OS_EVENT_OR);
}

// The log and its console keep their port until the next start, whatever its usage is now.
void start_missing_managers() {
    // The debug port is counted from 1, so a value of 1 leaves out port 0, which is COM1. A port
    // whose manager still runs is found by find_port() and left alone.
    for (int port = 0; port < port_count; ++port)
        if (ser_usage(port) == SERIAL_PPP && port + 1 != hw_config.debug_port &&
            find_port(port_name(port)) < 0)
            net_ppp_start(port_name(port));
}

// Built at the first call, so it doesn't depend on the order in which the files' globals are
// initialised.
os_guarded<std::array<port_state, port_count>> &ports() {
    static os_guarded<std::array<port_state, port_count>> all("PPPLIST");
    return all;
}

void wake_manager(int port) {
    os_sem_post(&news[static_cast<std::size_t>(port)]);
}

void wait_for_news(int port, int milliseconds) {
    // The wait is counted in ticks of 10 ms and rounded up: 10 ms gives (10 + 9) / 10 = 1 tick,
    // never 0. Posts that piled up are then used up together. No wish is lost by that, since each
    // was written before its post and the caller looks at the port afterwards.
    os_sem &sem = news[static_cast<std::size_t>(port)];
    os_sem_timedwait(&sem, (milliseconds + 9) / 10);
    while (os_sem_trywait(&sem) == 0) continue;
}

std::string port_name(int port) {
    return "COM" + std::to_string(port + 1);
}

int find_port(const std::string &name) {
    // Fetched before the ports are locked, so that they aren't held during this call.
    const std::vector<dialled_link> links = net_links();
    const auto all = ports().lock();
    for (int port = 0; port < port_count; ++port) {
        if (!(*all)[static_cast<std::size_t>(port)].has_manager) continue;
        if (stricmp(name, port_name(port)) == 0) return port;
        // A link's place in the list gives its other names. If COM2 stands first there, both
        // "ppp0" and "PPP_Link1" mean port 1.
        for (std::size_t i = 0; i < links.size(); ++i)
            if (links[i].name == port_name(port) &&
                (stricmp(name, "ppp" + std::to_string(i)) == 0 ||
                 stricmp(name, "PPP_Link" + std::to_string(i + 1)) == 0))
                return port;
    }
    return -1;
}

} // namespace modems

using namespace modems;

// Blocks until the connection stands and this caller counts as its user, or until the attempts are
// used up. Each 0 it returns needs one net_ppp_hangup_profile() later, or the line is kept.
int net_ppp_dialout(const std::string &profile, bool is_alarm) {
    const int port = port_of_profile(profile, "dialout");
    if (port < 0) return -1;
    // Joining is tried before each attempt, so a connection that somebody else made during the
    // pause is used without dialling.
    for (int attempt_number = 1; !join(port, profile, is_alarm); ++attempt_number) {
        wait_for_line(port, profile);
        const std::uint32_t result = attempt(port, profile);
        if ((result & CONNECTED) != 0) {
            log_printf(LOG_DEBUG, "NET_MGR (PPP): Successfully dialled out to %s\n",
                       profile.c_str());
            // The connection may have gone again since the answer; then this counts as an attempt
            // that failed.
            if (join(port, profile, is_alarm)) return 0;
        }
        log_printf(LOG_DEBUG,
                   (result & FAILED) != 0 ? "NET_MGR (PPP): Failed to dial out to %s\n"
                                          : "NET_MGR (PPP): Timed out while dialling %s\n",
                   profile.c_str());
        if (attempt_number == attempts) {
            log_printf(LOG_DEBUG, "NET_MGR (PPP): Failed to dialout %d times, giving up\n",
                       attempts);
            return -1;
        }
        // From 0 to 499 ticks, drawn anew for each pause.
        const auto more = std::random_device()() % (more_seconds * 100U);
        OS_SLEEP(pause_seconds * os_ticks_per_second() + static_cast<int>(more));
    }
    return 0;
}

bool net_ppp_must_wait(const std::string &profile) {
    const net_profile *const found = net_profile_find(profile);
    const int port = found != nullptr ? find_port(found->port) : -1;
    if (port < 0) return false;
    if (is_taken(port, profile, false)) return true;
    // The number of stage::connected. This last test catches what is_taken() passes over: a kept
    // connection to somebody else, and an incoming call, for which "connected" stays empty.
    constexpr int connected = 9;
    const auto all = ports().lock();
    const port_state &state = (*all)[static_cast<std::size_t>(port)];
    return state.state == connected && stricmp(state.connected, profile) != 0;
}

int net_ppp_hangup_profile(const std::string &profile) {
    const int port = port_of_profile(profile, "hangup");
    if (port < 0) return -1;
    leave(port, profile);
    return 0;
}

int net_ppp_dial_by_hand(const std::string &profile) {
    if (net_ppp_dialout(profile) != 0) return -1;
    const int port = port_of_profile(profile, "dialout");
    if (port < 0) return -1;
    (*ports().lock())[static_cast<std::size_t>(port)].is_kept = true;
    // Must come after is_kept is set. The other way round, the last user's leaving would hang up
    // the call just dialled.
    leave(port, profile);
    return 0;
}

int net_ppp_hangup(const std::string &name) {
    const int port = find_port(name);
    if (port < 0) return -1;
    hang_up_by_hand(port);
    return 0;
}

int net_mdm_ready(const std::string &name) {
    const int port = find_port(name);
    if (port < 0) return net_device_ready(name.c_str());
    const int state = (*ports().lock())[static_cast<std::size_t>(port)].state;
    log_printf(LOG_DEBUG, "NETMGR: modem manager state %d\n", state);
    // True from ready (5) to connected (9). Initialised (4) is still too early, and reset (17) is
    // on its way down.
    return state > 4 && state < 17 ? 1 : 0;
}

int net_mdm_control(const std::string &name, const std::string &text, bool hang_up_for_it) {
    constexpr std::size_t longest = 255;
    const int port = find_port(name);
    // At most 254 characters pass, which makes 255 with the carriage return added below.
    if (port < 0 || text.size() >= longest) {
        log_printf(LOG_DEBUG, "NETMGR: Cannot find PPP interface for net_mdm_control(%s)\n",
                   name.c_str());
        return -1;
    }
    {
        const auto all = ports().lock();
        port_state &state = (*all)[static_cast<std::size_t>(port)];
        // Replaces a text that hasn't been sent yet. The manager puts off the restart while a call
        // lasts, so without hang_up_for_it the text goes out only after that call.
        state.once = text + "\r";
        state.is_to_restart = true;
    }
    if (hang_up_for_it) hang_up_by_hand(port);
    wake_manager(port);
    return 0;
}

int net_ppp_start(const std::string &name) {
    for (int port = 0; port < port_count; ++port) {
        if (stricmp(name, port_name(port)) != 0) continue;
        {
            const auto all = ports().lock();
            bool &has_manager = (*all)[static_cast<std::size_t>(port)].has_manager;
            // Tested and set under one lock, so two starts at once can't both create a thread.
            // It's set before the thread exists because manage() clears it when it ends.
            if (std::exchange(has_manager, true)) {
                log_printf(LOG_DEBUG, "NETMGR: Cannot bring up PPP interface %s - already up!\n",
                           name.c_str());
                return -1;
            }
        }
        net_link_add(port_name(port));
        if (create_task(("MODEMMGR_" + port_name(port)).c_str(), manage, port, nullptr, 8192, 10) !=
            nullptr)
            return 0;
        (*ports().lock())[static_cast<std::size_t>(port)].has_manager = false;
        log_printf(LOG_DEBUG, "NETMGR: Error creating modem management thread for %s\n",
                   name.c_str());
        return -1;
    }
    log_printf(LOG_DEBUG, "NETMGR: Cannot find PPP interface %s for bringing up\n", name.c_str());
    return -1;
}

void modem_start() {
    // Watching begins before the first start, so a change of usage between the two isn't missed.
    // The callback leaves the starting to the servant instead of creating threads itself.
    ser_watch_usages([] {
        servant_request({.kind = servant_kind::call, .function = start_missing_managers}, false);
    });
    start_missing_managers();
}
