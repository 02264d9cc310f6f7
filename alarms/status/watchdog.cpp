// The IP watchdog: another machine is asked regularly, and a relay tells when it is silent.
#include "alarms/status/internal.h"

#include "alarms/relays/relays.h"
#include "board/systemstate/systemstate.h"
#include "net/hosts/hosts.h"
#include "net/ipv4/ipv4.h"
#include "net/ping/ping.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/release/release.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <memory>
#include <optional>
#include <utility>

#include <curl/curl.h>

namespace status {

namespace {

enum mode : std::uint32_t { by_ping = 1, by_http = 2, restarts_it = 4 };

char watched[128] = "";
sv_word check_mode;
sv_word interval_secs{60};
sv_word modbus_interval;

constexpr int word = sizeof(std::uint32_t);
const sv_definition settings[] = {
    {"ip_wdog_device", SV_STRING, watched, sizeof watched, 1, nullptr,
     "the machine that the IP watchdog asks, and the relay that tells when it is silent, as in "
     "\"192.168.0.20,3\"; relay 1 without a number. The named relay \"wdog\" is this one, too: its "
     "output 1 switches it, its output 2 cuts the machine's power for ten seconds"},
    {"ip_wdog_interval", SV_UNSIGNED, &interval_secs, word, 1, nullptr,
     "seconds from one question to the next, at least 10"},
    {"ip_wdog_mode", SV_UNSIGNED, &check_mode, word, 1, nullptr,
     "how it is asked: 1 by ping, 2 by HTTP, 3 both, where one answer is enough; 0 not at all. 4 "
     "more: the relay doesn't stay on, but cuts the machine's power for ten seconds, at most every "
     "ten minutes"},
    {"modbus_wdog_interval", SV_UNSIGNED | SV_NOT_BUILT, &modbus_interval, word, 1, nullptr,
     "seconds between signs of life over Modbus"},
};

struct target {
    std::string host;
    int relay = 1;
};
target find_target() {
    const sv_guard variables;
    const auto parts = str_split(watched, ',');
    if (parts.empty()) return {};
    return {std::string(str_trim(parts[0])), parts.size() > 1 ? std::atoi(parts[1].c_str()) : 1};
}

// Any answer will do, also one that refuses.
bool answers_http(const ip_address &address) {
    constexpr long patience_s = 5;
    const std::unique_ptr<CURL, released_by<curl_easy_cleanup>> request(curl_easy_init());
    CURL *const curl = request.get();
    if (curl == nullptr) return false;
    curl_easy_setopt(curl, CURLOPT_URL, ("http://" + ip_text(address) + "/").c_str());
    curl_easy_setopt(curl, CURLOPT_TIMEOUT, patience_s);
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_PROXY, "");
    curl_easy_setopt(curl, CURLOPT_NOBODY, 1L);
    {
        kernel::outside_kernel others_need_not_wait;
        curl_easy_perform(curl);
    }
    long code = 0;
    curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &code);
    return code != 0;
}

enum class verdict { alive, silent, unknown };

// A name without an address, and a network that lets no question through, say nothing about the
// machine.
verdict ask(const std::string &host, std::uint32_t how) {
    ip_address address{};
    if (net_resolve(host.c_str(), &address) != 0) return verdict::unknown;
    verdict result = verdict::unknown;
    if ((how & by_ping) != 0) {
        const int answers = ping_host(ip_text(address).c_str(), {.count = 3});
        if (answers > 0) return verdict::alive;
        if (answers == 0) {
            result = verdict::silent;
            log_printf(LOG_DEBUG, "SYSMON: failed to get ping response from %s\n", host.c_str());
        }
    }
    if ((how & by_http) != 0) {
        if (answers_http(address)) return verdict::alive;
        result = verdict::silent;
        log_printf(LOG_DEBUG, "SYSMON: failed to get HTTP response from %s\n", host.c_str());
    }
    return result;
}

