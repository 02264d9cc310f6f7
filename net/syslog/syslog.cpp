#include "net/syslog/syslog.h"

#include "net/hosts/hosts.h"
#include "net/interfaces/interfaces.h"
#include "net/udp/udp.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <cstdarg>
#include <mutex>
#include <optional>
#include <string>

namespace {

constexpr int service_port = 514;
constexpr int most_priority = 191;
constexpr std::size_t longest_message = 999;

sv_word enabled_severities{0};
std::array<char, 32> server_name;
os_sem enabled;

// Asked for now and then only: who sends a line must not wait for the network.
std::mutex naming; // guards the name
std::array<char, 64> host_name{"unit"};

void learn_host_name() {
    std::array<char, 64> name{};
    net_hostname_get(name.data(), name.size());
    const std::lock_guard held(naming);
    if (name[0] != 0) host_name = name;
}

void on_enable(const sv_change &change) {
    if (change.number != 0) os_sem_post(&enabled);
}

// ---------------------------------------------------------------- where lines go

class collector {
  public:
    void send(const std::string &line) {
        std::string name;
        {
            const sv_guard held;
            name = server_name.data();
        }
        if (name.empty() || name == "0") return;
        constexpr std::uint32_t minute = 60'000;
        if (name != name_ || timer_ticks_since(asked_) > minute) {
            name_ = name;
            asked_ = timer_get_ticks();
            address_ = net_look_up("SYS_LOGGER", name);
        }
        if (address_ && udp_send_once(ip(*address_), sock_port_at(*address_, service_port),
                                      line.data(), line.size()) >= 0)
            return;
        log_printf(LOG_DEBUG, "SYS_LOGGER: failed to open connection to %s\n", name.c_str());
    }

  private:
    static std::string ip(const ip_address &host) {
        return str_printf("%u.%u.%u.%u", host[0], host[1], host[2], host[3]);
    }

    std::string name_;
    std::uint32_t asked_ = 0;
    std::optional<ip_address> address_;
};

// A file for each day.
void store(const std::string &lines) {
    const std::string name =
        time_text(local_time_now(sys_utc_offset()), "syslog-%Y-%b-%d") + ".txt";
    const int status = syslog_store(name, lines);
    if (status < 0)
        log_printf(LOG_DEBUG, "SYS_LOGGER: failed to open file: %s (%d, %s)\n", name.c_str(),
                   -status, os_error_text(-status));
}

void send_task(std::intptr_t, void *) {
    log_printf(LOG_DEBUG, "SYS_LOGGER: Thread started, wait for feature to be enabled\n");
    learn_host_name();
    while (enabled_severities == 0) OS_SEM_WAIT(&enabled);
    log_printf(LOG_DEBUG, "SYS_LOGGER: syslog messages enabled\n");
    log_reader *const lines = logger_attach(LOG_SYSLOG);
    if (lines == nullptr) {
        log_printf(LOG_DEBUG, "SYS_LOGGER: logger_attach(LOG_SYSLOG) returned NULL\n");
        return;
    }
    collector server;
    std::string text;
    std::array<char, 4096> piece{};
    int count = 0;
    while ((count = logger_read(lines, piece.data(), piece.size())) >= 0) {
        learn_host_name();
        text.append(piece.data(), static_cast<std::size_t>(count));
        std::string stored;
        for (std::size_t end = 0; (end = text.find('\n')) != text.npos; text.erase(0, end + 1)) {
            // The logger's own stamp stands before it.
            const std::size_t begin = text.find('<');
            if (begin >= end) continue;
            const std::string line(str_trim_right(text.substr(begin, end - begin)));
            stored += line + "\r\n";
            server.send(line);
        }
        if (!stored.empty()) store(stored);
    }
}

} // namespace

void sys_logger_printf(int priority, const char *format, ...) {
    priority = std::clamp(priority, 0, most_priority);
    if ((enabled_severities >> priority % 8 & 1) == 0) return;
    std::va_list arguments;
    va_start(arguments, format);
    std::string message = str_vprintf(format, arguments);
    va_end(arguments);
    message.resize(std::min(message.size(), longest_message));
    // A line end would begin a message of somebody's choice.
    std::ranges::replace_if(
        message, [](unsigned char each) { return each < ' ' || each == 127; }, ' ');
    std::array<char, 64> host{};
    {
        const std::lock_guard held(naming);
        host = host_name;
    }
    const std::string time = time_text(local_time_now(sys_utc_offset()), "%b %e %H:%M:%S");
    log_printf(LOG_SYSLOG, "<%d>%s %s %s\n", priority, time.c_str(), host.data(), message.c_str());
}

void syslog_client_settings_init() {
    OS_SEM_CREATE(&enabled, "SYSLOG_TX", 0);
    static const sv_definition settings[] = {
        {"syslog_enabled", SV_UNSIGNED, &enabled_severities, 4, 1, on_enable,
         "What the unit reports by syslog: bit 0 emergencies ... bit 7 debugging; 255 everything"},
        {"syslog_server", SV_STRING, server_name.data(), static_cast<int>(server_name.size()), 1,
         nullptr, "Where it goes, besides a file for each day in the folder logs"},
    };
    sv_register(SV_SYSLOG, settings);
}

void syslog_client_start() {
    create_task("SYSLOG_TX", send_task, 0, nullptr, 128 * 1024, 10);
}
