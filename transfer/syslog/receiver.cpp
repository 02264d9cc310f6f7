// "SYSLOG_RX" hears messages and does what the settings say.
#include "transfer/syslog/internal.h"
#include "transfer/syslog/syslog.h"

#include "alarms/events/events.h"
#include "alarms/setstate/setstate.h"
#include "alarms/zones/zones.h"
#include "fs/posix/posix.h"
#include "net/syslog/syslog.h"
#include "net/udp/udp.h"
#include "runtime/encodings/encodings.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"
#include "transfer/mail/mail.h"
#include "web/activity/activity.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <map>

namespace syslogd {

bool read_message(std::string_view datagram, message *found) {
    constexpr std::size_t longest_code = 10;
    const std::size_t begin = datagram.find('<');
    const std::size_t end = begin == datagram.npos ? begin : datagram.find('>', begin);
    if (end == datagram.npos) {
        log_printf(LOG_DEBUG, "SYSLOG: Message format not recognized - ignoring message - check "
                              "preamble length\n");
        return false;
    }
    const std::string_view code = datagram.substr(begin + 1, end - begin - 1);
    const auto [rest, error] = std::from_chars(
        code.data(), code.data() + std::min(code.size(), longest_code), found->priority);
    if (error != std::errc() || found->priority < 0) {
        log_printf(LOG_DEBUG, "SYSLOG: ERROR: Couldn't parse out pri code\r\n");
        return false;
    }
    found->text = str_trim_right(datagram);
    // A line end would begin a line of somebody's choice in logs and reports.
    std::ranges::replace_if(
        found->text, [](unsigned char each) { return each < ' ' || each == 127; }, ' ');
    return true;
}

namespace {

constexpr std::array<const char *, severities> severity_names{
    "Emergency", "Alert", "Critical", "Error", "Warning", "Notice", "Informational", "Debug"};
constexpr std::array facility_names{"kernel",  "user",   "mail",   "daemon", "security", "syslogd",
                                    "printer", "news",   "uucp",   "clock",  "authpriv", "ftp",
                                    "ntp",     "audit",  "alert",  "cron",   "local0",   "local1",
                                    "local2",  "local3", "local4", "local5", "local6",   "local7"};

std::string facility_name(int facility) {
    const auto number = static_cast<std::size_t>(facility);
    return number < facility_names.size() ? facility_names.at(number) : std::to_string(facility);
}

// One file a month.
void store(const message &one) {
    const std::int64_t now = local_time_now(sys_utc_offset());
    const std::string name = time_text(now, "SYSLOG_%Y%m") + ".log";
    const std::string line =
        time_text(now, "[%Y/%m/%d %H:%M:%S]") + " (" + one.sender + ") " + one.text + "\n";
    if (syslog_store(name, line) < 0)
        log_printf(LOG_DEBUG, "SYSLOG: Error: Failed to open log file %s\r\n", name.c_str());
}

void mail_to(std::size_t group, const message &one) {
    const std::string text = str_printf("%s - Severity:%zu, Facility:%d", one.text.c_str(),
                                        one.severity(), one.facility());
    const std::string recipients = mail_group(group);
    log_printf(LOG_DEBUG, "SYSLOG: Sending email to %s \n",
               recipients.empty() ? "default recipients" : recipients.c_str());
    send_mail(recipients, text, html_escape(text));
}

void report_to(std::size_t number, const message &one) {
    report_send(number, {one.text, severity_names.at(one.severity()), "Syslog message",
                         facility_name(one.facility()), level_of(one.severity()),
                         local_time_now(sys_utc_offset())});
}

class receiver {
  public:
    void run() {
        for (;;) {
            wait_until_collecting();
            const int port = open();
            while (is_collecting()) {
                int seconds = 1;
                udp_ioctl(port, UDP_WAIT_READABLE, &seconds);
                if (seconds != 0) take(port);
                end_zones(false);
            }
            end_zones(true);
            udp_close(port);
        }
    }

  private:
    static int open() {
        for (;;) {
            const int port = udp_open("udp/514", posix::RDWR);
            if (port >= 0) return port;
            log_printf(LOG_DEBUG, "SYSLOG: Error opening udp port (%s)\n",
                       os_error_text(os_error()));
            OS_SLEEP(os_ticks_per_second());
        }
    }

    void take(int port) {
        std::array<char, 2048> datagram{};
        const int length = udp_read(port, datagram.data(), datagram.size());
        if (length <= 0) return;
        message one;
        std::uint32_t address = 0;
        one.sender = "Unknown";
        if (udp_ioctl(port, UDP_GET_ADDRESS, &address) == 0)
            one.sender = str_printf("%u.%u.%u.%u", address >> 24, address >> 16 & 0xff,
                                    address >> 8 & 0xff, address & 0xff);
        if (read_message({datagram.data(), static_cast<std::size_t>(length)}, &one)) act(one);
    }

    void act(const message &one) {
        log_printf(LOG_DEBUG, "SYSLOG: RECV MSG (%zu): >>>%s<<<\n", one.text.size(),
                   one.text.c_str());
        if (!is_active(one.severity(), system_state_profile())) {
            log_printf(LOG_DEBUG, "SYSLOG: SEVERITY LEVEL %zu NOT ACTIVE in CURRENT STATE\r\n",
                       one.severity());
            return;
        }
        for (std::size_t i = 0; i < most_triggers; ++i)
            if (trigger wanted; get_trigger(i, one, &wanted)) act(i, wanted, one);
    }

    void act(std::size_t number, const trigger &wanted, const message &one) {
        log_printf(LOG_DEBUG, "SYSLOG: ######## ACTION (%zu) ########\r\n", number + 1);
        if (wanted.zone > 0) raise(wanted.zone);
        if (wanted.is_event) {
            db_event event;
            event.name = utf8_cut(one.text, 33);
            event.type = EVENT_SYSTEM;
            dbase_keep_event(event);
        }
        store(one);
        for (std::size_t i = 0; i < 2; ++i) {
            if ((wanted.mail >> i & 1) != 0) mail_to(i, one);
            if ((wanted.report >> i & 1) != 0) report_to(i, one);
        }
    }

    void raise(int zone) {
        constexpr std::uint32_t usual_seconds = 10;
        log_printf(LOG_DEBUG, "SYSLOG: Triggering zone = %d\n", zone);
        const std::uint32_t seconds = zone_seconds() != 0 ? zone_seconds() : usual_seconds;
        active_[zone] = timer_deadline(std::min(seconds, 86'400U) * 1000);
        zone_set_active(zone, zone_holder::syslog);
    }
    void end_zones(bool all) {
        std::erase_if(active_, [&](const auto &each) {
            const bool is_over = all || timer_deadline_passed(each.second);
            if (is_over) zone_clear(each.first, zone_holder::syslog);
            return is_over;
        });
    }

    std::map<int, std::uint32_t> active_; // zones, and when each ends
};

} // namespace

} // namespace syslogd

void syslog_init() {
    syslog_client_start();
    login_log_set_syslog(
        [](int priority, const char *text) { sys_logger_printf(priority, "%s", text); });
    syslogd::start_reports();
    create_task(
        "SYSLOG_RX", [](std::intptr_t, void *) { syslogd::receiver().run(); }, 0, nullptr,
        128 * 1024, 10);
}
