// The unit's SNMP agent, its MIB, and questions to other agents.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

void snmp_settings_init();
// "SNMP" answers from "system up" on.
void snmp_start();

// Counters of what happened on the site; from 0 to 19. Any context.
enum snmp_counter : int {
    SNMP_DETECTOR_ALARM = 0,
    SNMP_MOTION_ALARM = 1,
    SNMP_ACTIVITY = 2,
    SNMP_ZONE_ACTIVE = 4,
    SNMP_VSD_ALARM = 6,
    SNMP_ANPR_ALARM = 9,
    SNMP_ANALYTICS_ALARM = 10,
    SNMP_REPORTED = 12,
    SNMP_CAMERA_FAILED = 13,
    SNMP_CAMERA_RESTORED = 14,
    SNMP_CAMERA_REPETITIVE = 15,
    SNMP_DETECTOR_STUCK = 16,
    SNMP_DETECTOR_REPETITIVE = 17,
    SNMP_DETECTOR_TAMPER = 18,
    SNMP_HIGH_ZONE_ACTIVE = 19,
};
void snmp_alarm_counter_add(int counter, std::int32_t amount);
