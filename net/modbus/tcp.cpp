// Over TCP: a header of seven bytes, whose last one is the equipment's address and so the message's
// first byte.
#include "net/modbus/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "net/firewall/firewall.h"
#include "net/hosts/hosts.h"
#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace modbus {

namespace {

// Owns one socket, -1 meaning none, and closes it when destroyed. It can be moved but not copied,
// so no two owners close the same number.
class socket_owner {
  public:
    socket_owner() = default;
    explicit socket_owner(int socket) : socket_(socket) {}
    socket_owner(socket_owner &&other) noexcept : socket_(std::exchange(other.socket_, -1)) {}
    socket_owner &operator=(socket_owner &&other) noexcept {
        // The old socket goes to the other side and is closed with it: `server_ = {}` closes at
        // the end of that statement, and after std::move(made) the old one goes when `made` does.
        std::swap(socket_, other.socket_);
        return *this;
    }
    ~socket_owner() {
        if (socket_ >= 0) ::close(socket_);
    }
    int get() const { return socket_; }
    explicit operator bool() const { return socket_ >= 0; }

  private:
    int socket_ = -1;
};

struct frame {
    std::uint16_t number = 0; // the answer has that of the question
    message text;
};

constexpr std::size_t header_size = 6; // before the message

// A stream may deliver a message in pieces, so this goes on until all bytes are there. Each piece
// may take up to patience_ms; a read that brings nothing ends it.
bool read_whole(int socket, std::span<std::uint8_t> bytes) {
    for (std::size_t done = 0; done < bytes.size();) {
        const int count = sock_read(socket, &bytes[done], bytes.size() - done, patience_ms);
        if (count <= 0) return false;
        done += static_cast<std::size_t>(count);
    }
    return true;
}

std::optional<frame> read_frame(int socket) {
    std::array<std::uint8_t, header_size> header{};
    if (!read_whole(socket, header)) return {};
    // Counts what follows the header, address included: a request to read registers has 6.
    const std::size_t size = bytes::load_be16(&header[4]);
    // Bytes 2 and 3 must be 0, as write_frame() leaves them. Less than 2 would lack address or
    // function, and the upper limit keeps a false length from deciding how much is allocated.
    if (bytes::load_be16(&header[2]) != 0 || size < 2 || size > longest_message) return {};
    frame found{bytes::load_be16(header.data()), message(size)};
    if (!read_whole(socket, found.text)) return {};
    return found;
}

bool write_frame(int socket, const frame &given) {
    std::array<std::uint8_t, header_size> header{};
    bytes::store_be16(header.data(), given.number);
    bytes::store_be16(&header[4], static_cast<std::uint16_t>(given.text.size()));
    const sock_block blocks[] = {{header.data(), header.size()},
                                 {given.text.data(), given.text.size()}};
    return sock_write(socket, blocks, patience_ms) == 0;
}

// How many are ready: none when nothing comes in time.
int poll_all(std::span<pollfd> sockets) {
    const kernel::outside_kernel waiting;
    // Negative on an error, so callers test for more than 0 or at most 0, not for 0 alone.
    return ::poll(sockets.data(), sockets.size(), patience_ms);
}

// Serves both roles. `server_` is the connection over which the unit asks; `listener_` and
// `clients_` are for being asked. `number_` ties answers to questions: send() counts it up and
// receive() looks for it, while wait_for_request() takes it from the request and reply() sends it
// back.
class tcp_line final : public line {
  public:
    tcp_line(std::string host, int port) : host_(std::move(host)), port_(port) {}

