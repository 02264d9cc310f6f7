// Whatever comes in at a receiver's line, with a wrong checksum or the right one.
#include "tests/support/nmea.h"
#include "vehicle/nmea/nmea.h"

#include <algorithm>
#include <cstdlib>

namespace {

void read(std::string_view line) {
    const auto fix = nmea_read_rmc(line);
    // Its texts have room for no more.
    if (fix && (fix->latitude > 9000 || fix->longitude > 18000 || fix->speed.value_or(0) > 9999))
        std::abort();
    nmea_read_vtg(line);
    nmea_read_gga(line);
    nmea_read_rmt(line);
    nmea_check_gsa(line);
    nmea_check_gsv(line);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    const std::string_view text(reinterpret_cast<const char *>(data), size);
    nmea_lines lines;
    lines.add(text, [](std::string_view line) {
        read(line);
        const std::size_t begin = line.starts_with('$') ? 1 : 0;
        read(with_checksum(line.substr(begin, std::min(line.find('*'), line.size()) - begin)));
    });
    return 0;
}
