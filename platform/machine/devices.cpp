/*
 * Answers what hardware the unit has, from the machine file's entries, and makes the image files
 * of its drives. The `check_` functions and `open_drives` run when the machine is opened, after
 * the file was parsed; a false from them stops the start, while `check_usb` only complains. The
 * other functions look their entry up again at each call and add a default, a limit or the port
 * offset, so they rely on the checks to have turned away bad values.
 */
#include "platform/machine/machine.h"

#include "platform/imagers/imagers.h"
#include "platform/machine/internal.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace machine {

namespace {

constexpr std::string_view drive_section = "drives.";
constexpr int most_cameras = 32;
// The first is the default of `transmitter`.
constexpr std::array transmitters = {"AD7523", "AD9889", "none"};
constexpr std::array cameras = {"cameras.camera1", "cameras.camera2", "cameras.camera3",
                                "cameras.camera4"};

bool is_view(std::string_view text) {
    return text == "scene" || text == "none" || text.starts_with("picture ") ||
           text.starts_with("video ");
}

// A dome is named as its camera: "dome1".
bool is_dome(std::string_view key) {
    // "cameras.dome1" leaves "1", which makes "cameras.camera1", and that is in the list;
    // "cameras.dome7" finds nothing.
    constexpr std::string_view prefix = "cameras.dome";
    return key.starts_with(prefix) &&
           std::ranges::count(cameras, "cameras.camera" + std::string(key.substr(prefix.size()))) >
               0;
}

bool is_line(std::string_view text) {
    return text == "com1" || text == "com2" || text == "com3" || text == "none";
}

bool is_percentage(const std::string &text) {
    char *end = nullptr;
    // `strtod` stops at the first character that doesn't belong to the number: "50%" passes as 50,
    // while "abc" leaves `end` at the start and fails.
    return std::strtod(text.c_str(), &end) >= 0 && end != text.c_str();
}

bool is_disc_writer(std::string_view key) {
    return key.starts_with("drives.cd");
}

std::string image_path(std::string_view name) {
    return home() + "/" + std::string(name) + ".img";
}

// An image that is there keeps its contents; it only grows when the machine file asks for more.
bool make_image(const std::string &path, std::int64_t size) {
    const int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    const bool write_protected = file < 0 && (errno == EACCES || errno == EROFS);
    // An image that can only be read is taken as it is, whatever its size, since it can't grow.
    if (write_protected && access(path.c_str(), R_OK) == 0) return true;
    struct stat now {};
    // With 2G asked for, a file of 1G grows to 2G and one of 4G stays.
    const bool made =
        file >= 0 && fstat(file, &now) == 0 && (now.st_size >= size || ftruncate(file, size) == 0);
    // Kept before `close`, which may change `errno`.
    const int error = errno;
    if (file >= 0) close(file);
    return made || complain(path + ": " + std::strerror(error));
}

} // namespace

bool open_drives() {
    for (const auto &[key, value] : entries()) {
        if (!key.starts_with(drive_section)) continue;
        // Looked at before the disc writers are passed over, so they need a size too.
        const auto size = parse_number(value);
        if (!size || *size <= 0) return complain("machine file: " + key + " needs a size");
        if (is_disc_writer(key)) continue; // discs are put in by hand
        if (!make_image(image_path(key.substr(drive_section.size())), *size)) return false;
    }
    return true;
}

std::vector<drive> drives() {
    std::vector<drive> found;
    for (const auto &[key, value] : entries()) {
        if (!key.starts_with(drive_section)) continue;
        const std::string name = key.substr(drive_section.size());
        struct stat image {};
        const std::string path = image_path(name);
        // Entries without an image are left out; `open_drives` makes none for disc writers.
        if (stat(path.c_str(), &image) != 0) continue;
        // The size is that of the file, which may be larger than the machine file asks for.
        found.push_back(
            {name, path, static_cast<std::uint64_t>(image.st_size), !name.starts_with("hdd")});
    }
    return found;
}

// The order of the cases matters: light, domes and network have rules of their own and must be
// picked out before the list of cameras, which would refuse them.
bool check_cameras() {
    const std::string chip = front_end();
    if (std::ranges::none_of(imagers::chips(), [&](const auto &each) { return chip == each.name; }))
        return complain("machine file: board.front_end: unknown chip \"" + chip + "\"");
    for (const auto &[key, value] : entries()) {
        if (!key.starts_with("cameras.")) continue;
        if (key == "cameras.light") {
            if (!is_percentage(value))
                return complain("machine file: " + key + ": no number \"" + value + "\"");
        } else if (is_dome(key)) {
            if (!is_line(value))
                return complain("machine file: " + key + ": unknown line \"" + value + "\"");
        } else if (key == "cameras.network") {
            // Inputs and network cameras share the limit: with 4 inputs up to 28 network cameras
            // pass.
            const auto count = parse_number(value);
            if (!count || *count < 0 || *count > most_cameras - camera_inputs())
                return complain("machine file: " + key + ": no number of cameras \"" + value +
                                "\"");
        } else if (std::ranges::count(cameras, key) == 0) {
            return complain("machine file: " + key + ": there is no such camera");
        } else if (!is_view(value)) {
            return complain("machine file: " + key + ": unknown view \"" + value + "\"");
        }
    }
    return true;
}

std::string front_end() {
    return text("board.front_end", imagers::chips().front().name);
}

