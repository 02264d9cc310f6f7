#include "basic/devices/devices.h"
#include "basic/printing/printing.h"
#include "basic/testing/evaluated.h"
#include "tests/support/printed.h"

#include <gtest/gtest.h>

namespace {

// What the statement writes to device 3.
std::string written(bas_flow (*statement)(bas_statement_run &run), const std::string &items,
                    int width = 128) {
    bas_device &device = *bas_device_find(3);
    std::string error;
    const std::string text = printed([&](std::FILE *stream) {
        device = {};
        device.mode = BAS_DEVICE_OUTPUT;
        device.line.width = width;
        device.stream = {stream, [](std::FILE *) {}};
        error = after(statement, ("#3, " + items).c_str());
        device = {};
    });
    return text + error;
}

TEST(Printing, WritesItemsAsTold) {
    for (const example &each : std::initializer_list<example>{
             {"", "\n"},
             {"1.5; 2; -51.5", " 1.5 2 -51.5\n"},
             {"1/3.0; 1D0/3", " 0.333333 0.3333333\n"},
             {"0.1; 1E-9; 123456789", " 0.1 0 123456789\n"},
             {"\"a\";\"b\";", "ab"},
             {"\"a\",\"b\"", "a            b\n"},
             {"\"a\";TAB(20);\"b\"", "a                  b\n"},
             {"\"abcdef\";TAB(3);\"b\"", "abcdef\n  b\n"},
             {"\"<a href='x'>\"", "<a href=\"x\">\n"},
             {"\"a\"; 1/0", "aDivide by 0."},
             {"USING \"###.##\"; 3.14159", "  3.14\n"},
             {"USING \"### !\"; 5, \"xyz\"; 7", "005          x 7\n"},
             {"USING \"\\  \\\"; \"xyz\"", "xy\n"},
             {"USING \"##\"; \"xyz\"", "Type mismatch in PRINT USING"},
             {"USING 5", "Failed to find format string after PRINT USING"},
         })
        EXPECT_EQ(written(bas_print, each.text), each.result) << each.text;
    EXPECT_EQ(written(bas_write, "\"it's\", 5, 1.5"), "\"it's\", 5, 1.5\n");
}

TEST(Printing, FillsLinesOfAnyWidth) {
    EXPECT_EQ(written(bas_print, "\"abcdefghijkl\"", 10), "abcdefghi\njkl\n");
    EXPECT_EQ(written(bas_print, "1,2,3", 20), " 1            2    \n              3\n");
    // Columns that a line doesn't have.
    EXPECT_EQ(written(bas_print, "\"a\",\"b\";TAB(200);\"c\"", 5), "a   \nb   \nc\n");
    EXPECT_EQ(written(bas_print, "\"ab\",TAB(9)", 1), "\na\nb\n\n");
}

TEST(Printing, OutlivesALostDevice) {
    var_free_globals();
    EXPECT_EQ(after(bas_print, "#5, 1"), "stopped at 1"); // the rest of the line is skipped
    EXPECT_EQ(evaluated("DEVERR"), "5 %");
    EXPECT_EQ(after(bas_print, "#32, 1"),
              "in bas_print(): Requested device number is out of range.");

    bas_device_find(4)->mode = BAS_DEVICE_OUTPUT;
    bas_device_find(4)->stream = {std::fopen("/dev/full", "w"), std::fclose};
    EXPECT_EQ(after(bas_print, "#4, 1"), "");
    EXPECT_EQ(evaluated("DEVERR"), "4 %");
    *bas_device_find(4) = {};
}

} // namespace
