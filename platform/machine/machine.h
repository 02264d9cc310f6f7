// The machine below the unit: what a user plugs in, as the machine file says, and the folder in
// which its flash, battery memory, cards and disks live.
//
// A plain `kill -9` leaves the folder as a power cut would leave flash, battery memory and disks.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace machine {

struct options {
    std::string home = "unit";
    std::string file; // default: machine.ini in the home folder
    int port_offset = 8000;
};

// Sets the home folder up, with a default machine file that has a comment for each entry, and reads
// the machine file. False, with a clear message on standard error, when a file can't be read or
// made, or when another unit runs in the same folder. Called again, it changes machines (tests).
bool open(const options &chosen);

// Its folder "nvd0" holds the files of the flash drive.
const std::string &home();
// Added to every port that the unit listens on.
int port_offset();

// A value of the machine file, "section.key"; `otherwise` where it says nothing.
std::string text(std::string_view key, std::string_view otherwise = "");
// A whole number, with K, M or G behind it if that's handy.
std::int64_t number(std::string_view key, std::int64_t otherwise = 0);

// The number on the unit's label, which no other unit has: its serial number and its hardware
// addresses come from it. It is drawn when the machine is new.
std::uint32_t unit_number();

// ---------------------------------------------------------------- what is plugged in

// A card or disk: an image file in the home folder, sparse and of the full size.
struct drive {
    std::string name; // "sd0", "hdd0"
    std::string path;
    std::uint64_t size;
    bool removable;
};
std::vector<drive> drives();

// A new machine is delivered with a blank card in its first slot, which the unit prepares itself:
// true from the first start until it has told that the card is ready. Any other card is the
// operator's.
bool has_new_card();
void card_is_ready();

// The bytes of such a file, or of any other image. Threads may share it. Counts, or -1.
class image {
  public:
    // Null when the file can't be opened; a file that may only be read is write-protected.
    static std::unique_ptr<image> open(const std::string &path);
    ~image();
    image(const image &) = delete;
    image &operator=(const image &) = delete;

    std::uint64_t size() const { return size_; }
    bool is_write_protected() const { return write_protected_; }
    std::int64_t read(std::uint64_t offset, void *data, std::size_t length) const;
    // Without data it writes zeros, which take no room in the file.
    std::int64_t write(std::uint64_t offset, const void *data, std::size_t length);
    // What was written survives a power cut of the machine that the unit runs on.
    bool sync();
    // Has that begin, so that a later sync has less to wait for.
    void begin_sync();

  private:
    image(int file, std::uint64_t size, bool write_protected)
        : file_(file), size_(size), write_protected_(write_protected) {}

    int file_;
    std::uint64_t size_;
    bool write_protected_;
};

// The chip that the cameras come through, one of imagers::chips().
std::string front_end();
// Of an image sensor there is one, and it is the only camera.
int decoders();
int camera_inputs();
// Cameras that have an address in place of a plug, behind those of the inputs.
int network_cameras();

// The local port that shows the monitor, the offset included; 0 without a monitor.
int monitor_port();
// The chip behind the monitor's HDMI socket: "AD7523", "AD9889" or "none".
std::string transmitter();

enum class network_kind { none, host, own };
struct network_port {
    network_kind kind = network_kind::none;
    std::string interface; // own: as Linux calls it
};
// What is behind port "eth0" or "eth1".
network_port network(std::string_view port);

// Whether the unit may make interfaces for connections that are dialled.
bool has_dialled_network();

enum class line_kind { none, pseudo_terminal, tcp, standard, modem };
struct serial_line {
    line_kind kind = line_kind::none;
    int port = 0;     // tcp: where to listen, the offset included; modem: its telephone number
    std::string link; // pseudo_terminal: the path of a link to make, which leads to it
};
// The line behind port COM1 (0), COM2 (1) or COM3 (2).
serial_line serial(int uart);
// The line of the peripheral bus, unless the boards are on it that platform/busline plays.
serial_line bus_line();
bool has_bus_boards();

// ---------------------------------------------------------------- flash and battery memory

// A named flash partition ("calibration", "calibration2"), of whose size the machine file knows. A
// write that a power cut interrupts leaves part of the new bytes. Counts, or -1 for an unknown
// partition or a place outside it.
std::int64_t flash_size(std::string_view partition);
int flash_read(std::string_view partition, std::uint32_t offset, void *data, std::size_t length);
int flash_write(std::string_view partition, std::uint32_t offset, const void *data,
                std::size_t length);

// The clock chip's battery-backed bytes; they are stored the moment they are written. Any context,
// signal handlers too. Bytes outside read 0 and are dropped.
inline constexpr std::uint32_t battery_size = 256;
void battery_read(std::uint32_t offset, void *data, std::size_t length);
void battery_write(std::uint32_t offset, const void *data, std::size_t length);

} // namespace machine
