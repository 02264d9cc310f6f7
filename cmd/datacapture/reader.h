// Inside the data capture: takes packets off a connection, however they were cut on their way.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

class packet_reader {
  public:
    static constexpr int forever = -1;

    packet_reader(int socket, std::size_t longest);

    // Both replace `packet` by what has come: all of it, or what there was before the peer left, or
    // before he said nothing for `patience_ms`.
    enum class outcome { whole, silence, gone };
    // Up to `longest` bytes: all of them, or up to the delimiter and with it. One that is no byte
    // ends nothing.
    outcome read(std::string &packet, int delimiter, int patience_ms = forever);
    // The next bytes, as they come, but none behind a zero byte.
    outcome read_some(std::string &packet, int patience_ms = forever);

  private:
    int receive(int patience_ms);
    outcome wait_for_more(int patience_ms);
    void take(std::string &packet, std::size_t count);

    int socket_;
    std::size_t longest_;
    std::vector<char> buffer_;
    std::string_view waiting_; // in the buffer
};
