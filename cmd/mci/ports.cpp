// Which drive plays which role, and what the serial lines are for.
#include "cmd/mci/commands.h"

#include "board/hwconfig/hwconfig.h"
#include "board/uart/uart.h"
#include "fs/posix/descriptor.h"
#include "fs/posix/posix.h"
#include "net/modem/modem.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/terminal/terminal.h"
#include "sysvars/serialset/serialset.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cstdlib>
#include <string_view>

namespace mci {

// ---------------------------------------------------------------- drives

const std::array<drive_role, 9> drive_roles{{
    {"APPDRIVE", &eeprom_boot_data::appdrive},
    {"FTPDRIVE", &eeprom_boot_data::ftpdrive},
    {"WEBDRIVE", &eeprom_boot_data::webdrive},
    {"DATADRIVE", &eeprom_boot_data::datadrive},
    {"TEMPDRIVE", &eeprom_boot_data::tempdrive},
    {"NVRDRIVE", &eeprom_boot_data::nvrdrive},
    {"PCAPPDRIVE", &eeprom_boot_data::pcappdrive},
    {"LOGDRIVE", &eeprom_boot_data::logdrive},
    {"DBASEDRIVE", &eeprom_boot_data::dbasedrive},
}};

namespace {

// The role's first three letters tell it.
const drive_role *find_role(const std::string &message, std::size_t index) {
    std::string name;
    mci_get_field(message, index, &name);
    for (const drive_role &each : drive_roles)
        if (name.size() >= 3 && strnicmp(name, each.name, 3) == 0) return &each;
    return nullptr;
}

} // namespace

// In failure replies the role itself is argument 1.
int set_drive(const std::string &message) {
    const drive_role *const role = find_role(message, 1);
    if (role == nullptr) return mci_invalid(1, "NOT RECOGNISED DRIVE");
    std::string drive;
    if (!mci_get_field(message, 2, &drive, 7)) return mci_missing(2);
    if (drive.empty() || std::isalpha(static_cast<unsigned char>(drive[0])) == 0)
        return mci_invalid(2, "NOT A LETTER");
    drive = str_lower_copy(drive);
    // It becomes a part of paths and pages.
    if (!std::ranges::all_of(drive, [](unsigned char each) { return std::isalnum(each) != 0; }))
        return mci_invalid(2, "NOT RECOGNISED DRIVE");
    if (role->drive == &eeprom_boot_data::appdrive)
        return set_sysvar("app_drive", drive.c_str()) == 0 ? mci_ok()
                                                           : mci_invalid(2, "NOT RECOGNISED DRIVE");
    pending_set_text(role->drive, drive);
    return mci_ok();
}

int show_drive(const std::string &message) {
    const drive_role *const role = find_role(message, 2);
    if (role == nullptr) return mci_invalid(1, "NOT RECOGNISED DRIVE");
    // The application drive may be one for the next start.
    const source from =
        role->drive == &eeprom_boot_data::appdrive ? source::pending : source::in_use;
    mci_reply("%s\\%s", enquired(message).c_str(), value_of(role->drive, from).c_str());
    return 0;
}

// ---------------------------------------------------------------- serial lines

namespace {

// As this language calls them.
constexpr std::array modes{"DISABLED", "DEBUG",   "PPP",    "TELEM",
                           "ENHCOM",   "GENERAL", "VUD100", "VAD200"};

// "COM1" or "1" is port 0; -1 for anything else.
int port_number(std::string_view text) {
    if (strnicmp(text, "COM", 3) == 0) text.remove_prefix(3);
    return text.size() == 1 && text[0] >= '1' && text[0] <= '9' ? text[0] - '1' : -1;
}

int find_mode(const std::string &text) {
    for (std::size_t n = 0; n < modes.size(); ++n)
        if (stricmp(text, modes[n]) == 0 || text == std::to_string(n)) return static_cast<int>(n);
    return ser_find_usage(text);
}

bool port_can(int port, int usage) {
    std::array<char, 16> mask{};
    const std::string name = "port_functions[" + std::to_string(port) + "]";
    return usage >= 0 && sv_sysvar_value(name.c_str(), mask.data(), mask.size()) == 0 &&
           (std::strtoul(mask.data(), nullptr, 10) >> usage & 1) != 0;
}

} // namespace

std::string serial_mode_name(unsigned usage) {
    return usage < modes.size() ? modes[usage] : std::to_string(usage);
}

int set_serial_mode(const std::string &message) {
    std::string port_text;
    std::string mode;
    if (!mci_get_field(message, 2, &port_text)) return mci_missing(1);
    if (!mci_get_field(message, 3, &mode)) return mci_missing(2);
    const int port = port_number(port_text);
    if (!ser_is_usable(port)) return mci_invalid(1, "PORT NOT ENABLED");
    const int usage = find_mode(mode);
    const std::string variable = "port_type[" + std::to_string(port) + "]";
    if (!port_can(port, usage) ||
        set_sysvar_changed(variable.c_str(), std::to_string(usage).c_str()) != 0)
        return mci_refuse(2, ("INVALID MODE\\" + mode).c_str());
    ser_set_port(port);
    mci_reply("OK\\SELECTED %s/%d OPERATION FOR PORT %d",
              serial_mode_name(static_cast<unsigned>(usage)).c_str(), usage, port + 1);
    return 0;
}

int show_serial_mode(const std::string &message) {
    std::string text;
    if (!mci_get_field(message, 3, &text)) return mci_missing(2);
    const int port = port_number(text);
    if (port < 0) return mci_invalid(2, "OUT OF RANGE");
    const unsigned usage =
        boot_record(source::pending).serial_usage[static_cast<std::size_t>(port)];
    mci_reply("SERIAL_MODE\\%d\\%s", port + 1, serial_mode_name(usage).c_str());
    return 0;
}

// ---------------------------------------------------------------- modems

namespace {

constexpr int dialled_ports = 3;

// In the field `index`, which is argument `argument`; -1 once the reply has refused it.
int get_dialled_port(const std::string &message, std::size_t index, int argument, int *status) {
    std::string text;
    const int port = mci_get_field(message, index, &text) ? port_number(text) : -1;
    if (text.empty())
        *status = mci_missing(argument);
    else if (port < 0 || port >= dialled_ports || !ser_is_usable(port))
        *status = mci_invalid(argument, "PORT NOT ENABLED");
    return *status == 0 ? port : -1;
}

} // namespace

int set_modem(const std::string &message) {
    int status = 0;
    const int port = get_dialled_port(message, 2, 1, &status);
    if (port < 0) return status;
    std::string code;
    mci_get_field(message, 3, &code, 10); // without one the modem is asked
    const bool is_known = !modem_type_name(code).empty() || stricmp(code, "DIRECT") == 0;
    if (!is_known) code = "HAYES";
    pending_change_boot(
        [&](eeprom_boot_data &boot) { strncpy_term(boot.dial_up[port].modem, code); });
    const std::string name = modem_type_name(code);
    mci_reply("OK\\SELECTED %s", name.empty() ? code.c_str() : name.c_str());
    return 0;
}

int show_modem(const std::string &message) {
    int status = 0;
    const int port = get_dialled_port(message, 3, 2, &status);
    if (port < 0) return status;
    mci_reply("MODEM\\COM%d\\%s", port + 1, boot_record(source::pending).dial_up[port].modem);
    return 0;
}

namespace {

int get_phone_port(const std::string &message, std::size_t index, long *port) {
    if (const int status = mci_get_number(message, index, 1, port, 0, 255); status != 0)
        return status;
    return *port >= 1 && *port <= dialled_ports ? 0 : mci_invalid(1, "OUT OF RANGE");
}

} // namespace

int set_phone(const std::string &message) {
    long port = 0;
    if (const int status = get_phone_port(message, 2, &port); status != 0) return status;
    std::string number;
    if (!mci_get_field(message, 3, &number, 19)) return mci_missing(2);
    // It becomes a part of a command to the modem.
    if (number.find_first_not_of("0123456789*#,+- PTWptw") != number.npos) return mci_invalid(2);
    pending_change_boot(
        [&](eeprom_boot_data &boot) { strncpy_term(boot.dial_up[port - 1].phone, number); });
    return mci_ok();
}

int show_phone(const std::string &message) {
    long port = 0;
    if (const int status = get_phone_port(message, 3, &port); status != 0) return status;
    mci_reply("PHONE\\%ld\\%s", port, boot_record(source::pending).dial_up[port - 1].phone);
    return 0;
}

// ---------------------------------------------------------------- a cable between two of them

namespace {

// Nobody else reads or writes there meanwhile.
class tested_port {
  public:
    explicit tested_port(int port)
        : port_(port), is_mine_(ser_claim(port, serial_owner::test) == serial_owner::nobody) {
        if (!is_mine_) return;
        line_ = posix::descriptor("/tool/com" + std::to_string(port + 1), posix::RDWR);
        ser_set_port(port);
        posix::ioctl(line_.fd(), UART_FLUSH_INPUT, nullptr);
    }
    ~tested_port() {
        if (is_mine_) ser_release(port_);
    }
    tested_port(const tested_port &) = delete;
    tested_port &operator=(const tested_port &) = delete;

