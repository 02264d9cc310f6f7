// How well the pictures of a stream are coded, so that it keeps to its target. A stream's quality
// moves once in a group of pictures (GOV), which a key picture begins.
#pragma once

#include "capture/requests/imgrequest.h"

#include <cstdint>

// Bytes since the last key picture, and what they should have been.
struct rate_account {
    std::int64_t bytes = 0;
    std::int64_t target = 0;

    void expect(const schedule_picture &wanted);
    // Whether a whole group is over with this key picture.
    bool is_group(int size, int gov_length) const { return gov_length == 1 || bytes > size; }
};

// Quantisers of key pictures and of all others.
struct h264_rate {
    rate_account account;
    int first = 15;
    int second = 18;

    void before(const schedule_picture &wanted);
    void after(const schedule_picture &wanted, int size, bool is_key, int gov_length);
};

struct mp4_rate {
    rate_account account;
    std::int64_t ratio = 5; // of key pictures to others, at the same quantiser
    int first = 4;
    int second = 8;

    void before(const schedule_picture &wanted);
    void after(const schedule_picture &wanted, int size, bool is_key, int gov_length);
};
