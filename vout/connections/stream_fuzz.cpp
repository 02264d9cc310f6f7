/*
 * Runs arbitrary bytes through a stream_reader until it reports closed or lost; the results are
 * ignored, so only crashes, sanitizer reports and hangs count.
 */
#include "vout/connections/stream.h"

#include <algorithm>

// The first byte chooses between parts and blocks.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    if (size == 0) return 0;
    std::string stream = data[0] % 2 == 0 ? "Content-type: video/zrkbinary\r\n\r\n" : "";
    stream.append(data + 1, data + size);
    std::size_t at = 0;
    stream_input input([&](std::span<std::uint8_t> room) {
        // At most 99 bytes a call, so longer records take several; 0 means the end.
        const std::size_t count = std::min({room.size(), stream.size() - at, std::size_t{99}});
        std::copy_n(stream.begin() + static_cast<std::ptrdiff_t>(at), count, room.begin());
        at += count;
        return count;
    });
    stream_reader reader(input);
    stream_event event;
    do event = reader.next();
    while (event == stream_event::picture || event == stream_event::sound);
    return 0;
}
