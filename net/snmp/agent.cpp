// "SNMP": sets the agent library up, and answers.
//
// The library knows files of the machine below only. So it gets its lines from the unit's drives,
// and what it writes into a folder of its own is brought there.
#include "net/snmp/agent.h"
#include "net/snmp/library.h"
#include "net/snmp/snmp.h"

#include "board/hwconfig/hwconfig.h"
#include "board/systemstate/systemstate.h"
#include "net/firewall/firewall.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <optional>
#include <set>

extern "C" {
void init_sysORTable();
void init_interface();
void init_ifTable();
void init_ifXTable();
void init_ip();
void init_icmp();
void init_tcp();
void init_udp();
void init_dot3StatsTable();
void init_snmp_mib();
void init_snmpEngine();
void init_usmStats();
void init_usmUser();
void init_vacm_vars();
}

namespace snmp {

namespace {

constexpr char application[] = "snmpd";
constexpr int snmp_port = 161;

std::atomic<bool> ready{false};

// ---------------------------------------------------------------- messages

bool is_quiet = false;

// Texts may hold what strangers have sent.
int log_message(int, int, void *message, void *) {
    const auto &own = *static_cast<const snmp_log_message *>(message);
    constexpr int notes = 5; // and news, of each file that it makes
    if (is_quiet || own.priority == notes || own.priority == notes + 1) return 0;
    std::string text = own.msg;
    while (!text.empty() && text.back() == '\n') text.pop_back();
    std::ranges::replace_if(
        text, [](unsigned char c) { return c < ' ' || c == 127; }, ' ');
    constexpr int errors = 3;
    log_printf(own.priority <= errors ? LOG_ERROR : LOG_DEBUG, "SNMP: %s\n", text.c_str());
    return 0;
}

void direct_messages() {
    snmp_disable_stderrlog();
    // All others would also tell communities.
    std::string tokens = "snmp_agent,handler";
    debug_register_tokens(tokens.data());
    snmp_register_callback(SNMP_CALLBACK_LIBRARY, SNMP_CALLBACK_LOGGING, log_message, nullptr);
    snmp_enable_calllog();
}

// ---------------------------------------------------------------- what the agent remembers

// It is there only while the library writes, for its lines hold keys.
std::string library_folder;

void make_library_folder() {
    if (!library_folder.empty()) return;
    std::string name = (std::filesystem::temp_directory_path() / "snmp-XXXXXX").string();
    if (mkdtemp(name.data()) == nullptr) return;
    library_folder = name;
    set_persistent_directory(name.c_str());
    set_configuration_directory(name.c_str());
}

void remove_library_folder() {
    std::error_code ignored;
    if (!library_folder.empty()) std::filesystem::remove_all(library_folder, ignored);
    library_folder.clear();
    set_persistent_directory("/dev/null"); // or it would make the folder anew, for a heading
}

std::vector<std::string> written_by_library() {
    std::vector<std::string> lines;
    std::ifstream file(library_folder + "/" + application + ".conf");
    for (std::string line; std::getline(file, line);)
        if (!line.empty() && line.front() != '#') lines.push_back(std::move(line));
    return lines;
}

std::atomic<bool> has_changed{false};

int library_stores(int, int, void *, void *) {
    make_library_folder();
    has_changed = true;
    return 0;
}

// Whatever a station may set, its users above all, must be there after a power cut.
int rights_checked(int, int, void *asked, void *) {
    const auto &own = *static_cast<const view_parameters *>(asked);
    if (own.errorcode == 0 && own.pdu != nullptr && own.pdu->command == SNMP_MSG_SET)
        has_changed = true;
    return 0;
}

// A card that was taken out may come back.
std::optional<std::uint32_t> next_try; // to store what couldn't be stored

void keep_state() {
    constexpr std::uint32_t pause_ms = 10'000;
    is_quiet = true;
    snmp_store_if_needed();
    is_quiet = false;
    const bool is_due = next_try && timer_deadline_passed(*next_try);
    if (!has_changed.exchange(false) && !is_due) return;
    make_library_folder();
    snmp_store(application);
    has_changed = false;
    std::vector<std::string> lines = written_by_library();
    remove_library_folder();
    const std::vector<std::string> own = system_state();
    lines.insert(lines.end(), own.begin(), own.end());
    const bool is_stored = store_state(lines);
    if (is_stored == next_try.has_value()) // news
        log_printf(LOG_ERROR, "SNMP: users and engine %s\n",
                   is_stored ? "are stored" : "can't be stored");
    if (is_stored)
        next_try.reset();
    else
        next_try = timer_deadline(pause_ms);
}

// ---------------------------------------------------------------- the door

int (*receive)(netsnmp_transport *, void *, int, void **, int *) = nullptr;

bool may_ask(const void *sender) {
    const auto &address = static_cast<const netsnmp_indexed_addr_pair *>(sender)->remote_addr.sin;
    const ip_address peer = sock_address(address);
    return firewall_check_ip(peer) == 0 &&
           firewall_check_port(snmp_port, firewall_first_group, peer) == 0;
}

int receive_from_permitted(netsnmp_transport *transport, void *buffer, int size, void **sender,
                           int *sender_length) {
    const int length = receive(transport, buffer, size, sender, sender_length);
    if (length < 0 || *sender == nullptr || may_ask(*sender)) return length;
    std::free(*sender);
    *sender = nullptr;
    *sender_length = 0;
    return -1;
}

bool open_door() {
    const os_mutex_guard alone(library_lock);
    const std::string place = "udp:0.0.0.0:" + std::to_string(snmp_port + hw_port_offset());
    netsnmp_transport *const transport = netsnmp_transport_open_server(application, place.c_str());
    if (transport == nullptr) return false;
    receive = transport->f_recv;
    transport->f_recv = receive_from_permitted;
    return netsnmp_register_agent_nsap(transport) != 0;
}

// ---------------------------------------------------------------- set-up

void hand_over(const std::vector<std::string> &lines) {
    for (std::string line : lines) netsnmp_config_remember(line.data());
}

void set_library_up() {
    direct_messages();
    make_library_folder();
    for (const int each : {NETSNMP_DS_LIB_DONT_READ_CONFIGS, NETSNMP_DS_LIB_ALARM_DONT_USE_SIG})
        netsnmp_ds_set_boolean(NETSNMP_DS_LIBRARY_ID, each, 1);
    for (const int each :
         {NETSNMP_DS_AGENT_DISABLE_PERL, NETSNMP_DS_AGENT_DONT_LOG_TCPWRAPPERS_CONNECTS})
        netsnmp_ds_set_boolean(NETSNMP_DS_APPLICATION_ID, each, 1);
    constexpr int first = -1; // before those that write
    netsnmp_register_callback(SNMP_CALLBACK_LIBRARY, SNMP_CALLBACK_STORE_DATA, library_stores,
                              nullptr, first);
    netsnmp_register_callback(SNMP_CALLBACK_APPLICATION, SNMPD_CALLBACK_ACM_CHECK, rights_checked,
                              nullptr, NETSNMP_CALLBACK_LOWEST_PRIORITY);
    init_agent(application);
}

// The library's objects of interfaces would switch those of the machine below, which is others'
// business. Its tables are complete only once it has read its lines.
void keep_machine_from_being_set() {
    const numbers standard{1, 3, 6, 1, 2, 1};
    constexpr number own[] = {1, 11}; // the unit's name, and SNMP itself
    std::set<const netsnmp_handler_registration *> seen;
    for (auto *each = netsnmp_subtree_find_first(""); each != nullptr; each = each->next) {
        const std::span name(each->name_a, each->namelen);
        if (each->reginfo != nullptr && name.size() > standard.size() &&
            std::equal(standard.begin(), standard.end(), name.begin()) &&
            std::ranges::count(own, name[standard.size()]) == 0 &&
            seen.insert(each->reginfo).second)
            netsnmp_inject_handler(each->reginfo, netsnmp_get_read_only_handler());
    }
}

void register_objects() {
    init_sysORTable();
    const numbers entities{1, 3, 6, 1, 6, 3, 1};
    register_sysORTable(const_cast<number *>(entities.data()), entities.size(),
                        "The MIB module for SNMPv2 entities");
    init_interface();
    init_ifTable();
    init_ifXTable();
    init_ip();
    init_icmp();
    init_tcp();
    init_udp();
    init_dot3StatsTable();
    init_snmp_mib();
    init_snmpEngine();
    init_usmStats();
    init_usmUser();
    init_vacm_vars();
    for (const auto groups : {system_groups, unit_groups, site_groups, disk_groups, lldp_groups})
        for (const group &each : groups()) register_group(each);
}

// Users are kept with their keys, and what the operator writes today counts more. The lines of
// stations that want to hear of the start are left over.
std::vector<std::string> read_lines() {
    system_take_name();
    for (const config_token &each : system_tokens())
        snmpd_register_config_handler(
            each.name,
            [](const char *token, char *argument) {
                for (const config_token &known : system_tokens())
                    if (stricmp(known.name, token) == 0) known.parse(token, argument);
            },
            nullptr, each.help);
    hand_over({"mibs :", "authtrapenable 1"}); // numbers need no names
    hand_over(read_state());
    std::vector<std::string> configuration = read_configuration();
    const auto stations =
        std::ranges::stable_partition(configuration, std::not_fn(is_for_stations));
    hand_over({configuration.begin(), stations.begin()});
    is_quiet = configuration.empty(); // the library would tell at length
    if (is_quiet) log_printf(LOG_DEBUG, "SNMP: nobody may ask, there is no snmpd.conf\n");
    init_snmp(application);
    is_quiet = false;
    keep_machine_from_being_set();
    return {stations.begin(), stations.end()};
}

void serve_once() {
    int files = 0;
    netsnmp_large_fd_set wanted;
    netsnmp_large_fd_set_init(&wanted, FD_SETSIZE);
    timeval patience{1, 0};
    int waits_for_ever = 0;
    {
        const os_mutex_guard alone(library_lock);
        snmp_select_info2(&files, &wanted, &patience, &waits_for_ever);
    }
    int count = 0;
    {
        const kernel::outside_kernel waiting;
        count = netsnmp_large_fd_set_select(files, &wanted, nullptr, nullptr, &patience);
    }
    {
        const os_mutex_guard alone(library_lock);
        if (count > 0)
            snmp_read2(&wanted);
        else
            snmp_timeout();
        netsnmp_large_fd_set_cleanup(&wanted);
        run_alarms();
        netsnmp_check_outstanding_agent_requests();
        keep_state();
    }
    kernel::thread_test_cancel();
}

void serve(std::intptr_t, void *) {
    // Without the lines on the drive nobody could ask, and the unit would count as another one.
    while (system_up_state() == SYSTEM_STARTING || !has_drive())
        OS_SLEEP(os_ticks_per_second() / 10);
    set_library_up();
    register_objects();
    const std::vector<std::string> stations = read_lines();
    has_changed = true; // it began once more, which stations must be able to tell
    keep_state();
    ready = true;
    while (!open_door()) {
        log_printf(LOG_ERROR, "SNMP: port %d can't be had\n", snmp_port + hw_port_offset());
        OS_SLEEP(60 * os_ticks_per_second());
    }
    log_printf(LOG_DEBUG, "SNMP: the unit answers on port %d\n", snmp_port + hw_port_offset());
    tell_stations(stations);
    for (;;) serve_once();
}

} // namespace

os_mutex library_lock("SNMP");

std::int64_t agent_uptime() {
    return static_cast<std::int64_t>(netsnmp_get_agent_uptime());
}

void state_has_changed() {
    has_changed = true;
}

bool debugging() {
    return snmp_get_do_debugging() != 0;
}

void set_debugging(bool on) {
    snmp_set_do_debugging(on ? 1 : 0);
}

bool is_ready() {
    return ready;
}

} // namespace snmp

void snmp_start() {
    constexpr std::size_t stack_size = 512 * 1024;
    constexpr int priority = 11;
    if (create_task("SNMP", snmp::serve, 0, nullptr, stack_size, priority) == nullptr)
        log_printf(LOG_ERROR, "SNMP: no thread\n");
}
