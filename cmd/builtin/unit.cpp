// What the console tells about the unit itself.
#include "cmd/builtin/commands.h"

#include "board/hwconfig/hwconfig.h"
#include "cmd/filecmd/filecmd.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/clock/clock.h"
#include "sysvars/core/core.h"
#include "sysvars/pipedev/pipedev.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"

#include <array>
#include <cstdlib>

namespace {

// Where a debugger can stop the unit at an operator's wish.
[[gnu::noinline]] void user_break(unsigned long address) {
    // No instruction is written here. Taking the address as an input and declaring memory as
    // touched keeps the compiler from dropping the call or the value, and noinline keeps a
    // function to stop in.
    asm volatile("" : : "r"(address) : "memory");
}

// Nothing for a variable that this unit hasn't got.
void print_variable(std::FILE *output, const char *what, const char *name) {
    // Starts as all zeros, so an unknown variable leaves an empty text. A variable that exists but
    // is empty is passed over in the same way.
    std::array<char, 80> value{};
    if (find_sysvar(name) != nullptr) sv_sysvar_value(name, value.data(), value.size());
    if (value[0] != '\0') std::fprintf(output, "%s version %s\r\n", what, value.data());
}

} // namespace

void break_here(std::FILE *output) {
    std::array<char, 20> text{};
    if (tn_prompt_line("Break address ", text.data(), text.size()) != 0) return;
    // Base 16 takes "1F" and "0x1F" alike, both as 31. Text without a leading hexadecimal number
    // gives 0, and the break is made with that.
    const unsigned long address = std::strtoul(text.data(), nullptr, 16);
    std::fprintf(output, "User Break 0x%lX\n", address);
    user_break(address);
}

void print_version(std::FILE *output) {
    std::fprintf(output, "%s, Application version %s\r\n", hw_config.display_name.c_str(),
                 hw_config.version.c_str());
    print_variable(output, "Bootloader", "boot_sw_version");
    print_variable(output, "Codec", "codec_version");
    print_variable(output, "Framestore", "framestore_version");
    print_variable(output, "Webpage", "webpage_version");
}

void print_running_time(std::FILE *output) {
    // Whole minutes, with leftover seconds dropped. 93,784 seconds make 1563 minutes: 1563 / 1440
    // is 1 day, 1563 / 60 % 24 is 2 hours and 1563 % 60 is 3 minutes.
    const std::uint32_t minutes = safe_config.total_secs / 60;
    std::fprintf(output, "Total elapsed runtime %u days, %u hours, %u minutes\r\n",
                 minutes / (24 * 60), minutes / 60 % 24, minutes % 60);
}

void clear_running_time(std::FILE *output) {
    // Any answer but a yes leaves the counter alone and prints nothing more.
    if (!tn_confirm("Reset total runtime counter?")) return;
    clock_clear_running_time();
    std::fprintf(output, "\r\nRuntime reset.\r\n\n");
}

void print_pipes(std::FILE *) {
    pipe_list_print();
}

// ---------------------------------------------------------------- cards, which this board lacks

void print_board(std::FILE *output) {
    std::fprintf(output, "Host board : %s, %d cameras\r\nNo expansion boards\r\n",
                 hw_config.display_name.c_str(), hw_config.camera_inputs);
}

void print_card(std::FILE *output) {
    std::array<char, 20> slot{};
    if (tn_prompt_line("Select a PCMCIA slot (A - J) ", slot.data(), slot.size()) != 0) return;
    // Only the first character counts: "b7" means slot B. An empty answer gives the null
    // character, which lies below 'A' and is turned down as illegal.
    const char letter = str_upper_copy(slot.data())[0];
    if (letter < 'A' || letter > 'J')
        std::fprintf(output, "Illegal socket - select A to J\r\n");
    else
        std::fprintf(output, "No card in slot %c\r\n", letter);
}

void print_card_functions(std::FILE *output) {
    std::fprintf(output, "No PCMCIA cards\r\n");
}

// ---------------------------------------------------------------- with arguments

int convert_mask(tn_session *session) {
    // The text is turned into a 64-bit mask and back again, so the output shows what the parser
    // made of the input, not the input itself.
    const auto words = split_words(session->line);
    if (words.size() < 2)
        tn_printf("USAGE: mask <string>\r\n");
    else
        tn_printf("Input %s, output %s\r\n", words[1].c_str(),
                  mask64_to_list_string(list_string_to_mask64(words[1])).c_str());
    return 0;
}

namespace {

// What the operator may do with a port that a service works with.
unsigned directions_of(std::uint32_t usage) {
    // An empty set means that the console must keep off the port altogether. Unused and general
    // ports are open both ways. Any usage not listed here, a new one included, falls to the
    // default: the operator may watch but not type.
    switch (usage) {
    case SERIAL_DEBUG:
    case SERIAL_PPP: return 0;
    case SERIAL_DISABLED:
    case SERIAL_GENERAL: return SERIAL_INPUT | SERIAL_OUTPUT;
    default: return SERIAL_INPUT;
    }
}

} // namespace

int connect_serial_port(tn_session *session) {
    const auto words = split_words(session->line);
    if (words.size() < 2) {
        tn_printf("Please specify a serial port (eg com1)\r\n");
        return 0;
    }
    const std::string &name = words[1];
    // Only the first three letters are compared, in either case, so "com2" will do.
    if (strnicmp(name, "COM", 3) != 0) {
        tn_printf("Please specify the port by COM name eg COM1\r\n");
        return 0;
    }
    // Operators count from 1 and the serial functions from 0, hence the "- 1" in the calls below:
    // COM1 is port 0. "COM" without digits gives 0 and so port -1, which ser_is_usable has to turn
    // down.
    const int number = std::atoi(name.c_str() + 3);
    if (!ser_is_usable(number - 1)) {
        tn_printf("Illegal port specified %s/%d\r\n", name.c_str(), number);
        return 0;
    }
    const std::uint32_t usage = ser_usage(number - 1);
    const unsigned directions = directions_of(usage);
    if (directions == 0) {
        tn_printf("Serial IO not allowed on %s type serial port\r\n", ser_usage_name(usage));
        return 0;
    }
    // Said before the console is connected, so that an operator whose typing has no effect knows
    // why.
    if (directions == SERIAL_INPUT)
        tn_printf("Serial READ only allowed on %s type serial port\r\n", ser_usage_name(usage));
    // The directions go along with the port, which is how the limits chosen above reach the
    // connection.
    ser_connect_console(number - 1, directions);
    return 0;
}
