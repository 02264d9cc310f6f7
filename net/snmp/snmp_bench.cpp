// A walk of the unit's own objects, against the bare library with as many constants.
#include "net/snmp/library.h"
#include "net/snmp/snmp.h"

#include "board/systemstate/systemstate.h"
#include "fs/testing/memfs.h"
#include "platform/machine/machine.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/threads/threads.h"
#include "tests/support/bench.h"

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include <sys/wait.h>
#include <unistd.h>

extern "C" void init_vacm_vars();

namespace {

using number = unsigned long;
using numbers = std::vector<number>;

constexpr int port_offset = 31'000;
constexpr int unit_port = 161 + port_offset;
constexpr int bare_port = unit_port + 1;
const numbers root{1, 3, 6, 1, 4, 1, 47219};

void wait_for_ever(std::intptr_t, void *) {
    for (;;) OS_SLEEP(1'000'000);
}

// With as many threads as a unit has, which are most of what there is to tell.
[[noreturn]] void be_the_unit(const std::string &home) {
    if (!machine::open({home, "", port_offset})) std::abort();
    kernel::start();
    for (const char *place : {"/SAFE_UPD", "/appdrive"}) memfs::mount(place);
    memfs::the_volume().nodes["/appdrive/etc/snmp/snmpd.conf"] =
        std::make_shared<memfs::node>(memfs::node{.data = "rocommunity bench\n"});
    for (int i = 0; i < 140; ++i) create_task("waits", wait_for_ever, 0, nullptr, 16 * 1024, 11);
    set_system_up_state(SYSTEM_UP);
    snmp_start();
    for (;;) pause();
}

[[noreturn]] void be_bare(const std::vector<numbers> &names) {
    static long constant = 42;
    set_persistent_directory("/nowhere");
    for (const int each : {NETSNMP_DS_LIB_DONT_READ_CONFIGS, NETSNMP_DS_LIB_DONT_PERSIST_STATE})
        netsnmp_ds_set_boolean(NETSNMP_DS_LIBRARY_ID, each, 1);
    netsnmp_ds_set_boolean(NETSNMP_DS_APPLICATION_ID,
                           NETSNMP_DS_AGENT_DONT_LOG_TCPWRAPPERS_CONNECTS, 1);
    init_agent("bare");
    init_vacm_vars();
    for (const numbers &each : names)
        netsnmp_register_read_only_long_instance("constant", each.data(), each.size(), &constant,
                                                 nullptr);
    std::string right = "rocommunity bench";
    netsnmp_config_remember(right.data());
    init_snmp("bare");
    const std::string place = "udp:127.0.0.1:" + std::to_string(bare_port);
    netsnmp_register_agent_nsap(netsnmp_transport_open_server("bare", place.c_str()));
    for (;;) agent_check_and_process(1);
}

template <typename Work> pid_t in_process(Work work) {
    const pid_t child = fork();
    if (child == 0) work();
    return child;
}

// All names below the root; none while nobody answers.
std::vector<numbers> walk(int port) {
    std::string place = "udp:127.0.0.1:" + std::to_string(port);
    std::string community = "bench";
    netsnmp_session settings;
    snmp_sess_init(&settings);
    settings.version = SNMP_VERSION_2c;
    settings.peername = place.data();
    settings.community = reinterpret_cast<u_char *>(community.data());
    settings.community_len = community.size();
    settings.timeout = 500'000;
    void *const session = snmp_sess_open(&settings);
    std::vector<numbers> names;
    for (numbers at = root;;) {
        netsnmp_pdu *const question = snmp_pdu_create(SNMP_MSG_GETNEXT);
        snmp_add_null_var(question, at.data(), at.size());
        netsnmp_pdu *answer = nullptr;
        if (snmp_sess_synch_response(session, question, &answer) != STAT_SUCCESS) break;
        const auto *const found = answer->variables;
        at.assign(found->name, found->name + found->name_length);
        const bool is_over = found->type == SNMP_ENDOFMIBVIEW || at.size() <= root.size() ||
                             !std::equal(root.begin(), root.end(), at.begin());
        snmp_free_pdu(answer);
        if (is_over) break;
        names.push_back(at);
    }
    snmp_sess_close(session);
    return names;
}

std::vector<numbers> first_walk(int port) {
    for (int attempt = 0; attempt < 20; ++attempt)
        if (std::vector<numbers> names = walk(port); !names.empty()) return names;
    std::abort();
}

} // namespace

int main() {
    setenv("MIBS", "", 1);
    std::string home = (std::filesystem::temp_directory_path() / "karto-XXXXXX").string();
    if (mkdtemp(home.data()) == nullptr) std::abort();
    const pid_t unit = in_process([&] { be_the_unit(home); });
    const std::vector<numbers> names = first_walk(unit_port);
    const pid_t bare = in_process([&] { be_bare(names); });
    if (first_walk(bare_port).size() != names.size()) std::abort();
    const double own = bench::best_seconds(20, [] { walk(unit_port); });
    const double plain = bench::best_seconds(20, [] { walk(bare_port); });
    std::printf("%zu objects: the unit %.1f ms, the bare library %.1f ms\n", names.size(),
                own * 1000, plain * 1000);
    bench::at_most("snmp_walk", own / plain, 2);
    for (const pid_t each : {unit, bare}) {
        kill(each, SIGKILL);
        waitpid(each, nullptr, 0);
    }
    std::filesystem::remove_all(home);
}
