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
    std::string name; // as the drives know it
    // Pipes, lines and connections have no end: what comes later can be read then.
    bool is_live = false;
    // Connections, datagrams, settings that change, and pipes that wait: a line may come later or
    // in parts, and whoever reads one waits for it.
    bool brings_parts = false;
    bool may_leave = false; // a connection: its peer says nothing more then
    std::string read_ahead; // of such a device: it came behind what INPUT has taken
    int socket = -1;        // of a connection that is written to: what comes from there is dropped
    const void *taken_by = nullptr; // an OPEN that isn't over

    // Random access.
    std::shared_ptr<bas_record> record;
    int next_record = 1;
    bool has_moved = false;

    // Buffered input.
    std::string gathered; // not yet read
    bool ends_at_character = false;
    char end_character = '\n';

    bool is_open() const { return mode != BAS_DEVICE_FREE && mode != BAS_DEVICE_DROPS; }
    // Its WIDTH stays: programs set it once, and open and close the device ever again.
    void reset() {
        const int width = line.width;
        *this = {};
        line.width = width;
    }
};

inline constexpr int bas_devices = 32;

bas_device *bas_device_find(int number); // null outside 0 to 31

// "#n," before what a statement prints or reads; none when it is the console. `statement` stands in
// the text of the error.
std::optional<int> bas_device_argument(bas_statement_run &run, const char *statement);

// For statements that read from the device: it may have news since its end was seen.
std::shared_ptr<std::FILE> bas_device_input(const bas_device &device);
// Somebody has read to the end, and nothing will follow.
bool bas_device_is_over(const bas_device &device);

// The next character that has come, or EOF.
int bas_device_next(bas_device &device, std::FILE &stream);

// What is printed can go out at once. Only a connection whose other end doesn't read has no room.
bool bas_device_has_room(const bas_device &device);
// Ends a connection that had none for too long, or each line would wait for it.
void bas_device_cut(const bas_device &device);

// For what another task opens: the folder of CHDIR is the interpreter's own.
std::string bas_path_from_folder(const std::string &path);

void bas_devices_close(); // all of them: a program begins
void bas_devices_look();  // once in a while: drops what nobody reads

bas_flow bas_bclr(bas_statement_run &run);
bas_flow bas_bset(bas_statement_run &run);
bas_flow bas_close(bas_statement_run &run);
bas_flow bas_field(bas_statement_run &run);
bas_flow bas_get(bas_statement_run &run);
bas_flow bas_ioctl(bas_statement_run &run);
bas_flow bas_lset(bas_statement_run &run);
bas_flow bas_open(bas_statement_run &run);
bas_flow bas_put(bas_statement_run &run);
bas_flow bas_rset(bas_statement_run &run);

bas_value fnc_btest(bas_arguments arguments);
bas_value fnc_eof(bas_arguments arguments);
bas_value fnc_ioctl(bas_arguments arguments);
bas_value fnc_loc(bas_arguments arguments);
bas_value fnc_lof(bas_arguments arguments);
