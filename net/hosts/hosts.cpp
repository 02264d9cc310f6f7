#include "net/hosts/hosts.h"

#include "platform/kernel/kernel.h"
#include "runtime/text/text.h"

#include <cstring>

#include <netdb.h>
#include <netinet/in.h>

int net_host_find(const char *name, ip_address *address) {
    if (stricmp(name, "localhost") != 0 && stricmp(name, "HOME") != 0) return -1;
    *address = {127, 0, 0, 1};
    return 0;
}

int net_resolve(const char *name, ip_address *address) {
    if (net_host_find(name, address) == 0) return 0;
    addrinfo wanted{};
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo *found = nullptr;
    const kernel::outside_kernel asking;
    const int error = getaddrinfo(name, nullptr, &wanted, &found);
    if (error != 0) return error == EAI_NODATA ? EAI_NONAME : error;
    std::memcpy(address->data(), &reinterpret_cast<sockaddr_in *>(found->ai_addr)->sin_addr,
                address->size());
    freeaddrinfo(found);
    return 0;
}
