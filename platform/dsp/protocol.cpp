#include "platform/dsp/protocol.h"

#include "runtime/bytes/bytes.h"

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
    if (begin == nullptr || chip::host_pointer(address + call_header::size) == nullptr) return {};
    const std::uint32_t length = bytes::load_le32(begin + call_header::length);
    if (length < call_header::size || length > chip::memory_end - (address & ~chip::uncached))
        return {};
    return {begin, length};
}

void serve_request(std::span<std::byte> request, request_server serve) {
    std::byte *const state = &request[call_header::state];
    const bool posted = bytes::load_le32(state) == static_cast<std::uint32_t>(call_state::posted);
    bytes::store_le32(state, static_cast<std::uint32_t>(call_state::served));
    const call_result result = posted ? serve(request) : call_result::not_posted;
    bytes::store_le16(&request[call_header::result], static_cast<std::uint16_t>(result));
    bytes::store_le32(state, static_cast<std::uint32_t>(call_state::completed));
}

} // namespace dsp
