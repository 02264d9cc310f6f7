#include "net/url/connection.h"

#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <utility>

#include <sys/socket.h>

namespace url {

namespace {

constexpr long longest_connect_ms = 2000;
constexpr long largest_read = 65536;
// Live pictures that a slow reader leaves with the system are late: it shall hold few of them.
constexpr int receive_window = 64512;
constexpr std::chrono::milliseconds longest_wait{60'000};

constexpr int unauthorised = 401;
constexpr int unavailable = 503;

// In a request a blank ends the path and a line end the request; what follows "#" isn't sent.
std::string encode_path(std::string_view path) {
    std::string encoded;
    for (const char each : path) {
        const auto code = static_cast<unsigned char>(each);
        if (code <= ' ' || code >= 0x7f || each == '#')
            encoded += "%" + uint_to_hex_str(code, 2);
        else
            encoded += each;
    }
    return encoded;
}

// Who calls it frees the list.
curl_slist *headers_of(const request &wanted) {
    curl_slist *headers = nullptr;
    const auto add = [&](const std::string &line) {
        headers = curl_slist_append(headers, line.c_str());
    };
    add("Accept:"); // without a value a header isn't sent
    if (wanted.keep_alive) {
        add("Connection: keep-alive");
        add("Host: " + wanted.host + ":" + std::to_string(wanted.port));
        add("Cache-Control: max-age=0");
    } else {
        add("Host:");
    }
    return headers;
}

// What a header line says when it has this name.
std::optional<std::string> header_value(std::string_view line, std::string_view name) {
    if (strnicmp(line, name, name.size()) != 0) return std::nullopt;
    return std::string(str_trim(line.substr(name.size())));
}

std::string as_log_text(std::string_view line) {
    std::string text(str_trim(line));
    std::ranges::replace_if(
        text, [](unsigned char each) { return each < ' ' || each == 0x7f; }, ' ');
    return text;
}

} // namespace

std::unique_ptr<connection> connection::make() {
    std::unique_ptr<connection> made(new connection);
    made->multi_.reset(curl_multi_init());
    made->easy_.reset(curl_easy_init());
    return made->multi_ && made->easy_ ? std::move(made) : nullptr;
}

connection::~connection() {
    end();
}

void connection::end() {
    if (state_ != state::closed) curl_multi_remove_handle(multi_.get(), easy_.get());
    state_ = state::closed;
    is_over_ = true;
    socket_ = -1;
    arrived_.clear();
    taken_ = 0;
    last_taken_ = 0;
}

// ---------------------------------------------------------------- the request

void connection::prepare(const request &wanted) {
    const auto set = [&](CURLoption option, auto value) {
        curl_easy_setopt(easy_.get(), option, value);
    };
    const std::string address = str_printf("%d.%d.%d.%d:%d", wanted.address[0], wanted.address[1],
                                           wanted.address[2], wanted.address[3], wanted.port);
    curl_easy_reset(easy_.get());
    headers_.reset(headers_of(wanted));
    set(CURLOPT_HTTPHEADER, headers_.get());
    set(CURLOPT_URL, ("http://" + address + "/" + encode_path(wanted.path)).c_str());
    set(CURLOPT_PATH_AS_IS, 1L);
    set(CURLOPT_PROTOCOLS_STR, "http");
    set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_0));
    set(CURLOPT_PROXY, ""); // whatever the environment says
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_FORBID_REUSE, 1L);
    set(CURLOPT_CONNECTTIMEOUT_MS, longest_connect_ms);
    set(CURLOPT_BUFFERSIZE, largest_read);
    if (wanted.credentials) {
        set(CURLOPT_HTTPAUTH, CURLAUTH_BASIC | CURLAUTH_DIGEST); // once the server asks
        set(CURLOPT_USERNAME, wanted.credentials->user.c_str());
        set(CURLOPT_PASSWORD, wanted.credentials->password.c_str());
    }
    receive_here();
}

void connection::receive_here() {
    const auto set = [&](CURLoption option, auto value) {
        curl_easy_setopt(easy_.get(), option, value);
    };
    set(CURLOPT_SOCKOPTDATA, this);
    set(
        CURLOPT_SOCKOPTFUNCTION, +[](void *self, curl_socket_t socket, curlsocktype) -> int {
            setsockopt(socket, SOL_SOCKET, SO_RCVBUF, &receive_window, sizeof receive_window);
            static_cast<connection *>(self)->socket_ = socket;
            return CURL_SOCKOPT_OK;
        });
    set(CURLOPT_HEADERDATA, this);
    set(
        CURLOPT_HEADERFUNCTION, +[](char *data, std::size_t, std::size_t length, void *self) {
            static_cast<connection *>(self)->on_header({data, length});
            return length;
        });
    set(CURLOPT_WRITEDATA, this);
    set(
        CURLOPT_WRITEFUNCTION, +[](char *data, std::size_t, std::size_t length, void *self) {
            auto *const reader = static_cast<connection *>(self);
            if (reader->state_ == state::open) reader->store({data, length});
            return length;
        });
}

bool connection::open(const request &wanted) {
    end();
    prepare(wanted);
    host_ = wanted.host;
    user_ = wanted.credentials ? wanted.credentials->user : "";
    challenges_ = 0;
    retry_after_.clear();
    state_ = state::asking;
    is_over_ = false;
    how_long = patience::time_out;
    curl_multi_add_handle(multi_.get(), easy_.get());
    if (wait_until([&] { return state_ != state::asking; }) && state_ == state::open) return true;
    end();
    return false;
}

