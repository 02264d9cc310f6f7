// What the drives need of services above them. Each service sets its own entries when it starts;
// until then the defaults refuse or do nothing, and whoever called says so in the log. The drive
// manager calls from the beginning on.
#pragma once

#include <atomic>
#include <string>

struct drive_services {
    // 0 when the mail was taken.
    std::atomic<int (*)(const std::string &address, const std::string &name,
                        const std::string &subject, const std::string &body)>
        send_mail{[](const std::string &, const std::string &, const std::string &,
                     const std::string &) { return -1; }};
    // The zone input of failing disks.
    std::atomic<void (*)(bool failing)> disk_failure{[](bool) {}};
    // Whether recordings lie on a drive ("/udd0"), whoever put them there.
    std::atomic<bool (*)(const char *drive)> has_recordings{[](const char *) { return false; }};
    // As the network knows this unit; empty without a name.
    std::string (*unit_name)() = [] { return std::string(); };
    // A script of the application drive; 0 when it ran.
    int (*run_script)(const std::string &path) = [](const std::string &) { return -1; };
};
extern drive_services drive_calls;
