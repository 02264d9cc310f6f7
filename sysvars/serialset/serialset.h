// What each serial port is used for, its line settings, and who reads it.
//
// The settings are variables with an element a port; ports count from 0, which is COM1. Those of
// the first ports stand in the boot record too, where the unit finds them before it can read a
// drive: both are kept in step. Line settings take effect when the port is set: at the start, by
// ser_set_port, or by the variables "port_set" and "set_serial". For threads.
#pragma once

#include "board/eeprom/eeprom.h"

#include <cstdint>
#include <string_view>

inline constexpr int serial_port_count = 9; // a board has some of them

enum serial_usage : std::uint32_t {
    SERIAL_DISABLED = 0,
    SERIAL_DEBUG = 1, // the log and its console, from the next start on
    SERIAL_PPP = 2,
    SERIAL_TELEMETRY = 3,
    SERIAL_COMMUNICATOR = 4,
    SERIAL_GENERAL = 5,
    SERIAL_VUD100 = 6,
    SERIAL_VAD200 = 7,
    SERIAL_TEXT = 8,
    SERIAL_REMOTE_CONTROL = 9,
    SERIAL_LED_BOX = 10,
    SERIAL_RETAIL = 11,
    SERIAL_RADAR = 12,
    SERIAL_ANPR = 13,
    SERIAL_TELEMATICS = 14,
    SERIAL_SPARE_TELEMETRY = 15, // telemetry, for want of a usage; it has no name
};

// ---------------------------------------------------------------- start

// Takes the boot record's settings and creates the variables: before the stored settings are read
// and before any service asks for its port.
void ser_init();
// Sets every port.
void ser_set_all();

// ---------------------------------------------------------------- usages

const char *ser_usage_name(std::uint32_t usage); // "Telem"; "" for a number that means nothing
// Boot records hold the beginning of a name, in any case. -1 for an unknown one.
int ser_find_usage(std::string_view name);
// The port that the named usage is on, COM1 being 1; 0 for none. For "PPP" a mask of its ports.
int ser_port_of_usage(std::string_view name);

bool ser_is_usable(int port); // this board has it
std::uint32_t ser_usage(int port);
// Called whenever a port's usage was set, with the variables locked.
void ser_watch_usages(void (*watcher)());

// ---------------------------------------------------------------- line settings

using serial_settings = eeprom_serial_port;

// Takes the settings, until the next start; names that mean nothing leave what was there.
void ser_store_settings(int port, const serial_settings &settings, std::uint32_t usage);
// 0, or -1 for a port that this board hasn't got.
int ser_get_settings(int port, serial_settings *settings, std::uint32_t *usage);
// Programs the line as the settings say, also while it is open.
void ser_set_port(int port);

// ---------------------------------------------------------------- who reads it

enum class serial_owner : int { nobody = 0, test = 1, modem = 2, paths = 8, text = 11, messages = 12 };

// Gives the port to somebody unless it has an owner; who had it before.
serial_owner ser_claim(int port, serial_owner owner);
void ser_release(int port);
serial_owner ser_owner(int port);

// ---------------------------------------------------------------- by hand

enum serial_direction : unsigned { SERIAL_INPUT = 1, SERIAL_OUTPUT = 2 };

// Connects the calling thread's console with a port until Ctrl-D. Services still get what arrives.
void ser_connect_console(int port, unsigned directions);
