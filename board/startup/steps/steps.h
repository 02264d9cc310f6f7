// What services need at the start beyond their own start function: one file for each top folder,
// with a part of this page. sequence.cpp says when each of them runs.
#pragma once

// ---------------------------------------------------------------- runtime
void start_servant();
void seed_random_numbers();

// ---------------------------------------------------------------- board
void begin_services();
void start_card_slots();
void start_watchdog();
void announce_watchdog();
void announce_system_up();
void start_system_monitor();

// ---------------------------------------------------------------- sysvars
void create_serial_variables();

// ---------------------------------------------------------------- cameras
void start_camera_detection();

// ---------------------------------------------------------------- capture
void start_codecs();

// ---------------------------------------------------------------- store
void create_image_store();
void start_image_store();

// ---------------------------------------------------------------- drives
void wait_for_drives();
void wait_for_disk_checks();
void start_network_drives();
void start_usb_drives();

// ---------------------------------------------------------------- net
void start_network();
void boot_over_network();
void create_snmp_settings();
void start_time_server();

// ---------------------------------------------------------------- web
void start_access_control(); // and the pages that belong to no service

// ---------------------------------------------------------------- alarms
void create_alarm_settings();
void start_zones();
void start_alarms();
void create_text_settings();
void start_text_capture();

// ---------------------------------------------------------------- streams
void create_stream_settings();
void start_sound_chip();
void start_streams();

// ---------------------------------------------------------------- analytics
void create_analytics_settings();
void start_analytics();

// ---------------------------------------------------------------- vout
void configure_monitors();

// ---------------------------------------------------------------- cmd
void start_consoles();
void start_daemons();
void guard_connections();
void run_requested_upgrade();
void look_for_usb_upgrade();
void start_upgrades();

// ---------------------------------------------------------------- telemetry
void create_telemetry_variables();
void start_telemetry();

// ---------------------------------------------------------------- transfer
void create_transfer_settings();
void start_mails();
void start_archives();

// ---------------------------------------------------------------- qnc
void run_startup_script();

// ---------------------------------------------------------------- vehicle
void start_gps();
