#include "platform/dsp/calls/calls.h"
#include "platform/dsp/internal.h"

namespace dsp {

// Tells a caller that its own arguments arrived: the answer is their sum.
void system_test(std::span<std::byte> request) {
    std::uint32_t sum = 0;
    for (unsigned n = 0; n < 6; ++n) sum += argument(request, n);
    set_result(request, 6, sum);
}

void system_version(std::span<std::byte> request) {
    set_result(request, 0, running_version());
}

// The cores' own heap is what their window has left behind the firmware. Nothing is taken from it:
// calls work in the caller's memory, and the codecs' libraries in the host's.
void system_heap(std::span<std::byte> request) {
    constexpr std::uint32_t total = program_end - program_begin - firmware_size;
    set_result(request, 0, 0);
    set_result(request, 1, total);
    set_result(request, 2, 1); // free blocks
    set_result(request, 3, 0);
    set_result(request, 4, 0); // used
    set_result(request, 5, total);
}

} // namespace dsp
