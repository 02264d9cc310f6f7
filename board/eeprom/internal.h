// What the files of this module share.
#pragma once

#include "board/eeprom/eeprom.h"

#include <cstddef>
#include <span>
#include <string>

inline constexpr std::size_t boot_record_size = 620;
inline constexpr std::size_t cal_record_size = 372;

using boot_record_bytes = std::span<std::uint8_t, boot_record_size>;
using cal_record_bytes = std::span<std::uint8_t, cal_record_size>;

// Bytes that belong to no field stay as they are.
void encode_boot(const eeprom_boot_data &record, boot_record_bytes bytes);
void encode_cal(const eeprom_cal_data &record, cal_record_bytes bytes);
void decode_boot(boot_record_bytes bytes, eeprom_boot_data &record);
void decode_cal(cal_record_bytes bytes, eeprom_cal_data &record);

// Adds to the text that EEREPORT shows.
void eeprom_report(const char *format, ...) __attribute__((format(printf, 1, 2)));
std::string eeprom_report_text();

// The memory of a unit that was switched off; for tests.
void eeprom_forget();
