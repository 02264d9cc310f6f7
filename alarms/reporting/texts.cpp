// What stands in a report.
#include "alarms/reporting/internal.h"

#include "alarms/reporting/settings.h"
#include "alarms/setstate/setstate.h"
#include "net/interfaces/interfaces.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"

#include <algorithm>

namespace reporting {

namespace {

// Titles and names make no lines of their own.
std::string plain(std::string text) {
    // The cast matters where char is signed: bytes from 0x80 on, as in UTF-8, would be negative
    // and turn into blanks. "A\r\nB" becomes A and B with two blanks between them, so the length
    // stays.
    std::ranges::replace_if(
        text, [](char each) { return static_cast<unsigned char>(each) < ' '; }, ' ');
    return text;
}

std::string local_address(const std::string &device) {
    ip_address own{};
    // A report goes out even if the device has no address to show.
    if (net_eth_addrs_get(device.c_str(), &own, nullptr, nullptr) != 0) return "Unknown";
    return str_printf("%d.%d.%d.%d", own[0], own[1], own[2], own[3]);
}

// "1,4," has cameras 1 and 4.
std::string list_of(mask64 numbers) {
    // Bit 0 is camera 1, and an empty mask gives an empty text.
    std::string list;
    for (unsigned i = 0; i < 64; ++i)
        if (mask64_test_bit(numbers, i)) list += std::to_string(i + 1) + ",";
    return list;
}

// Bits 0 and 2 give "1 or 3". Without a detector the text is "0", so the field is never empty.
std::string detectors_text(const zone_report &report) {
    std::string text;
    for (unsigned i = 0; i < 32; ++i)
        if (mask32_test_bit(report.detectors, i))
            text += (text.empty() ? "" : " or ") + std::to_string(i + 1);
    if (text.empty()) text = "0";
    if (!report.preset.empty()) text += " preset " + plain(report.preset);
    return text;
}

} // namespace

std::string header_text(const std::string &device) {
    // One copy serves the whole header, so a change in between can't mix two identities.
    const site_identity site = identity();
    std::string text = "Site-Id: " + plain(site.site) + "\r\nArc-ID: " + plain(site.arc) + "\r\n";
    if (site.has_brosk_console) text += "Report: Brosk\r\n";
    text += "Local-IP: " + local_address(device) + "\r\n";
    if (!site.nat_ip.empty()) text += "NAT-IP: " + plain(site.nat_ip) + "\r\n";
    if (site.nat_port != 0) text += "NAT-Port: " + std::to_string(site.nat_port) + "\r\n";
    return text;
}

std::string zone_text(const zone_report &report) {
    // Widened before the offset is added, so that the sum can't overflow 32 bits. Only the
    // readable time is local: Rec-Julian below gets report.time without the offset.
    const std::string when =
        time_text(std::int64_t{report.time} + sys_utc_offset(), "%H:%M:%S on %d-%m-%Y");
    const std::string cameras = list_of(report.cameras);
    const std::string title = plain(report.title);
    // The entry route wins if both flags are set; Response-Area still says VMD then.
    std::string text = report.is_entry_route ? "\nAlarm-Log : Entry route alarm initiated : "
                       : report.is_motion    ? "\nAlarm-Log : VMD alarm initiated : "
                                             : "\nAlarm-Log : Alarm initiated : ";
    text += title + "\r\nSystem-Status : " + plain(system_state_title()) + " \r\n";
    text +=
        str_printf("Activating-Channel: %d\r\nSystem-Camera: %d\r\n", report.camera, report.camera);
    text += "Activating-Detector: " + detectors_text(report) + "\r\n";
    text += "Response-Images: " + cameras + "\r\nSystem-Response-Images: " + cameras + "\r\n";
    text += std::string("Response-Area: ") + (report.is_motion ? "VMD " : "") + title +
            "\r\nResponse-Level: " + plain(report.level) + "\r\n";
    text += "Rec-Index: " + when + "\r\nRec-Julian: " + std::to_string(report.time) +
            "\r\nAlarm-Time: " + when + "\r\n";
    // Metadata doesn't pass through plain, so it keeps its own line breaks.
    if (!report.metadata.empty()) text += "Metadata-Messages:\r\n" + report.metadata + "\r\n";
    return text;
}

// The line comes without its end, which is added here.
std::string exception_text(const std::string &line) {
    return "System-Exception: Start report\r\n" + line + "\r\nSystem-Exception: End\r\n";
}

} // namespace reporting
