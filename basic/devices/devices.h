// The 32 numbered devices that a program opens: files, pipes, connections and pages.
//
// The interpreter's lock guards them. Whoever reads or writes a stream lets go of it meanwhile
// (bas_pause) and holds the stream, which is closed with its last holder.
#pragma once

#include "basic/printing/printing.h"

#include <cstdio>
#include <memory>
#include <optional>
#include <string>

enum bas_device_mode : int {
    BAS_DEVICE_FREE = 0,
    BAS_DEVICE_OUTPUT = 1,
    BAS_DEVICE_INPUT = 2,
    BAS_DEVICE_APPEND = 3,
    BAS_DEVICE_RANDOM = 4,
    BAS_DEVICE_DROPS = 5, // nobody opened it: output is dropped
    BAS_DEVICE_BUFFERED = 6,
};

struct bas_device {
    int mode = BAS_DEVICE_FREE;
    prn_line line{.width = 128};
    std::shared_ptr<std::FILE> stream;
    std::string gathered; // of buffered input, not yet read
};

inline constexpr int bas_devices = 32;

bas_device *bas_device_find(int number); // null outside 0 to 31

// "#n," before what a statement prints or reads; none when it is the console. `statement` stands in
// the text of the error.
std::optional<int> bas_device_argument(bas_statement_run &run, const char *statement);
