#include "net/ppp/ppp.h"

#include "net/ipv4/ipv4.h"
#include "net/ppp/negotiation.h"
#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <array>
#include <random>
#include <utility>

#include <openssl/evp.h>

namespace {

using namespace ppp;

constexpr std::uint64_t patience_ms = 60'000;
constexpr int usual_packet = 1500;
constexpr int smallest_packet = 128;
constexpr std::uint8_t chap_md5 = 5;

buffer number16(unsigned value) {
    return {static_cast<std::uint8_t>(value >> 8), static_cast<std::uint8_t>(value)};
}

unsigned number_in(view value) {
    unsigned number = 0;
    for (const std::uint8_t byte : value) number = number << 8 | byte;
    return number;
}

// ---------------------------------------------------------------- the line

class line_protocol : public negotiation {
  public:
    line_protocol(buffer &line, bool asks_for_login, bool can_log_in)
        : negotiation(LCP, line), asks_for_login_(asks_for_login), can_log_in_(can_log_in),
          magic_(std::random_device{}()) {}

    unsigned login() const { return login_; } // the protocol by which the other end asks for one
    bool has_refused_login() const { return has_refused_login_; }
    bool has_refused_ip() const { return has_refused_ip_; }
    bool hears_itself() const { return peer_magic_ == magic_; }
    bool is_first() const { return magic_ < peer_magic_; } // where both ends are alike
    int largest_packet() const { return largest_packet_; }

  private:
    enum option : std::uint8_t {
        RECEIVE_UNIT = 1,
        CONTROL_CHARACTERS = 2,
        LOGIN = 3,
        MAGIC = 5,
        SHORT_PROTOCOL = 7,
        SHORT_ADDRESS = 8,
    };

    answer judge(std::uint8_t type, buffer &value) override {
        switch (type) {
        case RECEIVE_UNIT:
            largest_packet_ =
                std::clamp(static_cast<int>(number_in(value)), smallest_packet, usual_packet);
            return answer::ack;
        case CONTROL_CHARACTERS: // all are escaped anyway
        case SHORT_PROTOCOL:     // the other end would understand them
        case SHORT_ADDRESS: return answer::ack;
        case MAGIC: peer_magic_ = number_in(value); return answer::ack;
        case LOGIN: return judge_login(value);
        default: return answer::reject;
        }
    }

    answer judge_login(buffer &value) {
        if (!can_log_in_) return answer::reject;
        login_ = value.size() < 2 ? 0 : number_in(view(value).first(2));
        if (login_ == PAP || (login_ == CHAP && value.size() == 3 && value[2] == chap_md5))
            return answer::ack;
        value = login_ == CHAP ? buffer{CHAP >> 8, CHAP & 0xff, chap_md5} : number16(PAP);
        return answer::nak;
    }

    void add_options(buffer &to) const override {
        if (frees_characters_) add_option(to, CONTROL_CHARACTERS, buffer(4));
        if (asks_for_login_) add_option(to, LOGIN, number16(PAP));
        if (has_magic_) {
            buffer magic = number16(magic_ >> 16);
            const buffer low = number16(magic_);
            magic.insert(magic.end(), low.begin(), low.end());
            add_option(to, MAGIC, magic);
        }
    }
    void on_nak(std::uint8_t type, view) override {
        if (type == LOGIN) has_refused_login_ = true;
        if (type == MAGIC) magic_ = std::random_device{}();
        if (type == CONTROL_CHARACTERS) frees_characters_ = false;
    }
    void on_reject(std::uint8_t type) override {
        if (type == LOGIN) has_refused_login_ = true;
        if (type == MAGIC) has_magic_ = false;
        if (type == CONTROL_CHARACTERS) frees_characters_ = false;
    }

    bool take(const packet_parts &packet) override {
        switch (packet.code) {
        case ECHO: {
            buffer echo(packet.content.begin(), packet.content.end());
            if (echo.size() < 4) return true;
            std::fill_n(echo.begin(), 4, std::uint8_t{0}); // no number is right for everybody
            send(ECHO_REPLY, packet.number, echo);
            return true;
        }
        case PROTOCOL_REJECT:
            has_refused_ip_ =
                packet.content.size() >= 2 && (number_in(packet.content.first(2)) & 0x7fff) == IP;
            return true;
        case ECHO_REPLY:
        case DISCARD: return true;
        default: return false;
        }
    }

    const bool asks_for_login_;
    const bool can_log_in_;
    unsigned magic_;
    unsigned peer_magic_ = 0;
    unsigned login_ = 0;
    int largest_packet_ = usual_packet;
    bool frees_characters_ = true;
    bool has_magic_ = true;
    bool has_refused_login_ = false;
    bool has_refused_ip_ = false;
};

// ---------------------------------------------------------------- addresses

class address_protocol : public negotiation {
  public:
    address_protocol(buffer &line, const ppp_options &options, const line_protocol &lcp)
        : negotiation(IPCP, line), local(options.local), remote(options.remote),
          insists_(options.insists), lcp_(lcp) {}

