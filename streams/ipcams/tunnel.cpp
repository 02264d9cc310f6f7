// Cameras that carry their commands and pictures inside HTTP connections: answers come with a GET
// that never ends, commands go out behind a POST, and a third connection brings the pictures.
#include "streams/ipcams/internal.h"
#include "streams/ipcams/parts.h"

#include "pictures/images/images.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <curl/curl.h>
#include <poll.h>

#include <array>
#include <initializer_list>
#include <memory>

namespace ipcams {

namespace {

constexpr std::string_view agent = "User-Agent: VVTK (ver=40)\r\n";

class channel {
  public:
    explicit channel(connection &user) : user_(user) {}

    bool open(const std::string &host) {
        easy_.reset(curl_easy_init());
        received_.clear();
        if (!easy_) return false;
        constexpr long longest_ms = 5000;
        curl_easy_setopt(easy_.get(), CURLOPT_URL, ("http://" + host + "/").c_str());
        curl_easy_setopt(easy_.get(), CURLOPT_CONNECT_ONLY, 1L);
        curl_easy_setopt(easy_.get(), CURLOPT_CONNECTTIMEOUT_MS, longest_ms);
        curl_easy_setopt(easy_.get(), CURLOPT_NOSIGNAL, 1L);
        curl_easy_setopt(easy_.get(), CURLOPT_PROXY, "");
        const kernel::outside_kernel waiting;
        const CURLcode status = curl_easy_perform(easy_.get());
        if (status != CURLE_OK)
            log_printf(LOG_DEBUG, "IPCAM_WREN_IP: cURL perform error, status %d/%s\n", status,
                       curl_easy_strerror(status));
        return status == CURLE_OK;
    }

