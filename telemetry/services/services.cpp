#include "telemetry/services/services.h"

telemetry_services telemetry_calls;
