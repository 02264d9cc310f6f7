// What the drives need of services above them. Each service sets its own entries when it starts;
// until then the defaults refuse or do nothing, and whoever called says so in the log.
#pragma once

#include <string>

struct drive_services {
    // 0 when the mail was taken.
    int (*send_mail)(const std::string &address, const std::string &name,
                     const std::string &subject, const std::string &body) =
        [](const std::string &, const std::string &, const std::string &, const std::string &) {
            return -1;
        };
    // The zone input of failing disks.
    void (*disk_failure)(bool failing) = [](bool) {};
    // A script of the application drive; 0 when it ran.
    int (*run_script)(const std::string &path) = [](const std::string &) { return -1; };
};
extern drive_services drive_calls;
