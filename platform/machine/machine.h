// The machine below the unit: what a user plugs in, as the machine file says, and the folder in
// which its flash, battery memory, cards and disks live.
//
// A plain `kill -9` leaves the folder as a power cut would leave flash, battery memory and disks.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace machine {

struct options {
    std::string home = "unit";
    std::string file; // default: machine.ini in the home folder
    int port_offset = 8000;
};

// Reads the machine file, or writes the default one, with a comment for each entry, where there is
// none. False, with a clear message on standard error, when it can't be read.
bool open(const options &chosen);

const std::string &home();
// Added to every port that the unit listens on.
int port_offset();

// A value of the machine file, "section.key"; `otherwise` where it says nothing.
std::string text(std::string_view key, std::string_view otherwise = "");
std::int64_t number(std::string_view key, std::int64_t otherwise = 0);

// ---------------------------------------------------------------- what is plugged in

// A card or disk: an image file in the home folder, sparse and of the full size.
struct drive {
    std::string name; // "sd0", "hdd0"
    std::string path;
    std::uint64_t size;
    bool removable;
};
std::vector<drive> drives();

enum class line_kind { none, pseudo_terminal, tcp, standard };
struct serial_line {
    line_kind kind = line_kind::none;
    int port = 0;     // tcp
    std::string link; // pseudo_terminal: a link in the home folder that leads to it
};
serial_line serial(int uart);

// ---------------------------------------------------------------- flash and battery memory

// A named flash partition ("calibration", "calibration2"). A write that a power cut interrupts
// leaves part of the new bytes. Counts, or -1.
std::int64_t flash_size(std::string_view partition);
int flash_read(std::string_view partition, std::uint32_t offset, void *data, std::size_t length);
int flash_write(std::string_view partition, std::uint32_t offset, const void *data,
                std::size_t length);

// The clock chip's battery-backed bytes; they are stored the moment they are written.
void battery_read(std::uint32_t offset, void *data, std::size_t length);
void battery_write(std::uint32_t offset, const void *data, std::size_t length);

} // namespace machine
