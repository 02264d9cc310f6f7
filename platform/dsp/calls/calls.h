// The remote calls that the coprocessor serves: a row each in table.cpp, the work in a file for
// each sub-system.
#pragma once

#include "platform/dsp/protocol.h"
#include "runtime/bytes/bytes.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace dsp {

// The whole request, header included; results go into its last words, where the caller expects
// them. It runs on the coprocessor's thread and may take its time, but must neither take the unit's
// locks nor write to its log.
using call_server = void (*)(std::span<std::byte> request);

struct served_call {
    std::int16_t subsystem;
    std::int16_t number;
    std::uint32_t length; // a shorter request is refused
    call_server serve;
};

// Word `n` behind the header.
inline std::uint32_t argument(std::span<const std::byte> request, unsigned n) {
    return bytes::load_le32(&request[call_header::size + 4 * n]);
}
inline void set_result(std::span<std::byte> request, unsigned n, std::uint32_t value) {
    bytes::store_le32(&request[call_header::size + 4 * n], value);
}

// ---------------------------------------------------------------- system

void system_test(std::span<std::byte> request);
void system_version(std::span<std::byte> request);
void system_heap(std::span<std::byte> request);

} // namespace dsp
