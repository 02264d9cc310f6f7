// The console command "DRIVE".
#include "drives/manager/internal.h"

#include "runtime/commands/commands.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <cstdio>

namespace {

void print_smart(watched_drive &drive, dte *device, std::FILE *output) {
    drive.tells_smart = true; // it may have been exchanged
    check_health(drive, device);
    if ((drive.faults & FAULT_DYING) != 0)
        std::fputs("SMART WARNING - exceeded design/usage lifetime or expected to fail\r\n",
                   output);
    if (drive.smart)
        smart_print(output, *drive.smart);
    else
        std::fputs("The drive has no SMART data\r\n", output);
}

void check(watched_drive &drive, dte *device, std::FILE *output) {
    check_health(drive, device);
    std::fprintf(output, "Check result : %u\r\n", drive.faults);
}

template <bool enabled> void enable(watched_drive &drive, dte *device, std::FILE *) {
    drive.is_enabled = enabled;
    set_awake(drive, device, enabled);
}

template <bool awake> void wake(watched_drive &drive, dte *device, std::FILE *) {
    set_awake(drive, device, awake);
}

struct drive_command {
    const char *word;
    const char *text;
    void (*run)(watched_drive &drive, dte *device, std::FILE *output);
};
constexpr drive_command commands[] = {
    {"SMART", "SMART for drive", print_smart}, {"CHECK", "Check drive", check},
    {"ENABLE", "Enable drive", enable<true>},  {"DISABLE", "Disable drive", enable<false>},
    {"WAKE", "Wake drive", wake<true>},        {"SLEEP", "Sleep drive", wake<false>},
};

void run(const drive_command &command, const std::string &name, std::FILE *output) {
    const os_mutex_guard hold(drive_work);
    auto drive = find_drive(name);
    const fs_open_device device(drive ? fs_device_open(drive->name.c_str()) : nullptr);
    if (device == nullptr) {
        std::fprintf(output, "Error: failed to find drive %s\r\n", name.c_str());
        return;
    }
    std::fprintf(output, "%s %s\r\n", command.text, name.c_str());
    command.run(*drive, device.get(), output);
    react(*drive, device.get());
}

int drive_main(tn_session *session) {
    std::FILE *const output = OS_THREAD_STDOUT_GET();
    std::array<char, 32> word{};
    std::array<char, os_name_size> name{"DH0"};
    if (std::sscanf(session->line, "%*s %31s %31s", word.data(), name.data()) < 1) {
        std::fputs("drive SMART DH0\r\nUsage:-\r\ndrive <cmd> <drive>\r\n"
                   "\tcmd option - SMART, ENABLE, DISABLE, SLEEP, WAKE, CHECK\r\n"
                   "\tdrive option - dh0, dh5 etc\r\n",
                   output);
        return 0;
    }
    const auto *const chosen = std::ranges::find_if(
        commands, [&](const drive_command &each) { return stricmp(each.word, word.data()) == 0; });
    if (chosen != std::end(commands))
        run(*chosen, str_upper_copy(name.data()), output);
    else
        std::fprintf(output, "Error: unknown command %s\r\n", word.data());
    return 0;
}

} // namespace

void add_drive_command() {
    tn_cmd_add("DRIVE", drive_main, "get SMART data\r\n");
}
