// What the files of this module share.
#pragma once

#include "net/sockets/sockets.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace ftpserver {

// ---------------------------------------------------------------- lines

class line_reader {
  public:
    explicit line_reader(int socket) : socket_(socket) {}
    enum class outcome { line, too_long, closed, silent };
    // Without its end. The rest of a line that is too long is passed over.
    outcome next(std::string *line, int patience_ms);
    // Whether the client has gone, or asks to end what runs. Other commands wait for `next`.
    bool has_given_up();

  private:
    int socket_;
    std::string heard_;
    bool skips_ = false;
};

// ---------------------------------------------------------------- files

// Where a name of a client leads, seen from a folder: "/hdd0/a". ".." ends at the root.
std::string resolve(std::string_view folder, std::string_view name);
// A folder's content as the client wants it; false when there is no such folder.
bool list_folder(const std::string &folder, bool names_only, std::string *text);

// ---------------------------------------------------------------- the connection for data

class data_line {
  public:
    data_line(int control, const ip_address &peer) : control_(control), peer_(peer) {}
    ~data_line() { reset(); }
    data_line(const data_line &) = delete;
    data_line &operator=(const data_line &) = delete;

    // The client waits at his own port, or comes to one of ours. What comes is the address as the
    // protocol writes it, or "".
    void use_port(int port);
    std::string listen();

    bool connect(); // with the client himself and nobody else
    bool send(const void *data, std::size_t length) const;
    // What has come; 0 at its end, negative when the client went away or fell silent.
    int receive(void *buffer, std::size_t size) const;
    // The client knows from the end that he has everything.
    void finish();
    void reset();

  private:
    int control_;
    ip_address peer_;
    int port_ = 20;
    int listener_ = -1;
    int socket_ = -1;
};

} // namespace ftpserver
