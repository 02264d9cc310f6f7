// Firmware for a dome: a file of the unit goes to it in blocks, while operators go on steering.
// One download at a time.
//
// Domes count from 1, like cameras. For threads.
#pragma once

#include "telemetry/protocols/protocols.h"

#include <cstddef>
#include <string>

// A path of this unit, and the file's name in the dome. `start` is what the dome has already; what
// it really has is asked. Returns at once: TLM_SUCCESS, TLM_CAMERA_BUSY while another download
// runs, TLM_BAD_PARAMETER or TLM_UNSUPPORTED.
int dome_download_start(int dome, const std::string &source, const std::string &target,
                        std::size_t start = 0);
// The former file again, from where the dome has it.
int dome_download_resume(int dome);
int dome_download_abort(int dome);
// The dome shall run what it has got.
int dome_upgrade(int dome, const std::string &target);

enum dome_download_state : int {
    DOME_IDLE,
    DOME_RUNS,
    DOME_UPGRADES,
    DOME_WAITS, // for operators, or for a dome that doesn't answer
    DOME_FAILED,
};
struct dome_download_progress {
    dome_download_state state;
    std::size_t sent, size;
};
dome_download_progress dome_download_look();

// ---------------------------------------------------------------- for drivers

// Before a command of an operator: the download waits for ten seconds. Whether there is one.
bool dome_download_make_way();
// Creates the settings that tell of it, and the console's command.
void dome_download_register();
