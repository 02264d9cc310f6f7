// Inside web/seclog: the log for people.
#pragma once

// The console's command "print_seclog" and the page "seclog.cgi".
void seclog_add_pages();
