#include "capture/compress/rates.h"

#include <cmath>

#include <gtest/gtest.h>

namespace {

// Bytes of a picture at a quantiser, as encoders behave: half as many for every six steps.
int coded_size(int quantiser, bool is_key, double detail) {
    return static_cast<int>(detail * (is_key ? 60'000 : 9'000) * std::exp2((15 - quantiser) / 6.0));
}

template <typename rate_control>
double bytes_against_target(rate_control rate, int gov_length, double detail) {
    constexpr int settle = 30;
    constexpr int measured = 30;
    const schedule_picture wanted{.target = 1'000'000, .interval = 40};
    double bytes = 0;
    for (int gov = 0; gov < settle + measured; ++gov) {
        for (int n = 0; n < gov_length; ++n) {
            rate.before(wanted);
            const int size = coded_size(n == 0 ? rate.first : rate.second, n == 0, detail);
            rate.after(wanted, size, n == 0, gov_length);
            if (gov >= settle) bytes += size;
        }
    }
    return bytes / (measured * gov_length * 0.040 * wanted.target / 8);
}

TEST(Rates, H264ComesToItsTarget) {
    for (const int gov_length : {1, 2, 25})
        for (const double detail : {0.3, 1.0, 3.0})
            EXPECT_NEAR(bytes_against_target(h264_rate(), gov_length, detail), 1, 0.15)
                << gov_length << " " << detail;
}

TEST(Rates, APictureAMinuteHasItsShare) {
    rate_account account;
    account.expect({.target = 1'003'616, .interval = 60'000});
    EXPECT_EQ(account.target, 60 * 1'000'000 / 8);
}

TEST(Rates, FixedQualitiesStay) {
    h264_rate h264;
    mp4_rate mp4;
    const schedule_picture wanted{.target = 1, .quality = 16, .interval = 40};
    for (int n = 0; n < 10; ++n) {
        h264.before(wanted);
        h264.after(wanted, 100'000, true, 1);
        mp4.before(wanted);
        mp4.after(wanted, 100'000, true, 1);
    }
    EXPECT_EQ(h264.first, 25);
    EXPECT_EQ(mp4.second, 16);
}

} // namespace
