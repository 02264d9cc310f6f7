// The steps of the main initialisation that belong to no other module, in their order.
#pragma once

void begin_services();
void start_servant();
void start_consoles();
void start_card_slots();
void seed_random_numbers();
void start_watchdog();
void wait_for_drives();
void wait_for_disk_checks();
void start_access_control();
void start_daemons();
void start_network();
void start_video();
void start_codecs();
void create_browser_variables();
void report_start_time();
void report_application_drive();
void create_serial_variables();
void create_general_variables();
void run_startup_script();
void announce_watchdog();
void report_time_range();
void append_start_log();
void note_start_for_users();
void announce_system_up();
void start_system_monitor();
