// Datagrams a second through "/tool/udp", against a plain socket.
#include "net/udp/udp.h"

#include "fs/posix/posix.h"
#include "platform/kernel/kernel.h"
#include "tests/support/bench.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <string>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr int datagrams = 100'000;
std::array<char, 1400> data;

// Each is received before the next one is sent: none is lost, and both ways count.
template <typename Send, typename Receive> double rate(Send send, Receive receive) {
    return datagrams / bench::seconds([&] {
               for (int i = 0; i < datagrams; ++i)
                   if (send() != 1400 || receive() != 1400) std::abort();
           });
}

double plain_rate() {
    const int sender = socket(AF_INET, SOCK_DGRAM, 0);
    const int receiver = socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    auto *const generic = reinterpret_cast<sockaddr *>(&address);
    if (bind(receiver, generic, size) != 0 || getsockname(receiver, generic, &size) != 0)
        std::abort();
    sockaddr_in from{};
    const double found =
        rate([&] { return sendto(sender, data.data(), data.size(), 0, generic, size); },
             [&] {
                 socklen_t length = sizeof from;
                 return recvfrom(receiver, data.data(), data.size(), 0,
                                 reinterpret_cast<sockaddr *>(&from), &length);
             });
    close(sender);
    close(receiver);
    return found;
}

double device_rate() {
    const int receiver = posix::open("/tool/udp/0", posix::RDONLY);
    std::uint16_t port = 0;
    posix::ioctl(receiver, UDP_GET_LOCAL_PORT, &port);
    const std::string path = "/tool/udp/" + std::to_string(port) + "/127.0.0.1";
    const int sender = posix::open(path.c_str(), posix::WRONLY);
    const double found = rate([&] { return posix::write(sender, data.data(), data.size()); },
                              [&] { return posix::read(receiver, data.data(), data.size()); });
    posix::close(sender);
    posix::close(receiver);
    return found;
}

} // namespace

int main() {
    kernel::start();
    double plain = 0;
    double device = 0;
    for (int turn = 0; turn < 5; ++turn) {
        plain = std::max(plain, plain_rate());
        device = std::max(device, device_rate());
    }
    std::printf("datagrams a second: plain %.0f, device %.0f\n", plain, device);
    bench::at_least("udp_device_datagrams", device / plain, 0.8);
    std::fflush(nullptr);
    std::_Exit(0);
}
