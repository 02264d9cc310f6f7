#include "capture/compress/ring.h"
#include "tests/support/in_task.h"

#include <cstring>
#include <deque>
#include <random>
#include <vector>

#include <gtest/gtest.h>

namespace {

constexpr std::size_t ring_size = 64 * 100;

TEST(CodedRing, PicturesKeepTheirBytesUntilTheyAreReleased) {
    coded_ring ring;
    ASSERT_TRUE(ring.create(ring_size));
    struct kept {
        std::byte *place;
        std::vector<std::byte> copy;
    };
    std::deque<kept> all;
    std::minstd_rand random(1);
    int refused = 0;
    for (int n = 0; n < 400; ++n) {
        const std::size_t room = 1 + random() % 2500;
        std::byte *place = nullptr;
        in_task([&] { place = ring.reserve(room); });
        if (place == nullptr) {
            ++refused;
            ASSERT_FALSE(all.empty()) << "an empty ring has room for every picture";
            kernel::advance(1100);
        } else if (random() % 8 != 0) { // the others couldn't be coded
            const std::vector<std::byte> bytes(1 + random() % room, static_cast<std::byte>(n));
            std::ranges::copy(bytes, place);
            ring.keep(place, bytes.size());
            all.push_back({place, bytes});
        }
        while (!all.empty() && (place == nullptr || random() % 3 == 0)) {
            const auto &[oldest, copy] = all.front();
            ASSERT_EQ(std::memcmp(oldest, copy.data(), copy.size()), 0) << n;
            ring.release(oldest, copy.size());
            place = oldest;
            all.pop_front();
        }
    }
    EXPECT_GT(refused, 3);
    while (!all.empty()) {
        ring.release(all.front().place, all.front().copy.size());
        all.pop_front();
    }
    in_task([&] { EXPECT_NE(ring.reserve(ring_size - 64), nullptr) << "all of it is free again"; });

    int fitting = 0;
    const auto keep_one = [&] {
        constexpr std::size_t tenth = ring_size / 10;
        std::byte *const place = ring.reserve(tenth);
        if (place == nullptr) return;
        ring.keep(place, tenth);
        ++fitting;
    };
    for (int n = 0; n < 12; ++n) {
        in_task(keep_one);
        kernel::advance(1100);
    }
    EXPECT_EQ(fitting, 9) << "a full ring isn't taken for an empty one";
}

} // namespace