    ip_address local;
    ip_address remote;

  private:
    static constexpr std::uint8_t address = 3;

    answer judge(std::uint8_t type, buffer &value) override {
        if (type != address || value.size() != remote.size()) return answer::reject;
        ip_address wanted{};
        std::ranges::copy(value, wanted.begin());
        if (wanted != ip_none && wanted == local && !insists_ && lcp_.is_first()) {
            std::swap(local, remote); // both were set up alike
            ask_again();
        }
        const bool may_have_it = wanted != ip_none && wanted != local && !insists_;
        if (may_have_it || wanted == remote) {
            remote = wanted;
            return wanted != ip_none ? answer::ack : answer::reject;
        }
        if (remote == ip_none) return answer::reject;
        value.assign(remote.begin(), remote.end());
        return answer::nak;
    }
    void add_options(buffer &to) const override { add_option(to, address, local); }
    void on_nak(std::uint8_t type, view value) override {
        if (type == address && value.size() == local.size() && !insists_)
            std::ranges::copy(value, local.begin());
    }
    void on_reject(std::uint8_t) override {}

    const bool insists_;
    const line_protocol &lcp_;
};

} // namespace

// ---------------------------------------------------------------- both ends

struct ppp_link::ends {
    ends(const ppp_options &given, std::uint64_t now)
        : options(given), down_since(now), lcp(line, given.check != nullptr, !given.user.empty()),
          ipcp(line, given, lcp) {
        lcp.begin(now);
    }

    void take_frame(std::uint16_t protocol, view packet, std::uint64_t now);
    void take_login(const packet_parts &packet);
    void take_challenge(const packet_parts &packet);
    void send_login(std::uint64_t now);
    void follow(std::uint64_t now);
    void end(std::string why, bool tells);

    const ppp_options options;
    std::uint64_t down_since;
    buffer line;
    std::vector<buffer> packets;
    frame_reader reader;
    line_protocol lcp;
    address_protocol ipcp;

    ppp_phase phase = ppp_phase::opening;
    std::string reason;
    std::string peer;
    ip_address local{}; // while it's up
    ip_address remote{};
    bool line_is_agreed = false;
    bool they_are_in = false; // logged in
    bool we_are_in = false;
    bool has_begun_ip = false;
    std::uint64_t login_sent = 0;
};

void ppp_link::ends::end(std::string why, bool tells) {
    if (phase == ppp_phase::closed) return;
    if (tells) lcp.send(TERMINATE, 0, {});
    phase = ppp_phase::closed;
    reason = std::move(why);
}

// By PAP: a name and a password, each behind its length.
void ppp_link::ends::take_login(const packet_parts &packet) {
    enum : std::uint8_t { login = 1, welcome = 2, refusal = 3 };
    if (packet.code == welcome) we_are_in = true;
    if (packet.code == refusal) end("the other end refuses the login", true);
    if (packet.code != login || options.check == nullptr) return;
    view rest = packet.content;
    std::array<std::string, 2> words;
    for (std::string &word : words) {
        if (rest.empty() || rest[0] >= rest.size()) return;
        word = bytes::as_text(rest.subspan(1, rest[0]));
        rest = rest.subspan(std::size_t{1} + rest[0]);
    }
    const bool is_right = options.check(words[0], words[1]);
    constexpr std::array<std::uint8_t, 1> no_message{};
    append_frame(line, PAP, ppp::packet(is_right ? welcome : refusal, packet.number, no_message));
    if (!is_right) return end("wrong name or password", true);
    they_are_in = true;
    peer = words[0];
}

void ppp_link::ends::take_challenge(const packet_parts &packet) {
    enum : std::uint8_t { challenge = 1, response = 2, success = 3, failure = 4 };
    if (packet.code == success) we_are_in = true;
    if (packet.code == failure) end("the other end refuses the login", true);
    if (packet.code != challenge || packet.content.empty() ||
        packet.content[0] >= packet.content.size())
        return;
    buffer secret{packet.number};
    secret.insert(secret.end(), options.password.begin(), options.password.end());
    const view value = packet.content.subspan(1, packet.content[0]);
    secret.insert(secret.end(), value.begin(), value.end());
    std::array<std::uint8_t, EVP_MAX_MD_SIZE> digest{};
    unsigned length = 0;
    EVP_Digest(secret.data(), secret.size(), digest.data(), &length, EVP_md5(), nullptr);
    buffer answer(digest.begin(), digest.begin() + length);
    answer.insert(answer.begin(), static_cast<std::uint8_t>(length));
    answer.insert(answer.end(), options.user.begin(), options.user.end());
    append_frame(line, CHAP, ppp::packet(response, packet.number, answer));
}

