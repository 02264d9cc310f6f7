#include "net/lldp/frames.h"

#include "net/ipv4/ipv4.h"
#include "runtime/bytes/bytes.h"
#include "runtime/text/text.h"

#include <algorithm>

namespace lldp {

namespace {

enum piece_type : int {
    END = 0,
    CHASSIS = 1,
    PORT = 2,
    TIME_TO_LIVE = 3,
    PORT_DESCRIPTION = 4,
    SYSTEM_NAME = 5,
    SYSTEM_DESCRIPTION = 6,
    CAPABILITIES = 7,
    ADDRESS = 8,
};
constexpr std::uint8_t ipv4 = 1;

std::string_view text_of(std::span<const std::uint8_t> data) {
    return {reinterpret_cast<const char *>(data.data()), data.size()};
}

// ---------------------------------------------------------------- writing

void add_piece(std::vector<std::uint8_t> &frame, int type, std::string_view value) {
    constexpr std::size_t longest = 255; // of names and descriptions
    const std::size_t length = std::min(value.size(), longest);
    frame.push_back(static_cast<std::uint8_t>(type << 1 | length >> 8));
    frame.push_back(static_cast<std::uint8_t>(length));
    frame.insert(frame.end(), value.begin(), value.begin() + static_cast<std::ptrdiff_t>(length));
}

std::string with_kind(int kind, std::string_view value) {
    return static_cast<char>(kind) + std::string(value);
}

std::string word(int value) {
    return {static_cast<char>(value >> 8), static_cast<char>(value)};
}

// ---------------------------------------------------------------- reading

struct piece {
    int type = END;
    std::span<const std::uint8_t> value;
};

// Takes the first one off the frame; nothing when it is cut.
std::optional<piece> take_piece(std::span<const std::uint8_t> &frame) {
    constexpr std::size_t head = 2;
    if (frame.empty()) return piece{}; // some leave the end mark out
    if (frame.size() < head) return std::nullopt;
    const std::size_t length = bytes::load_be16(frame.data()) & 0x1ff;
    if (frame.size() < head + length) return std::nullopt;
    const piece taken{frame[0] >> 1, frame.subspan(head, length)};
    frame = frame.subspan(head + length);
    return taken;
}

bool read_address(std::span<const std::uint8_t> value, lldp_neighbour &neighbour) {
    constexpr std::size_t longest = 32; // with its kind
    constexpr std::size_t behind = 6;   // the interface, and the length of an object's number
    const std::size_t length = value.empty() ? 0 : value[0];
    if (length < 2 || length > longest || value.size() < 1 + length + behind) return false;
    const auto interface = value.subspan(1 + length);
    neighbour.addresses.push_back({value[1], std::string(text_of(value.subspan(2, length - 1))),
                                   interface[0], bytes::load_be32(&interface[1])});
    return true;
}

enum class reading { done, broken, unknown };

reading read_optional(const piece &each, lldp_neighbour &neighbour) {
    const std::string text(text_of(each.value));
    switch (each.type) {
    case PORT_DESCRIPTION: neighbour.port_description = text; return reading::done;
    case SYSTEM_NAME: neighbour.system_name = text; return reading::done;
    case SYSTEM_DESCRIPTION: neighbour.system_description = text; return reading::done;
    case CAPABILITIES:
        if (each.value.size() < 4) return reading::broken;
        neighbour.capabilities = bytes::load_be16(&each.value[0]);
        neighbour.enabled_capabilities = bytes::load_be16(&each.value[2]);
        return reading::done;
    case ADDRESS: return read_address(each.value, neighbour) ? reading::done : reading::broken;
    case CHASSIS:
    case PORT:
    case TIME_TO_LIVE: return reading::broken; // once more
    default: return reading::unknown;
    }
}

// ---------------------------------------------------------------- for people

std::string mac_text(std::string_view value) {
    std::string text;
    for (const char each : value)
        text += (text.empty() ? "" : ":") + uint_to_hex_str(static_cast<std::uint8_t>(each), 2);
    return text;
}

std::string network_text(int family, std::string_view value) {
    ip_address address{};
    if (family != ipv4 || value.size() != address.size()) return mac_text(value);
    std::ranges::copy(value, address.begin());
    return ip_text(address);
}

std::string id_text(bool is_mac, bool is_address, std::string_view value) {
    if (is_mac) return mac_text(value);
    if (is_address && !value.empty()) return network_text(value[0], value.substr(1));
    return printable(value);
}

std::uint32_t hundredths(std::int64_t now) {
    return static_cast<std::uint32_t>(now / 10);
}

// Whether it's the same one; what else it says may have changed.
bool is_same(const lldp_neighbour &a, const lldp_neighbour &b) {
    return a.chassis_subtype == b.chassis_subtype && a.chassis == b.chassis &&
           a.port_subtype == b.port_subtype && a.port == b.port;
}

} // namespace

std::vector<std::uint8_t> make_frame(const identity &own) {
    std::vector<std::uint8_t> frame;
    const std::string mac(own.mac.begin(), own.mac.end());
    add_piece(frame, CHASSIS, with_kind(lldp_own_chassis_subtype, mac));
    add_piece(frame, PORT, with_kind(lldp_own_port_subtype, own.port));
    add_piece(frame, TIME_TO_LIVE, word(own.seconds));
    if (own.seconds > 0) {
        add_piece(frame, PORT_DESCRIPTION, own.port);
        add_piece(frame, SYSTEM_NAME, own.system_name);
        add_piece(frame, SYSTEM_DESCRIPTION, own.system_description);
        add_piece(frame, CAPABILITIES, word(lldp_own_capabilities) + word(lldp_own_capabilities));
        if (own.address != ip_none) {
            const std::string address(own.address.begin(), own.address.end());
            const std::string port_number = with_kind(3, word(0) + word(1)); // kind 3: its number
            add_piece(frame, ADDRESS,
                      with_kind(static_cast<int>(address.size()) + 1, with_kind(ipv4, address)) +
                          port_number + '\0');
        }
    }
    add_piece(frame, END, "");
    return frame;
}

std::optional<heard> read_frame(std::span<const std::uint8_t> frame) {
    constexpr std::size_t longest_id = 256; // with its kind
    heard result;
    lldp_neighbour &neighbour = result.neighbour;
    for (const int expected : {CHASSIS, PORT, TIME_TO_LIVE}) {
        const auto each = take_piece(frame);
        if (!each || each->type != expected || each->value.size() < 2 ||
            each->value.size() > longest_id)
            return std::nullopt;
        const std::string id(text_of(each->value.subspan(1)));
        if (expected == CHASSIS) {
            neighbour.chassis_subtype = each->value[0];
            neighbour.chassis = id;
        } else if (expected == PORT) {
            neighbour.port_subtype = each->value[0];
            neighbour.port = id;
        } else {
            result.seconds = bytes::load_be16(each->value.data());
        }
    }
    for (;;) {
        const auto each = take_piece(frame);
        if (!each) return std::nullopt;
        if (each->type == END) return result;
        const reading how = read_optional(*each, neighbour);
        result.broken += how == reading::broken;
        result.unknown += how == reading::unknown;
    }
}

std::string printable(std::string_view text) {
    std::string shown(text);
    std::ranges::replace_if(
        shown, [](char each) { return each < ' ' || each > '~'; }, '.');
    return shown;
}

std::string chassis_text(const lldp_neighbour &neighbour) {
    constexpr int mac = 4;
    constexpr int address = 5;
    return id_text(neighbour.chassis_subtype == mac, neighbour.chassis_subtype == address,
                   neighbour.chassis);
}

std::string port_text(const lldp_neighbour &neighbour) {
    constexpr int mac = 3;
    constexpr int address = 4;
    return id_text(neighbour.port_subtype == mac, neighbour.port_subtype == address,
                   neighbour.port);
}

std::string address_text(const lldp_neighbour::address &address) {
    return network_text(address.subtype, address.value);
}

// ---------------------------------------------------------------- neighbours

void neighbours::hear(std::span<const std::uint8_t> frame, std::int64_t now) {
    // Anybody on the cable can invent as many as he likes.
    constexpr std::size_t most = 100;
    ++port.frames_received;
    auto found = read_frame(frame);
    if (!found) {
        ++port.frames_bad;
        ++port.frames_discarded;
        return;
    }
    port.tlvs_discarded += found->broken;
    port.tlvs_unknown += found->unknown;

    std::vector<lldp_neighbour> &known = port.neighbours;
    const auto same = std::ranges::find_if(
        known, [&](const lldp_neighbour &each) { return is_same(each, found->neighbour); });
    const auto place = static_cast<std::size_t>(same - known.begin());
    const bool is_new = same == known.end();
    if (found->seconds == 0) {
        if (!is_new) remove(place, now);
        return;
    }
    if (is_new && known.size() == most) {
        ++totals.drops;
        ++port.frames_discarded;
        return;
    }
    const std::int64_t until = now + std::int64_t{found->seconds} * 1000;
    if (is_new) {
        ++totals.inserts;
        found->neighbour.index = ++last_index_;
        found->neighbour.changed = totals.changed = hundredths(now);
        known.push_back(std::move(found->neighbour));
        until_.push_back(until);
        return;
    }
    found->neighbour.index = same->index;
    found->neighbour.changed = same->changed;
    until_[place] = until;
    if (found->neighbour == *same) return;
    found->neighbour.changed = totals.changed = hundredths(now);
    *same = std::move(found->neighbour);
}

void neighbours::remove(std::size_t place, std::int64_t now) {
    port.neighbours.erase(port.neighbours.begin() + static_cast<std::ptrdiff_t>(place));
    until_.erase(until_.begin() + static_cast<std::ptrdiff_t>(place));
    ++totals.deletes;
    totals.changed = hundredths(now);
}

void neighbours::forget_old(std::int64_t now) {
    for (std::size_t i = until_.size(); i-- > 0;) {
        if (until_[i] > now) continue;
        remove(i, now);
        ++totals.ageouts;
        ++port.aged_out;
    }
}

void neighbours::forget_all(std::int64_t now) {
    while (!until_.empty()) remove(until_.size() - 1, now);
}

} // namespace lldp
