// The built-in centre: alarms that other units report here raise a zone of this one.
#include "alarms/reporting/internal.h"

#include "alarms/reporting/settings.h"
#include "alarms/zones/zones.h"
#include "board/eeprom/eeprom.h"
#include "cmd/daemons/daemons.h"
#include "fs/posix/descriptor.h"
#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"
#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cctype>
#include <iterator>
#include <map>
#include <utility>

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

namespace reporting {

namespace {

constexpr std::size_t longest_report = 256 * 1024;
constexpr int patience_ms = 30'000;
constexpr std::uint32_t longest_ms = 120'000; // however slowly it comes

// The last byte stays unread until the zone is raised: if this unit goes down before that, the
// sender sees a reset in place of an end, and reports again.
bool read_report(int socket, std::string &report) {
    const int two = 2;
    ::setsockopt(socket, SOL_SOCKET, SO_RCVLOWAT, &two, sizeof two);
    std::array<char, 4096> piece{};
    const std::uint32_t begin = timer_get_ticks();
    while (timer_ticks_since(begin) < longest_ms) {
        pollfd one{socket, POLLIN | POLLRDHUP, 0};
        {
            const kernel::outside_kernel waiting;
            if (::poll(&one, 1, patience_ms) <= 0) return false;
        }
        if ((one.revents & (POLLERR | POLLNVAL)) != 0) return false;
        const ssize_t there = ::recv(socket, piece.data(), piece.size(), MSG_PEEK | MSG_DONTWAIT);
        if (there <= 0) return false; // nothing was reported
        const auto count = static_cast<std::size_t>(there);
        if (count == 1 && (one.revents & POLLRDHUP) != 0) {
            report += piece[0];
            return true;
        }
        if (report.size() + count > longest_report) return false;
        if (count > 1 && ::recv(socket, piece.data(), count - 1, MSG_DONTWAIT) > 0)
            report.append(piece.data(), count - 1);
    }
    return false;
}

constexpr std::array<std::string_view, 5> fields = {
    "Activating-Channel", "System-Camera", "Response-Level", "Response-Area", "Response-Images"};

// Centres that report on what they are told may stand in a circle: with each alarm go the names of
// those that had it.
constexpr std::string_view path_begin = "<remote_report><Passed-By>", path_end = "</Passed-By>";

struct received_alarm {
    std::array<std::string, fields.size()> values;
    std::string whole; // its text, to know it again
    std::vector<std::string> path;
    bool is_over = false;

    void take(std::string_view line) {
        // Other reports may follow.
        is_over =
            is_over || line.starts_with("System-Exception: ") ||
            (line.starts_with("System-Status: ") && whole.find("\nAlarm-Time: ") != whole.npos);
        if (is_over || line.empty()) return;
        whole += line;
        whole += '\n';
        if (line.starts_with(path_begin)) {
            line.remove_prefix(path_begin.size());
            path = str_split(line.substr(0, line.find(path_end)), ',');
            return;
        }
        const std::size_t colon = line.find(": ");
        const auto field = std::ranges::find(fields, line.substr(0, colon));
        if (colon != line.npos && field != fields.end())
            values[static_cast<std::size_t>(field - fields.begin())] =
                str_trim(line.substr(colon + 2, 80));
    }
    bool has_been_at(const std::string &unit) const {
        return std::ranges::find(path, unit) != path.end();
    }
    std::string document(const std::string &unit) const {
        std::string text(path_begin);
        for (const std::string &each : path) text += each + ",";
        text += unit;
        text += path_end;
        for (std::size_t i = 0; i < fields.size(); ++i) {
            const std::string name(fields[i]);
            text += "<" + name + ">" + html_escape(values[i]) + "</" + name + ">";
        }
        return text + "</remote_report>\r\n";
    }
};

// Whoever shows pages at this unit's own screen has the pipe open.
void tell_browser(const std::string &site, const received_alarm &alarm) {
    const posix::descriptor pipe("/tool/pipe/browser", posix::WRONLY);
    const std::string line = "M-" + site + ": " + alarm.values[3] + "\r\n";
    if (pipe) posix::write(pipe.fd(), line.data(), line.size());
}

// Events keep so much of a title, which has to say where it was.
std::string title_of(const std::string &site, const std::string &area) {
    constexpr std::size_t longest = 31;
    constexpr std::size_t least_of_area = 16;
    if (site.empty()) return area;
    const std::size_t room = longest - 2 - std::min(area.size(), least_of_area);
    return std::string(site.size() + 2 + area.size() > longest ? utf8_cut(site, room) : site) +
           ": " + area;
}

bool raise(const std::string &site, const received_alarm &alarm, const std::string &peer) {
    static std::atomic<int> alarms{0}; // each one is an event of its own
    const std::string unit = own_name();
    if (alarm.has_been_at(unit)) {
        log_printf(LOG_DEBUG, "ALM_RECV: an alarm of this unit came back from %s\n", peer.c_str());
        return true;
    }
    zone_request request;
    request.message_id = ++alarms;
    request.title = title_of(site, alarm.values[3]);
    request.level = alarm.values[2];
    request.response_ip = peer;
    tell_browser(site, alarm);
    return zone_gen_trigger_direct(request, alarm.document(unit), "AlmRecv") == 0;
}

// Alarms that were raised though their report was refused, since there was no room for others. Who
// sent it repeats them, not always together.
class raised_alarms {
  public:
    // Those of a sender, who has none then.
    std::vector<std::string> take(const std::string &sender) {
        const auto found = all_.find(sender);
        return found == all_.end() ? std::vector<std::string>()
                                   : std::move(all_.extract(found).mapped());
    }
    void keep(const std::string &sender, std::vector<std::string> texts) {
        constexpr std::size_t most_senders = 64;
        constexpr std::size_t most_texts = 500; // wait at a unit
        if (texts.empty()) return;
        if (texts.size() > most_texts) texts.erase(texts.begin(), texts.end() - most_texts);
        if (all_.size() == most_senders) all_.erase(all_.begin());
        all_[sender] = std::move(texts);
    }

