// Changes of the start-up records (board/eeprom) by commands and settings. They gather in the
// pending copies. After a second, or at once when somebody asks, what changed goes into the records
// in use and into flash; what flash doesn't take is tried again every minute.
//
// For threads. Who reads a pending copy holds an sv_guard.
#pragma once

#include "board/eeprom/eeprom.h"
#include "sysvars/registry/sysvars.h"

#include <functional>
#include <span>
#include <string_view>

// Once, before services create their variables: the task that saves, and the command BOOT_OPT.
void pending_init();
// What the records say of the unit, as variables: before the stored settings are read.
void pending_create_variables();

// Changes fields, with the variables locked, and has them saved.
void pending_change_boot(const std::function<void(eeprom_boot_data &boot)> &change);
void pending_change_cal(const std::function<void(eeprom_cal_data &cal)> &change);

// Texts are cut to their field: pending_set_text(&eeprom_boot_data::arc_id, "Depot").
void pending_set_text(std::span<char> field, std::string_view text);
template <std::size_t Size>
void pending_set_text(char (eeprom_boot_data::*field)[Size], std::string_view text) {
    pending_change_boot([&](eeprom_boot_data &boot) { pending_set_text(boot.*field, text); });
}
template <std::size_t Size>
void pending_set_text(char (eeprom_cal_data::*field)[Size], std::string_view text) {
    pending_change_cal([&](eeprom_cal_data &cal) { pending_set_text(cal.*field, text); });
}

// The unit's name, "site_id": blanks, control characters and underscores become hyphens. It holds
// once it is saved.
void pending_set_unit_name(std::string_view name);

// The callback of a variable that lies in the boot record in use: it holds at once, and is stored.
void pending_store_variable(const sv_change &change);

// Whether something waits to be saved.
bool pending_exists();
// Saves at once; false when nothing waited.
bool pending_save();
