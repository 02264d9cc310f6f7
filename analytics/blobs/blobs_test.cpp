/*
 * Checks labelling with small drawn pictures, and merging against a plain version that compares
 * boxes one by one. Both turn their boxes into one string, so the order of the boxes counts as
 * well as their corners, and a failure shows them all.
 */
#include "analytics/blobs/blobs.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <string>

namespace {

std::string text(const std::vector<object_box> &boxes) {
    std::string all;
    for (const object_box &each : boxes)
        all += std::to_string(each.x1) + "," + std::to_string(each.y1) + "-" +
               std::to_string(each.x2) + "," + std::to_string(each.y2) + " ";
    return all;
}

// A space is an empty pixel, anything else is set. The picture needs at least one line, and its
// lines must be equally long, as the first one gives the width.
std::string find(const std::vector<std::string> &picture) {
    const int width = static_cast<int>(picture[0].size());
    std::vector<std::uint8_t> map;
    for (const std::string &line : picture)
        for (const char pixel : line) map.push_back(pixel == ' ' ? 0 : 255);
    const int height = static_cast<int>(picture.size());
    return text(blobs::label(map, width, height));
}

TEST(Blobs, WhatHangsTogetherIsOneBox) {
    EXPECT_EQ(find({"          ", " X  X     ", "  X  XX X ", " X  X     ", "          "}),
              "1,1-2,3 4,1-6,3 8,2-8,2 ")
        << "corners touch";
    // Three groups begin on the first line that counts, at 1, 5 and 7, and only the long run on
    // the last one joins them.
    EXPECT_EQ(find({"          ", " X   X XX ", " X   X  X ", " XXXXXXXX ", "          "}),
              "1,1-8,3 ")
        << "groups that meet late";
    EXPECT_EQ(find({"XXXXXX", "X    X", "X XX X", "X    X", "XXXXXX"}), "2,2-3,2 ")
        << "the edge of the picture doesn't count";
}

// As it is told: every box is compared with every other.
std::vector<object_box> merge_slowly(std::vector<object_box> boxes) {
    // Halves are rounded down just as place does in merge.cpp. With other rounding the two would
    // disagree on boxes that barely meet.
    const auto touch = [](const object_box &a, const object_box &b) {
        const int aw = a.width() >> 1, ah = a.height() >> 1, bw = b.width() >> 1,
                  bh = b.height() >> 1;
        return std::abs(a.x1 + aw - b.x1 - bw) <= aw + bw &&
               std::abs(a.y1 + ah - b.y1 - bh) <= ah + bh;
    };
    std::vector<object_box> merged;
    while (!boxes.empty()) {
        object_box grown = boxes.front();
        boxes.erase(boxes.begin());
        for (std::size_t i = 0; i < boxes.size();) {
            if (!touch(grown, boxes[i])) {
                ++i;
                continue;
            }
            grown.x1 = std::min(grown.x1, boxes[i].x1);
            grown.y1 = std::min(grown.y1, boxes[i].y1);
            grown.x2 = std::max(grown.x2, boxes[i].x2);
            grown.y2 = std::max(grown.y2, boxes[i].y2);
            boxes.erase(boxes.begin() + static_cast<std::ptrdiff_t>(i));
            // The grown box may now touch one that was passed over, so the search starts again
            // from the front. Hence the first box in order that touches is always the next one
            // taken, and merge has to keep to that.
            i = 0;
        }
        merged.push_back(grown);
    }
    return merged;
}

TEST(Blobs, ObjectsAreTheSameHoweverManySpecksThereAre) {
    std::mt19937 random(7);
    for (int round = 0; round < 200; ++round) {
        std::vector<object_box> boxes;
        const int count = 1 + static_cast<int>(random() % 150);
        // Changes how large boxes get from round to round: some rounds have only specks for the
        // grid, others also boxes too large for it.
        const int most = 2 + static_cast<int>(random() % 40);
        for (int i = 0; i < count; ++i) {
            const int x = static_cast<int>(random() % 300), y = static_cast<int>(random() % 250);
            boxes.push_back({x, y, x + static_cast<int>(random() % 40) % most,
                             y + static_cast<int>(random() % 40) % most});
            boxes.back().x2 = std::max(boxes.back().x2, x);
            boxes.back().y2 = std::max(boxes.back().y2, y);
        }
        ASSERT_EQ(text(blobs::merge(boxes)), text(merge_slowly(boxes))) << round;
    }
}

} // namespace
