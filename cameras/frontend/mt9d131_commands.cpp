// The console commands that show and try what the MT9D131 does.
#include "cameras/frontend/mt9d131.h"

#include "cameras/frontend/register_command.h"
#include "cameras/frontend/sensor.h"
#include "fs/posix/posix.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <cstdio>
#include <iterator>
#include <span>

namespace mt9d131 {

namespace {

// Shows and tries the sensor's state from the console: registers by number, firmware variables by
// part, offset and size. add_commands ties the command words to their handlers, which take their
// arguments from the session's line, print to the output of the thread they run in and reach the
// sensor through the driver's get, set, read and write. Where several writes belong together, the
// handler holds the sensor's lock across them.
struct named_variable {
    const char *name;
    variable which;
};
constexpr named_variable exposure_group[] = {
    {"Target", exposure_target},
    {"Gate", {2, 7, 1}},
    {"maxR12", {2, 11, 2}},
    {"minIndex", lowest_index},
    {"maxIndex", highest_index},
    {"minVertGain", {2, 15, 1}},
    {"maxVertGain", {2, 16, 1}},
    {"maxDGainAE1", {2, 20, 2}},
    {"maxDGainAE2", {2, 22, 2}},
    {"IndexTH23", {2, 24, 1}},
    {"maxGain23", {2, 25, 1}},
    {"status", {2, 27, 1}},
    {"CurrentY", current_brightness},
    {"R12", {2, 29, 2}},
    {"Index", exposure_index},
    {"VirtGain", virtual_gain},
    {"DGainAE1", {2, 35, 2}},
    {"DGainAE2", {2, 37, 2}},
    {"R9", integration},
    {"rowTime", {2, 44, 2}},
    {"gainR12", {2, 46, 1}},
    {"R9_step", {2, 47, 2}},
};
constexpr named_variable size_group[] = {{"width", output_width},
                                         {"height", output_height},
                                         {"crop width", crop_width},
                                         {"crop height", crop_height}};

int print_exposure(tn_session *) {
    // Each get takes the lock for itself, so a slow console doesn't hold up the driver, and the
    // values may stem from different moments.
    for (const auto &[name, which] : exposure_group)
        std::fprintf(OS_THREAD_STDOUT_GET(), "%s %d\r\n", name, get(which));
    return 0;
}

int set_exposure(tn_session *session) {
    constexpr struct {
        variable which;
        int value;
        int seconds = 0; // it stays so; 0: until something else is set
    } steps[] = {{highest_index, 1},
                 {highest_index, 100},
                 {lowest_index, 100},
                 {lowest_index, 1},
                 {lowest_index, 100, 7}};
    int step = 0;
    // Steps count from 1; another number, or none, does nothing. Step 2 raises the highest index
    // to 100, one second in PAL, and step 5 holds the lowest index at 100 for seven seconds.
    if (std::sscanf(session->line, "%*s %d", &step) != 1 || step < 1 ||
        step > static_cast<int>(std::size(steps)))
        return 0;
    std::fprintf(OS_THREAD_STDOUT_GET(), "dmsd_exp %d\r\n", step);
    const auto &[which, value, seconds] = steps[step - 1];
    const int before = get(which);
    const auto use = [&which](int index) {
        // Keeps the refresh directly behind the value that it makes effective.
        const sensor_guard guard;
        set(which, index);
        set(sequencer_command, refresh);
    };
    use(value);
    if (seconds == 0) return 0;
    // The lock is free meanwhile, so other settings still reach the sensor; a lowest index set in
    // these seven seconds is replaced by the old one afterwards.
    OS_SLEEP(seconds * os_ticks_per_second());
    use(before);
    return 0;
}

int set_sequencer(tn_session *session) {
    unsigned sequence = 0;
    unsigned capture = 0;
    if (std::sscanf(session->line, "%*s %X %X", &sequence, &capture) != 2) {
        std::fprintf(OS_THREAD_STDOUT_GET(), "Sequence mode 0x%X\r\nCapture mode 0x%X\r\n",
                     get(sequencer_mode), get(capture_mode));
        return 0;
    }
    // Both modes go in before the two refreshes, in the order of apply_exposure, which writes its
    // own modes again when it next runs.
    const sensor_guard guard;
    set(sequencer_mode, static_cast<int>(sequence));
    set(capture_mode, static_cast<int>(capture));
    set(sequencer_command, refresh_mode);
    set(sequencer_command, refresh);
    return 0;
}

void print_group(const char *title, std::span<const named_variable> group) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    std::fprintf(out, "%s\r\n", title);
    // A silent sensor's -1 shows as FFFFFFFF, which no two-byte variable can hold.
    for (const auto &[name, which] : group)
        std::fprintf(out, "Var Add %02X Data %04X\r\n", which.offset, get(which));
}

// "DMSD_DVAR 5 PART OFFSET SIZE" reads a variable, with 6 and a value behind it sets one. 3 and 4
// show a group of them.
int use_variable(tn_session *session) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    int action = 0;
    int part = 0;
    int offset = 0;
    int size = 0;
    int value = 0;
    const int fields =
        std::sscanf(session->line, "%*s %d %d %d %d %d", &action, &part, &offset, &size, &value);
    if (action == 3) return print_group("Mode/Context Driver", size_group), 0;
    if (action == 4) return print_group("Auto Exposure Driver", exposure_group), 0;
    const bool writes = action == 6;
    // "5 2 6 1" reads the exposure target and "6 2 6 1 45" sets it to 45, all in decimal. With
    // fewer numbers, or another action, the picture sizes are shown instead.
    if (fields < (writes ? 5 : 4) || (action != 5 && !writes)) {
        std::fprintf(out, "hres %d\r\nvres %d\r\nhsize %d\r\nvsize %d\r\n", get(output_width),
                     get(output_height), get(crop_width), get(crop_height));
        return 0;
    }
    const variable which = {static_cast<std::uint8_t>(part), static_cast<std::uint8_t>(offset),
                            static_cast<std::uint8_t>(size)};
    // No refresh follows, so what is printed is the variable as stored, which need not be in
    // effect yet.
    if (writes) set(which, value);
    std::fprintf(out, "dvar %d\r\n", get(which));
    return 0;
}

