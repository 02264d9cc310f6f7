#include "net/lldp/lldp.h"

#include "board/hwconfig/hwconfig.h"
#include "fs/posix/posix.h"
#include "net/ipv4/ipv4.h"
#include "net/lldp/frames.h"
#include "net/syslog/syslog.h"
#include "platform/kernel/kernel.h"
#include "platform/net/net.h"
#include "runtime/commands/commands.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>

namespace {

enum mode_bits : std::uint32_t { SENDS = 1, RECEIVES = 2 };

sv_word mode{0};
char interface_name[16] = "eth0";
char debug_level[16];
sv_word fast_start{60};
sv_word interval{30};
sv_word frames_sent{0};
sv_word loopback{0};
sv_word to_syslog{0};

kernel::semaphore has_changed{0};

os_guarded<lldp::neighbours> &known() {
    static os_guarded<lldp::neighbours> only("LLDP");
    return only;
}

std::string chosen_port() {
    const sv_guard reading;
    return interface_name;
}

bool tells_all() {
    const sv_guard reading;
    return debug_level[0] != '\0' && debug_level[0] != '0';
}

void tell(const std::string &text) {
    constexpr int to_be_seen = 1;
    if (to_syslog == 1)
        sys_logger_printf(to_be_seen, "%s", text.c_str());
    else
        log_printf(LOG_DEBUG, "LLDP_DEBUG: %s\n", text.c_str());
}

std::string sender_of(std::span<const std::uint8_t> frame) {
    const auto heard = lldp::read_frame(frame);
    if (!heard) return "nobody (a broken frame)";
    return lldp::chassis_text(heard->neighbour) + " (" +
           lldp::printable(heard->neighbour.system_name) + ")";
}

// ---------------------------------------------------------------- an open port

constexpr int look_ms = 1000; // for cables and settings that changed

class agent {
  public:
    explicit agent(const std::string &name)
        : name_(name), line_(name, lldp::protocol, lldp::group), changes_(lan::link_changes(name)) {
    }
    ~agent() {
        if (is_announced_ && is_same_cable()) send(0);
        known().lock()->forget_all(kernel::now_ms());
    }
    agent(const agent &) = delete;
    agent &operator=(const agent &) = delete;

    // Until it's switched off, or the cable or the port is another one.
    void run() {
        while (is_current()) {
            const std::int64_t until = kernel::now_ms() + look_ms;
            for (std::int64_t left = look_ms; left > 0; left = until - kernel::now_ms())
                listen(static_cast<int>(left));
            known().lock()->forget_old(kernel::now_ms());
        }
    }

  private:
    bool is_same_cable() const {
        return lan::has_link(name_) && lan::link_changes(name_) == changes_;
    }

    bool is_current() {
        if (!line_ || mode == 0 || chosen_port() != name_ || !is_same_cable()) return false;
        if ((mode & RECEIVES) == 0) known().lock()->forget_all(kernel::now_ms());
        if ((mode & SENDS) != 0)
            announce();
        else if (is_announced_)
            is_announced_ = !send(0);
        return true;
    }

    void listen(int patience_ms) {
        std::array<std::uint8_t, 9216> frame;
        const std::size_t length = line_.receive(frame, patience_ms);
        if (length == 0 || (mode & RECEIVES) == 0) return;
        known().lock()->hear(std::span(frame).first(length), kernel::now_ms());
        if (tells_all()) tell(name_ + " hears " + sender_of(std::span(frame).first(length)));
    }

    // A switch that has just learnt of the cable hears of the unit at once, and often at first.
    void announce() {
        const std::int64_t pause = frames_sent < fast_start ? 0 : lldp_interval() * 1000;
        if (is_announced_ && kernel::now_ms() - announced_at_ < pause) return;
        constexpr int frames_that_may_be_lost = 4;
        if (!send(std::min(lldp_interval() * frames_that_may_be_lost, 65535))) return;
        is_announced_ = true;
        announced_at_ = kernel::now_ms();
        ++frames_sent;
        ++known().lock()->port.frames_sent;
    }

    bool send(int seconds) {
        lldp::identity own;
        own.mac = lan::hardware(name_);
        own.port = name_;
        own.system_name = lldp_system_name();
        own.system_description = lldp_system_description();
        net_if_addr_get(name_.c_str(), &own.address);
        own.seconds = seconds;
        const bool is_sent = line_.send(lldp::make_frame(own), lldp::group);
        if (tells_all()) tell(name_ + (is_sent ? " sends a frame" : " can't send"));
        return is_sent;
    }

