#include "streams/rtspclient/rtspclient.h"

#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/release/release.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "streams/rtp/rtp.h"

#include <array>
#include <chrono>
#include <memory>
#include <optional>

#include <curl/curl.h>
#include <poll.h>
#include <sys/socket.h>

using rtsp_client::control_url;
using rtsp_client::description;

namespace {

constexpr long patience_s = 20;
constexpr std::uint32_t longest_silence = 20'000;
constexpr std::uint32_t sign_of_life = 20'000;

// What the camera says, in headers and bodies; a hostile one doesn't fill the memory.
std::size_t collect(char *data, std::size_t size, std::size_t count, void *into) {
    constexpr std::size_t longest = 16 * 1024;
    auto &text = *static_cast<std::string *>(into);
    if (text.size() + size * count > longest) return 0;
    text.append(data, size * count);
    return size * count;
}

class session {
  public:
    session(const rtsp_wish &wish, const rtsp_events &events)
        : wish_(wish), events_(events), curl_(curl_easy_init()) {}

    rtsp_end run() {
        if (curl_ == nullptr) return rtsp_end::no_answer;
        prepare();
        if (const auto end = ask(CURL_RTSPREQ_OPTIONS, wish_.url)) return *end;
        if (const auto end = ask(CURL_RTSPREQ_DESCRIBE, wish_.url)) return *end;
        const description video = rtsp_client::parse_description(body_);
        if (video.payload_type < 0) return rtsp_end::no_video;
        const std::string transport = wish_.by_tcp ? "RTP/AVP/TCP;unicast;interleaved=0-1"
                                                   : str_printf("RTP/AVP;unicast;client_port=%d-%d",
                                                                ports_.first, ports_.first + 1);
        curl_easy_setopt(curl_.get(), CURLOPT_RTSP_TRANSPORT, transport.c_str());
        if (const auto end = ask(CURL_RTSPREQ_SETUP, control_url(base_url(), video.control)))
            return *end;
        receiver_.emplace(rtp_receiver::stream{video.codec, video.payload_type, video.begin},
                          [&](const rtp_picture &picture) {
                              last_picture_ = timer_get_ticks();
                              events_.picture(video.codec, picture);
                          });
        find_source();
        curl_easy_setopt(curl_.get(), CURLOPT_RANGE, "npt=0.000-");
        if (const auto end = ask(CURL_RTSPREQ_PLAY, base_url())) return *end;
        curl_easy_setopt(curl_.get(), CURLOPT_RANGE, nullptr);
        last_picture_ = timer_get_ticks();
        const rtsp_end end = wish_.by_tcp ? receive_by_tcp() : receive_by_udp();
        ask(CURL_RTSPREQ_TEARDOWN, base_url());
        return end;
    }

