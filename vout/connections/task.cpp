#include "vout/connections/internal.h"

void connection_run(vout_connection &) {}
void connection_abort(vout_connection &) {}
