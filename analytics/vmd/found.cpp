// What analytics find, here or in other units: zones are raised for it, scripts hear of it.
#include "analytics/vmd/internal.h"

#include "alarms/zones/zones.h"
#include "analytics/application/application.h"
#include "analytics/eventpipes/eventpipes.h"
#include "analytics/settings/settings.h"
#include "analytics/vmdserv/vmdserv.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <pugixml.hpp>
#include <string_view>

namespace vmd {

namespace {

// Of records, whose text stands behind their size.
constexpr std::size_t text_at = 4;
// Counted from the start of the record: 4 bytes of size and up to 4092 of text, then the fields
// that differ by kind.
constexpr std::size_t behind_text = 4096;
constexpr std::size_t short_text = 32;

// Ends at the first zero byte, or takes the whole field if there is none. The record must reach at
// least to at + longest.
std::string text_of(std::span<const std::byte> record, std::size_t at, std::size_t longest) {
    const std::string_view field(reinterpret_cast<const char *>(record.data()) + at, longest);
    return std::string(field.substr(0, field.find('\0')));
}

bool has_analytics(int camera) {
    // The number is checked first, so va_camera_is_enabled is asked only about cameras within the
    // limit.
    return camera <= analytics_cameras && va_is_running() && va_camera_is_enabled(camera);
}

void raise_zone(int camera, const char *handler, const std::string &title,
                const std::string &text) {
    zone_request request;
    request.primary_camera = camera;
    request.cameras = mask64{1} << (camera - 1);
    request.title = title;
    request.message_id = camera; // each camera has zones of its own
    request.counts_each = true;
    zone_gen_trigger_direct(request, text, handler);
}

// Text that can't be parsed is logged and dropped whole. Otherwise the first element below the
// root decides: "events" with the component "TRIPWIRE" raises a zone, for example. The text goes
// to va_event_write either way.
void take_text(int camera, std::span<const std::byte> result) {
    const std::string text(reinterpret_cast<const char *>(result.data()), result.size());
    pugi::xml_document document;
    if (const pugi::xml_parse_result parsed = document.load_buffer(text.data(), text.size());
        !parsed) {
        log_printf(LOG_DEBUG, "VMD: failed to parse xml doc on cam %d\nVMD: parsing err msg %s\n",
                   camera, parsed.description());
        return;
    }
    // In pugixml a missing element or attribute gives an empty node or string, so these steps need
    // no checks between them.
    const pugi::xml_node first = document.document_element().first_child();
    const std::string_view component = first.attribute("component").value();
    const bool is_event =
        std::string_view(first.name()) == "events" &&
        (component == "OBJECT" || component == "TRIPWIRE" || component == "MONITOR");
    if (is_event) raise_zone(camera, "Analytics", "", text);
    va_event_write(camera, text);
}

// The zone is raised in either case. The plate then goes to analytics if they run for this camera,
// and otherwise to the alarms, as in "PLATE=AB123 C=87%".
void take_plate(int camera, std::span<const std::byte> record) {
    const std::string plate = text_of(record, behind_text, short_text);
    // The plate takes bytes 4096 to 4127, so the confidence is read at 4128.
    const std::uint32_t confidence = bytes::load_le32(&record[behind_text + short_text]);
    raise_zone(camera, "ANPR", plate, text_of(record, text_at, behind_text - text_at));
    if (has_analytics(camera))
        va_event_write(camera, plate);
    else
        vmd_trigger(camera, VMD_PLATE,
                    str_printf("PLATE=%s C=%u%%", plate.c_str(), confidence).substr(0, short_text));
}

struct warning {
    std::uint32_t flag;
    const char *handler, *title;
};
// Several bits may be set together, and each raises a zone under its own title.
constexpr warning warnings[] = {
    {0x1000, "Brosk", "Smoke"},
    {0x2000, "Brosk", "Flame"},
    {0x200, "Brosk-Fault", "Low-Light-Level"},
    {0x400, "Brosk-Fault", "High-Light-Level"},
    {0x800, "Brosk-Fault", "Low-Contrast-Level"},
    {0x20000, "Brosk-Fault", "Environmental-Lockout"},
};

void take_smoke(int camera, std::span<const std::byte> record) {
    static std::array<std::atomic<std::uint32_t>, vmd_most_cameras> known{};
    const std::uint32_t regions = bytes::load_le32(&record[behind_text]);
    const std::uint32_t flags = bytes::load_le32(&record[behind_text + 4]);
    // Swapping in the new flags yields the old ones, so a warning that stays set raises its zone
    // once: after 0x1000, flags of 0x3000 raise only "Flame". One that goes and returns raises it
    // again.
    const std::uint32_t before = known.at(static_cast<std::size_t>(camera - 1)).exchange(flags);
    for (const warning &each : warnings)
        if ((flags & ~before & each.flag) != 0)
            raise_zone(camera, each.handler, each.title,
                       str_printf("Active-Regions: 0x%04X\r\n", regions));
    // Unlike the zones, this follows each record and not only new flags. Without analytics, a
    // record with no active region triggers nothing.
    const std::string text = text_of(record, text_at, behind_text - text_at);
    if (has_analytics(camera))
        va_event_write(camera, text);
    else if (regions != 0)
        vmd_trigger(camera, VMD_SMOKE, text);
}

// Raises no zone. The plate is read at 4100, behind 4 bytes that are passed over.
void take_other_plate(int camera, std::span<const std::byte> record) {
    vmd_trigger(camera, VMD_OTHER_PLATE, text_of(record, behind_text + 4, short_text));
}

} // namespace

void hear_analytics() {
    vmd_serv_register_analytics_handler(VA_TEXT, take_text);
    vmd_serv_register_analytics_handler(VA_PLATE, take_plate);
    vmd_serv_register_analytics_handler(VA_SMOKE, take_smoke);
    vmd_serv_register_analytics_handler(VA_OTHER_PLATE, take_other_plate);
    // Results of this unit are packed as a message, with type and size as little-endian words of 4
    // bytes before the text, so that the dispatcher can take them like others. A text of 10 bytes
    // makes a message of 18.
    va_set_results_hook([](int camera, const std::string &text) {
        std::string message(8, '\0');
        bytes::store_le32(message.data(), VA_TEXT);
        bytes::store_le32(message.data() + 4, static_cast<std::uint32_t>(text.size()));
        message += text;
        analytics_results_dispatcher(camera, std::as_bytes(std::span(message)));
    });
}

} // namespace vmd
