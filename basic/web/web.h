// Pages and answers that a program gives to browsers.
//
// "basic.cgi?form=X" asks for a page: the program finds the connection's number in its variable X,
// opens "/tool/form/NUMBER", prints the page there and closes it. "basic.cgi?value=A%2B1" asks for
// a value. Requests and answers pass through named pipes, where scripts may take part, too.
//
// The interpreter's lock guards all but the device's and the page's own functions.
#pragma once

#include "basic/processes/statements.h"

#include <cstddef>
#include <string>

void basic_cgi_add();

void forms_look(); // once in 10 ms while a program runs
void forms_end();  // it has ended: whoever waits for a page gets none

// Of "/tool/form/7", in any case.
bool form_is_pending(const std::string &path);
void form_opened(const std::string &path, int device);
void form_terminate(const std::string &path);

bas_flow bas_respond(bas_statement_run &run);

// "/tool/form": pages while they are printed. Operations of board/tooldev.
int form_device_open(const char *path, int flags);
int form_device_write(int handle, const void *data, std::size_t length);
