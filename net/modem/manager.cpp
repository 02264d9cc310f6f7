// The manager of one port: it sets the modem up, waits for calls or dials, and carries the packets
// of a connection.
#include "net/modem/internal.h"

#include "board/eeprom/eeprom.h"
#include "board/uart/uart.h"
#include "fs/posix/descriptor.h"
#include "fs/posix/posix.h"
#include "net/hosts/hosts.h"
#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "net/ppp/ppp.h"
#include "platform/net/net.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace modems {

namespace {

// Scripts and the log know the numbers.
enum class stage {
    // The order counts as well as the numbers: the code compares stages with < and >=, so those
    // from dialling on have a call to end, and those before it can restart at once.
    start = 0,
    find = 1,
    found = 2,
    initialise = 3,
    initialised = 4,
    ready = 5,
    dialling = 6,
    carrier = 7,
    negotiating = 8,
    connected = 9,
    reset = 17,
};

constexpr int look_ms = 1000;
constexpr int find_ms = 5000;
// Counted from when the dial string has been sent.
constexpr std::uint64_t dial_ms = 90'000;
constexpr std::uint64_t login_ms = 10'000;
constexpr std::uint64_t strangers_ms = 60'000;
constexpr int shortest_nap = 10;
constexpr int longest_nap = 50;

// Used when no base address is set.
constexpr ip_address usual_base = {10, 0, 0, 1};

// What ends a call before it has begun.
bool is_refusal(const std::string &answer) {
    // Compared with the beginning of the answer, so "NO DIAL" also covers "NO DIALTONE" and "NO
    // DIAL TONE".
    constexpr std::array refusals = {"BUSY", "NO CARRIER", "NO ANSWER", "NO DIAL", "ERROR"};
    return std::ranges::any_of(refusals,
                               [&](const char *each) { return answer.starts_with(each); });
}

// A state machine that one thread runs. step() does the work of the present stage and mostly
// chooses the next with go(); every way down leads through reset(), which goes back to find. The
// members belong to this thread alone. What others may see or ask for is in the port_state, which
// is touched only with the ports locked.
class manager {
  public:
    manager(int port, int line) : port_(port), line_(line), name_(port_name(port)) {}
    // Each round waits somewhere in step(), then looks for a pulled modem and for wishes, so a
    // wish is met after one step at the latest. When the port gets another usage, the last reset()
    // ends the call and answers whoever still waits.
    void run() {
        while (ser_usage(port_) == SERIAL_PPP) {
            step();
            look_at_modem();
            look_at_wishes();
        }
        reset();
    }

  private:
    void step();
    // The stage is also copied to the port_state, where net_mdm_ready() and is_taken() read it.
    void go(stage next) {
        stage_ = next;
        const auto all = ports().lock();
        port_state &state = (*all)[static_cast<std::size_t>(port_)];
        state.state = static_cast<int>(next);
        if (next == stage::reset) state.connected.clear(); // whoever comes now dials anew
    }

    void begin();
    void find();
    void initialise();
    void wait_for_call();
    void dial(std::shared_ptr<dial_request> request);
    void watch_dialling();
    bool is_called();
    void note_call();
    void open_link();
    void carry();
    void connect();
    void reset();
    void hang_up();

    void look_at_modem();
    void look_at_wishes();
    void answer(unsigned result);
    ppp_options options() const;

    const int port_;
    const int line_;
    const std::string name_;
    stage stage_ = stage::start;
    std::string code_;
    bool is_cable_ = false;
    // Set when the carrier signal was already on before the modem was set up. During
    // initialisation it then proves no call.
    bool always_has_carrier_ = false;

    std::shared_ptr<dial_request> request_; // until it's answered
    std::uint64_t dialled_at_ = 0;
    line_reader answers_;

