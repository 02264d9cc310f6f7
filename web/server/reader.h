// Inside the web server: what a client sends, line by line and as a body of known length.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <string>

inline constexpr std::size_t longest_request = 32768; // of the request line, and of all headers

class request_reader {
  public:
    explicit request_reader(int socket);

    enum class outcome { complete, too_long, ended };
    // A line up to CR LF, without them. A client that sends nothing for ten seconds, or takes more
    // than a minute for all header lines, has ended.
    outcome line(std::string &text);

    // What follows may take its time.
    void begin_body() { deadline_ = std::numeric_limits<std::int64_t>::max(); }
    // The next bytes of the body: their count, or 0 at its end and when the client is gone.
    std::size_t body(char *buffer, std::size_t length);

  private:
    bool fill();

    int socket_;
    std::int64_t deadline_;
    std::array<char, 4096> buffer_;
    std::size_t begin_ = 0;
    std::size_t end_ = 0;
};