bool note(const target &at, int result) {
    if (at.relay < 1)
        log_printf(LOG_ERROR, "SYSMON: illegal relay index %d\n", at.relay);
    else if (result != 0)
        log_printf(LOG_ERROR, "SYSMON: failed to drive relay on device %s\n", at.host.c_str());
    return result == 0;
}

bool cut_power(const target &at) {
    constexpr std::uint32_t power_cut_ms = 10'000;
    return note(at, relay_set(at.relay, true, power_cut_ms));
}

// The relay that is on for the watchdog, or for those who drive its device.
class held_relay {
  public:
    bool hold(const target &at) {
        if (relay_ != at.relay) release();
        relay_ = at.relay;
        return note(at, relay_hold({"", at.relay}, this, relay_use::is_on));
    }
    // The one that was switched on, whatever is set by now.
    void release(int otherwise = 0) {
        const int relay = relay_;
        const bool is_held = relay_is_held({"", relay}, this);
        relay_release({"", is_held ? relay : otherwise}, this, relay_use::is_on);
    }

  private:
    std::atomic<int> relay_{0};
};
held_relay for_itself, for_others;

// The named relay "wdog": what the watchdog does by itself, zones and operators may do, too.
int drive_for_others(void *, int output, relay_order order) {
    const target now = find_target();
    const bool cuts_power = output == 1;
    if (cuts_power && !order.on) return 0; // it ends by itself
    if (order.on) {
        if (now.host.empty()) return -1;
        return (cuts_power ? cut_power(now) : for_others.hold(now)) ? 0 : -1;
    }
    if (!order.is_work) for_itself.release(); // somebody has seen it
    for_others.release(order.is_work ? 0 : now.relay);
    return 0;
}

class watch {
  public:
    void check() {
        constexpr std::int64_t restart_ms = 600'000; // it needs time to come up
        const std::uint32_t how = check_mode;
        const target now = find_target();
        const bool is_on = (how & (by_ping | by_http)) != 0 && !now.host.empty();
        const verdict result = is_on ? ask(now.host, how) : verdict::alive;
        if (result == verdict::unknown) return;
        const bool is_silent = result == verdict::silent;
        if ((how & restarts_it) == 0 || !is_silent) {
            tell(now, is_silent);
        } else if (!restarted_ms_ || kernel::now_ms() - *restarted_ms_ >= restart_ms) {
            if (cut_power(now)) restarted_ms_ = kernel::now_ms();
        }
    }

  private:
    void tell(const target &now, bool is_silent) {
        if (!is_silent) for_itself.release();
        is_shown_ = is_silent && (is_shown_ || for_itself.hold(now));
    }

    bool is_shown_ = false; // as silent
    std::optional<std::int64_t> restarted_ms_;
};

std::int64_t interval_ms() {
    constexpr std::uint32_t shortest_secs = 10;
    return std::int64_t{1000} * std::max<std::uint32_t>(interval_secs, shortest_secs);
}

void run(std::intptr_t, void *) {
    constexpr std::int64_t second_ms = 1000;
    watch own;
    std::optional<bool> shown;
    for (std::int64_t last_ms = kernel::now_ms();; kernel::thread_sleep(second_ms)) {
        const bool is_healthy = system_up_state() == SYSTEM_UP && worst_fault() == fault::none;
        if (shown != is_healthy) {
            grelay_set(GRELAY_HEALTH, is_healthy);
            grelay_set(GRELAY_NO_HEALTH, !is_healthy);
            shown = is_healthy;
        }
        if (kernel::now_ms() - last_ms < interval_ms()) continue;
        own.check();
        last_ms = kernel::now_ms();
    }
}

} // namespace

void watchdog_settings_init() {
    sv_register(SV_WDOG, settings);
}

void watchdog_start() {
    constexpr std::size_t stack_size = 16384;
    constexpr int priority = 10;
    relay_add_device({"wdog", "IP Watchdog device", "", 2, drive_for_others, nullptr});
    if (create_task("wdog_svc", run, 0, nullptr, stack_size, priority) == nullptr)
        log_printf(LOG_ERROR, "SYSMON: failed to create the watchdog's task\n");
}

} // namespace status
