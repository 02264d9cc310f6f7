#include "streams/rtspclient/rtspclient.h"

#include "net/hosts/hosts.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"
#include "runtime/release/release.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "streams/rtp/rtp.h"
#include "streams/rtspclient/answers.h"
#include "streams/rtspclient/reports.h"

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <utility>

#include <curl/curl.h>
#include <netinet/in.h>
#include <sys/socket.h>

using namespace rtsp_client;

namespace {

constexpr long patience_s = 20;
constexpr std::uint32_t longest_silence = 20'000;
constexpr std::uint32_t silence_after_farewell = 2000; // some cameras go on all the same
constexpr std::uint32_t sign_of_life = 20'000;
constexpr std::uint32_t minute = 60'000;

// What the camera says, in headers and bodies; a hostile one doesn't fill the memory.
std::size_t collect(char *data, std::size_t size, std::size_t count, void *into) {
    constexpr std::size_t longest = 16 * 1024;
    auto &text = *static_cast<std::string *>(into);
    if (text.size() + size * count > longest) return 0;
    text.append(data, size * count);
    return size * count;
}

// For the log, without the lines that log in or tell as whom.
int trace(CURL *, curl_infotype type, char *data, std::size_t size, void *) {
    const bool is_text = type == CURLINFO_TEXT || type == CURLINFO_HEADER_IN;
    if (!is_text && type != CURLINFO_HEADER_OUT) return 0;
    for (const std::string &line : text_lines({data, size}))
        if (!str_lower_copy(line).starts_with("authorization:") &&
            line.find("with user '") == line.npos)
            log_printf(LOG_DEBUG, "CURL: %s\n", line.c_str());
    return 0;
}

// Where to connect to, as the unit knows the name: "::10.0.0.7:554". Empty when nobody knows it.
std::string place_of(const std::string &url) {
    const std::unique_ptr<CURLU, released_by<curl_url_cleanup>> parts(curl_url());
    if (parts == nullptr || curl_url_set(parts.get(), CURLUPART_URL, url.c_str(), 0) != CURLUE_OK)
        return {};
    const auto part = [&parts](CURLUPart which) {
        char *text = nullptr;
        if (curl_url_get(parts.get(), which, &text, 0) != CURLUE_OK) return std::string();
        const std::unique_ptr<char, released_by<curl_free>> held(text);
        return std::string(text);
    };
    constexpr int usual_port = 554;
    const auto address = net_look_up("IPCAM_STREAMS", part(CURLUPART_HOST));
    if (!address) return {};
    const std::string named = part(CURLUPART_PORT);
    const std::string port =
        named.empty() ? std::to_string(sock_port_at(*address, usual_port)) : named;
    const ip_address &a = *address;
    return str_printf("::%d.%d.%d.%d:%s", a[0], a[1], a[2], a[3], port.c_str());
}

class session {
  public:
    session(const rtsp_wish &wish, const rtsp_events &events) : wish_(wish), events_(events) {
        if (wish.by_tcp) return;
        ports_.emplace(wish.port);
        // A key picture comes all at once. Only root gets more room than Linux gives everybody.
        const int room = 2 << 20;
        if (setsockopt(ports_->data, SOL_SOCKET, SO_RCVBUFFORCE, &room, sizeof room) != 0)
            setsockopt(ports_->data, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
    }
    ~session() {
        if (is_asking_) curl_multi_remove_handle(multi_.get(), curl_.get());
    }
    session(const session &) = delete;
    session &operator=(const session &) = delete;

    rtsp_end run() {
        const bool has_ports = !ports_ || ports_->first != 0;
        if (curl_ == nullptr || multi_ == nullptr || !has_ports || !prepare())
            return rtsp_end::no_answer;
        if (const auto end = begin()) return *end;
        const rtsp_end end = receive();
        events_.report(counts_since());
        leave();
        return end;
    }

  private:
    // ------------------------------------------------------------ requests

    template <typename Value> void set(CURLoption option, Value value) {
        curl_easy_setopt(curl_.get(), option, value);
    }

    bool prepare() {
        const std::string place = place_of(wish_.url);
        if (place.empty()) return false;
        place_.reset(curl_slist_append(nullptr, place.c_str()));
        set(CURLOPT_CONNECT_TO, place_.get());
        set(CURLOPT_URL, wish_.url.c_str());
        set(CURLOPT_PROTOCOLS_STR, "rtsp");
        set(CURLOPT_PROXY, "");
        set(CURLOPT_NOSIGNAL, 1L);
        set(CURLOPT_TIMEOUT, patience_s);
        set(CURLOPT_CONNECTTIMEOUT, patience_s);
        set(CURLOPT_WRITEFUNCTION, collect);
        set(CURLOPT_WRITEDATA, &body_);
        set(CURLOPT_HEADERFUNCTION, collect);
        set(CURLOPT_HEADERDATA, &header_);
        set(CURLOPT_INTERLEAVEFUNCTION, take_interleaved);
        set(CURLOPT_INTERLEAVEDATA, this);
        set(CURLOPT_OPENSOCKETFUNCTION, open_socket);
        set(CURLOPT_OPENSOCKETDATA, this);
        set(CURLOPT_DEBUGFUNCTION, trace);
        set(CURLOPT_VERBOSE, wish_.is_traced ? 1L : 0L);
        if (wish_.user.empty()) return true;
        set(CURLOPT_HTTPAUTH, CURLAUTH_BASIC | CURLAUTH_DIGEST);
        set(CURLOPT_USERNAME, wish_.user.c_str());
        set(CURLOPT_PASSWORD, wish_.password.c_str());
        return true;
    }

    // Packets that come through the connection end with it: a new one would bring none.
    static curl_socket_t open_socket(void *own, curlsocktype, curl_sockaddr *to) {
        const auto &self = *static_cast<const session *>(own);
        if (self.wish_.by_tcp && self.is_playing_) return CURL_SOCKET_BAD;
        return socket(to->family, to->socktype | SOCK_CLOEXEC, to->protocol);
    }

    void start(long request, const std::string &url) {
        header_.clear();
        body_.clear();
        set(CURLOPT_RTSP_STREAM_URI, url.c_str());
        set(CURLOPT_RTSP_REQUEST, request);
        result_ = CURLE_OK;
        is_asking_ = curl_multi_add_handle(multi_.get(), curl_.get()) == CURLM_OK;
        if (!is_asking_) result_ = CURLE_FAILED_INIT;
    }

    // Lets a request go on and takes the packets that came. Waits for a moment where nothing does.
    void go_on() {
        int running = 0;
        curl_multi_perform(multi_.get(), &running);
        int left = 0;
        while (const CURLMsg *const message = curl_multi_info_read(multi_.get(), &left)) {
            if (message->msg != CURLMSG_DONE) continue;
            result_ = message->data.result;
            curl_multi_remove_handle(multi_.get(), curl_.get());
            is_asking_ = false;
            return;
        }
        std::array<curl_waitfd, 2> sockets{};
        if (ports_)
            sockets = {
                {{ports_->data, CURL_WAIT_POLLIN, 0}, {ports_->control, CURL_WAIT_POLLIN, 0}}};
        {
            const kernel::outside_kernel others_need_not_wait;
            curl_multi_poll(multi_.get(), sockets.data(), ports_ ? 2 : 0, 100, nullptr);
        }
        if (ports_) take_datagrams();
    }

    // Why the last request failed, or nothing.
    std::optional<rtsp_end> failure() {
        if (result_ != CURLE_OK) {
            log_printf(LOG_DEBUG, "IPCAM_STREAMS: cURL perform error, status %d/%s\n", result_,
                       curl_easy_strerror(result_));
            return result_ == CURLE_OPERATION_TIMEDOUT ? rtsp_end::timed_out : rtsp_end::no_answer;
        }
        long status = 0;
        curl_easy_getinfo(curl_.get(), CURLINFO_RESPONSE_CODE, &status);
        constexpr long unsupported_transport = 461;
        if (status == 401) return rtsp_end::no_login;
        if (status == unsupported_transport)
            return wish_.by_tcp ? rtsp_end::refuses_tcp : rtsp_end::refuses_udp;
        return status == 200 ? std::nullopt : std::optional(rtsp_end::no_video);
    }

    std::optional<rtsp_end> ask(long request, const std::string &url) {
        start(request, url);
        while (is_asking_) {
            if (!events_.goes_on()) return rtsp_end::stopped;
            go_on();
        }
        return failure();
    }

    // ------------------------------------------------------------ up to the first picture

    std::optional<rtsp_end> begin() {
        const auto known = ask(CURL_RTSPREQ_OPTIONS, wish_.url);
        if (known && known != rtsp_end::no_video) return known; // some don't know the request
        if (const auto end = ask(CURL_RTSPREQ_DESCRIBE, wish_.url)) return end;
        const description video = parse_description(body_);
        if (video.payload_type < 0) return rtsp_end::no_video;
        // The camera may want to be called by another name than it was asked by.
        const std::string name = field(header_, "content-base");
        base_ = str_lower_copy(name).starts_with("rtsp://") ? name : wish_.url;

        const std::string way = wish_.by_tcp ? "RTP/AVP/TCP;unicast;interleaved=0-1"
                                             : str_printf("RTP/AVP;unicast;client_port=%d-%d",
                                                          ports_->first, ports_->first + 1);
        set(CURLOPT_RTSP_TRANSPORT, way.c_str());
        if (const auto end = ask(CURL_RTSPREQ_SETUP, control_url(base_, video.control))) return end;
        set(CURLOPT_RTSP_TRANSPORT, nullptr);
        receiver_.emplace(rtp_receiver::stream{.codec = video.codec,
                                               .payload_type = video.payload_type,
                                               .begin = video.begin,
                                               .width = video.width,
                                               .height = video.height,
                                               .goes_on_after_lost_b = wish_.goes_on_after_lost_b,
                                               .has_one_source = wish_.by_tcp},
                          [this, codec = video.codec](const rtp_picture &picture) {
                              last_picture_ = timer_get_ticks();
                              events_.picture(codec, picture);
                          });
        learn_way();
        last_picture_ = last_sign_ = last_report_ = timer_get_ticks();
        set(CURLOPT_RANGE, "npt=0.000-");
        const auto end = ask(CURL_RTSPREQ_PLAY, base_);
        set(CURLOPT_RANGE, nullptr);
        is_playing_ = !end;
        return end;
    }

    void learn_way() {
        const transport way = parse_transport(field(header_, "transport"));
        if (way.source) receiver_->expect_source(*way.source);
        const char *address = nullptr;
        curl_easy_getinfo(curl_.get(), CURLINFO_PRIMARY_IP, &address);
        camera_ = net_look_up("IPCAM_STREAMS", address != nullptr ? address : "").value_or(camera_);
        other_address_ = way.address.value_or(camera_);
        control_port_ = way.control_port;
        // It may forget those from whom it doesn't hear.
        const std::string said = str_lower_copy(field(header_, "session"));
        const std::size_t at = said.find("timeout=");
        const int seconds = at != said.npos ? std::atoi(said.c_str() + at + 8) : 0;
        if (seconds > 0 && seconds < 40)
            sign_of_life_ = static_cast<std::uint32_t>(seconds) * 1000 / 2;
    }

    // ------------------------------------------------------------ pictures

    rtsp_end receive() {
        for (;;) {
            if (!events_.goes_on()) return rtsp_end::stopped;
            if (timer_ticks_since(last_picture_) >= longest_silence) return rtsp_end::timed_out;
            if (reporter_.has_heard_farewell() &&
                timer_ticks_since(last_picture_) >= silence_after_farewell)
                return rtsp_end::connection_lost;
            if (timer_ticks_since(last_report_) >= minute) {
                last_report_ = timer_get_ticks();
                events_.report(counts_since());
            }
            if (!is_asking_) {
                if (timer_ticks_since(last_sign_) >= sign_of_life_) {
                    last_sign_ = timer_get_ticks();
                    send_report(false);
                    start(CURL_RTSPREQ_OPTIONS, base_);
                } else if (wish_.by_tcp) {
                    start(CURL_RTSPREQ_RECEIVE, base_);
                }
            }
            go_on();
            if (!is_asking_ && result_ != CURLE_OK)
                return failure() == rtsp_end::timed_out ? rtsp_end::timed_out
                                                        : rtsp_end::connection_lost;
            if (!is_asking_ && has_been_forgotten()) return rtsp_end::connection_lost;
        }
    }

    bool has_been_forgotten() {
        constexpr long no_such_session = 454;
        long status = 0;
        curl_easy_getinfo(curl_.get(), CURLINFO_RESPONSE_CODE, &status);
        return status == no_such_session;
    }

    void take_datagrams() {
        constexpr int most = 1000; // a flood of them doesn't keep the camera from being stopped
        std::array<std::uint8_t, 10240> packet;
        const auto next = [&](int from) {
            sockaddr_in sender{};
            socklen_t size = sizeof sender;
            const ssize_t count = recvfrom(from, packet.data(), packet.size(), 0,
                                           reinterpret_cast<sockaddr *>(&sender), &size);
            const ip_address address = sock_address(sender);
            const bool is_his = address == camera_ || address == other_address_;
            if (count < 0) return std::optional<std::span<const std::uint8_t>>();
            return std::optional(std::span<const std::uint8_t>(packet).first(
                is_his && receiver_ ? static_cast<std::size_t>(count) : 0));
        };
        for (int n = 0; n < most; ++n) {
            const auto one = next(ports_->data);
            if (!one) break;
            if (!one->empty()) receiver_->packet(*one);
        }
        for (int n = 0; n < most; ++n) {
            const auto one = next(ports_->control);
            if (!one) break;
            if (!one->empty()) reporter_.hear(*one, receiver_->source());
        }
        if (!receiver_ || !receiver_->wrong_source() || std::exchange(has_complained_, true))
            return;
        log_printf(LOG_DEBUG,
                   "IPCAM_STREAMS: RTP SSRC wrong %08X != %08X, its packets are dropped. "
                   "rtsp_transport=1 takes them ('%s')\n",
                   *receiver_->wrong_source(), receiver_->source(), wish_.url.c_str());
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

    rtp_counts counts_since() {
        const rtp_counts now = receiver_->counts();
        const rtp_counts before = std::exchange(reported_, now);
        return {.packets = now.packets - before.packets,
                .lost = now.lost - before.lost,
                .out_of_order = now.out_of_order - before.out_of_order,
                .duplicate = now.duplicate - before.duplicate,
                .pictures = now.pictures - before.pictures,
                .bytes = now.bytes - before.bytes};
    }

    // ------------------------------------------------------------ reports and the end

    void send_report(bool is_last) {
        if (!ports_ || control_port_ == 0) return;
        const auto text = reporter_.report(*receiver_, is_last);
        const sockaddr_in place = sock_place(camera_, control_port_);
        sendto(ports_->control, text.data(), text.size(), MSG_NOSIGNAL,
               reinterpret_cast<const sockaddr *>(&place), sizeof place);
    }

    // A camera that has gone isn't waited for.
    void leave() {
        if (wish_.by_tcp) return; // the connection's end says it
        send_report(true);
        if (std::exchange(is_asking_, false)) curl_multi_remove_handle(multi_.get(), curl_.get());
        constexpr std::uint32_t patience = 2000;
        const std::uint32_t begin = timer_get_ticks();
        set(CURLOPT_TIMEOUT_MS, long{patience});
        start(CURL_RTSPREQ_TEARDOWN, base_);
        while (is_asking_ && timer_ticks_since(begin) < patience) go_on();
    }

    const rtsp_wish &wish_;
    const rtsp_events &events_;
    std::optional<rtp_ports> ports_; // not by TCP
    std::string header_, body_, base_;
    std::optional<rtp_receiver> receiver_;
    rtcp_reporter reporter_;
    rtp_counts reported_;
    ip_address camera_{}, other_address_{}; // where packets may come from
    int control_port_ = 0;
    std::uint32_t sign_of_life_ = sign_of_life;
    std::uint32_t last_picture_ = 0, last_sign_ = 0, last_report_ = 0;
    bool is_asking_ = false, is_playing_ = false, has_complained_ = false;
    CURLcode result_ = CURLE_OK;
    // These end before what they fill.
    std::unique_ptr<curl_slist, released_by<curl_slist_free_all>> place_;
    const std::unique_ptr<CURLM, released_by<curl_multi_cleanup>> multi_{curl_multi_init()};
    const std::unique_ptr<CURL, released_by<curl_easy_cleanup>> curl_{curl_easy_init()};
};

} // namespace

const char *rtsp_end_text(rtsp_end end) {
    constexpr const char *texts[] = {"stopped",
                                     "no answer",
                                     "authentication failure",
                                     "no video in it",
                                     "timed out",
                                     "connection lost",
                                     "it refuses UDP: set rtsp_transport to 1",
                                     "it refuses TCP: set rtsp_transport to 0"};
    return texts[static_cast<int>(end)];
}

rtsp_end rtsp_receive(const rtsp_wish &wish, const rtsp_events &events) {
    return session(wish, events).run();
}
