#include "net/ppp/negotiation.h"

#include <utility>

namespace ppp {

buffer packet(std::uint8_t code, std::uint8_t number, view content) {
    const std::size_t length = content.size() + 4;
    buffer whole{code, number, static_cast<std::uint8_t>(length >> 8),
                 static_cast<std::uint8_t>(length)};
    whole.insert(whole.end(), content.begin(), content.end());
    return whole;
}

packet_parts parse(view packet) {
    if (packet.size() < 4) return {};
    const std::size_t length = static_cast<std::size_t>(packet[2]) << 8 | packet[3];
    if (length < 4 || length > packet.size()) return {};
    return {packet[0], packet[1], packet.subspan(4, length - 4)};
}

namespace {

// Calls `take` with type and value of each; false when they don't fit their packet.
template <typename Take> bool for_each_option(view options, Take take) {
    while (!options.empty()) {
        if (options.size() < 2 || options[1] < 2 || options[1] > options.size()) return false;
        take(options[0], options.subspan(2, options[1] - std::size_t{2}));
        options = options.subspan(options[1]);
    }
    return true;
}

} // namespace

void negotiation::add_option(buffer &to, std::uint8_t type, view value) {
    to.push_back(type);
    to.push_back(static_cast<std::uint8_t>(value.size() + 2));
    to.insert(to.end(), value.begin(), value.end());
}

void negotiation::send(std::uint8_t code, std::uint8_t number, view content) {
    append_frame(line_, protocol_, packet(code, number, content));
}

void negotiation::begin(std::uint64_t now) {
    they_agreed_ = we_agreed_ = false;
    ask(now);
}

void negotiation::ask(std::uint64_t now) {
    buffer options;
    add_options(options);
    they_agreed_ = false;
    asked_at_ = now;
    send(REQUEST, ++number_, options);
}

void negotiation::tick(std::uint64_t now) {
    if (!is_over_ && !is_agreed() && (asked_at_ == 0 || now - asked_at_ >= repeat_ms)) ask(now);
}

// What can't be had at all is said first.
void negotiation::answer_request(const packet_parts &request) {
    buffer refused;
    buffer changed;
    const bool is_sound = for_each_option(request.content, [&](std::uint8_t type, view value) {
        buffer wanted(value.begin(), value.end());
        switch (judge(type, wanted)) {
        case answer::ack: break;
        case answer::nak: add_option(changed, type, wanted); break;
        case answer::reject: add_option(refused, type, value); break;
        }
    });
    if (!is_sound) return;
    we_agreed_ = refused.empty() && changed.empty();
    if (we_agreed_)
        send(ACK, request.number, request.content);
    else if (!refused.empty())
        send(REJECT, request.number, refused);
    else
        send(NAK, request.number, changed);
}

void negotiation::receive(const packet_parts &packet, std::uint64_t now) {
    const bool is_answer = packet.number == number_ && !they_agreed_;
    switch (packet.code) {
    case REQUEST:
        if (is_agreed()) begin(now); // the other end has lost what was agreed
        answer_request(packet);
        break;
    case ACK: they_agreed_ = they_agreed_ || is_answer; break;
    case NAK:
    case REJECT:
        if (!is_answer) break;
        for_each_option(packet.content, [&](std::uint8_t type, view value) {
            if (packet.code == NAK)
                on_nak(type, value);
            else
                on_reject(type);
        });
        ask(now);
        break;
    case TERMINATE:
        send(TERMINATED, packet.number, {});
        is_over_ = true;
        break;
    case TERMINATED:
    case CODE_REJECT: break;
    default:
        if (take(packet)) break;
        send(CODE_REJECT, ++refusals_, ppp::packet(packet.code, packet.number, packet.content));
    }
}

} // namespace ppp
