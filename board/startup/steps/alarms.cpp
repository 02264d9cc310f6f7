/*
 * Brings up alarms and text capture in two phases. Settings are created in every mode, so that
 * they can be read and changed in safe mode too, while zones, detectors and feeders start only
 * outside it.
 */
#include "board/startup/steps/steps.h"

#include "alarms/detectors/detectors.h"
#include "alarms/feeders/feeders.h"
#include "alarms/reporting/reporting.h"
#include "alarms/setstate/setstate.h"
#include "alarms/text/text.h"
#include "alarms/zones/zones.h"
#include "board/contacts/contacts.h"
#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "cameras/capabilities/capabilities.h"

void create_alarm_settings() {
    // The raw mode has precedence: with raw_alarm and bs8418 both set, bs8418 has no effect here.
    detectors_set_mode(eeprom_boot.raw_alarm != 0 ? detector_mode::raw
                       : eeprom_boot.bs8418 != 0  ? detector_mode::advanced
                                                  : detector_mode::usual);
    reporting_vars_create();
    detectors_settings_init();
    zones_settings_init();
    setstate_settings_init();
    // The capabilities module gets its counts of contacts and relays through these two hooks, so
    // it needs no knowledge of the board.
    capability_calls.alarms = board_contacts;
    capability_calls.relays = board_relays;
}

void start_zones() {
    if (safe_mode != SAFE_MODE_NONE) return;
    zones_use_pictures();
    zones_start();
}

// The detectors come last: from then on an alarm does all that is set up for it.
void start_alarms() {
    if (safe_mode != SAFE_MODE_NONE) return;
    setstate_start();
    detectors_start();
}

void create_text_settings() {
    text_vars_create();
    feeders_vars_create();
}

void start_text_capture() {
    if (safe_mode != SAFE_MODE_NONE) return;
    feeders_start();
    text_capture_start();
}
