/*
 * The one table through which the store reaches the services above it.
 */
#include "store/services/services.h"

store_services store_calls;