  private:
    void prepare() {
        CURL *const curl = curl_.get();
        curl_easy_setopt(curl, CURLOPT_URL, wish_.url.c_str());
        curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "rtsp");
        curl_easy_setopt(curl, CURLOPT_PROXY, "");
        curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
        curl_easy_setopt(curl, CURLOPT_TIMEOUT, patience_s);
        curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, patience_s);
        curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, collect);
        curl_easy_setopt(curl, CURLOPT_WRITEDATA, &body_);
        curl_easy_setopt(curl, CURLOPT_HEADERFUNCTION, collect);
        curl_easy_setopt(curl, CURLOPT_HEADERDATA, &header_);
        curl_easy_setopt(curl, CURLOPT_INTERLEAVEFUNCTION, take_interleaved);
        curl_easy_setopt(curl, CURLOPT_INTERLEAVEDATA, this);
        if (wish_.user.empty()) return;
        curl_easy_setopt(curl, CURLOPT_HTTPAUTH, CURLAUTH_BASIC | CURLAUTH_DIGEST);
        curl_easy_setopt(curl, CURLOPT_USERNAME, wish_.user.c_str());
        curl_easy_setopt(curl, CURLOPT_PASSWORD, wish_.password.c_str());
    }

    // Why it failed, or nothing.
    std::optional<rtsp_end> ask(long request, const std::string &url) {
        header_.clear();
        body_.clear();
        curl_easy_setopt(curl_.get(), CURLOPT_RTSP_STREAM_URI, url.c_str());
        curl_easy_setopt(curl_.get(), CURLOPT_RTSP_REQUEST, request);
        CURLcode result = CURLE_OK;
        {
            const kernel::outside_kernel others_need_not_wait;
            result = curl_easy_perform(curl_.get());
        }
        long status = 0;
        curl_easy_getinfo(curl_.get(), CURLINFO_RESPONSE_CODE, &status);
        if (result != CURLE_OK) {
            log_printf(LOG_DEBUG, "IPCAM_STREAMS: cURL perform error, status %d/%s\n", result,
                       curl_easy_strerror(result));
            return rtsp_end::no_answer;
        }
        if (status == 401) return rtsp_end::no_login;
        if (status != 200) return rtsp_end::no_video;
        return {};
    }

    // The camera may want to be called by another name than it was asked by.
    std::string base_url() {
        if (!base_.empty()) return base_;
        const std::string name = field("content-base");
        base_ = str_lower_copy(name).starts_with("rtsp://") ? name : wish_.url;
        return base_;
    }
    std::string field(std::string_view name) const {
        const std::size_t at = str_lower_copy(header_).find("\n" + std::string(name) + ":");
        if (at == std::string::npos) return {};
        const std::size_t begin = at + name.size() + 2;
        return std::string(str_trim(header_.substr(begin, header_.find('\r', begin) - begin)));
    }

    // Some cameras don't name it: then the first packet does.
    void find_source() {
        const std::string transport = str_lower_copy(field("transport"));
        const std::size_t at = transport.find("ssrc=");
        if (at != std::string::npos && !wish_.by_tcp)
            receiver_->expect_source(
                static_cast<std::uint32_t>(std::strtoul(transport.c_str() + at + 5, nullptr, 16)));
    }

    std::optional<rtsp_end> is_over() {
        if (!events_.goes_on()) return rtsp_end::stopped;
        if (timer_ticks_since(last_picture_) >= longest_silence) return rtsp_end::timed_out;
        if (timer_ticks_since(last_sign_) < sign_of_life) return {};
        last_sign_ = timer_get_ticks();
        return ask(CURL_RTSPREQ_OPTIONS, base_url()) ? std::optional(rtsp_end::connection_lost)
                                                     : std::nullopt;
    }

    rtsp_end receive_by_udp() {
        std::array<std::uint8_t, 10240> packet;
        const int room = 196608;
        setsockopt(ports_.data, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
        last_sign_ = timer_get_ticks();
        for (;;) {
            if (const auto end = is_over()) return *end;
            pollfd news[] = {{ports_.data, POLLIN, 0}, {ports_.control, POLLIN, 0}};
            {
                const kernel::outside_kernel others_need_not_wait;
                poll(news, 2, 100);
            }
            for (ssize_t size = 0; (size = recv(ports_.data, packet.data(), packet.size(), 0)) > 0;)
                receiver_->packet(std::span(packet).first(static_cast<std::size_t>(size)));
            while (recv(ports_.control, packet.data(), packet.size(), 0) > 0) {
            }
        }
    }

    rtsp_end receive_by_tcp() {
        last_sign_ = timer_get_ticks();
        for (;;) {
            if (const auto end = is_over()) return *end;
            curl_easy_setopt(curl_.get(), CURLOPT_RTSP_REQUEST,
                             static_cast<long>(CURL_RTSPREQ_RECEIVE));
            CURLcode result = CURLE_OK;
            {
                const kernel::outside_kernel others_need_not_wait;
                result = curl_easy_perform(curl_.get());
            }
            if (result != CURLE_OK)
                return result == CURLE_OPERATION_TIMEDOUT ? rtsp_end::timed_out
                                                          : rtsp_end::connection_lost;
        }
    }

    // "$", the channel, a length of two bytes, and a packet.
    static std::size_t take_interleaved(char *data, std::size_t size, std::size_t count,
                                        void *own) {
        const std::span<const std::uint8_t> block(reinterpret_cast<const std::uint8_t *>(data),
                                                  size * count);
        auto &self = *static_cast<session *>(own);
        constexpr std::size_t head = 4;
        if (block.size() > head && block[0] == '$' && block[1] % 2 == 0 && self.receiver_)
            self.receiver_->packet(block.subspan(
                head, std::min<std::size_t>(bytes::load_be16(&block[2]), block.size() - head)));
        return size * count;
    }

    const rtsp_wish &wish_;
    const rtsp_events &events_;
    const rtp_ports ports_;
    std::string header_, body_, base_;
    std::optional<rtp_receiver> receiver_;
    std::uint32_t last_picture_ = 0, last_sign_ = 0;
    const std::unique_ptr<CURL, released_by<curl_easy_cleanup>> curl_; // ends before what it fills
};

} // namespace

const char *rtsp_end_text(rtsp_end end) {
    constexpr const char *texts[] = {"stopped",        "no answer", "authentication failure",
                                     "no video in it", "timed out", "connection lost"};
    return texts[static_cast<int>(end)];
}

rtsp_end rtsp_receive(const rtsp_wish &wish, const rtsp_events &events) {
    return session(wish, events).run();
}
