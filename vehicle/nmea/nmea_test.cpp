/*
 * Feeds cut bytes, sound sentences and broken ones to the NMEA code and compares what comes out.
 * The first test covers the joining of bytes into lines; the others hand complete lines straight
 * to the readers. Where with_checksum supplies the checksum, a refusal comes from the fields
 * alone.
 */
#include "vehicle/nmea/nmea.h"

#include "runtime/bytes/bytes.h"
#include "tests/support/nmea.h"

#include <gtest/gtest.h>

namespace {

TEST(Nmea, LinesWereCutAnywhere) {
    nmea_lines lines;
    std::string text;
    const auto note = [&text](std::string_view line) { text += std::string(line) + "|"; };
    // "X*6" waits for the line's end, as it doesn't begin with '$'. "$GPA*41" is given at its last
    // digit, with no end behind it, and a new '$' ends "noise" and "$half".
    for (const char *const piece :
         {"X*6", "\r\n\n$GP", "A*4", "1$B*42", "noise", "$half$C*43\r", "\n"})
        lines.add(piece, note);
    EXPECT_EQ(text, "X*6|$GPA*41|$B*42|noise|$half|$C*43|");
    text.clear();
    // With no line end, three lines of 255 are given and 235 characters stay held.
    lines.add(std::string(1000, 'x'), note);
    EXPECT_EQ(text.find('|'), nmea_lines::longest);
}

TEST(Nmea, PositionAndTime) {
    const auto read =
        nmea_read_rmc("$GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4,230394,003.1,W*6A");
    ASSERT_TRUE(read);
    // 4807.038 is 48 + 7.038 / 60 degrees, or 48 * 60 + 7.038 minutes. The sign comes from the
    // letter passed here, not from the sentence's own.
    EXPECT_NEAR(gps_nmea_to_degrees(read->latitude, 'n'), 48.1173, 0.00001);
    EXPECT_NEAR(gps_nmea_to_degrees(read->longitude, 'W'), -11.51667, 0.00001);
    EXPECT_NEAR(gps_nmea_to_minutes(read->latitude, 'S'), -2887.038, 0.001);
    EXPECT_EQ(read->speed, 22.4F);
    // Four bytes a field: the status is the second, at 4, and the date the ninth, at 32.
    const auto stored = gps_rmc_store(*read);
    EXPECT_EQ(bytes::load_le32(&stored[4]), std::uint32_t{'A'});
    EXPECT_EQ(bytes::load_le32(&stored[32]), 230394U);

    // The first of January 2027, 1.25 s after midnight, at the outermost longitude that is still
    // read.
    const auto now =
        nmea_read_rmc(with_checksum("GNRMC,000001.25,A,0000.000,S,18000.000,W,,,010127,,,A"));
    ASSERT_TRUE(now);
    EXPECT_EQ(now->time_ms, 1'798'761'601'250);
    EXPECT_FALSE(now->speed || now->course); // it stands
    EXPECT_TRUE(now->has_position);
}

TEST(Nmea, WhatCantBeIsRefused) {
    // Empty fields pass with status 'V' but not with 'A', which needs a position. The refused ones
    // each break one thing, such as 77 minutes or 91 degrees.
    const struct {
        const char *sentence;
        bool is_read;
    } cases[] = {
        {"GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4,230394,003.1,W", true},
        {"GPRMC,123519,V,,,,,,,230394,,", true},
        {"GPRMC, , , , , , , , , , , ", true},
        {"GPRMC,123519,A,,,,,,,230394,,", false},
        {"GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4,230394", false},
        {"GPRMC,123519,A,nan,N,01131.000,E,022.4,084.4,230394,003.1,W", false},
        {"GPRMC,123519,A,4807.038,N,1e30,E,022.4,084.4,230394,003.1,W", false},
        {"GPRMC,123519,A,4807.038,N,01131.000,E,-1,084.4,230394,003.1,W", false},
        {"GPRMC,123519,A,4807.038,N,01131.000,E,022.4,999,230394,003.1,W", false},
        {"GPRMC,123519,A,4877.038,N,01131.000,E,022.4,084.4,230394,003.1,W", false},
        {"GPRMC,123519,A,9100.000,N,01131.000,E,022.4,084.4,230394,003.1,W", false},
        {"GPRMC,123519,A,4807.038,X,01131.000,E,022.4,084.4,230394,003.1,W", false},
        {"GPRMC,123519,A,4807.038x,N,01131.000,E,022.4,084.4,230394,003.1,W", false},
    };
    for (const auto &each : cases)
        EXPECT_EQ(nmea_read_rmc(with_checksum(each.sentence)).has_value(), each.is_read)
            << each.sentence;
    for (const char *const line :
         {"$GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4,230394,003.1,W*6B",
          "$GPRMC,,,,,,,,,,,", "*", "$*00", "$GPRMC*", ""})
        EXPECT_FALSE(nmea_read_rmc(line)) << line;
    // No such day or month: the sentence is still read, and just its time is missing.
    for (const char *const date : {"310227,", "000127,", "011327,"})
        EXPECT_FALSE(nmea_read_rmc(with_checksum("GPRMC,123519,V,,,,,,," + std::string(date) + ","))
                         ->time_ms)
            << date;
}

TEST(Nmea, OtherSentences) {
    const auto course = nmea_read_vtg(with_checksum("GPVTG,054.7,T,,M,005.5,N,010.2,K"));
    ASSERT_TRUE(course);
    EXPECT_EQ(course->km_per_hour, 10.2F);
    EXPECT_FALSE(course->magnetic_track);
    EXPECT_EQ(nmea_read_gga(
                  with_checksum("GNGGA,123519,4807.038,N,01131.000,E,1,08,0.9,545.4,M,46.9,M,,")),
              8U);
    EXPECT_EQ(nmea_read_rmt(with_checksum("PGRMT,GPS 15\x01,P,P,R,R,P,,38,R")), "GPS 15 ");
    EXPECT_TRUE(nmea_check_gsa(with_checksum("GPGSA,A,3,04,05,,09,12,,,24,,,,,2.5,1.3,2.1")));
    // The right checksum would be 4A.
    EXPECT_FALSE(nmea_check_gsv("$GPGSV,3,1,11,03,03,111,00*00"));
}

} // namespace