// ---------------------------------------------------------------- the answer's head

void connection::on_header(std::string_view line) {
    if (state_ == state::open) return store(line);
    if (line.starts_with("HTTP/")) return on_status(line);
    if (const auto value = header_value(line, "Retry-After:")) retry_after_ = as_log_text(*value);
    if (const auto value = header_value(line, "WWW-Authenticate:"))
        log_printf(LOG_DEBUG, "URL: %s authentication requested\n",
                   as_log_text(value->substr(0, value->find(' '))).c_str());
    if (str_trim(line).empty()) on_head_end();
}

void connection::on_status(std::string_view line) {
    const std::size_t blank = line.find(' ');
    status_ =
        blank == std::string_view::npos ? 0 : std::atoi(std::string(line.substr(blank)).c_str());
    if (status_ == 200 || status_ == 204) {
        state_ = state::open;
    } else if (status_ >= 200 && status_ != unauthorised && status_ != unavailable) {
        log_printf(LOG_DEBUG, "URL: http_response = '%s'\n", as_log_text(line).c_str());
        state_ = state::refused;
    }
}

// libcurl answers the first challenge by itself.
void connection::on_head_end() {
    if (status_ == unavailable) {
        log_printf(LOG_DEBUG, "URL: service unavailable, retry after %s\n", retry_after_.c_str());
        state_ = state::refused;
    } else if (status_ == unauthorised && user_.empty()) {
        log_printf(LOG_DEBUG, "URL: No profile for %s\n", host_.c_str());
        state_ = state::refused;
    } else if (status_ == unauthorised && ++challenges_ > 1) {
        log_printf(LOG_DEBUG, "URL: %s refuses the login of %s\n", host_.c_str(), user_.c_str());
        state_ = state::refused;
    } else if (status_ == unauthorised) {
        log_printf(LOG_DEBUG, "URL: Found profile for %s, username %s\n", host_.c_str(),
                   user_.c_str());
        shutdown(socket(), SHUT_RDWR); // or libcurl waits for a page that may have no end
    }
}

// ---------------------------------------------------------------- receiving

void connection::store(std::string_view data) {
    const std::size_t direct = std::min(room_.size(), data.size());
    if (direct > 0) std::memcpy(room_.data(), data.data(), direct);
    room_ = room_.subspan(direct);
    arrived_.erase(0, taken_);
    taken_ = 0;
    arrived_ += data.substr(direct);
}

void connection::work() {
    if (is_over_) return;
    int running = 0;
    curl_multi_perform(multi_.get(), &running);
    if (running > 0) return;
    int left = 0;
    const CURLMsg *const message = curl_multi_info_read(multi_.get(), &left);
    const CURLcode result = message != nullptr ? message->data.result : CURLE_OK;
    if (state_ == state::asking && result == CURLE_OK)
        log_printf(LOG_DEBUG, "URL: Bad authstring\n");
    else if (state_ == state::asking)
        log_printf(LOG_DEBUG, "URL: connection failed to %s on sock %d (%d/%s)\n", host_.c_str(),
                   socket(), result, curl_easy_strerror(result));
    is_over_ = true;
    socket_ = -1;
}

template <typename Condition> bool connection::wait_until(Condition is_done) {
    using clock = std::chrono::steady_clock;
    using std::chrono::milliseconds;
    const clock::time_point begin = clock::now();
    const milliseconds most(os_ticks_to_ms(time_out_ticks));
    for (;;) {
        const auto waited = std::chrono::duration_cast<milliseconds>(clock::now() - begin);
        if (is_aborted_) {
            log_printf(LOG_DEBUG, "URL: Aborting read with %lld ticks remaining\n",
                       static_cast<long long>((most - waited).count() / kernel::ms_per_tick));
            return false;
        }
        work();
        if (is_done()) return true;
        if (is_over_ || how_long == patience::none) return false;
        if (how_long == patience::time_out && waited >= most) {
            log_printf(LOG_DEBUG, "URL: %s sent nothing for %lld ms\n", host_.c_str(),
                       static_cast<long long>(waited.count()));
            return false;
        }
        const milliseconds left =
            how_long == patience::time_out ? std::min(most - waited, longest_wait) : longest_wait;
        const kernel::outside_kernel waiting;
        curl_multi_poll(multi_.get(), nullptr, 0, static_cast<int>(left.count()), nullptr);
    }
}

bool connection::receive() {
    const std::size_t known = unread().size();
    return wait_until([&] { return unread().size() > known; });
}

std::size_t connection::receive_into(std::span<char> room) {
    room_ = room;
    wait_until([&] { return room_.size() < room.size(); });
    const std::size_t count = room.size() - std::exchange(room_, {}).size();
    if (count > 0) last_taken_ = room[count - 1];
    return count;
}

void connection::take(std::size_t count) {
    if (count > 0) last_taken_ = arrived_[taken_ + count - 1];
    taken_ += count;
}

bool connection::has_more() {
    if (unread().empty()) work(); // or what isn't read would pile up
    return !unread().empty() || !is_over_;
}

void connection::abort(bool now) {
    is_aborted_ = now;
    if (now) curl_multi_wakeup(multi_.get());
}

} // namespace url
