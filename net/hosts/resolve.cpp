// Names become addresses.
#include "net/hosts/hosts.h"

#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <cstring>

#include <arpa/nameser.h>
#include <netdb.h>
#include <netinet/in.h>
#include <resolv.h>

namespace {

// The first address in an answer, which may lead there by other names.
int read_answer(std::span<const unsigned char> answer, ip_address *address) {
    ns_msg message;
    if (ns_initparse(answer.data(), static_cast<int>(answer.size()), &message) != 0)
        return EAI_FAIL;
    for (int i = 0; i < ns_msg_count(message, ns_s_an); ++i) {
        ns_rr record;
        if (ns_parserr(&message, ns_s_an, i, &record) != 0) return EAI_FAIL;
        if (ns_rr_type(record) != ns_t_a || ns_rr_rdlen(record) != address->size()) continue;
        std::memcpy(address->data(), ns_rr_rdata(record), address->size());
        return 0;
    }
    return EAI_NONAME;
}

// The unit's DNS servers, and nobody else.
int ask_for(const std::vector<ip_address> &servers, const char *name, ip_address *address) {
    struct __res_state resolver {};
    if (res_ninit(&resolver) != 0) return EAI_SYSTEM;
    resolver.retrans = 2; // seconds
    resolver.retry = 2;
    resolver.nscount = static_cast<int>(std::min<std::size_t>(servers.size(), MAXNS));
    for (int i = 0; i < resolver.nscount; ++i)
        resolver.nsaddr_list[i] = sock_place(servers[static_cast<std::size_t>(i)], NAMESERVER_PORT);
    std::array<unsigned char, 4096> answer;
    const int length = res_nquery(&resolver, name, ns_c_in, ns_t_a, answer.data(), answer.size());
    const int reason = resolver.res_h_errno;
    res_nclose(&resolver);
    if (length > 0)
        return read_answer(
            std::span(answer).first(std::min(answer.size(), static_cast<std::size_t>(length))),
            address);
    if (reason == HOST_NOT_FOUND || reason == NO_DATA) return EAI_NONAME;
    return reason == TRY_AGAIN ? EAI_AGAIN : EAI_FAIL;
}

int ask(const std::vector<ip_address> &servers, const std::string &name, ip_address *address) {
    const std::string domain = net_dns_domain();
    if (name.find('.') == std::string::npos && !domain.empty())
        if (ask_for(servers, (name + "." + domain).c_str(), address) == 0) return 0;
    return ask_for(servers, name.c_str(), address);
}

int ask_host(const char *name, ip_address *address) {
    addrinfo wanted{};
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo *found = nullptr;
    const int error = getaddrinfo(name, nullptr, &wanted, &found);
    if (error != 0) return error == EAI_NODATA ? EAI_NONAME : error;
    *address = sock_address(*reinterpret_cast<const sockaddr_in *>(found->ai_addr));
    freeaddrinfo(found);
    return 0;
}

} // namespace

int net_resolve(const char *name, ip_address *address) {
    if (net_host_find(name, address) == 0) return 0;
    if (const auto dotted = ip_parse(name)) {
        *address = *dotted;
        return 0;
    }
    const auto servers = net_dns_servers();
    const kernel::outside_kernel asking;
    return servers.empty() ? ask_host(name, address) : ask(servers, name, address);
}

std::optional<ip_address> net_look_up(const char *who, const std::string &name) {
    ip_address address{};
    const int error = net_resolve(name.c_str(), &address);
    if (error == 0) return address;
    if (error == EAI_NONAME)
        log_printf(LOG_DEBUG, "%s: Host %s not known\r\n", who, name.c_str());
    else
        log_printf(LOG_DEBUG, "%s: Error looking up host %s (%s)\r\n", who, name.c_str(),
                   gai_strerror(error));
    return std::nullopt;
}
