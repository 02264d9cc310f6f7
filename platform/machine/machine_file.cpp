/*
 * Holds the text of the default machine file and turns the text of a machine file into a flat list
 * of "section.key" names with their values. The parser goes through the text once, line by line,
 * and remembers just the section it is in. It checks the form of a line and nothing else: an
 * unknown name or a senseless value gets through, and whoever uses the entry has to judge it.
 * Values stay text until a reader such as open_flash in storage.cpp gives them to parse_number.
 * Nothing here keeps state between calls.
 */
#include "platform/machine/internal.h"

#include <charconv>

namespace machine {

// This has to pass parse_machine_file itself. A comment needs a line of its own, since the parser
// cuts nothing off behind a value: "cameras = 4 ; four" would give the value "4 ; four". A closing
// bracket directly before a double quote would end the raw string too early. The tests rely on
// some of these entries, for instance on sd0 standing before hdd0 and on four cameras.
const char *const default_machine_file =
    R"(; The machine that this unit runs on: what is plugged in, and what its board is like.
; A line that begins with ";" is a comment. The unit reads this file when it starts.

[board]
; What the cameras come through: "tw9910", a video decoder with four analogue inputs, or one
; built-in image sensor, "mt9v136", "mt9d131" or "ov10633".
front_end = tw9910
; The analogue camera inputs, up to 4. A sensor is one camera.
cameras = 4
; The video decoders that they share, 1 to 4: with one for each camera all give 25 pictures a second.
decoders = 4
; The coprocessors that compress pictures.
codecs = 4
; Network ports, 1 or 2.
network_ports = 1
; Seconds that the drives take to settle after power-on.
drive_settle = 1
; 1: the unit's settings come from the FTP server that nvd0/etc/servers.ini in the unit's folder names.
network_boot = 0
; 1: up to a third of the card is kept free, so that archives can hold nothing but chosen cameras.
archive_reserve = 0
; The login password of a unit to which nobody has given one, up to 8 characters.
login_password = quintile

[network]
; Where the network ports are plugged in. "host": the unit shows the network of the machine that it
; runs on, and changes nothing there, whatever is set. "own NAME": the unit, started by root, takes
; that interface over: it removes the addresses and routes there and sets it up itself. "none".
eth0 = host
eth1 = none
; "own": the unit, started by root, makes an interface for each connection by telephone. "none": it
; can't phone anybody.
ppp = none

[cameras]
; What each camera sees: "scene", a moving test scene; "picture FILE"; "video FILE"; "none". Files lie
; in the unit's folder or have a whole path. While the unit runs, a camera is unplugged by moving its
; file away.
camera1 = scene
camera2 = scene
camera3 = scene
camera4 = scene
; Further cameras that have no plug but an address in the network, up to 32 with those above. Their
; settings say where they are.
network = 0
; A dome that turns the camera: it hears Pelco-D on this serial port, at the camera's number.
; docs/examples.md says how to steer it. "none": the camera is fixed.
dome1 = com3
; Percent of daylight. A number in a file "light" in the unit's folder holds instead, and may change
; while the unit runs.
light = 100

[alarms]
; The terminals of the board, up to 32 of each. While the unit runs, a file "contacts" in the unit's
; folder lists the contacts that are closed, as "2" or "1-3,7"; the unit lists in a file "relays" those
; that are on.
contacts = 24
relays = 4

[monitor]
; The monitor is a moving picture on this port, the port offset added: http://localhost:8090/ for any
; browser, and /still.png there for one exact picture. 0 for no monitor.
port = 90
; The chip behind the unit's HDMI socket: "AD7523", "AD9889" or "none". Nothing is plugged in there
; until a file "monitor.edid" in the unit's folder has what a monitor says of itself, as Linux shows
; it in /sys/class/drm/*/edid. It is unplugged by moving the file away.
transmitter = AD7523

[sound]
; What the two inputs hear: "tone 440"; a sound file, which is played again and again; "out1" or "out2"
; for a cable from that output; or "none". Files lie in the unit's folder or have a whole path.
; The outputs are heard where the monitor is: http://localhost:8090/sound1.wav is that of the monitor,
; sound2.wav of messages and the network.
in1 = tone 440
in2 = none

[drives]
; Cards (sd0) and disks (hdd0, hdd1 ...) with their sizes. Each is a file of that name in the unit's
; folder, which takes up no more room than what was written. Without its line it is unplugged.
; While the unit runs, a card is pulled out by moving its file away, and put in by moving one there.
; A file hdd0.health with lines like "5 40" makes the disk say that 40 of its sectors were replaced.
; USB sticks need no line: the files "usb0.img" to "usb3.img" in the unit's folder are plugged in as
; long as they are there. "truncate -s 4G usb0.img" makes a blank one.
sd0 = 2G
hdd0 = 8G
; The disc writer, and how much a blank disc holds; more than 870M makes it a DVD. The file cd0.iso is
; the disc in it: an empty file is a blank disc, any other an ISO image. An ejected disc is found beside
; it, as disc1.iso, disc2.iso and so on.
cd0 = 700M

[usb]
; What is plugged into the USB ports 1 to 4: a device that a machine in the network exports by USB/IP, as
; "SERVER BUS-ID" or "SERVER:PORT BUS-ID", for instance "127.0.0.1 1-2"; or "none". On Linux "usbip list -l"
; lists the devices, and "usbip bind -b 1-2" exports one. Sticks are files, see above.
port1 = none
port2 = none
port3 = none
port4 = none

[serial]
; The serial ports COM1 to COM3: "terminal", a pseudo-terminal to which a link of the port's name in
; the unit's folder leads; "tcp PORT"; "standard", the terminal in which the unit was started;
; "modem NUMBER", a telephone modem; "none". COM2 is the debug port of a new unit.
; A modem's number is a port of this machine, whatever the port offset: it rings when somebody connects
; there, and ATD3002 dials whoever listens on port 3002.
com1 = terminal
com2 = standard
com3 = terminal
; The peripheral bus: "boards", an input board at address 96 and a relay board at 160; "terminal";
; "none". The files "bus96" and "bus160" in the unit's folder list the closed contacts and the relays
; that are on, as in "1-3,7". While the unit runs, a board is unplugged by moving its file away.
bus = boards

[flash]
; The sizes of the partitions in which the unit keeps its start-up records, and the key with which it
; signs video.
calibration = 64K
calibration2 = 64K
aux = 4K

[battery]
; The clock's battery memory, as it was delivered: "initialised", or "blank", with which the first
; start is in safe mode.
delivered = initialised
)";

namespace {

// The result points into the same memory as the argument. A carriage return counts as blank, so
// that files with CR LF line ends can be read. " a b " gives "a b", from place 1 with length 3 - 1
// + 1 = 3.
std::string_view trim(std::string_view text) {
    const auto first = text.find_first_not_of(" \t\r");
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(" \t\r") - first + 1);
}

} // namespace

// The path serves the message only. The first malformed line ends the parsing with no list at all,
// while an empty text gives an empty list, which is a success. A name that occurs twice stays in
// the list twice, in the order of the file.
std::optional<entry_list> parse_machine_file(const std::string &path, std::string_view text) {
    entry_list found;
    std::string section;
    // Blank lines and comments are counted too, so that the number in a message is the one an
    // editor shows.
    for (int number = 1; !text.empty(); ++number) {
        const auto end = text.find('\n');
        const auto line = trim(text.substr(0, end));
        // The last line may lack its line end. Without that case npos + 1 would be 0, nothing
        // would be removed and the loop would never end. The line found above stays valid, as only
        // the view moves.
        text.remove_prefix(end == text.npos ? text.size() : end + 1);
        // The test for an empty line has to stand first: the accesses to the first and last
        // character below need one.
        if (line.empty() || line[0] == ';' || line[0] == '#') continue;
        // A lone "[" doesn't get in here, so the length is 2 at least and the subtraction can't
        // wrap. "[]" is accepted, but names below it are refused because the section is empty.
        if (line.front() == '[' && line.back() == ']') {
            section = trim(line.substr(1, line.size() - 2));
            continue;
        }
        // The first "=" divides the line, so a value may contain more of them.
        const auto equals = line.find('=');
        const auto key = trim(line.substr(0, equals));
        // Three mistakes end here: "cameras" without "=", "= 4" without a name, and an entry above
        // the first section.
        if (equals == line.npos || key.empty() || section.empty()) {
            complain(path + ", line " + std::to_string(number) +
                     ": expected \"[section]\" or \"name = value\"");
            return {};
        }
        // Below "[serial]" the line "com2=none" becomes "serial.com2" with "none". An empty value
        // is allowed.
        found.emplace_back(section + "." + std::string(key), trim(line.substr(equals + 1)));
    }
    return found;
}

// K, M and G are powers of 1024: "64K" is 64 * 1024 = 65536. Small letters and a blank before the
// unit are refused. Negative numbers are not, so a caller that needs a size has to check the sign,
// as open_flash does.
std::optional<std::int64_t> parse_number(std::string_view text) {
    std::int64_t value = 0;
    const char *const end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, value);
    // Text that doesn't start with a number ends here, and so does one too large for 64 bits.
    if (error != std::errc()) return {};
    // What stands behind the digits has to be a unit as a whole: "12 apples" leaves " apples", and
    // the text is no number.
    const std::string_view unit(rest, static_cast<std::size_t>(end - rest));
    std::int64_t factor = 1;
    if (unit == "K")
        factor <<= 10;
    else if (unit == "M")
        factor <<= 20;
    else if (unit == "G")
        factor <<= 30;
    else if (!unit.empty())
        return {};
    // The digits may fit while the product doesn't: "9000000000G" is about 9.66e18, above the
    // limit of about 9.22e18.
    if (__builtin_mul_overflow(value, factor, &value)) return {};
    return value;
}

} // namespace machine