void ppp_link::ends::send_login(std::uint64_t now) {
    if (lcp.login() != PAP || (login_sent != 0 && now - login_sent < repeat_ms)) return;
    login_sent = now;
    buffer words;
    for (const std::string &word : {options.user, options.password}) {
        const std::size_t length = std::min<std::size_t>(word.size(), 255);
        words.push_back(static_cast<std::uint8_t>(length));
        words.insert(words.end(), word.begin(), word.begin() + static_cast<std::ptrdiff_t>(length));
    }
    append_frame(line, PAP, ppp::packet(1, 1, words));
}

void ppp_link::ends::take_frame(std::uint16_t protocol, view packet, std::uint64_t now) {
    if (protocol == LCP) {
        lcp.receive(parse(packet), now);
    } else if (!lcp.is_agreed()) {
        return;
    } else if (protocol == PAP) {
        take_login(parse(packet));
    } else if (protocol == CHAP && lcp.login() == CHAP) {
        take_challenge(parse(packet));
    } else if (protocol == IPCP) {
        if (has_begun_ip) ipcp.receive(parse(packet), now);
    } else if (protocol == IP) {
        if (phase == ppp_phase::up) packets.emplace_back(packet.begin(), packet.end());
    } else {
        buffer refused = number16(protocol);
        refused.insert(refused.end(), packet.begin(), packet.end());
        lcp.send(PROTOCOL_REJECT, 0, refused);
    }
}

// Each step begins when the one before is done, and again when that was lost.
void ppp_link::ends::follow(std::uint64_t now) {
    if (phase == ppp_phase::closed) return;
    if (lcp.is_over()) return end("the other end hangs up", false);
    if (lcp.has_refused_login()) return end("the other end doesn't log in", true);
    if (lcp.has_refused_ip()) return end("the other end has no IP", true);
    if (lcp.hears_itself()) return end("the line comes back to this end", false);
    lcp.tick(now);
    if (std::exchange(line_is_agreed, lcp.is_agreed()) != lcp.is_agreed()) {
        they_are_in = options.check == nullptr;
        we_are_in = lcp.login() == 0;
        has_begun_ip = false;
        login_sent = 0;
    }
    if (line_is_agreed && !we_are_in) send_login(now);
    if (line_is_agreed && we_are_in && they_are_in) {
        if (!std::exchange(has_begun_ip, true)) ipcp.begin(now);
        ipcp.tick(now);
        if (ipcp.is_over()) return end("the other end ends IP", true);
    }
    const bool is_up = has_begun_ip && ipcp.is_agreed();
    if (is_up && ipcp.local == ip_none) return end("the other end gives no address", true);
    if (is_up && phase == ppp_phase::up && (ipcp.local != local || ipcp.remote != remote))
        return end("the addresses have changed", true);
    if (is_up) {
        phase = ppp_phase::up;
        local = ipcp.local;
        remote = ipcp.remote;
        down_since = now;
    } else if (now - down_since >= patience_ms) {
        end("the other end doesn't answer", true);
    }
}

ppp_link::ppp_link(const ppp_options &options, std::uint64_t now_ms)
    : ends_(std::make_unique<ends>(options, now_ms)) {}
ppp_link::~ppp_link() = default;

ppp_phase ppp_link::phase() const {
    return ends_->phase;
}
const std::string &ppp_link::reason() const {
    return ends_->reason;
}
ip_address ppp_link::local() const {
    return ends_->local;
}
ip_address ppp_link::remote() const {
    return ends_->remote;
}
const std::string &ppp_link::peer() const {
    return ends_->peer;
}
int ppp_link::largest_packet() const {
    return ends_->lcp.largest_packet();
}

void ppp_link::receive(std::span<const std::uint8_t> line, std::uint64_t now_ms) {
    ends_->reader.read(line, [&](std::uint16_t protocol, view packet) {
        if (ends_->phase == ppp_phase::closed) return;
        ends_->take_frame(protocol, packet, now_ms);
        ends_->follow(now_ms);
    });
    ends_->follow(now_ms);
}

void ppp_link::close() {
    ends_->end("this end hangs up", true);
}

std::vector<std::uint8_t> ppp_link::take_line() {
    return std::exchange(ends_->line, {});
}

void ppp_link::send(std::span<const std::uint8_t> packet) {
    if (ends_->phase == ppp_phase::up) append_frame(ends_->line, IP, packet);
}

std::vector<std::vector<std::uint8_t>> ppp_link::take_packets() {
    return std::exchange(ends_->packets, {});
}
