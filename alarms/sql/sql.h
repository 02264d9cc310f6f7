// Databases for whoever keeps lists on the unit: files in "sql" on the application drive, one query
// at a time, from pages ("sqlite.cgi") and from services.
#pragma once

#include <string>

// Adds the page. Resetting the unit to factory settings deletes the databases.
void sqlite_query_init();

// Called for each row with its values ("NULL" for none) and the columns' names; nonzero ends the
// query.
using sql_row_handler = int (*)(void *argument, int columns, char **values, char **names);

// `database` is a file's name; one that isn't there is created. 0, or -1 when another query runs or
// this one failed, with the reason in the log. Threads only.
int sqlite_local_query(const std::string &database, const std::string &query,
                       sql_row_handler handler, void *argument);