    bool open() override {
        const auto address = net_look_up("MODBUS", host_);
        if (!address || port_ < 1 || port_ > UINT16_MAX) return false;
        const sockaddr_in place = sock_place(*address, port_);
        socket_owner made(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        int error = 0;
        socklen_t size = sizeof error;
        pollfd ready{made.get(), POLLOUT, 0};
        // The socket doesn't block, so connect() usually reports EINPROGRESS. Once the socket can
        // be written to, the attempt is over, and SO_ERROR tells whether it succeeded. On failure
        // `made` closes the socket, and server_ stays as it was.
        if (!made ||
            (::connect(made.get(), reinterpret_cast<const sockaddr *>(&place), sizeof place) != 0 &&
             (errno != EINPROGRESS || poll_all({&ready, 1}) <= 0 ||
              ::getsockopt(made.get(), SOL_SOCKET, SO_ERROR, &error, &size) != 0 || error != 0)))
            return false;
        server_ = std::move(made);
        return true;
    }
    void close() override {
        server_ = {};
        listener_ = {};
        clients_.clear();
    }
    bool is_open() const override { return server_ || listener_; }

    bool send(const message &question) override {
        // Each question gets a new number, going from 65535 back to 0. With just a listener open
        // there is nobody to ask, and this is false.
        return server_ && write_frame(server_.get(), {++number_, question});
    }
    // Earlier ones may have come too late.
    std::optional<message> receive() override {
        constexpr int most_late = 5;
        for (int i = 0; i < most_late; ++i) {
            pollfd ready{server_.get(), POLLIN, 0};
            // Silence leaves the connection open; an answer that still comes is passed over next
            // time because its number is old.
            if (poll_all({&ready, 1}) <= 0) return {};
            auto answer = read_frame(server_.get());
            if (!answer) break;
            if (answer->number == number_) return std::move(answer->text);
        }
        // Reached after a broken frame or five with wrong numbers.
        server_ = {}; // what comes next may begin anywhere
        return {};
    }

    bool listen() override {
        constexpr int waiting_clients = 5;
        // Both are checked, since the offset may push a valid port beyond 65535.
        if (port_ < 1 || port_ + hw_port_offset() > UINT16_MAX) return false;
        socket_owner made(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        const int yes = 1;
        const sockaddr_in place = sock_place({}, port_ + hw_port_offset());
        // SO_REUSEADDR lets the port be opened again while old connections to it are still winding
        // down.
        if (!made || ::setsockopt(made.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes) != 0 ||
            ::bind(made.get(), reinterpret_cast<const sockaddr *>(&place), sizeof place) != 0 ||
            ::listen(made.get(), waiting_clients) != 0)
            return false;
        listener_ = std::move(made);
        return true;
    }

    std::optional<message> wait_for_request() override {
        if (!listener_) return {};
        // The listener is first, so client i is at i + 1.
        std::vector<pollfd> sockets{{listener_.get(), POLLIN, 0}};
        for (const socket_owner &each : clients_) sockets.push_back({each.get(), POLLIN, 0});
        if (poll_all(sockets) <= 0) return {};
        for (std::size_t i = 0; i < clients_.size(); ++i) {
            // A hang-up or an error sets revents, too; read_frame() then fails and the client is
            // dropped below.
            if (sockets[i + 1].revents == 0) continue;
            auto request = read_frame(clients_[i].get());
            // The next client has his turn the next time.
            std::rotate(clients_.begin() + static_cast<std::ptrdiff_t>(i),
                        clients_.begin() + static_cast<std::ptrdiff_t>(i) + 1, clients_.end());
            // Checked at every request, not just on connecting, so a client that the firewall has
            // since shut out is dropped. After the rotation it is the last: from A, B, C with B
            // asking comes A, C, B.
            ip_address from{};
            if (!request ||
                (sock_getpeername(clients_.back().get(), &from) == 0 && firewall_shuts_out(from))) {
                clients_.pop_back();
                return {};
            }
            number_ = request->number;
            return std::move(request->text);
        }
        // No client had anything, so it was the listener. The newcomer's request is read in a
        // later call.
        accept();
        return {};
    }

    // Goes to the last client, so it belongs after a wait_for_request() that gave a request,
    // before the next one.
    bool reply(const message &answer) override {
        return !clients_.empty() && write_frame(clients_.back().get(), {number_, answer});
    }

  private:
    void accept() {
        constexpr std::size_t most_clients = 8;
        sockaddr_in from{};
        socklen_t size = sizeof from;
        socket_owner made(::accept4(listener_.get(), reinterpret_cast<sockaddr *>(&from), &size,
                                    SOCK_CLOEXEC | SOCK_NONBLOCK));
        // The firewall is asked about the port without the offset. If it objects, `made` closes
        // the connection on return.
        if (!made || firewall_check_connection(sock_address(from), port_) != 0) return;
        // Makes room first, so there are never more than eight.
        if (clients_.size() >= most_clients) clients_.erase(clients_.begin()); // silent for longest
        // In front, which keeps the last place for the client that asked last.
        clients_.insert(clients_.begin(), std::move(made));
    }

    std::string host_;
    int port_;
    socket_owner server_, listener_;
    std::vector<socket_owner> clients_; // the last one asked last
    std::uint16_t number_ = 0;
};

} // namespace

std::unique_ptr<line> make_tcp_line(const std::string &host, int port) {
    return std::make_unique<tcp_line>(host, port);
}

} // namespace modbus