    // Tells reset() that there is a call to hang up, also when nobody dialled.
    bool had_carrier_ = false;
    std::uint64_t login_due_ = 0;          // of whoever calls
    std::uint64_t last_call_ = 0;          // without a login
    const net_profile *profile_ = nullptr; // that was dialled
    // Lives from open_link() until the call ends; the tunnel comes later, in connect(), once the
    // addresses are agreed.
    std::unique_ptr<ppp_link> link_;
    std::unique_ptr<lan::tunnel> tunnel_;
    std::uint64_t last_packet_ = 0;
    int nap_ = shortest_nap;
};

// Only the first answer to a request counts, as it's dropped here. That lets reset() answer FAILED
// every time: after CONNECTED or TIMED_OUT it does nothing.
void manager::answer(unsigned result) {
    const auto request = std::exchange(request_, nullptr);
    if (request == nullptr) return;
    (*ports().lock())[static_cast<std::size_t>(port_)].under_way = nullptr;
    // Set after under_way is cleared, so a caller who wakes and dials again at once doesn't meet
    // his own old request.
    os_event_flag_set(&request->result, result, OS_EVENT_OR);
}

void manager::step() {
    switch (stage_) {
    case stage::start:
        log_printf(LOG_DEBUG, "MODEMMGR: Wait for a modem to be hooked up on %s\n", name_.c_str());
        return go(stage::find);
    case stage::find: return find();
    case stage::found:
        log_printf(LOG_DEBUG, "MODEMMGR: A modem has been found on %s (code %s)\n", name_.c_str(),
                   code_.c_str());
        set_ready(line_, true);
        OS_SLEEP(os_ticks_per_second());
        return go(stage::initialise);
    case stage::initialise: return initialise();
    case stage::initialised:
        log_printf(LOG_DEBUG, "MODEMMGR: Modem initialised, now waiting for Carrier Detect\n");
        return go(stage::ready);
    case stage::ready: return wait_for_call();
    case stage::dialling: return watch_dialling();
    case stage::carrier: return open_link();
    case stage::negotiating:
    case stage::connected: return carry();
    case stage::reset: return reset();
    }
}

// ---------------------------------------------------------------- the modem

// The port's settings may have changed since.
void manager::begin() {
    // Read anew each time a modem is looked for, so changed settings apply after the next reset.
    // Only the speed is taken from them; the rest of the line's format is fixed.
    serial_settings settings{};
    std::uint32_t usage = 0;
    ser_get_settings(port_, &settings, &usage);
    uart_line line{settings.baud, 8, 1, "none", "hware"};
    posix::ioctl(line_, UART_SET_LINE, &line);
    const sv_guard variables;
    code_ = eeprom_boot.dial_up[port_].modem;
    is_cable_ = is_cable(code_);
}

void manager::find() {
    begin();
    set_ready(line_, is_cable_); // the other end of a cable looks for it
    if (is_cable_) {
        log_printf(LOG_DEBUG, "MODEMMGR: Configured for direct cable connection\n");
        // A cable has no modem to initialise, so it skips straight to waiting for a carrier.
        return go(stage::ready);
    }
    OS_SLEEP(os_ticks_per_second() / 2);      // modems that are to hang up pass over shorter signs
    always_has_carrier_ = has_carrier(line_); // some have, until they are set up
    if (has_modem(line_)) return go(stage::found);
    // The stage stays as it is, so the next round tries again, after five seconds or as soon as
    // somebody wakes the manager.
    wait_for_news(port_, find_ms);
}

void manager::initialise() {
    log_printf(LOG_DEBUG, "MODEMMGR: Send slow AT to modem for autobaud\n");
    // One that was set up before takes calls at any moment.
    const auto took_call = [&] { return !always_has_carrier_ && has_carrier(line_); };
    const bool answers = wake_modem(line_);
    // Looked at before the missing answer, because a modem that has just taken a call may not
    // answer commands. Going to ready is enough: wait_for_call() sees the carrier there. The same
    // check follows each slow step.
    if (took_call()) return go(stage::ready);
    if (!answers) return go(stage::find);
    // A configured code goes before what the modem says of itself.
    const std::string type = code_.empty() ? ask_type(line_) : code_;
    if (took_call()) return go(stage::ready);
    log_printf(LOG_DEBUG, "MODEMMGR: Send initialisation commands to modem (type %s)\n",
               type.c_str());
    if (modem_initialise(line_, type) != 0) {
        if (took_call()) return go(stage::ready);
        log_printf(LOG_DEBUG, "MODEMMGR: Modem initialisation failed, restarting modem manager\n");
        return go(stage::reset);
    }
    // Taken out under the lock, so it's sent once even if it fails. The lock ends with this
    // statement, before the slow talk with the modem.
    const std::string once =
        std::exchange((*ports().lock())[static_cast<std::size_t>(port_)].once, {});
    if (!once.empty() && (modem_send_string(line_, once, 0) != 0 || modem_wait_ok(line_) != 0))
        log_printf(LOG_DEBUG, "MODEMMGR: ZUDADU init string failed to respond OK\n");
    go(stage::initialised);
}

void manager::look_at_modem() {
    // A cable has no modem to lose, none is known yet up to find, and a reset is already on its
    // way. In all other stages, a pulled modem also ends the call.
    if (is_cable_ || stage_ <= stage::find || stage_ == stage::reset || has_modem(line_)) return;
    log_printf(LOG_DEBUG, "MODEMMGR: Modem has been disconnected, restarting\n");
    go(stage::reset);
}

// ---------------------------------------------------------------- calls

void manager::wait_for_call() {
    if (has_carrier(line_)) return go(stage::carrier);
    wait_for_news(port_, look_ms);
}

// By somebody who still has time to log in.
bool manager::is_called() {
    // The modem's lines are read only while it's ready; later the bytes belong to the connection
    // or to watch_dialling(). In those stages the time that note_call() set before decides alone.
    while (stage_ == stage::ready) {
        const auto heard = answers_.next(line_);
        if (!heard) break;
        if (heard->starts_with("RING")) note_call();
    }
    if (stage_ == stage::ready && has_carrier(line_)) note_call();
    return timer_get_ticks64() < login_due_;
}

// Calls that follow each other without a login get no more time than one.
void manager::note_call() {
    const std::uint64_t now = timer_get_ticks64();
    // A first call at 100 s may log in until 110 s. A ring at 106 s or a new call at 150 s moves
    // only last_call_, so the limit stays 110 s. One at 211 s comes more than 60 s after the last
    // and gets until 221 s. A login sets last_call_ back to 0.
    if (last_call_ == 0 || now - last_call_ > strangers_ms) login_due_ = now + login_ms;
    last_call_ = now;
}

void manager::look_at_wishes() {
    // The wishes are copied under the lock and carried out after it, since go() and dial() lock
    // the ports themselves and dial() can sleep.
    std::shared_ptr<dial_request> request;
    bool hangs_up = false;
    bool restarts = false;
    {
        const auto all = ports().lock();
        port_state &state = (*all)[static_cast<std::size_t>(port_)];
        request = std::exchange(state.request, nullptr);
        hangs_up = std::exchange(state.is_to_hang_up, false);
        // In the same locked step as taking the flag, so nobody can join a connection that is
        // about to end.
        if (hangs_up) state.connected.clear();
        // A connection isn't ended for it.
        if (stage_ < stage::dialling) restarts = std::exchange(state.is_to_restart, false);
    }
    if (restarts) log_printf(LOG_DEBUG, "MODEMMGR: Restarting modem manager on request\n");
    // Without a call there is nothing to hang up, so the wish is simply used up. A request that
    // arrived together with a reset is refused in dial(), because the stage is no longer ready;
    // its caller tries again after a pause.
    if (restarts || (hangs_up && stage_ >= stage::dialling)) go(stage::reset);
    if (request != nullptr) dial(std::move(request));
}

void manager::dial(std::shared_ptr<dial_request> request) {
    const auto refuse = [&](const char *why) {
        log_printf(LOG_DEBUG, "MODEMMGR: %s Ignoring dialout command.\n", why);
        answer(FAILED);
    };
    // Must come first: refuse() and reset() answer whatever request_ holds.
    request_ = std::move(request);
    if (is_called()) return refuse("Somebody calls.");
    // Who doesn't say who he is can't keep the unit from phoning.
    const bool has_stranger = stage_ == stage::negotiating || stage_ == stage::carrier ||
                              (stage_ == stage::ready && has_carrier(line_));
    if (has_stranger && !is_cable_) {
        log_printf(LOG_DEBUG, "MODEMMGR: Ending a call without a login, to dial out\n");
        link_ = nullptr;
        hang_up();
        OS_SLEEP(os_ticks_per_second());
        // If the carrier is still there the line isn't free, and the reset makes the next check
        // refuse the request.
        go(has_carrier(line_) ? stage::reset : stage::ready);
    }
    if (stage_ != stage::ready) return refuse("Not currently ready to dialout.");
    log_printf(LOG_DEBUG, "MODEMMGR: Got a request to dial out to %s\n", request_->profile.c_str());
    const net_profile *const profile = net_profile_find(request_->profile);
    if (profile == nullptr) return refuse("No such profile.");
    std::string number = profile->number;
    // A profile without a number uses the one set for the port.
    if (number.empty()) {
        const sv_guard variables;
        number = eeprom_boot.dial_up[port_].phone;
    }
    if (is_cable_ || number.empty()) return refuse("There is no number to dial.");
    // Set only after the last refusal. Left behind by a refused request, it would make the next
    // incoming call look like one dialled from here.
    profile_ = profile;
    log_printf(LOG_DEBUG, "MODEMMGR: Dialling out: %s\n", number.c_str());
    // Old input goes, with any half-read line, so that a late "NO CARRIER" of the previous call
    // isn't taken for the answer to this one.
    drop_input(line_);
    answers_ = {};
    if (modem_send_string(line_, "ATD" + number + "\r", 0) != 0) {
        log_printf(LOG_DEBUG, "MODEMMGR: Failed to send dial string, restarting modem manager\n");
        return go(stage::reset);
    }
    dialled_at_ = timer_get_ticks64();
    go(stage::dialling);
}

void manager::watch_dialling() {
    // Only the carrier means success, and it's looked at before the text, because from then on the
    // bytes come from the other end. Lines that are no refusal are passed over.
    if (has_carrier(line_)) return go(stage::carrier);
    while (const auto heard = answers_.next(line_)) {
        if (!is_refusal(*heard)) continue;
        log_printf(LOG_DEBUG, "MODEMMGR: %s doesn't answer (%s)\n", profile_->station.c_str(),
                   heard->c_str());
        return go(stage::reset);
    }
    if (timer_get_ticks64() - dialled_at_ >= dial_ms) {
        log_printf(LOG_DEBUG, "MODEMMGR: Timed out on dialling %s\n", profile_->station.c_str());
        // Before the reset, which would otherwise answer FAILED.
        answer(TIMED_OUT);
        return go(stage::reset);
    }
    wait_for_news(port_, 100);
}

// ---------------------------------------------------------------- the connection

// Whoever calls says who he is; the one who is called gives the addresses, but some that answer
// want theirs from the caller.
ppp_options manager::options() const {
    const sv_guard variables;
    ip_address base = eeprom_boot.base_ip != ip_none ? eeprom_boot.base_ip : usual_base;
    base[3] = static_cast<std::uint8_t>(base[3] + 2 * port_);
    ip_address remote = eeprom_boot.dial_up[port_].address;
    // For a dialled call the own address is left open, and station and password of the profile are
    // the login.
    if (profile_ != nullptr)
        return {
            {},     remote != ip_none ? remote : base, false, profile_->station, profile_->password,
            nullptr};
    if (remote == ip_none) {
        remote = base;
        ++remote[3];
    }
    return {base, remote, !is_cable_, "", "", is_cable_ ? nullptr : net_pap_check};
}

void manager::open_link() {
    log_printf(LOG_DEBUG, "MODEMMGR: Carrier Detected on %s. Now bringing up PPP\n", name_.c_str());
    had_carrier_ = true;
    // A carrier can come without a RING that was heard, so the time for the login starts here at
    // the latest.
    if (profile_ == nullptr) note_call();
    link_ = std::make_unique<ppp_link>(options(), timer_get_ticks64());
    log_printf(LOG_DEBUG, "MODEMMGR: waiting for link_up\n");
    go(stage::negotiating);
}

// Both ends keep the addresses that offices know, also where the site's own network has them.
void warn_of_own_machines(const dialled_link &call) {
    for (const std::string &name : net_if_names()) {
        ip_address own{};
        ip_address netmask{};
        if (net_eth_addrs_get(name.c_str(), &own, &netmask, nullptr) != 0 ||
            !ip_same_network(call.remote, own, netmask))
            continue;
        log_printf(LOG_ERROR,
                   "MODEMMGR: during the call %s and %s are its two ends, and machines with these "
                   "addresses in the network of %s can't be reached. M\\BASE_IP of the one that is "
                   "called chooses others\n",
                   ip_text(call.local).c_str(), ip_text(call.remote).c_str(), name.c_str());
    }
}

void manager::connect() {
    // An incoming call is matched by the name it logged in with. There may be no such profile; the
    // call then stands without a network behind the other end.
    const net_profile *const profile =
        profile_ != nullptr ? profile_ : net_profile_find(link_->peer());
    dialled_link now{name_, true, profile_ != nullptr, "", link_->local(), link_->remote(), {}, {}};
    now.user = profile_ != nullptr ? profile_->station : link_->peer();
    if (profile != nullptr) {
        now.network = profile->lan;
        now.netmask = profile->subnet;
    }
    tunnel_ = std::make_unique<lan::tunnel>(name_, now.local, now.remote, link_->largest_packet());
    if (tunnel_->error() != 0) {
        log_printf(LOG_ERROR, "MODEMMGR: no network interface for %s: %s\n", name_.c_str(),
                   std::strerror(tunnel_->error()));
        return go(stage::reset);
    }
    log_printf(LOG_DEBUG, "MODEMMGR: %s is connected with %s: %s -> %s\n", name_.c_str(),
               now.user.empty() ? "a cable" : now.user.c_str(), ip_text(now.local).c_str(),
               ip_text(now.remote).c_str());
    warn_of_own_machines(now);
    last_packet_ = timer_get_ticks64();
    net_link_up(now);
    // Only for dialled calls, so join() never takes an incoming call for the connection it wants.
    if (profile_ != nullptr)
        (*ports().lock())[static_cast<std::size_t>(port_)].connected = profile_->station;
    show_address();
    last_call_ = 0;
    go(stage::connected);
    // Last, because the caller joins as soon as he wakes and must find "connected" set by then.
    answer(CONNECTED);
}

// One round of traffic, both while PPP negotiates and afterwards: from the line through the link
// to the tunnel, then back the other way, and only then the reasons to end the call. What arrived
// just before the carrier was lost is thus still delivered.
void manager::carry() {
    const std::uint64_t now = timer_get_ticks64();
    std::array<std::uint8_t, 4096> bytes;
    const int count = posix::read(line_, bytes.data(), bytes.size());
    // A failed or empty read counts as no bytes, but the link is still called and told the time.
    link_->receive(std::span(bytes).first(static_cast<std::size_t>(std::max(count, 0))), now);
    bool has_moved = count > 0;
    if (tunnel_ != nullptr) {
        for (const auto &packet : link_->take_packets()) {
            tunnel_->send(packet);
            last_packet_ = now;
        }
        // The next one waits for room on the line.
        uart_counts waiting{};
        posix::ioctl(line_, UART_GET_COUNTS, &waiting);
        // Packets are taken only while fewer than 4096 bytes wait for the line. With 3000 waiting,
        // one packet of 1500 still goes, making 4500, and the next stays in the tunnel.
        while (waiting.to_send < bytes.size()) {
            const std::size_t length = tunnel_->receive(bytes);
            if (length == 0) break;
            if (bytes[0] >> 4 != 4) continue; // Linux also tries IPv6
            link_->send(std::span(bytes).first(length));
            // Added by hand, as these bytes reach the line only with the write below and the count
            // read before doesn't know them.
            waiting.to_send += static_cast<std::uint32_t>(length);
            last_packet_ = now;
            has_moved = true;
        }
    }
    const auto out = link_->take_line();
    if (!out.empty()) posix::write(line_, out.data(), out.size());

    if (!has_carrier(line_)) {
        log_printf(LOG_DEBUG,
                   "MODEMMGR: Carrier has been lost on %s. Bring down PPP and reset the modem\n",
                   name_.c_str());
        return go(stage::reset);
    }
    if (link_->phase() == ppp_phase::closed) {
        log_printf(LOG_DEBUG, "MODEMMGR: PPP on %s has ended: %s\n", name_.c_str(),
                   link_->reason().c_str());
        return go(stage::reset);
    }
    if (link_->phase() == ppp_phase::up && stage_ == stage::negotiating) return connect();
    const auto idle = static_cast<std::uint64_t>(idle_seconds()) * 1000;
    // last_packet_ moves only with IP packets, so what PPP itself exchanges doesn't keep an unused
    // call open. A cable costs no call and stays up.
    if (stage_ == stage::connected && !is_cable_ && idle != 0 && now - last_packet_ >= idle) {
        log_printf(LOG_DEBUG, "MODEMMGR: nothing passes on %s, hanging up\n", name_.c_str());
        return go(stage::reset);
    }
    // After traffic the next look comes in 10 ms; each quiet round adds 10, up to 50. A wish from
    // outside cuts the wait short.
    nap_ = has_moved ? shortest_nap : std::min(nap_ + shortest_nap, longest_nap);
    wait_for_news(port_, nap_);
}

void manager::hang_up() {
    had_carrier_ = false;
    // The caller who is cut off here must no longer count as somebody calling.
    login_due_ = 0;
    set_ready(line_, false);
    OS_SLEEP(1);
    set_ready(line_, true);
}

// The single way down from any stage, also when there was no call. The order matters: say goodbye
// on the line, take down link and tunnel, tell the others, hang up, and only then forget the
// profile and answer.
void manager::reset() {
    if (link_ != nullptr) {
        link_->close();
        const auto out = link_->take_line();
        posix::write(line_, out.data(), out.size());
        // Without this pause, dropping the ready signal could cut off the closing bytes.
        OS_SLEEP(10); // it goes out
    }
    link_ = nullptr;
    tunnel_ = nullptr;
    {
        const auto all = ports().lock();
        port_state &state = (*all)[static_cast<std::size_t>(port_)];
        // The users stay in their list; each is removed by his own leave().
        state.connected.clear();
        state.is_kept = false;
    }
    net_link_down(name_);
    show_address();
    // Needs profile_ before it's cleared, since a call that was dialled but never got a carrier
    // must be hung up too.
    if (had_carrier_ || profile_ != nullptr) hang_up();
    profile_ = nullptr;
    answer(FAILED);
    OS_SLEEP(os_ticks_per_second());
    go(stage::find);
}

// Whoever has had the port lets go of it soon.
bool claim(int port) {
    // Tries about once a second until the port is free or gets another usage. Meanwhile every
    // request is refused, because has_manager is already set and callers would wait in vain.
    while (ser_usage(port) == SERIAL_PPP) {
        if (ser_claim(port, serial_owner::modem) == serial_owner::nobody) return true;
        refuse_requests(port);
        wait_for_news(port, look_ms);
    }
    return false;
}

} // namespace

void manage(std::intptr_t number, void *) {
    const int port = static_cast<int>(number);
    const std::string name = port_name(port);
    log_printf(LOG_DEBUG, "MODEMMGR: Starting thread for interface %s\n", name.c_str());
    const posix::descriptor line("/tool/" + name, posix::RDWR);
    if (!line)
        log_printf(LOG_DEBUG, "MODEMMGR: Thread exiting after failed to open %s\n", name.c_str());
    else if (claim(port)) {
        // Returns only after its last reset(), so the port is released with no call left on it.
        manager(port, line.fd()).run();
        ser_release(port);
    }
    (*ports().lock())[static_cast<std::size_t>(port)].has_manager = false;
    // Comes after has_manager is cleared: later callers fail by themselves, and those who slipped
    // in before are answered here.
    refuse_requests(port);
    // Not after a failed open, which would start one thread after the other.
    if (line) start_missing_managers(); // its usage may have come back meanwhile
}

} // namespace modems
