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
    // Up to `longest` bytes: all of them, or up to one of the `ends` and with it.
    outcome read(std::string &packet, std::string_view ends, int patience_ms = forever);
    // The next bytes, as they come, but none behind an end.
    outcome read_some(std::string &packet, std::string_view ends, int patience_ms = forever);
    // Adds the zero bytes that have come behind the packet, which may be filled up with them.
    void take_filling(std::string &packet);

  private:
    int receive(int patience_ms);
    outcome wait_for_more(int patience_ms);
    void take(std::string &packet, std::size_t count);
    bool take_up_to(std::string_view ends, std::string &packet);

    int socket_;
    std::size_t longest_;
    std::vector<char> buffer_;
    std::string_view waiting_; // in the buffer
};
