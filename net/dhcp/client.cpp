#include "net/dhcp/dhcp.h"

#include "net/ipv4/ipv4.h"
#include "platform/kernel/kernel.h"
#include "runtime/numbers/numbers.h"

#include <algorithm>
#include <limits>

using namespace dhcp;

namespace {

constexpr std::int64_t never = std::numeric_limits<std::int64_t>::max();
constexpr std::uint32_t endless_lease = 0xffffffff;

// How long a message waits for an answer each time that it is sent.
constexpr std::array usual_patience = {2000, 4000, 8000};
constexpr std::array brief_patience = {1000, 2000};
constexpr std::int64_t least_pause = 60'000; // before the next try, when nobody answered

constexpr std::array<std::uint8_t, 7> wanted_options = {
    subnet_mask, gateway, domain_server, host_name, domain_name, broadcast, ntp_servers};

// Sends it until somebody answers in the way that is looked for.
template <typename Accept>
std::optional<message> converse(dhcp_link &link, message &question, const ip_address *server,
                                std::span<const int> patience_ms, const Accept &accept) {
    question.xid = random32();
    const std::int64_t begin = kernel::now_ms();
    for (const int patience : patience_ms) {
        const std::int64_t until = kernel::now_ms() + patience;
        question.secs = static_cast<std::uint16_t>((kernel::now_ms() - begin) / 1000);
        if (!link.send(question, server)) return std::nullopt;
        for (std::int64_t left; (left = until - kernel::now_ms()) > 0;) {
            std::optional<message> reply = link.receive(static_cast<int>(left));
            if (!reply) break;
            if (reply->op == 2 && reply->xid == question.xid &&
                reply->hardware == question.hardware && accept(*reply))
                return reply;
        }
    }
    return std::nullopt;
}

// Names end up in logs, pages and questions to DNS servers.
std::string name_in(const message &given, option which) {
    const std::string name = given.text(which);
    constexpr const char *allowed =
        "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-._";
    return name.find_first_not_of(allowed) == std::string::npos ? name : "";
}

// An address that one machine can have.
bool is_usable(const ip_address &address) {
    return address[0] != 0 && address[0] != 127 && address[0] < 224;
}

std::int64_t from_now(std::uint32_t seconds) {
    return seconds == endless_lease ? never : kernel::now_ms() + std::int64_t{seconds} * 1000;
}

} // namespace

message dhcp_client::build(kind type) const {
    message built;
    built.hardware = hardware_;
    // Answers come to everybody, since the port has no address yet.
    constexpr std::uint16_t broadcast_flag = 0x8000;
    built.flags = broadcast_flag;
    const auto type_byte = static_cast<std::uint8_t>(type);
    built.set(message_type, std::span(&type_byte, 1));
    built.set(parameter_list, wanted_options);
    if (!host_name_.empty()) built.set(host_name, host_name_);
    std::array<std::uint8_t, 7> id{1}; // Ethernet
    std::ranges::copy(hardware_, id.begin() + 1);
    built.set(client_id, id);
    return built;
}

bool dhcp_client::needs_attention() const {
    if (state_ != DHCP_BOUND) return false;
    const std::int64_t now = kernel::now_ms();
    return now >= end_ || ((is_doubtful_ || now >= renewal_) && now >= next_try_);
}

bool dhcp_client::is_over() const {
    return state_ == DHCP_BOUND && kernel::now_ms() >= end_;
}

void dhcp_client::doubt() {
    is_doubtful_ = state_ == DHCP_BOUND;
    next_try_ = 0;
}

dhcp_state dhcp_client::run(dhcp_link &link) {
    if (state_ != DHCP_BOUND)
        state_ = acquire(link) ? DHCP_BOUND : DHCP_FAILED;
    else if (is_doubtful_ && !is_over())
        confirm(link);
    else if (needs_attention())
        renew(link);
    if (is_over()) state_ = DHCP_UNBOUND;
    return state_;
}

bool dhcp_client::acquire(dhcp_link &link) {
    message discover = build(kind::discover);
    const auto offer = converse(link, discover, nullptr, usual_patience, [](const message &reply) {
        return reply.type() == kind::offer && is_usable(reply.own);
    });
    if (!offer) return false;
    message wanted = build(kind::request);
    wanted.set(requested_address, offer->own);
    wanted.set(server_id, offer->address(server_id));
    return request(link, std::move(wanted), nullptr, usual_patience) == answer::yes;
}

dhcp_client::answer dhcp_client::request(dhcp_link &link, message wanted, const ip_address *server,
                                         std::span<const int> patience_ms) {
    const auto reply = converse(link, wanted, server, patience_ms, [](const message &each) {
        return each.type() == kind::nak || (each.type() == kind::ack && is_usable(each.own));
    });
    if (!reply) return answer::none;
    if (reply->type() == kind::nak) return answer::no;
    take(*reply);
    return answer::yes;
}

// A server that doesn't know the lease may keep silent, while it would give a new one. When nobody
// says anything the doubt remains: many switches hold a new cable's packets back for half a minute.
void dhcp_client::confirm(dhcp_link &link) {
    message wanted = build(kind::request);
    wanted.set(requested_address, lease_.address);
    const answer given = request(link, std::move(wanted), nullptr, brief_patience);
    if (given == answer::yes || acquire(link)) return;
    if (given == answer::no) state_ = DHCP_UNBOUND;
    next_try_ = kernel::now_ms() + least_pause;
}

void dhcp_client::renew(dhcp_link &link) {
    const std::int64_t now = kernel::now_ms();
    if (now >= end_) return;
    const bool has_server = now < rebinding_ && server_ != ip_none;
    message wanted = build(kind::request);
    wanted.client = lease_.address;
    wanted.flags = 0;
    const answer given =
        request(link, std::move(wanted), has_server ? &server_ : nullptr, usual_patience);
    if (given == answer::no) state_ = DHCP_UNBOUND;
    if (given != answer::none) return;
    // Half of the time that is left to the next step, but no more than once a minute.
    const std::int64_t later = kernel::now_ms();
    next_try_ =
        later + std::max(((later < rebinding_ ? rebinding_ : end_) - later) / 2, least_pause);
}

void dhcp_client::take(const message &given) {
    lease_ = {.address = given.own,
              .netmask = given.address(subnet_mask),
              .broadcast = given.address(broadcast),
              .gateway = given.address(gateway),
              .dns = given.address(domain_server),
              .host_name = name_in(given, host_name),
              .domain_name = name_in(given, domain_name)};
    if (lease_.netmask == ip_none || !ip_is_netmask(lease_.netmask))
        lease_.netmask = ip_class_mask(lease_.address);
    if (lease_.broadcast == ip_none)
        lease_.broadcast = ip_broadcast(lease_.address, lease_.netmask);
    server_ = given.address(server_id);
    const std::uint32_t time =
        given.number(lease_time) != 0 ? given.number(lease_time) : endless_lease;
    const std::uint32_t renewal = given.number(renewal_time);
    const std::uint32_t rebinding = given.number(rebinding_time);
    const bool endless = time == endless_lease;
    end_ = from_now(time);
    rebinding_ =
        endless ? never : from_now(rebinding != 0 && rebinding < time ? rebinding : time / 8 * 7);
    renewal_ = endless ? never : from_now(renewal != 0 && renewal < time ? renewal : time / 2);
    next_try_ = 0;
    is_doubtful_ = false;
    log_message(given);
}
