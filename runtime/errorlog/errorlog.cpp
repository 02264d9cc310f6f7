#include "runtime/errorlog/errorlog.h"

#include "runtime/logger/logger.h"

void critical_system_warning(const char *text) {
    log_printf(LOG_ERROR, "System-Exception : %s\n", text);
}
