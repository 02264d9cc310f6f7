// Report descriptors, followed by a packet that is read as they say.
#include "usb/hid/hid.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    constexpr std::size_t packet_size = 16;
    const std::span all(data, size);
    const std::size_t length = size > packet_size ? size - packet_size : size;
    const auto description = hid_parse_run("FUZZ", all.first(length));
    if (!description) return 0;
    hid_parse_print("FUZZ", *description);
    const auto packet = all.subspan(length);
    for (const hid_report &report : description->reports)
        for (const hid_field &each : report.fields)
            if (each.is_in(packet)) {
                bits_get32(packet, each.position, each.size);
                bits_get16s(packet, each.position, each.size);
            }
    return 0;
}
