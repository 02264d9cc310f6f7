#include "alarms/services/services.h"

alarm_services alarm_calls;
