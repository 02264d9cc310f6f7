// The drivers: a file each, which ends with its operations. Who adds one names it here and in its
// row of telemetry/protocols/protocols.cpp, and gives it rows in drivers_test.cpp.
#pragma once

#include "telemetry/protocols/protocols.h"

extern const tlm_ops pelco_ops;
