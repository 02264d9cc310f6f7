// The commands of the machine command language and their help screens.
#include "cmd/mci/mci.h"

#include "runtime/sync/guarded.h"
#include "runtime/terminal/terminal.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"
#include "sysvars/forms/forms.h"
#include "sysvars/registry/sysvars.h"

#include <array>

namespace {

// ---------------------------------------------------------------- SET, ENQUIRE and HELP

void list(const char *prefix, std::span<const mci_command> table) {
    for (const mci_command &each : table)
        if (each.help != nullptr) tn_printf("%s%-12s %s\r\n", prefix, each.name, each.help);
}

void set_help_screen() {
    vt_clear_screen();
    list("SET\\", mci_set_table());
}

void enquire_help_screen() {
    vt_clear_screen();
    list("ENQUIRE\\", mci_enquire_table());
}

// 0 when a search took place and succeeded.
int search_below(std::span<const mci_command> table, const std::string &message,
                 void (*help_screen)()) {
    std::string name;
    if (!mci_get_field(message, 2, &name)) return mci_refuse(3, "UNKNOWN COMMAND");
    if (mci_table_search(table, name, message) == 0) return 0;
    help_screen();
    return 1;
}

// Forms send the separators encoded.
std::string decode_separators(std::string message) {
    for (std::size_t at = 0; (at = message.find("%5c", at)) != std::string::npos; ++at)
        message.replace(at, 3, "\\");
    return message;
}

int set(const std::string &message) {
    return search_below(mci_set_table(), decode_separators(message), set_help_screen);
}

// A failed enquiry has shown its own help.
int enquire(const std::string &message) {
    const int result = search_below(mci_enquire_table(), message, enquire_help_screen);
    return result == 1 ? 0 : result;
}

int help(const std::string &message) {
    std::string name;
    if (mci_get_field(message, 2, &name))
        return search_below(mci_help_table(), message, mci_help_screen);
    vt_clear_screen();
    mci_help_screen();
    return 0;
}

int set_help(const std::string &) {
    set_help_screen();
    return 0;
}

int enquire_help(const std::string &) {
    enquire_help_screen();
    return 0;
}

// ---------------------------------------------------------------- the commands themselves

int writeform(const std::string &) {
    return sv_save_now() == 0 ? mci_ok() : mci_refuse(0, "WRITE FAILED");
}

int show_time(const std::string &) {
    const int offset = sys_utc_offset();
    tn_printf("Current time %s %+05d\r\n",
              time_text(local_time_now(offset), "%H:%M:%S %d-%m-%Y").c_str(), offset / 36);
    return 0;
}

int enquire_variable(const std::string &message) {
    std::string name;
    if (!mci_get_field(message, 3, &name, 40)) return mci_refuse(1, "MISSING ARGUMENT\\1");
    std::array<char, 1024> value{};
    if (find_sysvar_value(name.c_str(), value.data(), value.size(), true) != 0)
        return mci_refuse(2, "UNKNOWN VARIABLE");
    mci_reply("SYS_VAR\\%s\\%s", name.c_str(), value.data());
    return 0;
}

constexpr mci_command command_table[] = {
    {"ENQUIRE", enquire}, {"HELP", help},           {"SET", set},
    {"TIME", show_time},  {"WRITEFORM", writeform},
};
constexpr mci_command set_table[] = {
    {"HELP", set_help, "show this help screen"},
};
constexpr mci_command enquire_table[] = {
    {"HELP", enquire_help, "show this help screen"},
    {"SYS_VAR", enquire_variable, "show the value of a system variable"},
};

os_guarded<std::vector<mci_command>> added_commands("MCI_COMMANDS");

} // namespace

void mci_cmd_add(const mci_command &command) {
    added_commands.lock()->push_back(command);
}

std::vector<mci_command> mci_command_table() {
    std::vector<mci_command> all(std::begin(command_table), std::end(command_table));
    const auto added = added_commands.lock();
    all.insert(all.end(), added->begin(), added->end());
    return all;
}
std::span<const mci_command> mci_set_table() {
    return set_table;
}
std::span<const mci_command> mci_enquire_table() {
    return enquire_table;
}
std::span<const mci_command> mci_help_table() {
    return {};
}

void mci_help_screen() {
    constexpr std::array lines{
        "HELP          show this help screen",
        "SET\\HELP      show the SET command help screen",
        "ENQUIRE\\HELP  show the ENQUIRE command help screen",
        "TIME          show the current time",
        "WRITEFORM     save the system variables",
    };
    vt_newline();
    for (const char *line : lines) tn_printf("%s\r\n", line);
    list("", *added_commands.lock());
}
