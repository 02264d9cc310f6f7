// The console's ARP, IPROUTE and NETMEM.
#include "net/interfaces/state.h"

#include "net/ipv4/ipv4.h"
#include "platform/net/net.h"
#include "runtime/commands/commands.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <cstring>
#include <sstream>

namespace {

std::vector<std::string> words_of(const tn_session &session) {
    std::istringstream text(session.line);
    std::vector<std::string> words;
    for (std::string word; text >> word;) words.push_back(word);
    words.erase(words.begin()); // the command's own name
    return words;
}

// ---------------------------------------------------------------- ARP

std::optional<mac_address> parse_mac(const std::string &text) {
    mac_address mac{};
    char rest = 0;
    std::array<unsigned, 6> parts{};
    if (std::sscanf(text.c_str(), "%2x:%2x:%2x:%2x:%2x:%2x%c", &parts[0], &parts[1], &parts[2],
                    &parts[3], &parts[4], &parts[5], &rest) != 6)
        return std::nullopt;
    for (std::size_t i = 0; i < mac.size(); ++i) mac[i] = static_cast<std::uint8_t>(parts[i]);
    return mac;
}

void arp_show(std::FILE *out) {
    std::fprintf(out, "Destination     Gateway           Flags    Interface    Refs\r\n");
    for (const net_arp_entry &each : net_arp_list()) {
        std::string hardware;
        for (const std::uint8_t byte : each.mac) hardware += str_printf("%02X:", byte);
        std::fprintf(out, "%-15s %s%-8s %-13s%ld\r\n", ip_text(each.address).c_str(),
                     hardware.c_str(), each.is_permanent ? "UHLS" : "UHL", each.interface.c_str(),
                     static_cast<long>(each.references));
    }
}

void arp_add(std::FILE *out, const std::vector<std::string> &words) {
    if (words.size() != 3) {
        std::fprintf(out, "Not enough params: ADD <host_ip> <mac_addr>\r\n");
        return;
    }
    const auto address = ip_parse(words[1]);
    const auto mac = parse_mac(words[2]);
    if (!address || !mac)
        std::fprintf(out, "Invalid host address\r\n");
    else if (net_arp_add(*address, *mac) != 0)
        std::fprintf(out, "Failed to add ARP entry (%s)\r\n", std::strerror(os_error()));
}

void arp_delete(std::FILE *out, const std::vector<std::string> &words) {
    const auto address = words.size() == 2 ? ip_parse(words[1]) : std::nullopt;
    if (words.size() != 2)
        std::fprintf(out, "Not enough params: DEL <host_ip>\r\n");
    else if (!address)
        std::fprintf(out, "Invalid host address\r\n");
    else if (net_arp_del(*address) != 0)
        std::fprintf(out, "Failed to delete ARP entry (%s)\r\n", std::strerror(os_error()));
}

int arp(tn_session *session) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    const std::vector<std::string> words = words_of(*session);
    const std::string what = words.empty() ? "" : str_upper_copy(words[0]);
    if ((what == "SHOW" || what == "FLUSH") && words.size() > 1)
        std::fprintf(out, "Incorrect params: %s\r\n", what.c_str());
    else if (what == "SHOW")
        arp_show(out);
    else if (what == "FLUSH") {
        if (net_arp_flush() != 0)
            std::fprintf(out, "Failed to delete ARP entry (%s)\r\n", std::strerror(os_error()));
    } else if (what == "ADD")
        arp_add(out, words);
    else if (what == "DEL")
        arp_delete(out, words);
    else
        std::fprintf(out, "Usage:-\r\n"
                          "ARP SHOW - display current ARP cache\r\n"
                          "ARP FLUSH - flush current ARP cache\r\n"
                          "ARP ADD <host_ip> <mac_addr> - add a new static ARP entry\r\n"
                          "ARP DEL <host_ip> - delete an ARP entry\r\n");
    return 0;
}

