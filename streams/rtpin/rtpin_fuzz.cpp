/*
 * Turns arbitrary bytes into a run of RTP packets and feeds them to one receiver, which must get
 * through them without a crash. Each round cuts a record off the input, moves the sequence and the
 * time as its flags say, and hands over the packet. The receiver lives for one input, so nothing
 * carries over to the next.
 */
#include "streams/rtpin/rtpin.h"

#include <algorithm>

// The first byte chooses the codec. Packets follow: a byte of flags, the length, and the payload. A
// header is made for them, or they have their own.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    enum flag : std::uint8_t { MARK = 1, NEW_PICTURE = 2, LOST = 4, OWN_HEADER = 8 };
    if (size == 0) return 0;
    std::span rest(data + 1, size - 1);
    std::size_t bytes = 0;
    rtp_receiver receiver({.codec = static_cast<rtp_payload>(data[0] % 3)},
                          [&bytes](const rtp_picture &picture) { bytes += picture.data.size(); });
    // Close to the end of the 16 bits, so that even short inputs go past 65535 to 0.
    std::uint16_t sequence = 65530;
    std::uint8_t time = 0;
    while (rest.size() > 2) {
        const std::uint8_t flags = rest[0];
        // A length beyond the input is cut to what is left.
        const std::size_t length = std::min<std::size_t>(rest[1], rest.size() - 2);
        const auto payload = rest.subspan(2, length);
        rest = rest.subspan(2 + length);
        if ((flags & NEW_PICTURE) != 0) ++time;
        // A step of 3 leaves two numbers out, which the receiver sees as two lost packets.
        sequence = static_cast<std::uint16_t>(sequence + ((flags & LOST) != 0 ? 3 : 1));
        std::vector<std::uint8_t> packet;
        // The made header has type 97, which a receiver expects by default, and always source 1.
        if ((flags & OWN_HEADER) == 0)
            packet = {0x80,
                      static_cast<std::uint8_t>((flags & MARK) != 0 ? 0x80 | 97 : 97),
                      static_cast<std::uint8_t>(sequence >> 8),
                      static_cast<std::uint8_t>(sequence),
                      0,
                      0,
                      0,
                      time,
                      0,
                      0,
                      0,
                      1};
        packet.insert(packet.end(), payload.begin(), payload.end());
        receiver.packet(packet);
    }
    return 0;
}
