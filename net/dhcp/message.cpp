#include "net/dhcp/message.h"

#include "net/ipv4/ipv4.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>

namespace dhcp {

namespace {

// Where the fields stand in a message.
constexpr std::size_t xid_at = 4;
constexpr std::size_t secs_at = 8;
constexpr std::size_t flags_at = 10;
constexpr std::size_t client_at = 12;
constexpr std::size_t own_at = 16;
constexpr std::size_t server_at = 20;
constexpr std::size_t relay_at = 24;
constexpr std::size_t hardware_at = 28;
constexpr std::size_t server_name_at = 44;
constexpr std::size_t file_at = 108;
constexpr std::size_t magic_at = 236;
constexpr std::size_t options_at = 240;
constexpr std::size_t least_size = 300; // relays drop shorter ones

constexpr std::uint32_t magic = 0x63825363;
constexpr std::uint8_t ethernet = 1;
constexpr std::uint8_t padding = 0;
constexpr std::uint8_t end = 255;

template <typename Field>
void load(Field &field, std::span<const std::uint8_t> bytes, std::size_t at) {
    std::copy_n(bytes.begin() + static_cast<std::ptrdiff_t>(at), field.size(), field.begin());
}

template <typename Field>
void store(const Field &field, std::vector<std::uint8_t> &bytes, std::size_t at) {
    std::copy(field.begin(), field.end(), bytes.begin() + static_cast<std::ptrdiff_t>(at));
}

std::string text_of(std::span<const std::uint8_t> bytes) {
    return std::string(bytes::as_text(bytes.first(
        static_cast<std::size_t>(std::find(bytes.begin(), bytes.end(), 0) - bytes.begin()))));
}

// An option that comes twice is one long one in two pieces.
void read_options(std::span<const std::uint8_t> from, message &into) {
    while (!from.empty() && from[0] != end) {
        if (from[0] == padding) {
            from = from.subspan(1);
            continue;
        }
        if (from.size() < 2 || from.size() < 2U + from[1]) return;
        const auto value = from.subspan(2, from[1]);
        auto &stored = into.options[from[0]];
        stored.insert(stored.end(), value.begin(), value.end());
        from = from.subspan(2 + value.size());
    }
}

} // namespace

kind message::type() const {
    const auto found = options.find(message_type);
    if (found == options.end() || found->second.size() != 1 || found->second[0] > 6)
        return kind::none;
    return static_cast<kind>(found->second[0]);
}

ip_address message::address(option which) const {
    ip_address result{};
    const auto found = options.find(which);
    if (found != options.end() && found->second.size() >= result.size())
        load(result, found->second, 0); // the first of several
    return result;
}

std::uint32_t message::number(option which) const {
    const auto found = options.find(which);
    return found != options.end() && found->second.size() == 4
               ? bytes::load_be32(found->second.data())
               : 0;
}

std::string message::text(option which) const {
    const auto found = options.find(which);
    return found != options.end() ? text_of(found->second) : "";
}

void message::set(option which, std::span<const std::uint8_t> value) {
    options[which].assign(value.begin(), value.end());
}

void message::set(option which, std::string_view text) {
    options[which].assign(text.begin(), text.end());
}

std::vector<std::uint8_t> encode(const message &from) {
    std::vector<std::uint8_t> bytes(options_at);
    bytes[0] = from.op;
    bytes[1] = ethernet;
    bytes[2] = static_cast<std::uint8_t>(from.hardware.size());
    bytes[3] = from.hops;
    bytes::store_be32(&bytes[xid_at], from.xid);
    bytes::store_be16(&bytes[secs_at], from.secs);
    bytes::store_be16(&bytes[flags_at], from.flags);
    store(from.client, bytes, client_at);
    store(from.own, bytes, own_at);
    store(from.server, bytes, server_at);
    store(from.relay, bytes, relay_at);
    store(from.hardware, bytes, hardware_at);
    bytes::store_be32(&bytes[magic_at], magic);
    for (const auto &[which, value] : from.options) {
        const std::size_t length = std::min<std::size_t>(value.size(), 255);
        bytes.push_back(which);
        bytes.push_back(static_cast<std::uint8_t>(length));
        bytes.insert(bytes.end(), value.begin(),
                     value.begin() + static_cast<std::ptrdiff_t>(length));
    }
    bytes.push_back(end);
    bytes.resize(std::max(bytes.size(), least_size));
    return bytes;
}

std::optional<message> decode(std::span<const std::uint8_t> from) {
    if (from.size() < options_at || bytes::load_be32(&from[magic_at]) != magic ||
        from[1] != ethernet || from[2] != 6)
        return std::nullopt;
    message found;
    found.op = from[0];
    found.hops = from[3];
    found.xid = bytes::load_be32(&from[xid_at]);
    found.secs = bytes::load_be16(&from[secs_at]);
    found.flags = bytes::load_be16(&from[flags_at]);
    load(found.client, from, client_at);
    load(found.own, from, own_at);
    load(found.server, from, server_at);
    load(found.relay, from, relay_at);
    load(found.hardware, from, hardware_at);
    read_options(from.subspan(options_at), found);
    // Options may go on in the fields for the names.
    const auto extra = found.options.find(overload);
    const int used = extra != found.options.end() && !extra->second.empty() ? extra->second[0] : 0;
    const auto server_name = from.subspan(server_name_at, file_at - server_name_at);
    const auto file = from.subspan(file_at, magic_at - file_at);
    if ((used & 1) != 0)
        read_options(file, found);
    else
        found.file = text_of(file);
    if ((used & 2) != 0)
        read_options(server_name, found);
    else
        found.server_name = text_of(server_name);
    return found;
}

// ---------------------------------------------------------------- for people

namespace {

enum class shown { addresses, text, number };
struct known_option {
    option which;
    const char *name;
    shown as;
};
constexpr known_option known_options[] = {
    {subnet_mask, "subnet mask", shown::addresses},
    {gateway, "gateway", shown::addresses},
    {broadcast, "IP broadcast", shown::addresses},
    {domain_server, "domain server", shown::addresses},
    {host_name, "host name", shown::text},
    {domain_name, "domain name", shown::text},
    {ntp_servers, "NTP servers", shown::addresses},
    {lease_time, "DHCP time 51", shown::number},
    {renewal_time, "DHCP time 58", shown::number},
    {rebinding_time, "DHCP time 59", shown::number},
    {message_type, "DHCP message type", shown::number},
    {server_id, "DHCP server id", shown::addresses},
    {requested_address, "DHCP requested address", shown::addresses},
};

// A server's text may hold anything: control characters would forge lines of the log.
std::string printable(std::string text) {
    std::ranges::replace_if(
        text, [](unsigned char each) { return each < ' ' || each == 127; }, '?');
    return text;
}

std::string value_text(shown as, std::span<const std::uint8_t> value) {
    std::string text;
    if (as == shown::text) return printable(text_of(value));
    if (as == shown::number) {
        std::uint32_t number = 0;
        for (const std::uint8_t each : value) number = number << 8 | each;
        return std::to_string(number);
    }
    for (; value.size() >= 4; value = value.subspan(4)) {
        ip_address each;
        load(each, value, 0);
        text += (text.empty() ? "" : " ") + ip_text(each);
    }
    return text;
}

std::string hex_text(std::span<const std::uint8_t> value) {
    std::string text;
    for (const std::uint8_t each : value) text += str_printf(" %02X", each);
    return text;
}

} // namespace

void log_message(const message &from) {
    log_printf(LOG_DEBUG, "BOOTP: op: %s, htype: Ethernet, hlen: %zu, hops: %d\n",
               from.op == 2 ? "REPLY" : "REQUEST", from.hardware.size(), from.hops);
    log_printf(LOG_DEBUG, "BOOTP: xid: 0x%x, secs: %d, flags: 0x%x\n", from.xid, from.secs,
               from.flags);
    log_printf(LOG_DEBUG, "BOOTP: hw_addr:%s\n", hex_text(from.hardware).c_str());
    log_printf(LOG_DEBUG, "BOOTP: client IP: %s, my IP: %s, server IP: %s, gateway IP: %s\n",
               ip_text(from.client).c_str(), ip_text(from.own).c_str(),
               ip_text(from.server).c_str(), ip_text(from.relay).c_str());
    if (!from.server_name.empty() || !from.file.empty())
        log_printf(LOG_DEBUG, "BOOTP: server: %s, file: %s\n", printable(from.server_name).c_str(),
                   printable(from.file).c_str());
    for (const auto &[which, value] : from.options) {
        const auto *const known =
            std::ranges::find(known_options, static_cast<option>(which), &known_option::which);
        if (known != std::end(known_options))
            log_printf(LOG_DEBUG, "BOOTP: %s: %s\n", known->name,
                       value_text(known->as, value).c_str());
        else
            log_printf(LOG_DEBUG, "BOOTP: Unknown option: %x/%d.%zu:%s\n", which, which,
                       value.size(), hex_text(value).c_str());
    }
}

} // namespace dhcp