    bool is_ready() const { return line_.fd() >= 0; }
    void send(std::string_view text) const { posix::write(line_.fd(), text.data(), text.size()); }
    bool receives(std::string_view text) const {
        constexpr int patience = 100; // hundredths of a second
        std::string found;
        for (int waited = 0; waited < patience && found.size() < text.size(); ++waited) {
            std::array<char, 64> bytes;
            const int count = posix::read(line_.fd(), bytes.data(), bytes.size());
            if (count > 0)
                found.append(bytes.data(), static_cast<std::size_t>(count));
            else
                OS_SLEEP(1);
        }
        return found == text;
    }

  private:
    const int port_;
    const bool is_mine_;
    posix::descriptor line_;
};

bool passes(const tested_port &from, const tested_port &to) {
    constexpr std::string_view text = "The quick brown fox jumps 0123456789";
    from.send(text);
    return to.receives(text);
}

} // namespace

int check_serial(const std::string &message) {
    std::array<int, 2> ports{};
    for (std::size_t n = 0; n < ports.size(); ++n) {
        const int argument = static_cast<int>(n) + 1;
        std::string text;
        if (!mci_get_field(message, 2 + n, &text)) return mci_missing(argument);
        ports[n] = port_number(text);
        if (!ser_is_usable(ports[n])) return mci_invalid(argument, "PORT NOT ENABLED");
        if (ser_usage(ports[n]) == SERIAL_DEBUG || ports[n] + 1 == hw_config.debug_port)
            return mci_refuse(2, "DEBUG PORT");
    }
    if (ports[0] == ports[1]) return mci_invalid(2);
    const tested_port one(ports[0]);
    const tested_port other(ports[1]);
    if (!one.is_ready() || !other.is_ready()) return mci_refuse(2, "PORT IN USE");
    if (!passes(one, other) || !passes(other, one)) return mci_refuse(2, "FAILED");
    mci_reply("OK\\PASSED");
    return 0;
}

// ---------------------------------------------------------------- codec cards

namespace {

int refuse_slot(const std::string &message, std::size_t index) {
    long slot = 0;
    if (const int status = mci_get_number(message, index, 1, &slot, 0, 255); status != 0)
        return status;
    return mci_refuse(4, ("SLOT ERROR\\" + std::to_string(slot)).c_str());
}

} // namespace

int refuse_card_slot(const std::string &message) {
    return refuse_slot(message, 2);
}
int refuse_card_setting(const std::string &message) {
    return refuse_slot(message, 3);
}

} // namespace mci
