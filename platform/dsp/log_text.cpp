/*
 * A ring of bytes in the shared page takes log text from one writer to one reader. Each side
 * handles the bytes first and moves its own count afterwards, so a count doesn't cover bytes that
 * aren't ready.
 */
#include "platform/chip/chip.h"
#include "platform/dsp/protocol.h"

#include <algorithm>
#include <atomic>

namespace dsp {

namespace {

// Two free-running counts of bytes, then the bytes.
enum page_field : std::size_t { at_written = 0x100, at_taken = 0x104, at_text = 0x800 };
// Divides 2^32, so positions stay continuous when the counts wrap.
constexpr std::uint32_t text_size = 0x800;
static_assert(at_text + text_size == shared_page_size);

char *page() {
    return static_cast<char *>(chip::host_pointer(shared_page));
}

std::atomic_ref<std::uint32_t> count(page_field field) {
    return std::atomic_ref(*reinterpret_cast<std::uint32_t *>(page() + field));
}

} // namespace

void write_log(std::string_view text) {
    const std::uint32_t written = count(at_written);
    // The unsigned difference survives a wrap: 0x10 written and 0xfffffff0 taken leave 0x20 bytes
    // unread and 0x7e0 free.
    if (text.size() > text_size - (written - count(at_taken))) return;
    for (std::uint32_t n = 0; n < text.size(); ++n)
        page()[at_text + (written + n) % text_size] = text[n];
    count(at_written) = written + static_cast<std::uint32_t>(text.size());
}

std::size_t read_log(char *buffer, std::size_t length) {
    const std::uint32_t taken = count(at_taken);
    const auto ready =
        static_cast<std::uint32_t>(std::min<std::size_t>(count(at_written) - taken, length));
    for (std::uint32_t n = 0; n < ready; ++n) buffer[n] = page()[at_text + (taken + n) % text_size];
    count(at_taken) = taken + ready;
    return ready;
}

} // namespace dsp