    bool send(std::string_view text) {
        while (!text.empty()) {
            std::size_t sent = 0;
            const CURLcode status = curl_easy_send(easy_.get(), text.data(), text.size(), &sent);
            if (status == CURLE_AGAIN ? !wait(POLLOUT, 10'000) : status != CURLE_OK) return false;
            text.remove_prefix(sent);
        }
        return true;
    }

    // Waits for more. False when the camera has closed it, or sends nothing for so long.
    bool receive(int patience_ms = 10'000) {
        std::array<char, 16384> data;
        for (;;) {
            std::size_t count = 0;
            const CURLcode status = curl_easy_recv(easy_.get(), data.data(), data.size(), &count);
            if (status == CURLE_OK && count > 0) {
                received_.append(data.data(), count);
                user_.count(count);
                return true;
            }
            if (status != CURLE_AGAIN || !wait(POLLIN, patience_ms)) return false;
        }
    }

    // Answers that nobody needs. Left alone they would fill the connection, and the camera wait.
    void drop_received() {
        constexpr int most = 16; // a camera that never ends them doesn't keep its pictures away
        for (int n = 0; n < most && receive(0); ++n) received_.clear();
    }

    // The rest of the line behind the text, once it is there; what stands before it is dropped.
    std::optional<std::string> find(std::string_view text) {
        const std::size_t found = received_.find(text);
        const std::size_t end = received_.find('\n', found);
        if (found == std::string::npos || end == std::string::npos) return std::nullopt;
        const std::size_t begin = found + text.size();
        std::string rest(str_trim(std::string_view(received_).substr(begin, end - begin)));
        received_.erase(0, end + 1);
        return rest;
    }

    // Waits for the first of the texts that comes, whose number `which` becomes.
    std::optional<std::string> expect(std::initializer_list<std::string_view> texts,
                                      std::size_t *which) {
        constexpr std::size_t longest = 65536;
        do {
            *which = 0;
            for (const std::string_view each : texts) {
                if (auto rest = find(each)) return rest;
                ++*which;
            }
        } while (received_.size() < longest && receive());
        log_printf(LOG_DEBUG, "IPCAM_WREN_IP: Could not find '%.*s'\n",
                   static_cast<int>(texts.begin()->size()), texts.begin()->data());
        return std::nullopt;
    }
    std::optional<std::string> expect(std::string_view text) {
        std::size_t which = 0;
        return expect({text}, &which);
    }

    // What follows the answer's header, or the rest of it, is left.
    bool skip_header() {
        constexpr std::string_view end = "\r\n\r\n";
        constexpr std::size_t longest = 65536;
        while (received_.size() < 2 && receive()) {
        }
        if (received_.starts_with("\r\n")) {
            received_.erase(0, 2);
            return true;
        }
        do {
            const std::size_t found = received_.find(end);
            if (found == std::string::npos) continue;
            received_.erase(0, found + end.size());
            return true;
        } while (received_.size() < longest && receive());
        return false;
    }

    std::string &received() { return received_; }

  private:
    bool wait(short events, int patience_ms) {
        constexpr int step_ms = 250;
        curl_socket_t socket = CURL_SOCKET_BAD;
        curl_easy_getinfo(easy_.get(), CURLINFO_ACTIVESOCKET, &socket);
        pollfd state{.fd = socket, .events = events, .revents = 0};
        for (; patience_ms > 0 && user_.is_alive(); patience_ms -= step_ms) {
            const kernel::outside_kernel waiting;
            if (poll(&state, 1, step_ms) != 0) return true;
        }
        return false;
    }

    struct cleanup {
        void operator()(CURL *easy) const { curl_easy_cleanup(easy); }
    };
    connection &user_;
    std::unique_ptr<CURL, cleanup> easy_;
    std::string received_;
};

class tunnel {
  public:
    tunnel(connection &user, const ipcam_type &type, std::string host)
        : type_(type), host_(std::move(host)), control_(user), commands_(user), data_(user) {}

    bool open() { return open_control() && open_commands() && set_up() && open_data() && start(); }
    bool keep_alive() {
        for (channel *const each : {&control_, &commands_}) each->drop_received();
        return control_.send("KEEP_ALIVE VCM/1.0 \r\nCSeq: 1\r\nChDir: downstream\r\n\r\n");
    }
    // Nothing when there won't be any more. Valid until the next call.
    std::optional<std::span<const std::uint8_t>> next_fragment();

  private:
    std::string request(std::string_view line, std::string_view fields) const {
        return std::string(line) + " HTTP/1.0\r\n" + std::string(agent) + std::string(fields) +
               login_ + "\r\n";
    }
    bool open_control();
    bool open_commands();
    bool set_up();
    std::optional<std::string> expect_answer(std::string_view text);
    bool open_data();
    bool start();

    const ipcam_type &type_;
    const std::string host_;
    const std::string cookie_ = str_printf("%08X%08X123456", random32(), random32());
    channel control_, commands_, data_;
    std::string login_;
    std::string sid_, session_;
    std::size_t used_ = 0; // of what the data's channel holds
};

std::string number_in(std::string_view text) {
    text = str_trim(text);
    return std::string(text.substr(0, text.find_first_not_of("0123456789")));
}

bool tunnel::open_control() {
    constexpr std::string_view no_cache = "Pragma: no-cache\r\nCache-Control: no-cache\r\n";
    const std::string fields = "x-sessioncookie: " + cookie_ +
                               "\r\nAccept: application/x-vvtk-tunnelled\r\n" +
                               std::string(no_cache);
    for (const bool is_second : {false, true}) {
        if (is_second)
            login_ = "Authorization: Basic " +
                     web_base64_encode(type_.user + ":" + type_.password) + "\r\n";
        if (!control_.open(host_) || !control_.send(request("GET /cgi-bin/control.cgi", fields)))
            return false;
        std::size_t which = 0;
        const auto rest = control_.expect({"SID : ", "401 Unauthorized"}, &which);
        if (!rest) return false;
        sid_ = number_in(*rest);
        if (which == 0) return !sid_.empty();
    }
    log_printf(LOG_DEBUG, "IPCAM_WREN_IP: authentication failed\n");
    return false;
}

bool tunnel::open_commands() {
    const std::string fields = "x-sessioncookie: " + cookie_ +
                               "\r\nContent-Type: application/x-vvtk-tunnelled\r\n"
                               "Pragma: no-cache\r\nCache-Control: no-cache\r\n";
    return commands_.open(host_) && commands_.send(request("POST /cgi-bin/control.cgi", fields)) &&
           control_.expect("OPEN VCM");
}

bool tunnel::set_up() {
    return commands_.send("SETUP VCM/1.0 \r\nCSeq: 1\r\nChDir: downstream\r\nChNo: vonly\r\n"
                          "Accept: video/jpeg,video/mp4v,\r\nTransport: HTTP\r\n\r\n") &&
           control_.expect("SETUP_SYN_ACK");
}

// Its answer may come with either connection.
std::optional<std::string> tunnel::expect_answer(std::string_view text) {
    constexpr int turns = 20, turn_ms = 250;
    for (int n = 0; n < turns; ++n)
        for (channel *const each : {&data_, &control_}) {
            each->receive(turn_ms);
            if (auto rest = each->find(text)) return rest;
        }
    return std::nullopt;
}

bool tunnel::open_data() {
    if (!data_.open(host_) ||
        !data_.send(request("GET /cgi-bin/downstream.cgi?SID=" + sid_, "Accept: */*\r\n")) ||
        !expect_answer("MEDIA_CH_ACK"))
        return false;
    session_ = number_in(expect_answer("Session: ").value_or(""));
    if (session_.empty()) log_printf(LOG_DEBUG, "IPCAM_WREN_IP: Error extracting session ID\n");
    return !session_.empty();
}

bool tunnel::start() {
    return commands_.send("START_STREAM VCM/1.0\r\nSession: " + session_ +
                          "\r\nCSeq: 2\r\nChDir: downstream\r\n\r\n") &&
           control_.expect("START_STREAM_ACK") && data_.skip_header();
}

std::optional<std::span<const std::uint8_t>> tunnel::next_fragment() {
    constexpr std::size_t head = 2;
    std::string &received = data_.received();
    received.erase(0, std::exchange(used_, 0));
    for (;;) {
        const auto *const bytes = reinterpret_cast<const std::uint8_t *>(received.data());
        if (received.size() >= head) {
            const std::size_t length = bytes::load_be16(bytes);
            if (length == 0) {
                log_printf(LOG_DEBUG, "IPCAM_WREN_IP: invalid fragment length 0\n");
                return std::nullopt;
            }
            used_ = head + length;
            if (received.size() >= used_) return std::span(bytes + head, length);
        }
        if (!data_.receive()) return std::nullopt;
    }
}

} // namespace

void read_tunnel(connection &from, const ipcam_type &type, const std::string &address) {
    constexpr std::uint32_t keep_alive_ms = 10'000;
    tunnel way(from, type, address);
    if (!way.open()) {
        log_printf(LOG_DEBUG, "IPCAM(%d): ipcam_wren_ip_open() failed\n", from.camera);
        from.retry_ms = 20'000;
        return;
    }
    fragment_joiner joiner(pic_max_size());
    picture_finder finder;
    bool goes_on = true;
    std::uint32_t told = timer_get_ticks();
    while (goes_on && from.is_alive()) {
        const auto fragment = way.next_fragment();
        if (!fragment) return;
        joiner.add(*fragment, [&](std::span<const std::uint8_t> picture) {
            if (const auto found = finder.find(picture)) goes_on &= from.give(*found);
        });
        if (timer_ticks_since(told) < keep_alive_ms) continue;
        told = timer_get_ticks();
        if (!way.keep_alive()) return;
    }
}

} // namespace ipcams
