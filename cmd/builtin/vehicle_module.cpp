// An operator brings the module new firmware: J1708_PRG BOOT, then ATBOOT FLASH and ATBOOT START.
#include "cmd/builtin/commands.h"
#include "cmd/engmode/engmode.h"
#include "fs/devices/devices.h"
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "usb/module/module.h"

namespace {

// The first one that is plugged in.
fs_open_device find_module(const char *kind) {
    // Tries the names in order, "UIF0" to "UIF31" for the kind "UIF", and hands the first opened
    // device to the caller as an owner. Failed openings only reach the debug log; the operator
    // hears of it when all 32 have failed, and the result is then empty.
    constexpr int most = 32;
    tn_printf("Looking for module\r\n");
    for (int unit = 0; unit < most; ++unit) {
        const std::string name = str_printf("%s%d", kind, unit);
        int status = 0;
        fs_open_device device(fs_device_open(name.c_str(), &status));
        if (device != nullptr) return device;
        log_printf(LOG_DEBUG, "Device open failed for device %s, status %d\n", name.c_str(),
                   -status);
    }
    tn_printf("No module found\r\n");
    return fs_open_device();
}

void introduce(dte &device) {
    // A module that doesn't give its identity is passed over in silence, and the caller carries
    // on.
    fs_device_identity own;
    if (fs_device_ioctl(&device, FS_DEV_IDENTITY, &own) != 0) return;
    tn_printf("Make : %s \r\nModel : %s \r\nRevision no : %s \r\nSerial no : %s \r\n", own.vendor,
              own.product, own.revision, own.serial);
}

// The word behind the command's name, in capitals.
std::string second_word(const tn_session &session) {
    // "  atboot  flash now" gives "FLASH": outer blanks go first, then the command's name, then
    // whatever follows the word. A line with the name alone gives an empty text, which both
    // callers report as a missing command.
    const std::string_view line = str_trim(session.line);
    const std::size_t end = line.find_first_of(white_space);
    if (end == std::string_view::npos) return {};
    const std::string_view rest = str_trim(line.substr(end));
    return str_upper_copy(rest.substr(0, rest.find_first_of(white_space)));
}

} // namespace

int program_vehicle_module(tn_session *session) {
    const std::string word = second_word(*session);
    if (word.empty()) {
        tn_printf("Missing command\r\n");
        return 0;
    }
    const fs_open_device device = find_module("UIF");
    if (device == nullptr) return 0;
    tn_printf("Module Found\r\n");
    introduce(*device);
    // Any other word ends here, after the module has been found and introduced, without changing
    // it.
    if (word != "BOOT") return 0;
    tn_printf("Entering bootloader mode\r\n");
    char request[] = "J1708_BOOT";
    if (fs_device_ioctl(device.get(), USB_MODULE_BOOT, request) != 0)
        tn_printf("The module stays as it is\r\n");
    return 0;
}

int command_boot_loader(tn_session *session) {
    const std::string word = second_word(*session);
    if (word.empty()) {
        tn_printf("Missing command\r\n");
        return 0;
    }
    const fs_open_device device = find_module("UATB");
    if (device == nullptr) return 0;
    tn_printf("Module Found Please wait\r\n");
    introduce(*device);
    // Safe mode is paused just for the write. A return added between the two calls would leave it
    // paused.
    safe_mode_pause(true);
    // The word goes out as the operator typed it, only in capitals and without a terminating null;
    // it isn't checked against a list here.
    fs_device_write(device.get(), 0, word.size(), word.data()); // tells itself what came of it
    safe_mode_pause(false);
    return 0;
}