// Only with "tw9910" does the machine file decide, with 4 if it says nothing; another front end
// gives 1, whatever the file says.
static std::int64_t number_unless_sensor(const char *name) {
    constexpr int usual = 4;
    return front_end() == "tw9910" ? number(name, usual) : 1;
}

int decoders() {
    return static_cast<int>(std::clamp<std::int64_t>(number_unless_sensor("board.decoders"), 1, 4));
}

int camera_inputs() {
    // Unlike `decoders` this may be 0; 9 becomes 4.
    return static_cast<int>(std::clamp<std::int64_t>(number_unless_sensor("board.cameras"), 0, 4));
}

int network_cameras() {
    // `check_cameras` has kept the count at 32 or below, so the cast loses nothing.
    return static_cast<int>(number("cameras.network"));
}

bool check_monitor() {
    const std::string chip = transmitter();
    if (std::ranges::count(transmitters, chip) == 0)
        return complain("machine file: monitor.transmitter: unknown chip \"" + chip + "\"");
    const std::string port = text("monitor.port", "0");
    const auto number = parse_number(port);
    // The sum has to fit a port number: 65000 with an offset of 1000 gives 66000 and is refused.
    return (number && *number >= 0 && *number + port_offset() < 65536) ||
           complain("machine file: monitor.port: no port \"" + port + "\"");
}

int monitor_port() {
    const auto port = static_cast<int>(number("monitor.port", 90));
    // 0 stays 0 whatever the offset; 90 with an offset of 1000 gives 1090.
    return port == 0 ? 0 : port + port_offset();
}

std::string transmitter() {
    return text("monitor.transmitter", transmitters[0]);
}

namespace {

// Null means not understood, which `check_network` reports; "none" is a valid answer and gives a
// default port. "own lan" gives the name "lan", and "own " without a name is refused.
std::optional<network_port> parse_network(const std::string &what) {
    if (what == "none") return network_port{};
    if (what == "host") return network_port{network_kind::host, {}};
    constexpr std::string_view own = "own ";
    if (!what.starts_with(own) || what.size() == own.size()) return std::nullopt;
    return network_port{network_kind::own, what.substr(own.size())};
}

std::string network_text(std::string_view port) {
    // If the machine file says nothing, `eth0` gets "host" and another port gets no network.
    return text("network." + std::string(port), port == "eth0" ? "host" : "none");
}

} // namespace

network_port network(std::string_view port) {
    return parse_network(network_text(port)).value_or(network_port{});
}

constexpr const char *dialled_network = "network.ppp";

bool check_network() {
    for (const char *port : {"eth0", "eth1"})
        if (const std::string what = network_text(port); !parse_network(what))
            return complain(std::string("machine file: network.") + port +
                            ": expected \"host\", \"own NAME\" or \"none\", not \"" + what + "\"");
    const std::string dialled = text(dialled_network, "none");
    return dialled == "none" || dialled == "own" ||
           complain("machine file: " + std::string(dialled_network) +
                    ": expected \"own\" or \"none\", not \"" + dialled + "\"");
}

void check_usb() {
    for (const auto &[key, value] : entries()) {
        constexpr std::string_view port = "usb.port";
        if (!key.starts_with("usb.")) continue;
        const std::string number = key.starts_with(port) ? key.substr(port.size()) : "";
        // Comparing the text alone would let "12" through, as it sorts between "1" and "4"; the
        // length rules it out.
        if (number.size() != 1 || number < "1" || number > "4")
            complain("machine file: " + key + ": the ports are port1 to port4");
        else if (value != "none" && value.find(' ') == value.npos)
            complain("machine file: " + key + ": expected \"SERVER BUS-ID\" or \"none\", not \"" +
                     value + "\"");
    }
}

bool has_dialled_network() {
    return text(dialled_network) == "own";
}

namespace {

// A line that isn't understood is reported and then treated like "none", so it doesn't keep the
// unit from starting.
serial_line find_line(const std::string &name, const std::string &what) {
    if (what == "standard") return {line_kind::standard, 0, {}};
    if (what == "terminal") return {line_kind::pseudo_terminal, 0, home() + "/" + name};
    if (what.starts_with("tcp ")) {
        const auto port = parse_number(std::string_view(what).substr(4));
        // "tcp 5000" with an offset of 100 gives port 5100. A number out of range falls through to
        // the complaint further down.
        if (port && *port > 0 && *port + port_offset() < 65536)
            return {line_kind::tcp, static_cast<int>(*port) + port_offset(), {}};
    }
    // Others know the number, so that the offset doesn't change it.
    if (what.starts_with("modem ")) {
        const auto number = parse_number(std::string_view(what).substr(6));
        if (number && *number > 0 && *number < 65536)
            return {line_kind::modem, static_cast<int>(*number), {}};
    }
    if (what != "none")
        complain("machine file: serial." + name + ": unknown line \"" + what + "\"");
    return {};
}

} // namespace

serial_line serial(int uart) {
    // `uart` counts from 0, the names from 1: uart 0 is "com1".
    const std::string name = "com" + std::to_string(uart + 1);
    return find_line(name, text("serial." + name, "none"));
}

constexpr std::string_view bus_boards = "boards";

static std::string bus_entry() {
    return text("serial.bus", bus_boards);
}

serial_line bus_line() {
    // "boards" has to be caught here, since `find_line` doesn't know it and would complain.
    return has_bus_boards() ? serial_line{} : find_line("bus", bus_entry());
}

bool has_bus_boards() {
    return bus_entry() == bus_boards;
}

} // namespace machine
