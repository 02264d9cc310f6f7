// Statements of devices, files and the unit, each in a line of its own.
#include "basic/devices/devices.h"

#include "analytics/settings/settings.h"
#include "basic/statements/statements.h"
#include "basic/testing/evaluated.h"
#include "runtime/timers/timers.h"
#include "sysvars/clock/clock.h"

#include <gtest/gtest.h>

namespace {

// Most rows are refused while their arguments are read. Two show that a path is rewritten before
// it is checked: backslashes have become slashes in the text about users, and "\FORM/7" is told as
// "/tool/form/7". LEN=-5 is read without complaint and refused only by the check of the finished
// request.
TEST(Devices, RefuseWhatMakesNoSense) {
    const struct {
        bas_flow (*statement)(bas_statement_run &run);
        const char *arguments, *refusal;
    } cases[] = {
        {bas_open, "\"x\" AS 32", "in bas_open(): Requested device number is out of range."},
        {bas_open, "\"x\" AS -1", "in bas_open(): Requested device number is out of range."},
        {bas_open, "\"x\" FOR READING AS 1", "in bas_open(): Invalid device i/o mode specified"},
        {bas_open, "\"x\" FOR INPUT", "in bas_open(): expected AS statement"},
        {bas_open, "\"x\" AS #1 LEN 5", "Failed to find equals sign after LEN element"},
        {bas_open, "\"x\" AS #1 LEN=-5", "Value is out of range"},
        {bas_open, "\"x\" AS #1 FAIL=77", "Line number 77 not found"},
        {bas_open, "\"/nvd0\\etc\\users\" AS 1", "illegal access to device </nvd0/etc/users>"},
        {bas_open, "\"\\FORM/7\" FOR OUTPUT AS 1",
         "Attempted to open device </tool/form/7> - illegal socket"},
        {bas_open, "\"X\", #1, \"name\"", "in bas_open(): invalid mode"},
        {bas_close, "#3", "in bas_close(): Requested device number is not in use."},
        {bas_get, "#3", "in bas_get(): Requested device number is not in use."},
        {bas_field, "99, 5 AS A$", "in bas_field(): Requested device number is not in use."},
        {bas_chdir, "\"/hdd0/etc\"", "illegal access to device </HDD0/ETC>"},
        {bas_name, "\"/hdd0/etc/users.txt\" AS \"/hdd0/x\"",
         "illegal access to device </HDD0/ETC/USERS.TXT>"},
        {bas_cammode, "1, 17", "in bas_cammode(): Requested channel number is out if range."},
        {bas_vmdwait, "1", "Syntax error"},
        {bas_dset, "31, 2, 27", "Value is out of range"},
    };
    for (const auto &each : cases)
        EXPECT_EQ(after(each.statement, each.arguments), each.refusal) << each.arguments;
}

TEST(Devices, AnalyticsPauseAtOneCameraOrAtAll) {
    // 0 pauses every camera, and "2, 0" then takes camera 2 out again, while 1 and 3 stay paused.
    EXPECT_EQ(after(bas_vapause, "0"), "");
    EXPECT_EQ(after(bas_vapause, "2, 0"), "");
    EXPECT_TRUE(va_is_paused(1) && !va_is_paused(2) && va_is_paused(3));
}

TEST(Devices, BitsCountFrom1) {
    EXPECT_EQ(after(bas_bset, "B%, 32"), "");
    EXPECT_EQ(after(bas_bset, "B%, 1"), "");
    // Bit 32 is the sign: -2147483648 with bit 1 set is -2147483647.
    EXPECT_EQ(evaluated("B%"), "-2147483647 %");
    EXPECT_EQ(evaluated("BTEST(B%, 32)"), "1 %");
    EXPECT_EQ(after(bas_bclr, "B%, 32"), "");
    EXPECT_EQ(evaluated("B%"), "1 %");
    EXPECT_EQ(after(bas_bclr, "B%, 33"), "in bas_bclr(): bit number 33 out of range");
}

TEST(Devices, FieldsKeepTheirLength) {
    var_set_str("N$", "abcde");
    // RSET covers the last two characters only, and LSET cuts what is longer than the five that
    // are there.
    EXPECT_EQ(after(bas_rset, "N$ = \"12\""), "");
    EXPECT_EQ(evaluated("N$"), "abc12 $");
    EXPECT_EQ(after(bas_lset, "N$ = \"1234567\""), "");
    EXPECT_EQ(evaluated("N$"), "12345 $");
}

TEST(Devices, FieldsPartTheRecord) {
    bas_device &file = *bas_device_find(1);
    file.mode = BAS_DEVICE_RANDOM;
    // FIELD demands a device with a stream, though it never reads from it.
    file.stream = {std::tmpfile(), std::fclose};
    file.record = std::make_shared<bas_record>("0123456789");
    EXPECT_EQ(after(bas_dim, "F$(5)"), "");
    evaluated("F$(4)=STRING$(200,\"x\")", true);
    // 4 and 6 use up all ten bytes of the record. LSET then changes bytes 4 and 5 through F$(3),
    // and the rest of that field stays.
    EXPECT_EQ(after(bas_field, "#1, 4 AS F$(2), 6 AS F$(3)"), "");
    EXPECT_EQ(evaluated("F$(2)+\"|\"+F$(3)"), "0123|456789 $");
    EXPECT_EQ(after(bas_lset, "F$(3)=\"ab\""), "");
    EXPECT_EQ(after(bas_rset, "F$(4)=STRING$(200,\"y\")"), ""); // is no field
    EXPECT_EQ(file.record->bytes, "0123ab6789");
    // 4 + 7 is one byte more than the record has.
    EXPECT_EQ(after(bas_field, "#1, 4 AS F$(2), 7 AS F$(3)"),
              "in bas_field(): record length exceeded");
    // The table outlives the test: this closes the temporary file and frees number 1.
    file = {};
}

TEST(Devices, TheClockIsToldAndSet) {
    timer_init();
    clock_zone_init();
    EXPECT_EQ(after(bas_setzone, "3600, \"CET\""), "");
    // 23:30 on 29 February in UTC is 00:30 on 1 March with the hour of the zone.
    EXPECT_EQ(after(bas_tset, "951867000"), ""); // the end of a leap day, UTC
    EXPECT_EQ(evaluated("DATE$"), "01-03-2000 $");
    EXPECT_EQ(evaluated("TIME$"), "00:30:00 $");
    EXPECT_EQ(evaluated("DAY"), "5 %"); // a Wednesday
    // The zone isn't added here: a day after the epoch is told as midnight, not as one o'clock.
    EXPECT_EQ(evaluated("TIMESTR$(86400)"), "00:00:00 on 02-01-1970 $");
    // The date is set in UTC, where it is still 23:30, so that the local clock shows 00:30 on the
    // 3rd. TSET counts in UTC too: 12:00 is told as 13:00.
    EXPECT_EQ(after(bas_dset, "2, 1, 27"), "");
    EXPECT_EQ(evaluated("DATE$"), "03-01-2027 $");
    EXPECT_EQ(after(bas_tset, "12, 0"), "");
    EXPECT_EQ(evaluated("TIME$"), "13:00:00 $");
}

} // namespace
