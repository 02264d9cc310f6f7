// Connections to other units, and commands to them.
#pragma once

#include "streams/unitlink/internal.h"
#include "streams/unitlink/wire.h"

#include <optional>

namespace unitlink {

// As cameras name it; a web server's port behind it doesn't count. Its absence is in the log.
std::optional<ip_address> address_of(const std::string &host);

// A connection to one of its ports; it doesn't block, and notices when the unit has died.
class unit_socket {
  public:
    unit_socket(const std::string &host, int port);
    ~unit_socket();
    unit_socket(const unit_socket &) = delete;
    unit_socket &operator=(const unit_socket &) = delete;
    int number() const { return socket_; } // -1 without a connection

  private:
    int socket_ = -1;
};

// As many bytes as there is room for; fewer when the other side stops, or is slower than that.
std::size_t read_all(int socket, std::span<std::uint8_t> into, int patience_ms);

// 0 once it has the command, and all of `answer` has come; else -1.
int ask_unit(const std::string &host, command type, std::span<const std::uint8_t> body,
             std::span<std::uint8_t> answer = {}, command_remarks remarks = {});

} // namespace unitlink