int set_register(tn_session *session) {
    constexpr register_texts texts = {"Usage dmsd_reg <reg> [new_val]\n", "Reg %X is %X\n",
                                      "Setting reg %X to %X\n"};
    return register_command(*session, texts, read, write);
}

int control_register(tn_session *session) {
    std::fputs("Detected device Micron MT9D131\r\n", OS_THREAD_STDOUT_GET());
    return set_register(session);
}

int get_register(tn_session *session) {
    // Without a function to write, the command can only show.
    constexpr register_texts texts = {"", "Reg: %04X  Data: %04X\r\n", ""};
    return register_command(*session, texts, read, nullptr);
}

// What the registers hold is the sensor maker's business: the word keeps others from it.
char dump_word[41] = "WESTMORBECK";

int dump_registers(tn_session *session) {
    constexpr unsigned registers = 768;
    char word[19] = "";
    char path[41] = "";
    // The widths leave room for the closing zero in both buffers, and arguments that are missing
    // leave them empty.
    std::sscanf(session->line, "%*s %18s %40s", word, path);
    std::FILE *const console = OS_THREAD_STDOUT_GET();
    // An empty setting closes the command altogether; without this test a missing word would match
    // it. Upper and lower case count as the same.
    if (dump_word[0] == 0 || stricmp(word, dump_word) != 0) {
        std::fputs("Usage: dmsd_regs <password> [filename]\n", console);
        return 0;
    }
    std::FILE *const file = path[0] != 0 ? posix::fopen(path, "w") : nullptr;
    if (path[0] != 0 && file == nullptr) {
        std::fprintf(console, "Failed to open %s\n", path);
        return 0;
    }
    // 768 registers are pages 0 to 2 with 256 each; read selects the page every time.
    for (unsigned n = 0; n < registers; ++n)
        std::fprintf(file != nullptr ? file : console, "%3.3X %4.4X\n", n, read(n));
    // The console belongs to the thread and stays open.
    if (file != nullptr) std::fclose(file);
    return 0;
}

const sv_definition word_variable[] = {
    {"cam_regs_word", SV_STRING | SV_NO_ECHO, dump_word, sizeof dump_word, 1, nullptr,
     "The word with which DMSD_REGS shows the sensor's registers"}};

} // namespace

void add_commands() {
    sv_register(SV_SYSTEM, word_variable);
    // The name has to be that of the command added below, so renaming it means changing both
    // lines.
    tn_cmd_takes_secrets("DMSD_REGS");
    tn_cmd_add("DMSD_CTRL", control_register, "<reg> [new val]\r\n");
    tn_cmd_add("DMSD_AE", print_exposure, "Dump ae driver vars\r\n");
    tn_cmd_add("DMSD_EXP", set_exposure, "Dump ae driver vars\r\n");
    tn_cmd_add("DMSD_SEQ", set_sequencer, "Set sequence driver mode & capmode\r\n");
    tn_cmd_add("DMSD_REGS", dump_registers, "<password> [filename]\r\n");
    tn_cmd_add("DMSD_SET", set_register, "Set register value\r\n");
    tn_cmd_add("DMSD_GET", get_register, "Get register value\r\n");
    tn_cmd_add("DMSD_DVAR", use_variable, "Driver vars\r\n");
}

} // namespace mt9d131
