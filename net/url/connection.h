// Inside net/url: one connection to a web server, which libcurl speaks to while somebody waits for
// an answer.
#pragma once

#include "net/sockets/sockets.h"
#include "runtime/release/release.h"

#include <atomic>
#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include <curl/curl.h>

namespace url {

struct login {
    std::string user;
    std::string password;
};

struct request {
    ip_address address{};
    int port = 80;
    std::string host; // by its name
    std::string path;
    bool keep_alive = false;
    std::optional<login> credentials; // for a server that asks
};

// For one thread at a time, but for `abort`.
class connection {
  public:
    // Null without memory or descriptors.
    static std::unique_ptr<connection> make();
    ~connection();
    connection(const connection &) = delete;
    connection &operator=(const connection &) = delete;

    // Sends the request and takes the status line. True when the server has what was asked for.
    bool open(const request &wanted);

    // What has arrived and wasn't taken yet.
    std::string_view unread() const { return std::string_view(arrived_).substr(taken_); }
    void take(std::size_t count);
    char last_taken() const { return last_taken_; }
    // Waits for more. False when the answer has ended, nothing came in time or the wait was
    // aborted.
    bool receive();
    // The same, but what comes goes into `room` first, past what is unread. The count.
    std::size_t receive_into(std::span<char> room);

    // Whether something is unread or may still come.
    bool has_more();
    int socket() const { return socket_; } // -1 without one

    // From any thread: waits end until it is taken back.
    void abort(bool now);
    bool is_aborted() const { return is_aborted_; }

    std::optional<login> own_login;
    std::atomic<int> time_out_ticks{2000}; // of one wait
    enum class patience { time_out, unlimited, none } how_long = patience::time_out;

  private:
    enum class state { closed, asking, refused, open };

    connection() = default;
    void prepare(const request &wanted);
    void receive_here();
    void end();
    void on_header(std::string_view line);
    void on_status(std::string_view line);
    void on_head_end();
    void store(std::string_view data);
    // Lets libcurl do what it can without waiting.
    void work();
    // False when it can't come about any more.
    template <typename Condition> bool wait_until(Condition is_done);

    std::unique_ptr<void, released_by<curl_multi_cleanup>> multi_;
    std::unique_ptr<void, released_by<curl_easy_cleanup>> easy_;
    std::unique_ptr<curl_slist, released_by<curl_slist_free_all>> headers_;
    state state_ = state::closed;
    bool is_over_ = true; // the server sends no more
    std::atomic<int> socket_{-1};
    std::atomic<bool> is_aborted_{false};

    std::string host_;
    std::string user_; // empty: no login is known
    int status_ = 0;
    int challenges_ = 0;
    std::string retry_after_;

    std::string arrived_;
    std::size_t taken_ = 0;
    char last_taken_ = 0;
    std::span<char> room_; // the reader's, to be filled first
};

} // namespace url
