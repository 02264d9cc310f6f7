// Contacts and relays of the peripheral bus, as programs use them: their inputs and outputs count
// from 1.
#pragma once

#include "basic/functions/functions.h"
#include "basic/processes/statements.h"

#include <optional>

// 1 or 0; nothing while no board has told.
std::optional<int> bus_input(int device, int input);

bas_flow bas_connect(bas_statement_run &run);
bas_flow bas_disconnect(bas_statement_run &run);
bas_flow bas_drive(bas_statement_run &run);
bas_flow bas_txrate(bas_statement_run &run);

bas_value fnc_changed(bas_arguments arguments);
bas_value fnc_integrity(bas_arguments arguments);
bas_value fnc_sense(bas_arguments arguments);
bas_value fnc_state(bas_arguments arguments);
