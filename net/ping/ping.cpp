/*
 * Asks a machine several times whether it is there and turns the outcomes into one number. The
 * name is resolved first; then a pinger sends its questions one after the other through
 * probes::ask, prints a line for each if a report is wanted, and notes both answers and doubts.
 * Doubts matter only if no answer came at all.
 */
#include "net/ping/ping.h"

#include "net/hosts/hosts.h"
#include "net/ipv4/ipv4.h"
#include "net/ping/probe.h"
#include "runtime/interrupts/interrupts.h"

#include <algorithm>

namespace {

using probes::outcome;

constexpr int most_hops = 64;

const char *text_of(outcome what) {
    switch (what) {
    case outcome::unreachable: return "can't be reached";
    case outcome::barred: return "is behind somebody who passes nothing on";
    case outcome::not_sent: return "can't be asked from here";
    default: return "doesn't answer";
    }
}

// Silence where ICMP goes out means that the machine is down.
bool tells_nothing(probes::means how, outcome what) {
    return what == outcome::barred || what == outcome::expired ||
           (what == outcome::silent && how == probes::means::datagram);
}

class pinger {
  public:
    pinger(const ip_address &target, const ping_settings &settings)
        : target_(target), settings_(settings) {}

    int run() {
        for (int sent = 1; sent <= settings_.count; ++sent) {
            ask();
            // Asked before the pause, so that an interrupted run ends without a last sleep. The
            // summary counts what was really sent: stopped after the second of five questions with
            // one answer, it says "1 of 2 answered".
            if (sent == settings_.count || is_over()) {
                if (settings_.report != nullptr)
                    std::fprintf(settings_.report, "%d of %d answered\r\n", answered_, sent);
                break;
            }
            OS_SLEEP(settings_.interval_ms / os_ms_per_tick());
        }
        // One answer outweighs all doubts. Without any, 0 is returned only if no outcome was
        // doubtful. A count of 0 asks nothing and gives 0, too.
        return answered_ > 0 || !is_doubtful_ ? answered_ : +PING_CANT_TELL;
    }

  private:
    bool is_over() const { return settings_.is_over != nullptr && settings_.is_over(); }

    void ask() {
        const probes::result result = probes::ask(how_, target_, most_hops, settings_.timeout_ms);
        if (result.what == outcome::answered) ++answered_;
        if (tells_nothing(how_, result.what)) is_doubtful_ = true;
        if (settings_.report == nullptr) return;
        const std::string name = ip_text(target_);
        if (result.what == outcome::answered)
            std::fprintf(settings_.report, "%s answered after %.2f ms\r\n", name.c_str(),
                         result.ms);
        else
            std::fprintf(settings_.report, "%s %s\r\n", name.c_str(), text_of(result.what));
        std::fflush(settings_.report);
    }

    // Chosen once, so that all questions of a run go out the same way and their silence means the
    // same.
    const probes::means how_ = probes::best_means();
    const ip_address target_;
    // Only a reference: the caller's settings must outlive the pinger, as they do in ping_host.
    const ping_settings &settings_;
    int answered_ = 0;
    bool is_doubtful_ = false;
};

} // namespace

int ping_host(const char *host, const ping_settings &settings) {
    ip_address target{};
    if (net_resolve(host, &target) == 0) return pinger(target, settings).run();
    if (settings.report != nullptr) std::fprintf(settings.report, "Host %s not known\r\n", host);
    return PING_UNKNOWN_HOST;
}
