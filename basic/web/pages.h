// Pages while programs print them, by the number of the connection that waits for each. Any thread.
#pragma once

#include <string>

void page_begin(int connection);
// What was printed since the last call.
std::string page_take(int connection);
void page_end(int connection);
