/*
 * Finds the row for a request by its sub-system and number and runs the server that it names.
 * context_of_call uses the same search to tell where a call belongs, so both agree on which
 * requests are refused. The helpers at the end turn the addresses in a request into host memory
 * and pictures for the servers.
 */
#include "platform/dsp/calls/calls.h"
#include "platform/dsp/internal.h"

namespace dsp {

namespace {

// A length reaches to the last word that the server touches: a result in word 0 takes 32 bytes, in
// word 3 44 and in word 6 56. A server that uses a further word needs a greater length here, as it
// doesn't test the size itself.
constexpr served_call served_calls[] = {
    {subsystem::system, 0, 56, system_test},
    {subsystem::system, 1, 32, system_version},
    {subsystem::system, 2, 52, system_heap},

    {subsystem::codecs, call_create_context, 32, codec_create_context},
    {subsystem::codecs, call_bind_context, 32, codec_bind_context, 0},
    {subsystem::codecs, call_open_decoder, 56, codec_open_decoder, 4},
    {subsystem::codecs, call_decode, 52, codec_decode, 1},
    {subsystem::codecs, call_close_decoder, 40, codec_close_decoder, 1},
    {subsystem::codecs, call_select_decoder, 40, codec_select},
    {subsystem::codecs, call_open_encoder, 44, codec_open_encoder, 1},
    {subsystem::codecs, call_encode, 44, codec_encode, 1},
    {subsystem::codecs, call_close_encoder, 40, codec_close_encoder, 1},
    {subsystem::codecs, call_select_encoder, 40, codec_select},

    {subsystem::images, call_scale, 44, image_scale, 2},
    {subsystem::images, call_cover, 52, image_cover, 4},
    {subsystem::images, call_filter, 44, image_filter, 2},

    {subsystem::blending, call_set_up_deinterlace, 52, image_set_up_deinterlace, 4},
    {subsystem::blending, call_deinterlace, 48, image_deinterlace, 3},
    {subsystem::blending, call_overlay, 48, image_overlay, 3},
    {subsystem::blending, call_mirror, 40, image_mirror, 1},

    {subsystem::warping, call_map_lens, 92, image_map_lens, 3},
    {subsystem::warping, call_warp, 48, image_warp, 3},
};

struct found_call {
    const served_call *row = nullptr;
    call_result missing = call_result::no_such_subsystem; // without a row
};

// The request must hold a whole header. A known call that is too short is reported like an unknown
// number, as no_such_message.
found_call find_call(std::span<const std::byte> request) {
    const auto wanted_subsystem =
        static_cast<std::int16_t>(bytes::load_le16(&request[call_header::subsystem]));
    const auto wanted = static_cast<std::int16_t>(bytes::load_le16(&request[call_header::number]));
    found_call found;
    for (const served_call &row : served_calls) {
        if (row.subsystem != wanted_subsystem) continue;
        found.missing = call_result::no_such_message;
        if (row.number == wanted && request.size() >= row.length) found.row = &row;
    }
    return found;
}

} // namespace

call_result serve_from_table(std::span<std::byte> request) {
    const found_call found = find_call(request);
    if (found.row == nullptr) return found.missing;
    found.row->serve(request);
    // Means that the server ran; whether its work succeeded stands in the request's result words.
    return call_result::done;
}

std::optional<std::uint32_t> context_of_call(std::span<const std::byte> request) {
    const served_call *const row = find_call(request).row;
    // A refused request names no context either, so the two cases look alike to the caller.
    if (row == nullptr || row->context == served_call::none) return std::nullopt;
    return argument(request, static_cast<unsigned>(row->context));
}

std::byte *shared_record(std::uint32_t address, std::size_t size) {
    // The uncached addresses name the same memory, so both forms lead to one host pointer.
    address &= ~chip::uncached;
    // The size is compared with what is left behind the address, because a sum of the two could
    // wrap around.
    if (size == 0 || address < chip::memory_base || address >= chip::memory_end ||
        size > chip::memory_end - address)
        return nullptr;
    return static_cast<std::byte *>(chip::host_pointer(address));
}

std::optional<picture> picture_argument(std::span<const std::byte> request, unsigned n) {
    const std::byte *const description = shared_record(argument(request, n), image_field::size);
    // Empty for a description outside the shared memory as well as for one that described_picture
    // refuses.
    return description == nullptr ? std::nullopt : described_picture(description);
}

} // namespace dsp
