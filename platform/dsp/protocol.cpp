/*
 * Lays out messages and remote calls in shared memory and settles who ends a call. Fields are
 * stored one by one in little-endian order, so the two sides need no common struct layout. A
 * posted request leaves that state by one atomic exchange: either `serve_request` wins it, or
 * `withdraw_request` does.
 */
#include "platform/dsp/protocol.h"

#include "runtime/bytes/bytes.h"

#include <atomic>
#include <bit>

namespace dsp {

namespace {

enum slot_field : std::size_t {
    at_kind = 0,
    at_target = 2,
    at_sender = 3,
    at_completed = 4,
    at_number = 8,
    at_request = 12,
    at_end = 16,
};
static_assert(at_end <= slot_size);

// The state is exchanged as a whole word, so the constants take the order it has in memory: on a
// big-endian host 2 becomes 0x02000000.
constexpr std::uint32_t number_of(call_state state) {
    const auto number = static_cast<std::uint32_t>(state);
    return std::endian::native == std::endian::little ? number : bytes::swapped(number);
}

std::atomic_ref<std::uint32_t> state_of(std::span<std::byte> request) {
    return std::atomic_ref(*reinterpret_cast<std::uint32_t *>(&request[call_header::state]));
}

// Caller and server may both want to: one of them does.
bool leave_posted_state(std::span<std::byte> request, call_state next) {
    std::uint32_t posted = number_of(call_state::posted);
    return state_of(request).compare_exchange_strong(posted, number_of(next));
}

} // namespace

void write_slot(void *slot, const message &content) {
    auto *const bytes = static_cast<std::uint8_t *>(slot);
    bytes[at_kind] = static_cast<std::uint8_t>(content.kind);
    bytes[at_kind + 1] = 0;
    bytes[at_target] = content.target;
    bytes[at_sender] = content.sender;
    bytes::store_le32(bytes + at_completed, content.completed);
    bytes::store_le32(bytes + at_number, content.number);
    bytes::store_le32(bytes + at_request, content.request);
}

message read_slot(const void *slot) {
    const auto *const bytes = static_cast<const std::uint8_t *>(slot);
    return {static_cast<message_kind>(bytes[at_kind]),
            bytes[at_target],
            bytes[at_sender],
            bytes::load_le32(bytes + at_completed),
            bytes::load_le32(bytes + at_number),
            bytes::load_le32(bytes + at_request)};
}

std::span<std::byte> request_at(std::uint32_t address) {
    auto *const begin = static_cast<std::byte *>(chip::host_pointer(address));
    // Both ends of the header must lead to memory before the length is read from it.
    if (begin == nullptr || chip::host_pointer(address + call_header::size) == nullptr) return {};
    const std::uint32_t length = bytes::load_le32(begin + call_header::length);
    // The length must cover the header and end within memory. Subtracting the address, rather than
    // adding the length to it, keeps a huge length from wrapping round.
    if (length < call_header::size || length > chip::memory_end - (address & ~chip::uncached))
        return {};
    return {begin, length};
}

void serve_request(std::span<std::byte> request, request_server serve) {
    // A request that was withdrawn first fails the exchange, and `serve` isn't run.
    const bool posted = leave_posted_state(request, call_state::served);
    const call_result result = posted ? serve(request) : call_result::not_posted;
    bytes::store_le16(&request[call_header::result], static_cast<std::uint16_t>(result));
    // Comes after the result, which a caller may read as soon as it sees this state.
    state_of(request) = number_of(call_state::completed);
}

bool withdraw_request(std::span<std::byte> request) {
    return leave_posted_state(request, call_state::completed);
}

} // namespace dsp
