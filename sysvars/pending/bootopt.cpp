// The console's BOOT_OPT: the boot record's options by name, bit 0 first.
#include "runtime/commands/commands.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "sysvars/pending/internal.h"
#include "sysvars/pending/pending.h"
#include "sysvars/registry/sysvars.h"

#include <charconv>
#include <optional>

namespace {

constexpr int options = 16;
constexpr int drive_power_cycle = 0; // the only one with a meaning

std::string name_of(int option) {
    return option == drive_power_cycle ? "DRIVE_POWER_CYCLE" : "SPARE" + std::to_string(option);
}

int value_of(int option) {
    const sv_guard guard;
    return eeprom_boot.options >> option & 1;
}

void list() {
    for (int option = 0; option < options; ++option)
        tn_printf("BOOT_OPT %-17s %d\n\r", name_of(option).c_str(), value_of(option));
    tn_printf("\n\rUse \"BOOT_OPT name\" to get individual boot option values\n\r"
              "Use \"BOOT_OPT name value\" to set individual boot option values\n\r");
}

std::optional<int> find(const std::string &name) {
    for (int option = 0; option < options; ++option)
        if (stricmp(name, name_of(option)) == 0) return option;
    return std::nullopt;
}

void show(const std::string &name) {
    if (const auto option = find(name))
        tn_printf("BOOT_OPT %s %d\n\r", name_of(*option).c_str(), value_of(*option));
    else
        tn_printf("Unrecognised boot option name %s\n\r", name.c_str());
}

void set(const std::string &name, const std::string &text) {
    std::int16_t value = 0;
    if (std::from_chars(text.data(), text.data() + text.size(), value).ec != std::errc()) {
        tn_printf("Unrecognised boot option value %s\n\r", text.c_str());
        return;
    }
    if (find(name) != drive_power_cycle) {
        tn_printf("Boot option name %s not valid for setting\n\r", name.c_str());
        return;
    }
    const int bit = value & 1;
    pending_change_boot([&](eeprom_boot_data &boot) {
        boot.options = static_cast<std::uint16_t>((boot.options & ~1) | bit);
    });
    pending_save();
    tn_printf("BOOT_OPT DRIVE_POWER_CYCLE %d\n\r", bit);
}

int boot_options(tn_session *session) {
    std::vector<std::string> words = str_split(session->line, ' ');
    std::erase(words, "");
    if (words.size() < 2)
        list();
    else if (words.size() == 2)
        show(words[1]);
    else
        set(words[1], words[2]);
    return 0;
}

} // namespace

void add_boot_options_command() {
    tn_cmd_add("BOOT_OPT", boot_options, "BOOT_OPT {itemname} {value}\r\n");
}
