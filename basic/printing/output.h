// Where PRINT and WRITE put their texts.
#pragma once

#include "basic/devices/devices.h"
#include "basic/processes/statements.h"

#include <functional>
#include <optional>

struct prn_output {
    prn_line &line;
    std::string text; // goes out when the statement is over, or when an error ends it
};

// Runs `print` for the device that the statement names, or for the console. A device that nobody
// opened, or whose other end is gone, drops the output and sets DEVERR: a program outlives a lost
// connection.
bas_flow prn_to_output(bas_statement_run &run, const char *statement,
                       const std::function<void(prn_output &output)> &print);
