// What the start-up records say of the unit, as variables.
#include "sysvars/core/core.h"
#include "sysvars/pending/pending.h"
#include "sysvars/registry/sysvars.h"

namespace {

// The same way as the command's; the name that is shown is the one that it becomes.
void on_unit_name(const sv_change &) {
    pending_set_unit_name(safe_config.unit_name);
    pending_set_text(safe_config.unit_name, eeprom_boot_pending.site_name);
}

constexpr int text = SV_STRING | SV_NO_STORE;
constexpr int from_production = SV_NO_STORE | SV_READ_ONLY;

const sv_definition variables[] = {
    {"site_id", text, safe_config.unit_name, sizeof safe_config.unit_name, 1, on_unit_name,
     "The unit's name, which pictures and pages show"},
    {"application", text, eeprom_boot.application, sizeof eeprom_boot.application, 1,
     pending_store_variable, "Name of the application"},
    {"prodcode", text, eeprom_boot.model, sizeof eeprom_boot.model, 1, pending_store_variable,
     "Product code"},
    {"temp_drive", text, eeprom_boot.tempdrive, sizeof eeprom_boot.tempdrive, 1,
     pending_store_variable, "Drive of temporary files"},
    {"cam_hd_mode", SV_UNSIGNED | SV_NO_STORE, &eeprom_boot.camera_hd_mode, 4, 1,
     pending_store_variable,
     "Kind of the cameras: 0 analogue, 1 digital, 2 with 720 lines, 3 1080"},
    {"build_opt0", SV_UINT8 | from_production, &eeprom_cal.build_options[0], 1, 1, nullptr,
     "Build options of the board, the low byte"},
    {"build_opt1", SV_UINT8 | from_production, &eeprom_cal.build_options[1], 1, 1, nullptr,
     "The high byte"},
    {"cal_counter", SV_UINT8 | from_production, &eeprom_cal.calibrations, 1, 1, nullptr,
     "How often the calibration record was changed"},
    {"test_stage", SV_UINT8 | from_production, &eeprom_cal.test_stage, 1, 1, nullptr,
     "Test stage in production"},
    {"max_reboot", SV_UINT8 | from_production, &eeprom_cal.max_reboots, 1, 1, nullptr,
     "Quick restarts before safe mode; 0: 15"},
    {"last_ecn", SV_UNSIGNED | from_production, &eeprom_cal.last_change, 4, 1, nullptr,
     "Last engineering change"},
    {"first_cal", SV_STRING | from_production, eeprom_cal.first_calibration,
     sizeof eeprom_cal.first_calibration, 1, nullptr, "Date of the first calibration: 31122026"},
    {"last_cal", SV_STRING | from_production, eeprom_cal.last_calibration,
     sizeof eeprom_cal.last_calibration, 1, nullptr, "Date of the last calibration"},
    {"operator_id", SV_STRING | from_production, eeprom_cal.operator_id,
     sizeof eeprom_cal.operator_id, 1, nullptr, "Who calibrated the unit"},
    {"test_jig", SV_STRING | from_production, eeprom_cal.test_jig, sizeof eeprom_cal.test_jig, 1,
     nullptr, "Test jig in production"},
    {"serial_no", SV_STRING | from_production, eeprom_cal.machine_serial,
     sizeof eeprom_cal.machine_serial, 1, nullptr, "Serial number of the unit"},
    {"pcb_serial", SV_STRING | from_production, eeprom_cal.pcb_serial, sizeof eeprom_cal.pcb_serial,
     1, nullptr, "Serial number of its board"},
    {"user_name", SV_STRING | from_production, eeprom_cal.user_name, sizeof eeprom_cal.user_name, 1,
     nullptr, "User of the software"},
};

} // namespace

void pending_create_variables() {
    sv_register(SV_SYSTEM, variables);
}
