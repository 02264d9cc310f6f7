/*
 * Translates between the transfers of usb.h and the bytes of USB/IP, without touching a socket.
 * Numbers are big-endian, and messages start out zeroed, so the fields that aren't stored go out
 * as 0. A connection begins with import_request() and its answer, whose details go into each later
 * message. After that, submits and unlinks carry a number by which read_answer()'s result can be
 * matched to them.
 */
#include "platform/usb/wire.h"

#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <cerrno>

namespace usbport {

namespace {

constexpr std::uint16_t version = 0x0111;
constexpr std::uint16_t import_code = 0x8003;
constexpr std::uint16_t import_answer_code = 0x0003;
constexpr std::size_t bus_id_size = 32;

enum command : std::uint32_t { SUBMIT = 1, UNLINK = 2, SUBMIT_ANSWER = 3, UNLINK_ANSWER = 4 };

// The beginning of every message.
void store_header(std::uint8_t *at, command what, std::uint32_t number,
                  const import_details &device) {
    bytes::store_be32(at, what);
    bytes::store_be32(at + 4, number);
    bytes::store_be32(at + 8, device.device_id);
}

// Interrupt endpoints of fast devices count in powers of two.
std::uint32_t interval_of(const transfer &wanted, const import_details &device) {
    constexpr std::uint32_t high_speed = 3;
    // An interval of 0 has no exponent: it would shift by -1 below.
    if (device.speed < high_speed || wanted.interval == 0) return wanted.interval;
    // An interval of 4 becomes 1 << 3 = 8. The exponent stops at 15, which gives 32768.
    return 1U << std::min(wanted.interval - 1, 15);
}

} // namespace

std::vector<std::uint8_t> import_request(const std::string &bus_id) {
    std::vector<std::uint8_t> message(import_answer_size + bus_id_size);
    bytes::store(message.data(), version, std::endian::big);
    bytes::store(&message[2], import_code, std::endian::big);
    // At most 31 characters, so that the 32-byte field still ends with a zero.
    std::ranges::copy(bus_id.substr(0, bus_id_size - 1), message.begin() + import_answer_size);
    return message;
}

bool is_import_granted(std::span<const std::uint8_t, import_answer_size> answer) {
    return bytes::load_be16(&answer[2]) == import_answer_code && bytes::load_be32(&answer[4]) == 0;
}

import_details read_details(std::span<const std::uint8_t, import_details_size> details) {
    // Skips the 256-byte path and the bus ID. From there come the bus, device and speed numbers;
    // bus 1 and device 5 make the ID 0x00010005.
    const std::uint8_t *const numbers = &details[256 + bus_id_size];
    return {.device_id = bytes::load_be32(numbers) << 16 | bytes::load_be32(numbers + 4),
            .speed = bytes::load_be32(numbers + 8),
            .configuration = numbers[21]};
}

std::vector<std::uint8_t> submit_message(const transfer &wanted, std::uint32_t number,
                                         const import_details &device) {
    constexpr std::uint32_t no_isochronous_packets = 0xFFFFFFFF;
    std::vector<std::uint8_t> message(header_size + (wanted.is_in() ? 0 : wanted.data.size()));
    store_header(message.data(), SUBMIT, number, device);
    bytes::store_be32(&message[12], wanted.is_in() ? 1 : 0);
    // The number alone, as the direction has its own field: 0x81 is sent as direction 1 and
    // endpoint 1.
    bytes::store_be32(&message[16], wanted.endpoint & 0x0F);
    // Also set when reading, where it tells how much room there is although no data follows.
    bytes::store_be32(&message[24], static_cast<std::uint32_t>(wanted.data.size()));
    bytes::store_be32(&message[32], no_isochronous_packets);
    bytes::store_be32(&message[36], interval_of(wanted, device));
    std::ranges::copy(wanted.setup, message.begin() + 40);
    if (!wanted.is_in()) std::ranges::copy(wanted.data, message.begin() + header_size);
    return message;
}

std::vector<std::uint8_t> unlink_message(std::uint32_t number, std::uint32_t unwanted,
                                         const import_details &device) {
    std::vector<std::uint8_t> message(header_size);
    store_header(message.data(), UNLINK, number, device);
    // The submit to be cancelled, whereas `number` is the unlink's own.
    bytes::store_be32(&message[20], unwanted);
    return message;
}

std::optional<answer> read_answer(std::span<const std::uint8_t, header_size> header) {
    const std::uint32_t command = bytes::load_be32(header.data());
    if (command != SUBMIT_ANSWER && command != UNLINK_ANSWER) return {};
    const auto status = static_cast<std::int32_t>(bytes::load_be32(&header[20]));
    answer found{.is_unlink = command == UNLINK_ANSWER, .number = bytes::load_be32(&header[4])};
    // Linux sends negated errno numbers: 0xFFFFFFE0 is -32 and becomes 32, EPIPE. Anything below
    // -4095 becomes EIO, which also avoids negating the smallest integer.
    found.status = status >= 0 ? 0 : status > -4096 ? -status : EIO;
    // Passed on as received; the transfer's room isn't known here.
    if (!found.is_unlink) found.length = bytes::load_be32(&header[24]);
    return found;
}

} // namespace usbport
