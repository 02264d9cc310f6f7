// Requests as they travel to other units.
#include "streams/imgstreams/imgstreams.h"

#include "runtime/bytes/bytes.h"

#include <algorithm>

namespace {

// Words at their places in the record. What lies between them is 0.
constexpr struct {
    std::size_t offset;
    int stream_request::*member;
} words[] = {
    {0, &stream_request::stream},        {4, &stream_request::camera},
    {8, &stream_request::source_camera}, {12, &stream_request::state},
    {16, &stream_request::compression},  {20, &stream_request::resolution},
    {24, &stream_request::interval},     {28, &stream_request::quality},
    {32, &stream_request::target},       {36, &stream_request::gov_length},
};
constexpr std::size_t flags_at = 44, sequence_at = 74;

} // namespace

stream_request stream_request_load(std::span<const std::uint8_t, stream_request_size> from) {
    stream_request request;
    for (const auto &each : words)
        request.*each.member = static_cast<int>(bytes::load_le32(&from[each.offset]));
    request.flags = bytes::load_le32(&from[flags_at]);
    request.sequence = bytes::load_le16(&from[sequence_at]);
    return request;
}

void stream_request_store(const stream_request &request,
                          std::span<std::uint8_t, stream_request_size> to) {
    std::ranges::fill(to, std::uint8_t{0});
    for (const auto &each : words)
        bytes::store_le32(&to[each.offset], static_cast<std::uint32_t>(request.*each.member));
    bytes::store_le32(&to[flags_at], request.flags);
    bytes::store_le16(&to[sequence_at], request.sequence);
}
