// The remote calls that the coprocessor serves: a row each in table.cpp, the work in a file for
// each sub-system.
#pragma once

#include "platform/dsp/codecs/picture.h"
#include "platform/dsp/protocol.h"
#include "runtime/bytes/bytes.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace dsp {

// The whole request, header included; results go into its last words, where the caller expects
// them. It may take its time, but must neither take the unit's locks nor write to its log.
using call_server = void (*)(std::span<std::byte> request);

struct served_call {
    std::int16_t subsystem;
    std::int16_t number;
    std::uint32_t length; // a shorter request is refused
    call_server serve;
    // The word that names a context: the call runs there, and the context exists. Others run on the
    // coprocessor's own thread.
    int context = none;
    static constexpr int none = -1;
};

// Word `n` behind the header.
inline std::uint32_t argument(std::span<const std::byte> request, unsigned n) {
    return bytes::load_le32(&request[call_header::size + 4 * n]);
}
inline void set_result(std::span<std::byte> request, unsigned n, std::uint32_t value) {
    bytes::store_le32(&request[call_header::size + 4 * n], value);
}

// 0 or -1.
inline void set_success(std::span<std::byte> request, unsigned n, bool done) {
    set_result(request, n, done ? 0 : ~0U);
}

// Memory that an argument leads to; null when it doesn't lie whole in the shared memory.
std::byte *shared_record(std::uint32_t address, std::size_t size);
// The picture whose description the argument leads to.
std::optional<picture> picture_argument(std::span<const std::byte> request, unsigned n);

// ---------------------------------------------------------------- system

void system_test(std::span<std::byte> request);
void system_version(std::span<std::byte> request);
void system_heap(std::span<std::byte> request);

// ---------------------------------------------------------------- codecs

void codec_create_context(std::span<std::byte> request);
void codec_bind_context(std::span<std::byte> request);
void codec_select(std::span<std::byte> request);
void codec_open_encoder(std::span<std::byte> request);
void codec_encode(std::span<std::byte> request);
void codec_close_encoder(std::span<std::byte> request);
void codec_open_decoder(std::span<std::byte> request);
void codec_decode(std::span<std::byte> request);
void codec_close_decoder(std::span<std::byte> request);

// ---------------------------------------------------------------- images

void image_scale(std::span<std::byte> request);
void image_cover(std::span<std::byte> request);
void image_filter(std::span<std::byte> request);

void image_set_up_deinterlace(std::span<std::byte> request);
void image_deinterlace(std::span<std::byte> request);
void image_overlay(std::span<std::byte> request);
void image_mirror(std::span<std::byte> request);

void image_map_lens(std::span<std::byte> request);
void image_warp(std::span<std::byte> request);

} // namespace dsp
