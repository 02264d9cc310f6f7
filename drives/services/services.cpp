/*
 * Defines the single table through which drives reach the services above.
 */
#include "drives/services/services.h"

drive_services drive_calls;
