// What received texts order: "POSITION?password&+447700900123". A text with a wrong password is
// ignored, since an answer costs money.
#include "vehicle/sms/internal.h"

#include "net/hosts/hosts.h"
#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "net/ping/ping.h"
#include "net/sockets/sockets.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <memory>
#include <utility>

namespace sms {

namespace {

struct order {
    std::vector<std::string> fields; // behind the password
    std::string sender;
    const settings &now;
};

struct callback_request {
    std::string host;
    std::string profile;
    std::string message;
};

void connect(const callback_request &wanted) {
    constexpr int telnet_port = 23;
    const char *const profile = wanted.profile.c_str();
    const bool is_network = strnicmp(profile, "ETHER", 5) == 0;
    const net_profile *const dialled = is_network ? nullptr : net_profile_find(profile);
    if (!is_network && (dialled == nullptr || !is_host(profile))) {
        log_printf(LOG_DEBUG, "SMS_DRV: Profile %s not found\n", profile);
        return;
    }
    log_printf(LOG_DEBUG, "SMS_DRV: attempt to callback using %s\n", profile);
    const posix::descriptor peer("/tool/telnet/" + wanted.host + "/" + profile + "/" +
                                     std::to_string(telnet_port),
                                 posix::RDWR);
    if (!peer) {
        log_printf(LOG_DEBUG, "SMS_DRV: failed to make callback connection\n");
        return;
    }
    ip_address own{};
    net_if_addr_get((is_network ? net_primary_if_get() : dialled->port).c_str(), &own);
    const std::string site = [] {
        const sv_guard held;
        return std::string(sys_unit_name());
    }();
    const std::string text = "Local-IP: " + ip_text(own) + "\r\nSite-Id: " + site +
                             "\r\nUser-Message: " + wanted.message + "\r\n";
    posix::write(peer.fd(), text.data(), text.size());
    log_printf(LOG_DEBUG, "SMS_DRV: callback complete\n");
}

// Dialling takes minutes, for which messages don't wait.
void connect_meanwhile(callback_request wanted) {
    auto own = std::make_unique<callback_request>(std::move(wanted));
    const auto run = [](std::intptr_t, void *argument) {
        connect(*std::unique_ptr<callback_request>(static_cast<callback_request *>(argument)));
    };
    if (create_task("SMS_CALL", run, 0, own.get(), 16 * 1024, 10) != nullptr)
        own.release();
    else
        log_printf(LOG_ERROR, "SMS_DRV: failed to start the callback\n");
}

void call_back(const order &own) {
    const std::string &host = own.fields[0].empty() ? own.now.callback_host : own.fields[0];
    if (!is_host(host)) {
        log_printf(LOG_DEBUG, "SMS: no host to call back\n");
        return;
    }
    const std::string &chosen = own.fields[1];
    std::string profile = own.now.callback_profile;
    if (!chosen.empty()) {
        if (chosen != "0" && chosen != "1") {
            log_printf(LOG_DEBUG, "SMS: illegal profile number\n");
            return;
        }
        profile = "ETHER";
    }
    if (profile.empty()) profile = "ETHER";
    log_printf(LOG_DEBUG, "SMS: callback to %s\n", host.c_str());
    note_callback(host, profile);
    connect_meanwhile({host, profile, one_line(own.fields[2])});
}

void tell_position(const order &own) {
    const std::string &to = own.fields[0].empty() ? own.sender : own.fields[0];
    const bool in_words = (own.now.enabled & IN_WORDS) != 0;
    std::string destination = one_line(to);
    std::ranges::replace(destination, ',', ' ');
    if (send_line(destination, report(in_words ? "POSITION" : "REPORT", in_words)) != 0)
        log_printf(LOG_DEBUG, "SMS: failed to open SMS pipe to report the position\n");
}

// The first packets of a connection that is dialled on demand bring it up.
void open_link(const order &own) {
    constexpr int most_tries = 10;
    const std::string &host = own.fields[0].empty() ? own.now.callback_host : own.fields[0];
    if (!is_host(host)) return;
    log_printf(LOG_DEBUG, "SMS: open link to %s\n", host.c_str());
    for (int tries = 0; tries < most_tries && ping_host(host.c_str()) == 0; ++tries) {
    }
}

struct command {
    const char *name;
    void (*run)(const order &);
};
constexpr command commands[] = {
    {"CALLBACK", call_back}, {"POSITION", tell_position}, {"OPENLINK", open_link}};

} // namespace

void sms_command(const std::string &text, const std::string &sender) {
    constexpr std::size_t most_fields = 4;
    const settings now = current();
    const std::size_t mark = std::min(text.find('?'), text.size());
    const std::string name(str_trim(std::string_view(text).substr(0, mark)));
    const auto known = std::ranges::find_if(
        commands, [&](const command &each) { return stricmp(each.name, name) == 0; });
    if (known == std::end(commands)) {
        if ((now.enabled & TAKES_REPORTS) != 0 && !sms_csv_report(text, sender))
            log_printf(LOG_DEBUG, "SMS: Message (%s) not logged\n",
                       without_password(name, now.password).c_str());
        return;
    }
    std::vector<std::string> fields = str_split(text.substr(std::min(mark + 1, text.size())), '&');
    fields.resize(std::max(fields.size(), most_fields));
    for (std::string &each : fields) each = str_trim(each);
    if (!now.password.empty() && stricmp(fields[0], now.password) != 0) return;
    fields.erase(fields.begin());
    known->run({std::move(fields), sender, now});
}

} // namespace sms
