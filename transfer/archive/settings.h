// Inside transfer/archive: the settings, and what the task tells.
#pragma once

#include "sysvars/registry/sysvars.h"

#include <array>
#include <cstdint>
#include <string>

namespace archives {

enum class place_kind : int { ftp = 0, disc = 1, drive = 2 };
inline constexpr int place_kinds = 3;

enum timed_runs : std::uint32_t { RUNS_DAILY = 1, RUNS_POLL = 2 };
enum run_options : std::uint32_t {
    OPTION_VERIFY = 0x4,
    OPTION_IGNORES_POWER_DOWN = 0x8,
    OPTION_EJECT = 0x10,
    OPTION_VIEWER = 0x20,
    OPTION_NO_WATERMARK = 0x10000,  // of requests only
    OPTION_KEEPS_WAITING = 0x20000, // the events still have to go to the server
};
enum data_options : std::uint32_t {
    SENDS_DATA = 1,
    SENDS_USER_FOLDER = 2,
    DELETES_DATA = 4,
    DELETES_USER_FOLDER = 8,
};

// Texts are read with text_of.
struct settings_record {
    std::array<sv_word, 2> status{}; // the run's events, its phase
    sv_word poll_countdown{~0U};
    sv_int destination{0};
    sv_word timed{RUNS_DAILY | RUNS_POLL};
    sv_word schedule{60}, poll{900};
    sv_word options{0};
    sv_word is_ready{0};
    sv_word state{0}, last_action{0}, lock_step{0};
    sv_word ethernet_timeout{60}, retries{3};
    sv_word disable_auto_events{0}, supports_cancel{1};

    char server[128] = "", home[64] = "", root[132] = "/", directory[64] = "dload/events";
    char user[32] = "", password[32] = "";
    sv_word port{21};
    sv_word report_port{23}, report_frequency{0}, last_report{0}, looks_in_root{1};
    sv_word data{0};
    char local_folder[256] = "", remote_folder[256] = "/";
    sv_word overrides{0}, override_time{1800};

    char disc_drive[132] = "CD0:", disc_directory[13] = "dload/events";
    char drive_root[132] = "", drive_directory[13] = "dload/events";

    sv_int files_left{0}, threshold_percent{30};
};
extern settings_record settings;

std::string text_of(const char *setting);

} // namespace archives
