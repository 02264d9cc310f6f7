// The settings of connections that are dialled, and their console commands.
#include "net/modem/internal.h"

#include "board/eeprom/eeprom.h"
#include "net/hosts/hosts.h"
#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "runtime/commands/commands.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "sysvars/pending/pending.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <utility>

namespace modems {

namespace {

sv_word idle;
sv_word link_down;
ip_address address{};

// The variable goes back to 0, so that it can be set again.
void on_link_down(const sv_change &) {
    if (link_down.exchange(0) == 0) return;
    const auto all = ports().lock();
    for (int port = 0; port < port_count; ++port) {
        (*all)[static_cast<std::size_t>(port)].is_to_hang_up = true;
        wake_manager(port);
    }
}

void show(const char *variable, std::string modem_type::*field, const char *help) {
    constexpr int size = 50;
    char **const shown =
        sv_create_string_array(SV_NETWORK, variable, static_cast<int>(types().size()), size,
                               SV_NO_STORE | SV_READ_ONLY, nullptr, nullptr, help);
    for (std::size_t i = 0; shown != nullptr && i < types().size(); ++i)
        strncpy_term({shown[i], size}, types()[i].*field);
}

// The rest of the line: names may hold blanks.
std::string argument(const tn_session &session) {
    const std::string_view line = str_trim(session.line);
    return std::string(str_trim(line.substr(std::min(line.find(' '), line.size()))));
}

int dial(tn_session *session) {
    const std::string profile = argument(*session);
    tn_printf(net_ppp_dial_by_hand(profile) == 0 ? "Connected to %s\r\n"
                                                 : "No connection to %s\r\n",
              profile.c_str());
    return 0;
}

int hang_up(tn_session *session) {
    const std::string profile = argument(*session);
    const net_profile *const found = net_profile_find(profile);
    if (found == nullptr || net_ppp_hangup(found->port) != 0)
        tn_printf("No connection to %s\r\n", profile.c_str());
    return 0;
}

int list_types(tn_session *) {
    modem_table_print(OS_THREAD_STDOUT_GET());
    tn_printf("\r\n");
    return 0;
}

} // namespace

int idle_seconds() {
    return static_cast<int>(std::min<std::uint32_t>(idle, 1'000'000));
}

void show_address() {
    const std::vector<dialled_link> links = net_links();
    const auto first = std::ranges::find(links, true, &dialled_link::is_up);
    const ip_address now = first != links.end() ? first->local : ip_none;
    const sv_guard variables;
    if (std::exchange(address, now) == now) return;
    sv_mark_changed("ppp_ip");
    sv_mark_changed("ppp_ip_str");
}

void add_commands() {
    tn_cmd_add("DIAL", dial, "<profile> make a PPP connection using the specified profile\r\n");
    tn_cmd_add("HANGUP", hang_up, "<profile> hang the PPP connection on the specified profile\r\n");
    tn_cmd_add("MODEMS", list_types, "List the known modem types & config strings\r\n");
}

} // namespace modems

void modem_settings_init() {
    using namespace modems;
    constexpr int shown = SV_NO_STORE | SV_READ_ONLY;
    constexpr int in_boot_record = SV_STRING | SV_NO_STORE;
    load_types();
    auto &modem = eeprom_boot.dial_up;
    const sv_definition table[] = {
        {"ppp_idle", SV_UNSIGNED, &idle, 4, 1, nullptr,
         "Seconds without a packet after which a telephone call is ended; 0: never"},
        {"ppp_link_down", SV_UNSIGNED | SV_NO_STORE, &link_down, 4, 1, on_link_down,
         "1: ends all telephone connections"},
        {"ppp_ip", SV_IP | shown, address.data(), 4, 1, nullptr,
         "The unit's address in the telephone connection that it has"},
        {"ppp_ip_str", SV_IP_STRING | shown, address.data(), 4, 1, nullptr, "The same as text"},
        {"modem1", in_boot_record, modem[0].modem, sizeof modem[0].modem, 1, pending_store_variable,
         "Type of the modem on COM1, one of modem_codes. Empty: it's asked for; NONE: a cable"},
        {"modem2", in_boot_record, modem[1].modem, sizeof modem[1].modem, 1, pending_store_variable,
         "The same for COM2"},
        {"modem3", in_boot_record, modem[2].modem, sizeof modem[2].modem, 1, pending_store_variable,
         "Kept for COM3, which can't have one"},
    };
    sv_register(SV_NETWORK, table);
    show("modems", &modem_type::name, "The known types of modems");
    show("modem_codes", &modem_type::code, "The code of each");
    add_commands();
}