    const std::string name_;
    lan::packets line_;
    const std::uint32_t changes_;
    bool is_announced_ = false;
    std::int64_t announced_at_ = 0;
};

void lldp_task(std::intptr_t, void *) {
    for (;;) {
        if (mode == 0) {
            has_changed.wait();
            continue;
        }
        const std::string name = chosen_port();
        if (lan::is_own(name) && lan::has_link(name)) {
            log_printf(LOG_DEBUG, "LLDP: starting LLDP on %s\n", name.c_str());
            agent(name).run();
            log_printf(LOG_DEBUG, "LLDP: shutting down LLDP on %s\n", name.c_str());
        }
        has_changed.wait(look_ms);
    }
}

// ---------------------------------------------------------------- the console's list

std::string neighbour_list(const lldp_neighbour &neighbour) {
    std::string text;
    const auto add = [&](const char *name, const std::string &value) {
        if (!value.empty()) text += str_printf("\t%s: \t%s\r\n", name, value.c_str());
    };
    add("Chassis ID", lldp::chassis_text(neighbour));
    add("Port ID", lldp::port_text(neighbour));
    add("Port Description", lldp::printable(neighbour.port_description));
    add("System Name", lldp::printable(neighbour.system_name));
    add("System Description", lldp::printable(neighbour.system_description));
    add("System Capabilities", str_printf("0x%04X, enabled 0x%04X", neighbour.capabilities,
                                          neighbour.enabled_capabilities));
    for (const lldp_neighbour::address &each : neighbour.addresses)
        add("Management Address", lldp::address_text(each));
    return text;
}

int list_neighbours(tn_session *session) {
    std::string text = "\nOpenLLDP Neighbor Info: \r\n\n";
    for (const lldp_port &port : lldp_ports()) {
        text += str_printf("Interface '%s' has %zu LLDP Neighbors: \r\n\n", port.name.c_str(),
                           port.neighbours.size());
        for (std::size_t i = 0; i < port.neighbours.size(); ++i)
            text += str_printf("Neighbor %zu:\r\n", i + 1) + neighbour_list(port.neighbours[i]) +
                    "\r\n";
    }
    std::array<char, 132> path{};
    if (std::sscanf(session->line, "%*s %131s", path.data()) != 1) {
        tn_printf("%s", text.c_str());
        return 0;
    }
    std::FILE *file = posix::fopen(path.data(), "w+");
    const bool is_written =
        file != nullptr && std::fwrite(text.data(), 1, text.size(), file) == text.size();
    const bool is_closed = file != nullptr && std::fclose(file) == 0;
    tn_printf(is_written && is_closed ? "Listed LLDP neighbours to %s\r\n"
                                      : "%s can't be written\r\n",
              path.data());
    return 0;
}

} // namespace

void lldp_settings_init() {
    const sv_callback note = [](const sv_change &) { has_changed.post(); };
    const sv_definition table[] = {
        {"lldp_mode", SV_UNSIGNED, &mode, 4, 1, note,
         "1: tells the switch who the unit is; 2: learns what is at the other end; 3: both"},
        {"lldp_iface", SV_STRING, interface_name, sizeof interface_name, 1, note,
         "The port that speaks LLDP"},
        {"lldp_ttr", SV_UNSIGNED, &interval, 4, 1, nullptr, "Seconds between two frames"},
        {"lldp_fast_start", SV_UNSIGNED, &fast_start, 4, 1, nullptr,
         "So many frames go out every second after the start"},
        {"lldp_tx_count", SV_UNSIGNED | SV_READ_ONLY, &frames_sent, 4, 1, nullptr,
         "Frames sent since the start"},
        {"lldp_debug", SV_STRING, debug_level, sizeof debug_level, 1, nullptr,
         "1: tells of each frame in the log"},
        {"lldp_syslog", SV_UNSIGNED, &to_syslog, 4, 1, nullptr,
         "1: what `lldp_debug` tells goes to the syslog server instead"},
        {"lldp_lo0", SV_UNSIGNED | SV_NOT_BUILT, &loopback, 4, 1, nullptr,
         "1: on the loopback, too"},
    };
    sv_register(SV_NETWORK, table);
    tn_cmd_add("LLDP", list_neighbours, "List LLDP neighbours\r\n");
}

void lldp_start() {
    constexpr int priority = 11;
    if (create_task("lldp", lldp_task, 0, nullptr, 16 * 1024, priority) == nullptr)
        log_printf(LOG_ERROR, "LLDP: no thread, LLDP stays off\n");
}

std::vector<lldp_port> lldp_ports() {
    const std::string name = chosen_port();
    if (!lan::is_own(name)) return {};
    lldp_port port = known().lock()->port;
    port.name = name;
    port.number = 1;
    port.mac = lan::hardware(name);
    net_if_addr_get(name.c_str(), &port.address);
    port.sends = (mode & SENDS) != 0;
    port.receives = (mode & RECEIVES) != 0;
    return {std::move(port)};
}

lldp_totals lldp_get_totals() {
    return known().lock()->totals;
}

std::string lldp_system_name() {
    std::array<char, 256> name{};
    net_hostname_get(name.data(), name.size());
    return name.data();
}

std::string lldp_system_description() {
    return hw_config.display_name + " " + hw_config.version;
}

int lldp_interval() {
    constexpr std::uint32_t longest = 32768;
    return static_cast<int>(std::clamp(interval.load(), std::uint32_t{1}, longest));
}

void lldp_set_interval(int seconds) {
    set_sysvar_changed("lldp_ttr", std::to_string(seconds).c_str());
}
