// Inside alarms/sql: what SQLite has in place of a file system.
#pragma once

#include <string>
#include <string_view>

namespace sql {

// Databases and what belongs to them lie in this folder and nowhere else, whatever a query asks
// for.
std::string folder(); // "/nvd0/sql/"
bool is_file_name(std::string_view name);

// Before the first query; what SQLite says.
int install_vfs();

} // namespace sql
