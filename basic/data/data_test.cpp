#include "basic/data/data.h"
#include "basic/devices/devices.h"
#include "basic/lines/program.h"
#include "basic/testing/evaluated.h"

#include <gtest/gtest.h>

namespace {

class Data : public testing::Test {
  protected:
    void SetUp() override {
        lines_clear();
        var_free_globals();
    }
    void TearDown() override { lines_clear(); }

    // The device 2 reads this text.
    static void give(const char *text, int mode = BAS_DEVICE_INPUT) {
        std::FILE *const stream = std::tmpfile();
        std::fputs(text, stream);
        std::rewind(stream);
        bas_device &device = *bas_device_find(2) = {};
        device.mode = mode;
        device.stream = {stream, std::fclose};
        device.gathered = mode == BAS_DEVICE_BUFFERED ? text : "";
    }
};

TEST_F(Data, IsReadInACircle) {
    EXPECT_EQ(after(bas_read, " A"), "Out of data");
    for (const char *line : {"10 DATA \"a, b\" , C, 12:30", "20 PRINT \"", "30 data 7.9"})
        line_add(line);
    EXPECT_EQ(after(bas_read, " A$, B$, C$"), "");
    EXPECT_EQ(evaluated("A$+\"|\"+B$+\"|\"+C$"), "a, b|C|12:30 $");
    EXPECT_EQ(after(bas_read, " A, A$"), "");
    EXPECT_EQ(evaluated("STR$(A)+A$"), "7a, b $");

    EXPECT_EQ(after(bas_restore, "30"), "");
    line_add("30"); // gone before it is read
    EXPECT_EQ(after(bas_read, " A!, A$"), "");
    EXPECT_EQ(evaluated("STR$(A!)+A$"), "7.9a, b $");

    EXPECT_EQ(after(bas_restore, "20"), "at line 10: Line 20 is not a DATA statement.");
    EXPECT_EQ(after(bas_restore, "25"), "at line 10: Can't find line number for RESTORE.");
    line_add("10 DATA");
    EXPECT_EQ(after(bas_restore, ""), "");
    EXPECT_EQ(after(bas_read, " A"), "Out of data");
}

TEST_F(Data, ComesFromDevices) {
    give("\"a, b\",5 1.5\n7");
    EXPECT_EQ(after(bas_input, "#2, A$, A, A!"), "");
    EXPECT_EQ(evaluated("A$+STR$(A)+STR$(A!)"), "a, b51.5 $");
    EXPECT_EQ(after(bas_input, "#2, A"), "");
    EXPECT_EQ(evaluated("A"), "7 %");
    EXPECT_EQ(after(bas_input, "#2, A"), "Out of data");
    give("x");
    EXPECT_EQ(after(bas_input, "#2, A$"), "in bas_xinp(): expected quotation mark");
    give("one\r\ntwo");
    EXPECT_EQ(after(bas_line_input, " INPUT #2, A$"), "");
    EXPECT_EQ(after(bas_line_input, " INPUT #2, B$"), "");
    EXPECT_EQ(evaluated("A$+B$"), "onetwo $");
    EXPECT_EQ(after(bas_line_input, " INPUT #2, A"), "in bas_line(): String variable required");
    EXPECT_EQ(after(bas_line_input, " OUTPUT A$"), "Syntax error");
    EXPECT_EQ(after(bas_input, "#3, A"), "in bas_input(): Requested device number is not open.");

    // Gathered bytes come as they are, as many as a text holds.
    give(std::string(300, 'x').c_str(), BAS_DEVICE_BUFFERED);
    EXPECT_EQ(after(bas_line_input, " INPUT #2, A$"), "");
    EXPECT_EQ(after(bas_line_input, " INPUT #2, B$"), "");
    EXPECT_EQ(evaluated("LEN(A$)*1000+LEN(B$)"), "255045 %");
    *bas_device_find(2) = {};
}

} // namespace
