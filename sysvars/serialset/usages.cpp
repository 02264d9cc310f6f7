#include "sysvars/serialset/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/text/text.h"

#include <atomic>

namespace serialset {

const std::array<usage_entry, usage_count> usage_table = {{
    {"Disabled", 8, "Disabled"},
    {"Debug", 5, "Debug"},
    {"PPP", 3, "PPP"},
    {"Telem", 5, "Telemetry"},
    {"EnhCom", 6, "Enhanced Communicator"},
    {"General Purpose", 7, "General Purpose"},
    {"VUD100", 4, "VUD100"},
    {"VAD200", 4, "VAD200"},
    {"Text-in-image", 4, "Text In Image"},
    {"AEI Remote Control", 3, ""},
    {"LED Box", 3, "LED Box"},
    {"Retail Solutions", 6, "Retail Solutions"},
    {"Radar", 5, "Radar"},
    {"Microbus ANPR", 3, "Microbus ANPR"},
    {"Telematics", 6, "Telematics"},
}};

bool suits(int port, std::uint32_t usage) {
    return usage == SERIAL_SPARE_TELEMETRY ||
           (usage < usage_count &&
            (ports.usages[static_cast<std::size_t>(port)] >> usage & 1) != 0);
}

} // namespace serialset

using namespace serialset;

const char *ser_usage_name(std::uint32_t usage) {
    if (usage == SERIAL_SPARE_TELEMETRY) usage = SERIAL_TELEMETRY;
    return usage < usage_count ? usage_table[usage].name : "";
}

// "Telem" also begins "Telematics": the entry that more characters speak for is meant.
int ser_find_usage(std::string_view name) {
    int found = -1;
    std::size_t most = 0;
    for (std::uint32_t n = 0; n < usage_count; ++n) {
        const auto &[entry, compared, shown] = usage_table[n];
        if (compared <= most || name.size() < compared) continue;
        if (stricmp(name.substr(0, compared), std::string_view(entry, compared)) != 0) continue;
        found = static_cast<int>(n);
        most = compared;
    }
    return found;
}

int ser_port_of_usage(std::string_view name) {
    const int wanted = ser_find_usage(name);
    if (wanted < 0) return 0;
    int last = 0;
    int mask = 0;
    for (int port = 0; port < serial_port_count; ++port) {
        const std::uint32_t usage = ser_usage(port);
        const bool is_it = static_cast<int>(usage) == wanted ||
                           (wanted == SERIAL_TELEMETRY && usage == SERIAL_SPARE_TELEMETRY);
        if (!is_it || !ser_is_usable(port)) continue;
        last = port + 1;
        mask |= 1 << port;
    }
    return wanted == SERIAL_PPP ? mask : last;
}

bool ser_is_usable(int port) {
    return port >= 0 && port < serial_port_count && (hw_config.serial_ports_mask >> port & 1) != 0;
}

std::uint32_t ser_usage(int port) {
    return port >= 0 && port < serial_port_count
               ? ports.usage[static_cast<std::size_t>(port)].load()
               : +SERIAL_DISABLED;
}

// ---------------------------------------------------------------- owners

static std::array<std::atomic<serial_owner>, serial_port_count> owners;

serial_owner ser_claim(int port, serial_owner owner) {
    auto before = serial_owner::nobody;
    owners.at(static_cast<std::size_t>(port)).compare_exchange_strong(before, owner);
    return before;
}

void ser_release(int port) {
    owners.at(static_cast<std::size_t>(port)) = serial_owner::nobody;
}

serial_owner ser_owner(int port) {
    return owners.at(static_cast<std::size_t>(port));
}
