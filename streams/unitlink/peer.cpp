#include "streams/unitlink/peer.h"

#include "alarms/relays/relays.h"
#include "net/ipv4/ipv4.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/registry/sysvars.h"
#include "web/realms/realms.h"

#include <array>
#include <charconv>
#include <string>
#include <vector>

namespace unitlink {

const char relays_of_peer = 0;

namespace {

constexpr std::size_t mac_text_size = 18;

char locked_text[32]; // as six numbers, and some write quotes
// What the settings tell of the peer; the variables' lock guards them.
char remote_text[mac_text_size], remote_address[16];
std::array<ip_address, 2> remote_numbers; // it has one

struct served_peer {
    std::optional<mac_address> mac;
    ip_address address{};
    std::uint32_t last_command = 0;
    int holds = 0;
};
os_guarded<served_peer> &peer() {
    static os_guarded<served_peer> one("ip_stream_peer");
    return one;
}

std::string mac_text(const mac_address &mac) {
    return str_printf("%02X:%02X:%02X:%02X:%02X:%02X", mac[0], mac[1], mac[2], mac[3], mac[4],
                      mac[5]);
}

// "2,75,17,34,51,68", as older units tell and store it.
std::optional<mac_address> parse_numbers(std::string_view text) {
    const std::vector<std::string> numbers = str_split(text, ',');
    mac_address mac{};
    if (numbers.size() != mac.size()) return std::nullopt;
    for (std::size_t i = 0; i < mac.size(); ++i) {
        const std::string_view number = str_trim(numbers[i]);
        const char *const end = number.data() + number.size();
        const auto [rest, error] = std::from_chars(number.data(), end, mac[i]);
        if (error != std::errc() || rest != end) return std::nullopt;
    }
    return mac;
}

// "02:4B:11:22:33:44", with or without its colons, too. Nothing for anything else.
std::optional<mac_address> parse_mac(std::string_view text) {
    if (text.starts_with('"')) text.remove_prefix(1);
    if (text.ends_with('"')) text.remove_suffix(1);
    if (const auto mac = parse_numbers(text)) return mac;
    std::string digits;
    for (const char each : text)
        if (each != ':') digits += each;
    mac_address mac{};
    if (digits.size() != 2 * mac.size() || !str_is_hex(digits)) return std::nullopt;
    for (std::size_t i = 0; i < mac.size(); ++i)
        std::from_chars(&digits[2 * i], &digits[2 * i] + 2, mac[i], 16);
    return mac;
}

// A hardware address is no secret: who only claims one gets no more than everybody gets.
bool needs_login(const ip_address &from) {
    for (const char *const page : {"/display_pic.cgi", "/unit.frm"})
        if (!realm_admits_unit(from, page)) return true;
    return false;
}

// A locked address that is none, as a mistyped one, lets nobody in. Zeros are no lock.
bool is_welcome(const mac_address &unit, const ip_address &from) {
    const std::string locked = [] {
        const sv_guard held;
        return std::string(locked_text);
    }();
    const auto only = parse_mac(locked);
    return locked.empty() || only == mac_address{} ? !needs_login(from) : only == unit;
}

// Another one, one with another address, or none.
void tell(const served_peer &now) {
    relay_forget(&relays_of_peer);
    const sv_guard held;
    strncpy_term(remote_text, now.mac ? mac_text(*now.mac) : "");
    strncpy_term(remote_address, now.mac ? ip_text(now.address) : "");
    remote_numbers[0] = now.mac ? now.address : ip_address{};
}

// One that asked for something long ago, and gets nothing, doesn't keep out others.
bool is_gone(const served_peer &known) {
    constexpr std::uint32_t patience_ms = 60'000;
    return known.holds == 0 && timer_ticks_since(known.last_command) >= patience_ms;
}

} // namespace

void create_peer_settings() {
    constexpr int told = SV_STRING | SV_NO_STORE | SV_READ_ONLY;
    const sv_definition table[] = {
        {"ip_stream_locked_mac", SV_STRING, locked_text, sizeof locked_text, 1, nullptr,
         "Hardware address of the only unit that may show this one's cameras, as the log tells it "
         "(\"invalid mac\"). Without one it is the first that asks, if live pictures and settings "
         "need no login"},
        {"ip_stream_remote_mac", told, remote_text, mac_text_size, 1, nullptr,
         "The unit that shows this one's cameras now"},
        {"ip_stream_remote_ip_str", told, remote_address, sizeof remote_address, 1, nullptr,
         "The same as a text"},
        {"ip_stream_remote_ip", SV_IP | SV_INDEXED | SV_NO_STORE | SV_READ_ONLY, &remote_numbers, 4,
         2, nullptr,
         "Address of the unit that shows this one's cameras; the second number is always 0"},
        {"ip_stream_true_remote_ip", SV_IP | SV_NO_STORE | SV_READ_ONLY, &remote_numbers, 4, 1,
         nullptr, "Another name for ip_stream_remote_ip[0]"},
        {"ip_stream_true_remote_ip_str", told, remote_address, sizeof remote_address, 1, nullptr,
         "Another name for ip_stream_remote_ip_str"},
    };
    sv_register(SV_NETWORK, table);
}

bool peer_may(const mac_address &sender, const ip_address &from, const char *what) {
    bool may = sender != mac_address{} && is_welcome(sender, from);
    bool is_new = false;
    if (may) {
        const auto known = peer().lock();
        if (is_gone(*known)) known->mac.reset();
        may = !known->mac || sender == *known->mac;
        is_new = may && (!known->mac || known->address != from);
        if (may) {
            known->mac = sender;
            known->address = from;
            known->last_command = timer_get_ticks();
        }
        if (is_new) tell(*known);
    }
    if (!may)
        log_printf(LOG_DEBUG, "IP_STREAMS: IP_STREAMS_%s invalid mac %s\n", what,
                   mac_text(sender).c_str());
    if (is_new)
        log_printf(LOG_DEBUG, "IP_STREAMS: ip_stream_remote_mac = %s\n", mac_text(sender).c_str());
    return may;
}

bool is_peer(const ip_address &from) {
    mac_address unit{};
    {
        const auto known = peer().lock();
        if (!known->mac || known->address != from) return false;
        unit = *known->mac;
    }
    return is_welcome(unit, from); // the settings may have changed
}

bool is_peer(const mac_address &sender, const ip_address &from) {
    const auto known = peer().lock();
    return known->mac == sender && known->address == from;
}

std::optional<ip_address> peer_address() {
    const auto known = peer().lock();
    return known->mac ? std::optional(known->address) : std::nullopt;
}

peer_hold::peer_hold() {
    ++peer().lock()->holds;
}

peer_hold::~peer_hold() {
    const auto known = peer().lock();
    if (--known->holds > 0) return;
    known->mac.reset();
    tell(*known);
}

} // namespace unitlink
