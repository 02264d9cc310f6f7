// Statements that begin processes, and those with which they wait for the time, for contacts,
// variables and each other.
#pragma once

#include "basic/functions/functions.h"
#include "basic/processes/process.h"
#include "basic/processes/statements.h"

bas_flow bas_free(bas_statement_run &run);
bas_flow bas_lock(bas_statement_run &run);
bas_flow bas_release(bas_statement_run &run);
bas_flow bas_semaphore(bas_statement_run &run);
bas_flow bas_sleep(bas_statement_run &run);
bas_flow bas_start_process(bas_statement_run &run);
bas_flow bas_sysevent(bas_statement_run &run);
bas_flow bas_tsleep(bas_statement_run &run);
bas_flow bas_varwait(bas_statement_run &run);
bas_flow bas_wait_input(bas_statement_run &run);

// [, seconds, line]: until when a wait lasts, and where the process goes on then.
void wait_read_limit(bas_statement_run &run, bas_wait &wait);
