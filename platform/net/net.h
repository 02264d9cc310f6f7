// The unit's network ports, "eth0" and "eth1", as the machine file's [network] says, and the TCP/IP
// stack below them.
//
// A port is either the host's, which shows the interface of the host's default route and refuses
// every change, or an interface of the unit's own, which it sets up itself. Any thread may call.
// Results: 0 or an errno number, EPERM for whatever would change the host's network.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace lan {

using address = std::array<std::uint8_t, 4>; // in network order
using mac = std::array<std::uint8_t, 6>;

// Takes the unit's own interfaces over, without the addresses and routes that they had.
void power_on();

// ---------------------------------------------------------------- ports

// What Linux calls the interface behind the port; "" while there is none.
std::string linux_name(std::string_view port);
bool is_own(std::string_view port);
// Whether any port is the host's.
bool shows_host();

int set_up(std::string_view port);
mac hardware(std::string_view port);
int set_mac(std::string_view port, const mac &wanted);
int get_mtu(std::string_view port, int &mtu);
int set_mtu(std::string_view port, int mtu);

bool is_up(std::string_view port);
bool has_link(std::string_view port);
// How often the link came or went, to see whether it was gone in between.
std::uint32_t link_changes(std::string_view port);

// Its state and what it counted, in lines for people.
std::string port_report(std::string_view port);

// A virtual network on an own port becomes one more port of that name.
int add_vlan(std::string_view name, std::string_view port, int id);

// The packets of one protocol that reach an own port, whether it has an address or not.
class packets {
  public:
    // An ETH_P_ number; ETH_P_ALL gives whole frames, those that leave included. The port also
    // takes what is sent to the group.
    packets(std::string_view port, int protocol, const mac &group = {});
    ~packets();
    packets(const packets &) = delete;
    packets &operator=(const packets &) = delete;
    explicit operator bool() const { return socket_ >= 0; }

    // The next one's length, or 0 when none came in time.
    std::size_t receive(std::span<std::uint8_t> packet, int patience_ms, mac *from = nullptr);
    bool send(std::span<const std::uint8_t> packet, const mac &to) const;

  private:
    int socket_ = -1;
    int interface_ = 0;
    int protocol_ = 0;
};

// An own port between two machines, whose packets the unit carries itself. It goes with the object.
class tunnel {
  public:
    // `error` is EPERM where the machine file doesn't allow it.
    tunnel(std::string_view port, const address &local, const address &remote, int mtu);
    ~tunnel();
    tunnel(const tunnel &) = delete;
    tunnel &operator=(const tunnel &) = delete;
    int error() const { return error_; }

    // The length of the next packet that wants to the other end, or 0. It doesn't wait.
    std::size_t receive(std::span<std::uint8_t> packet) const;
    bool send(std::span<const std::uint8_t> packet) const; // one that came from there

  private:
    std::string port_;
    int file_ = -1;
    int error_ = 0;
};

// ---------------------------------------------------------------- addresses

struct port_address {
    address local{};
    address netmask{};
};
// In the order in which they were given.
std::vector<port_address> addresses(std::string_view port);
int add_address(std::string_view port, const port_address &wanted, const address &broadcast);
int delete_address(std::string_view port, const address &local);

// What the host's own DHCP client or administrator gave it.
address host_gateway();
std::vector<address> host_name_servers();

// ---------------------------------------------------------------- routes and neighbours

enum route_flags : unsigned { // as Linux numbers them
    ROUTE_UP = 0x1,
    ROUTE_GATEWAY = 0x2,
    ROUTE_HOST = 0x4,
    ROUTE_DYNAMIC = 0x10,
    ROUTE_MODIFIED = 0x20,
    ROUTE_REJECT = 0x200,
};
struct route {
    address destination{};
    address netmask{};
    address gateway{};
    unsigned flags = 0;
    unsigned metric = 0;
    std::string interface; // as Linux calls it
};
std::vector<route> routes();

// Through the own port on whose network the gateway is. The unit's default route gives way to any
// other that the machine has.
int add_route(const address &destination, const address &netmask, const address &gateway);
int delete_route(const address &destination, const address &netmask, const address &gateway);
// Through the own port itself, whose other end is the only one there.
int add_route_through(std::string_view port, const address &destination, const address &netmask);
// The default routes of all own ports; ESRCH when there is none.
int delete_default_route();

struct neighbour {
    address local{};
    mac hardware{};
    bool is_permanent = false;
    std::uint32_t references = 0;
    std::string interface; // as Linux calls it
};
std::vector<neighbour> neighbours();
int add_neighbour(const address &local, const mac &hardware);
int delete_neighbour(const address &local);

// How many sockets there are and what memory they hold, in lines for people.
std::string memory_report();

} // namespace lan
