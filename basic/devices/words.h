// Statements with words between their arguments: OPEN "x" FOR INPUT AS #1, NAME "a" AS "b".
#pragma once

#include "basic/processes/statements.h"
#include "basic/values/values.h"

#include <initializer_list>
#include <string>

// The value that stands before one of the words; one that none follows ends with its statement.
bas_value value_before_word(bas_statement_run &run, std::initializer_list<const char *> words);
// The letters that come next, in capitals. Passes the blanks behind them, too.
std::string take_word(bas_statement_run &run);
// "#" before a device's number may be left out everywhere.
void skip_hash(bas_statement_run &run);
