// Whole scripts, with the program's headers.
#include "qnc/library/headers.h"
#include "qnc/run/run.h"
#include "qnc/source/source.h"
#include "tests/support/in_task.h"
#include "tests/support/printed.h"

#include <string>

#include <gtest/gtest.h>

namespace {

// What it prints; behind it the error, if any.
std::string run(const std::string &main) {
    // The headers' text goes in front of each script, so that the cases need no includes of their
    // own.
    std::string text;
    for (const char *name : {"stdio.h", "stdlib.h", "string.h", "ctype.h", "math.h", "time.h",
                             "setjmp.h", "fcntl.h", "unit.h"})
        text += qnc_header(name);
    const std::string shown = printed([&](std::FILE *stream) {
        in_task([&] {
            OS_THREAD_STDOUT_SET(stream);
            qnc_program program;
            try {
                qnc_scan_script(program, "test.c", text + main + "\n");
                const qnc_outcome outcome = qnc_execute(program, {});
                // Thrown on, so that errors from reading the script and from running it are
                // printed in the same place.
                if (outcome.fault) throw *outcome.fault;
            } catch (const qnc_fault &fault) {
                std::fprintf(stream, " error %d in %d", fault.number, fault.place.line);
            }
            // After the catch, so the thread lets go of the stream whether the script failed or
            // not.
            OS_THREAD_STDOUT_SET(nullptr);
        });
    });
    return shown;
}

// A time of 86400 is 2 January 1970. Adding 30 makes the day 32, which mktime turns into 1
// February: month 1, day 1, and 31 days of 86400 seconds are 2678400. The month and day are
// printed from the same call, so this also needs arguments to be evaluated from left to right. In
// the last case 5 is binary 101, which sets coils 0 and 2, and a register must hold 40000 without
// turning negative.
TEST(Scripts, UseTheHeaders) {
    const struct {
        const char *text, *shown;
    } cases[] = {
        {R"(int main(void) {
            time_t t = 86400;
            struct tm *now = gmtime(&t);
            struct tm copy;
            gmtime_r(&t, &copy);
            copy.tm_mday += 30;
            printf("%d %d ", now->tm_year + 1900, gmtime(&t)->tm_mday);
            printf("%ld %d-%d %s", mktime(&copy), copy.tm_mon, copy.tm_mday, asctime(now));
            return 0; })",
         "1970 2 2678400 1-1 Fri Jan  2 00:00:00 1970\n"},
        {R"(int main(void) {
            FILE *f = fopen("/nowhere/a.txt", "r");
            if (f == NULL) fprintf(stdout, "none %d", EOF);
            return 0; })",
         "none -1"},
        {R"(jmp_buf env;
            void leave(void) { longjmp(env, 3); }
            int main(void) {
                int way = setjmp(env);
                if (way == 0) leave();
                printf("%d %.3f", way, atan2(1.0, 1.0) * 4 / M_PI);
                return 0; })",
         "3 1.000"},
        {R"(int main(void) {
            struct modbus_mapping *map = modbus_mapping_new(8, 0, 2, 0);
            struct ffblk found;
            map->tab_holding_registers[1] = 40000;
            set_bits_from_byte(map->tab_coil_status, 0, 5);
            printf("%d %d %d %d", map->nb_coil_status, map->tab_holding_registers[1],
                   map->tab_coil_status[2], get_byte_from_bits(map->tab_coil_status, 0, 8));
            printf(" %d %d", sizeof(struct ffblk), findfirst("/nowhere/*", &found, FA_DIREC));
            return 0; })",
         "8 40000 1 5 80 -1"},
    };
    // The script's text is shown with a failure, since the cases have no names.
    for (const auto &each : cases) EXPECT_EQ(run(each.text), each.shown) << each.text;
}

} // namespace