  private:
    std::map<std::string, std::vector<std::string>> all_;
};

// False when some of them have to come again.
bool raise_all(const std::string &site, const std::vector<received_alarm> &alarms,
               const std::string &peer) {
    static os_guarded<raised_alarms> memory("ALM_RECV");
    const std::string sender = peer + " " + site;
    std::vector<std::string> before = memory.lock()->take(sender);
    std::vector<std::string> raised;
    for (const received_alarm &each : alarms) {
        const auto known = std::ranges::find(before, each.whole);
        if (known != before.end())
            before.erase(known);
        else if (!raise(site, each, peer))
            continue;
        raised.push_back(each.whole);
    }
    const bool is_complete = raised.size() == alarms.size();
    if (!is_complete) std::ranges::move(raised, std::back_inserter(before));
    memory.lock()->keep(sender, std::move(before));
    return is_complete;
}

void serve(int socket, const daemon_entry &) {
    ip_address from{};
    std::string report;
    if (!receiver().is_on || sock_getpeername(socket, &from) != 0 || !read_report(socket, report))
        return;
    const std::string peer = str_printf("%d.%d.%d.%d", from[0], from[1], from[2], from[3]);
    std::string site;
    std::vector<received_alarm> alarms;
    for (const std::string &line : str_split(report, '\n')) {
        if (line.starts_with("Site-Id: ")) site = str_trim(std::string_view(line).substr(9, 40));
        if (line.starts_with("Alarm-Log :")) alarms.emplace_back();
        if (!alarms.empty()) alarms.back().take(line);
    }
    log_printf(LOG_DEBUG, "ALM_RECV: %zu alarms from %s\n", alarms.size(), peer.c_str());
    char last = 0;
    if (raise_all(site, alarms, peer)) ::recv(socket, &last, 1, MSG_DONTWAIT);
}

} // namespace

// Serial numbers may have been copied from one unit to another with the rest of the record.
std::string own_name() {
    std::string name(str_trim(eeprom_cal.machine_serial));
    std::erase_if(name, [](unsigned char letter) { return std::isalnum(letter) == 0; });
    for (const std::uint8_t byte : eeprom_cal.eth0_mac) name += uint_to_hex_str(byte, 2);
    return name;
}

void receiver_look_at_settings() {
    const receiver_settings wanted = receiver();
    if (!wanted.is_on || wanted.port == 0 || daemon_has_port(wanted.port)) return;
    daemon_entry entry;
    entry.name = "ALM_RECV" + std::to_string(wanted.port);
    entry.port = wanted.port;
    entry.handler = serve;
    if (daemon_start(entry) == 0)
        log_printf(LOG_DEBUG, "ALM_RECV: alarm receiver started on port %d\n", wanted.port);
}

} // namespace reporting
