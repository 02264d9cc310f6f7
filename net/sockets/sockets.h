// The one door to a connection's socket: the same calls serve plain connections and those that
// speak TLS.
//
// A connection belongs to one thread at a time. Calls wait as long as they are told and no longer;
// a peer that has gone ends the wait.
#pragma once

#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

using ip_address = std::array<std::uint8_t, 4>; // in network order

// A machine's port as the system's calls name it, and the address of one.
struct sockaddr_in;
sockaddr_in sock_place(const ip_address &host, int port);
ip_address sock_address(const sockaddr_in &place);

// 0, or -1 when the peer has gone. A pair of sockets within the unit leads to a console and counts as
// a telnet connection from this machine.
int sock_getpeername(int socket, ip_address *peer);
// The unit's port to which the peer connected, as services know it; -1 when he has gone.
int sock_service_port(int socket);
// Where a service of the machine with this address listens, when nobody named a port: those of this
// machine may have moved.
int sock_port_at(const ip_address &host, int service_port);

// Waits until something has arrived or the peer is gone, however long; a cancelled thread leaves.
// Not for a socket that doesn't block: it returns at once.
void sock_await_input(int socket);

// What arrives first within `patience_ms`: the count, 0 at the end, or -1 with errno, EAGAIN when
// nothing came.
int sock_read(int socket, void *buffer, std::size_t length, int patience_ms);

// Bytes to send; they stay the caller's and are never copied here.
struct sock_block {
    const void *data = nullptr;
    std::size_t length = 0;

    sock_block() = default;
    sock_block(const void *bytes, std::size_t count) : data(bytes), length(count) {}
    template <std::convertible_to<std::string_view> Text>
    sock_block(const Text &text) : sock_block(std::string_view(text)) {}
    sock_block(std::string_view text) : data(text.data()), length(text.size()) {}
};

// Sends all blocks, in one system call when the peer keeps up. 0, or -1 when the peer has gone or
// took nothing for `patience_ms`.
[[nodiscard]] int sock_write(int socket, std::span<const sock_block> blocks, int patience_ms);

// Whether the peer has left a stream whose last piece was sent `idle_ms` ago. Some close their side
// behind the request and read on. That they are there shows only when something is sent to them, so
// they count as gone where nothing is for a while.
bool sock_has_left(int socket, std::int64_t idle_ms);

// ---------------------------------------------------------------- TLS

struct ssl_st; // OpenSSL's
struct bio_st;

// While one exists, all that goes through this module for the socket goes through the session. The
// session and the chain of BIOs that ends in it stay the caller's; the socket doesn't block.
class sock_ssl_binding {
  public:
    sock_ssl_binding(int socket, ssl_st *session, bio_st *chain);
    ~sock_ssl_binding();
    sock_ssl_binding(const sock_ssl_binding &) = delete;
    sock_ssl_binding &operator=(const sock_ssl_binding &) = delete;

    // False when all places are taken: the connection must end, or it would go on in the clear.
    explicit operator bool() const { return bound_; }

  private:
    int socket_;
    bool bound_;
};

bool sock_is_ssl(int socket);
