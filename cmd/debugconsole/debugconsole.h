// The console on the debug line: three slow plus signs open it. A second session serves commands
// that other services write into the pipe "/tool/spipe/cmdinpipe".
#pragma once

// Who may use the console of the debug line.
enum class debug_access : int { off = 0, open = 1, password = 2, also_open = 3 };

// Starts both; on a unit without a debug line only the second.
void debug_console_start();

// Has the log written to the debug line or not, until somebody chooses again. It is silent while an
// operator works there.
void debug_console_choose_log(bool on);
