// Relays, zones, detectors and the system's state on a machine of their own, whose contacts a test
// closes. Time stands still until the test moves it.
#pragma once

#include "alarms/detectors/detectors.h"
#include "alarms/relays/relays.h"
#include "alarms/reporting/internal.h"
#include "alarms/reporting/reporting.h"
#include "alarms/setstate/setstate.h"
#include "alarms/zones/zones.h"
#include "board/hwconfig/hwconfig.h"
#include "capture/requests/imgrequest.h"
#include "fs/api/api.h"
#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"
#include "store/profiles/profiles.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/clock.h"
#include "tests/support/home.h"

#include <fstream>
#include <iterator>
#include <string>

namespace testing_alarms {

// A Sunday, 00:00.
inline constexpr std::uint32_t sunday = 1'798'934'400;

inline test_home &home() {
    static test_home one("[alarms]\ncontacts = 32\nrelays = 4\n");
    return one;
}

inline void start() {
    static const bool once = [] {
        home();
        test_clock::install();
        test_clock::memory.fill(0);
        timer_init();
        timer_set_wall_seconds(sunday);
        fs_init();
        hw_config.cameras = 4;
        core_variables_init();
        imgrequest_init();
        rec_profile_init();
        relays_settings_init();
        reporting_vars_create();
        detectors_settings_init();
        zones_settings_init();
        setstate_settings_init();
        relays_start();
        zones_start();
        setstate_start();
        detectors_start();
        kernel::advance(2000);
        return true;
    }();
    (void)once;
}

inline void pass(std::int64_t milliseconds) {
    kernel::advance(milliseconds);
    kernel::settle();
}

inline void close_contacts(const std::string &list) {
    std::ofstream(home().path() + "/contacts") << list << "\n";
    pass(200);
}

inline std::string relays_on() {
    std::ifstream file(home().path() + "/relays");
    std::string list;
    std::getline(file, list);
    return list;
}

// What is new for the centres.
inline std::string take_reports() {
    std::string told;
    std::uint64_t next = 0;
    const auto due = reporting::lists_due(&next);
    for (const auto &each : due) told += each.text;
    reporting::lists_confirm(due);
    return told;
}

inline std::string value(const std::string &name) {
    char text[256] = "";
    find_sysvar_value(name.c_str(), text, sizeof text, false);
    return text;
}

inline void set(const std::string &name, const std::string &text) {
    set_sysvar(name.c_str(), text.c_str());
    kernel::settle();
}

} // namespace testing_alarms
