// SNMP: management stations ask the unit how it is, and the unit asks other machines.
//
// What it answers to whom stands in "snmpd.conf" (docs/formats/snmp.md). Cameras count from 1. For
// threads; the counters for any context.
#pragma once

#include "runtime/numbers/numbers.h"

#include <cstdint>
#include <cstdio>
#include <functional>
#include <string>

void snmp_settings_init();
// "SNMP" answers from "system up" on.
void snmp_start();

// ---------------------------------------------------------------- what happened on the site

// Counters from 0 to 19.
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

// What SNMP needs of services above it, which set their entries when they start.
struct snmp_services {
    // Cameras whose failures aren't reported, because they fail too often.
    mask64 (*silent_cameras)() = [] { return mask64{0}; };
};
extern snmp_services snmp_calls;

// ---------------------------------------------------------------- loads

// In tenths of a percent. There is one processor, whatever its cores; `second` is its coprocessor's
// part, which this board doesn't tell.
struct snmp_load {
    int first = 0;
    int second = 0;
};
int snmp_processors();
snmp_load snmp_processor_load(int processor); // from 0

// ---------------------------------------------------------------- questions to other machines

struct snmp_question {
    std::string peer; // a name or an address, with ":PORT" where it isn't the usual one
    std::string oid;
    std::string version = "1"; // "2" for 2c
    std::string community;     // "": that of the settings
};
enum class snmp_outcome {
    answered,
    refused,     // by the other machine, or the object's number is none
    unreachable, // nobody there, or nobody who answers this community
    not_ready,   // the unit can't ask now
};
// Gets a line for each value, without its end, and says whether to go on.
using snmp_reader = std::function<bool(const std::string &line)>;

snmp_outcome snmp_get(const snmp_question &question, const snmp_reader &reader);
// Everything from the object on and before `end`; with "auto" all that lies below it.
snmp_outcome snmp_walk(const snmp_question &question, const std::string &end,
                       const snmp_reader &reader);
