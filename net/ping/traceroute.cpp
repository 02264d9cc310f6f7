// The console's TRACEROUTE: packets that may pass one machine, two, and so on. The last one that
// each of them reaches says so.
#include "net/ping/ping.h"

#include "net/hosts/hosts.h"
#include "net/ipv4/ipv4.h"
#include "net/ping/probe.h"

#include <charconv>
#include <optional>

namespace {

using probes::outcome;

constexpr const char *usage = "Usage: traceroute <host> <options>\r\n"
                              "  -m <hops>     how far to look, 1 to 255 (30)\r\n"
                              "  -q <packets>  for each hop, 1 to 10 (3)\r\n"
                              "  -w <seconds>  for each answer, 1 to 60 (3)\r\n";

struct plan {
    std::string host;
    int hops = 30;
    int packets = 3;
    int seconds = 3;
};

bool read_number(const std::string &text, int most, int &number) {
    const char *const end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, number);
    return error == std::errc() && rest == end && number >= 1 && number <= most;
}

std::optional<plan> read_arguments(std::span<const std::string> words) {
    plan wanted;
    for (std::size_t at = 0; at < words.size(); ++at) {
        const std::string &word = words[at];
        if (word.empty() || word[0] != '-') {
            if (!wanted.host.empty()) return std::nullopt;
            wanted.host = word;
            continue;
        }
        if (++at == words.size()) return std::nullopt;
        const bool is_right = word == "-m"   ? read_number(words[at], 255, wanted.hops)
                              : word == "-q" ? read_number(words[at], 10, wanted.packets)
                              : word == "-w" ? read_number(words[at], 60, wanted.seconds)
                                             : false;
        if (!is_right) return std::nullopt;
    }
    if (wanted.host.empty() || wanted.host == "?") return std::nullopt;
    return wanted;
}

const char *mark_of(outcome what) {
    switch (what) {
    case outcome::unreachable: return " !H";
    case outcome::barred: return " !X";
    default: return "";
    }
}

// False once the way ends there.
bool show_hop(const plan &wanted, probes::means how, const ip_address &target, int hop,
              std::FILE *report, bool (*is_over)()) {
    bool goes_on = true;
    ip_address shown{};
    std::fprintf(report, "%2d ", hop);
    for (int n = 0; n < wanted.packets && (is_over == nullptr || !is_over()); ++n) {
        const probes::result found = probes::ask(how, target, hop, wanted.seconds * 1000);
        if (found.what == outcome::silent || found.what == outcome::not_sent) {
            std::fputs(" *", report);
        } else {
            if (found.from != shown) std::fprintf(report, " %s", ip_text(found.from).c_str());
            shown = found.from;
            std::fprintf(report, " %.2f ms%s", found.ms, mark_of(found.what));
        }
        if (found.what != outcome::expired && found.what != outcome::silent) goes_on = false;
        std::fflush(report);
    }
    std::fputs("\r\n", report);
    return goes_on;
}

} // namespace

void traceroute(std::span<const std::string> arguments, std::FILE *report, bool (*is_over)()) {
    const auto wanted = read_arguments(arguments);
    if (!wanted) {
        std::fputs(usage, report);
        return;
    }
    ip_address target{};
    if (net_resolve(wanted->host.c_str(), &target) != 0) {
        std::fprintf(report, "Host %s not known\r\n", wanted->host.c_str());
        return;
    }
    std::fprintf(report, "Route to %s (%s), %d hops at most\r\n", wanted->host.c_str(),
                 ip_text(target).c_str(), wanted->hops);
    const probes::means how = probes::best_means();
    for (int hop = 1; hop <= wanted->hops && (is_over == nullptr || !is_over()); ++hop)
        if (!show_hop(*wanted, how, target, hop, report, is_over)) return;
}
