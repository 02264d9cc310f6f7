/*
 * Feeds arbitrary bytes to part_reader or fragment_joiner and hands what they deliver to a
 * picture_finder. The findings are ignored: a run fails when something crashes, hangs or is caught
 * by a sanitizer.
 */
#include "streams/ipcams/parts.h"

#include <algorithm>

// The first byte chooses between an answer with parts, one that is a picture, and fragments.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    // Small, so that short inputs already reach the limits.
    constexpr std::size_t largest = 4096;
    if (size == 0) return 0;
    const std::span content(data + 1, size - 1);
    ipcams::picture_finder finder;
    if (data[0] % 4 == 0) {
        ipcams::fragment_joiner joiner(largest);
        for (std::size_t at = 0; at < content.size(); at += 99)
            joiner.add(content.subspan(at, std::min<std::size_t>(99, content.size() - at)),
                       [&finder](auto picture) { finder.find(picture); });
        return 0;
    }
    std::string stream =
        data[0] % 4 == 1 ? "Content-type: multipart/x-mixed-replace; boundary=b\r\n\r\n" : "";
    stream.append(content.begin(), content.end());
    std::size_t at = 0;
    // Hands out at most 99 bytes at a time, so headers and marks get split, and 0 at the end.
    stream_input input([&](std::span<std::uint8_t> room) {
        const std::size_t count = std::min({room.size(), stream.size() - at, std::size_t{99}});
        std::copy_n(stream.begin() + static_cast<std::ptrdiff_t>(at), count, room.begin());
        at += count;
        return count;
    });
    // The remainder 2 reads the bytes as they are, 3 as raw JPEG files.
    ipcams::part_reader parts(input, largest, data[0] % 4 == 3);
    while (parts.next()) finder.find(parts.content());
    return 0;
}
