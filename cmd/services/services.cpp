#include "cmd/services/services.h"

cmd_services cmd_calls;
