// Statements that change the order in which lines run.
#pragma once

#include "basic/processes/statements.h"

bas_flow bas_exec(bas_statement_run &run);
bas_flow bas_for(bas_statement_run &run);
bas_flow bas_gosub(bas_statement_run &run);
bas_flow bas_goto(bas_statement_run &run);
bas_flow bas_if(bas_statement_run &run);
bas_flow bas_next(bas_statement_run &run);
bas_flow bas_on(bas_statement_run &run);
bas_flow bas_return(bas_statement_run &run);
bas_flow bas_wend(bas_statement_run &run);
bas_flow bas_while(bas_statement_run &run);
