// What the files of this module share.
#pragma once

#include <cstdint>
#include <span>

struct hw_config_record;

// ---------------------------------------------------------------- steps

// A row of a start-up sequence. Without a function it keeps the place of a service that is still to
// come: its order among the others is settled.
struct startup_step {
    const char *name;
    void (*run)() = nullptr;
};

// One after the other, each named in the log.
void run_steps(std::span<const startup_step> steps);

// ---------------------------------------------------------------- Application_Initialize

void Application_Initialize();

// Hertz.
std::uint32_t dsp_clock_speed();

void settle_camera_counts(hw_config_record &config);

// From now on, also while the consoles already work. Starts the restart countdown.
void enter_safe_mode(int reason);

// ---------------------------------------------------------------- the main initialisation
//
// Most of its steps belong to services: to their modules, or to steps/. These are its own.

// variables.cpp
void create_browser_variables();
void create_general_variables();
void keep_settings_of_missing_services(); // once the others have registered theirs

// reports.cpp
void report_start_time();
void report_application_drive();
void report_time_range();
void append_start_log();
void note_start_for_users();

[[noreturn]] void run_main_initialisation();