// ---------------------------------------------------------------- IPROUTE

std::string flags_text(unsigned flags) {
    struct letter {
        unsigned flag;
        char shown;
    };
    constexpr letter letters[] = {{lan::ROUTE_UP, 'U'},      {lan::ROUTE_GATEWAY, 'G'},
                                  {lan::ROUTE_HOST, 'H'},    {lan::ROUTE_REJECT, '!'},
                                  {lan::ROUTE_DYNAMIC, 'D'}, {lan::ROUTE_MODIFIED, 'M'}};
    std::string text;
    for (const letter &each : letters)
        if ((flags & each.flag) != 0) text += each.shown;
    return text;
}

void route_show(std::FILE *out) {
    std::fprintf(out, "Destination     Gateway         Mask            Flags    Interface\r\n");
    for (const lan::route &each : lan::routes())
        std::fprintf(out, "%-15s %-15s %-15s %-8s %s\r\n", ip_text(each.destination).c_str(),
                     ip_text(each.gateway).c_str(), ip_text(each.netmask).c_str(),
                     flags_text(each.flags).c_str(), each.interface.c_str());
    std::fprintf(out, "Routing table flags:-\r\n"
                      "\tU - route usable                        G - destination is gateway\r\n"
                      "\tH - host entry                          ! - host or net unreachable\r\n"
                      "\tS - manually added                      D - created dynamically (by "
                      "redirect)\r\n"
                      "\tM - modified dynamically (by redirect)  C - route generated through "
                      "cloning\r\n"
                      "\tL - generated by link layer (e.g. ARP)\r\n\n");
}

void route_change(std::FILE *out, const std::vector<std::string> &words, bool adds) {
    constexpr const char *complaints[] = {"Invalid source address\r\n", "Invalid subnet\r\n",
                                          "Invalid gateway address\r\n"};
    std::array<ip_address, 3> given{};
    for (std::size_t i = 0; i < given.size(); ++i) {
        const auto address = ip_parse(words[i + 1]);
        if (!address || (i == 1 && !ip_is_netmask(*address))) {
            std::fputs(complaints[i], out);
            return;
        }
        given[i] = *address;
    }
    if ((adds ? net_route_add : net_route_del)(given[0], given[1], given[2]) != 0)
        std::fprintf(out, "Failed to %s route (%s)\r\n", adds ? "add" : "delete",
                     std::strerror(os_error()));
}

int iproute(tn_session *session) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    const std::vector<std::string> words = words_of(*session);
    const std::string what = words.empty() ? "" : str_upper_copy(words[0]);
    const bool changes = what == "ADD" || what == "DEL";
    if (what.empty())
        std::fprintf(out, "Usage:-\r\n"
                          "IPROUTE SHOW - displays the current routing table\r\n"
                          "IPROUTE ADD src subnet gateway - add a new route\r\n"
                          "IPROUTE DEL src subnet gateway - delete a route\r\n");
    else if (what != "SHOW" && !changes)
        std::fprintf(out, "Unknown command (%s)\r\n", words[0].c_str());
    else if (words.size() != (changes ? 4U : 1U))
        std::fprintf(out, "Invalid number of parameters (%zu)\r\n", words.size() - 1);
    else if (changes)
        route_change(out, words, what == "ADD");
    else
        route_show(out);
    return 0;
}

int netmem(tn_session *) {
    std::istringstream lines(lan::memory_report());
    for (std::string line; std::getline(lines, line);)
        std::fprintf(OS_THREAD_STDOUT_GET(), "%s\r\n", line.c_str());
    return 0;
}

} // namespace

namespace netmgr {

void add_commands() {
    tn_cmd_add("IPROUTE", iproute, "Add & delete routes and show routing table\r\n");
    tn_cmd_add("ARP", arp, "Add & delete ARP entries\r\n");
    tn_cmd_add("NETMEM", netmem, "Show network memory stats\r\n");
}

} // namespace netmgr
