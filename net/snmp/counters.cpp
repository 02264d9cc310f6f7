// What happened on the site since the unit's start, as its own services count it.
#include "net/snmp/mib.h"
#include "net/snmp/snmp.h"

#include "cameras/camfail/camfail.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <array>
#include <atomic>

namespace snmp {

namespace {

std::array<std::atomic<std::int32_t>, 20> counters{};

template <int counter> value count(int) {
    return std::int64_t{alarm_counter(counter)};
}
value zero(int) {
    return std::int64_t{0};
}

value mask_text(mask64 cameras) {
    return str_printf("%08X", static_cast<unsigned>(cameras));
}

constexpr object alarms[] = {
    {{1}, kind::integer, zero},       {{2}, kind::text, [](int) -> value { return "Alarms"; }},
    {{3}, kind::integer, count<0>},   {{4}, kind::integer, count<1>},
    {{5}, kind::integer, count<2>},   {{6}, kind::integer, count<3>},
    {{7}, kind::integer, count<4>},   {{8}, kind::integer, count<5>},
    {{9}, kind::integer, count<7>},   {{10}, kind::integer, count<8>},
    {{11}, kind::integer, count<12>},
};
constexpr object cameras[] = {
    {{1}, kind::integer, zero},
    {{2}, kind::text, [](int) -> value { return "Cameras"; }},
    {{3}, kind::integer, count<SNMP_CAMERA_FAILED>},
    {{4}, kind::integer, count<SNMP_CAMERA_RESTORED>},
    {{5}, kind::text, [](int) { return mask_text(camfail_get_mask()); }},
    {{6}, kind::text, [](int) { return mask_text(snmp_calls.silent_cameras()); }},
};
constexpr object detectors[] = {
    {{1}, kind::integer, zero},
    {{2}, kind::text, [](int) -> value { return "Detector"; }},
    {{3}, kind::integer, count<SNMP_DETECTOR_STUCK>},
    {{4}, kind::integer, count<SNMP_DETECTOR_REPETITIVE>},
    {{5}, kind::integer, count<SNMP_DETECTOR_TAMPER>},
};
static_assert(in_order(alarms) && in_order(cameras) && in_order(detectors));

} // namespace

std::int32_t alarm_counter(int counter) {
    return counters.at(static_cast<std::size_t>(counter));
}

std::span<const group> site_groups() {
    static const group groups[] = {
        {"zrAlarms", own_root({3, 1}), alarms},
        {"zrCamFail", own_root({3, 2}), cameras},
        {"zrDetector", own_root({3, 3}), detectors},
    };
    return groups;
}

} // namespace snmp

snmp_services snmp_calls;

void snmp_alarm_counter_add(int counter, std::int32_t amount) {
    if (counter < 0 || counter >= std::ssize(snmp::counters)) {
        log_printf(LOG_DEBUG, "SNMP_ALARMS: illegal counter value\n");
        return;
    }
    snmp::counters[static_cast<std::size_t>(counter)] += amount;
}
