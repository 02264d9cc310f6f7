// The handlers behind the console's built-in commands. A command has one row in builtin.cpp.
#pragma once

#include "runtime/commands/commands.h"

#include <cstdio>

// ---------------------------------------------------------------- whose line is their name

// ipcfg.cpp
void print_addresses(std::FILE *output);

// memory.cpp
void print_heap(std::FILE *output);
void print_eeprom(std::FILE *output);

// network.cpp
void print_ports(std::FILE *output);
void print_sockets(std::FILE *output);

// shipping.cpp
void clear_video(std::FILE *output);
void prepare_for_shipping(std::FILE *output);
void restore_factory_settings(std::FILE *output);

// unit.cpp
void break_here(std::FILE *output);
void clear_running_time(std::FILE *output);
void print_board(std::FILE *output);
void print_card(std::FILE *output);
void print_card_functions(std::FILE *output);
void print_pipes(std::FILE *output);
void print_running_time(std::FILE *output);
void print_version(std::FILE *output);

// ---------------------------------------------------------------- with arguments behind it

// basic.cpp
int open_basic_prompt(tn_session *session);

// drives.cpp
void stop_recording(const char *reason); // until the unit starts again
int check_drive(tn_session *session);
int print_drive(tn_session *session);
int print_extents(tn_session *session);
int rebuild_video(tn_session *session);

// log.cpp
int add_to_log(tn_session *session);
int save_log(tn_session *session);
int switch_log(tn_session *session);

// network.cpp
int ask_time_server(tn_session *session);
int ping_machine(tn_session *session);
int print_interface_address(tn_session *session);
int print_profile(tn_session *session);
int trace_route(tn_session *session);

// restart.cpp
int restart_in_safe_mode(tn_session *session);
int restart_later(tn_session *session);
int restart_unit(tn_session *session);

// speeds.cpp
int measure_file(tn_session *session);
int measure_web(tn_session *session);
int measure_echo(tn_session *session);
int measure_sending(tn_session *session);
int measure_receiving(tn_session *session);

// unit.cpp
int convert_mask(tn_session *session);
int connect_serial_port(tn_session *session);

// vehicle_module.cpp
int command_boot_loader(tn_session *session);
int program_vehicle_module(tn_session *session);
