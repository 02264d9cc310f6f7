#include "board/videoin/videoin.h"

#include "platform/chip/chip.h"
#include "platform/dma/dma.h"
#include "platform/kernel/kernel.h"
#include "platform/videoin/videoin.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

namespace {

constexpr int line_bytes = 1472;
constexpr int pixels = 720;

struct arrival {
    std::int64_t ms;
    int status;
    std::byte *buffer;
};
std::vector<arrival> arrivals;

class VideoinDriver : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        dma::attach();
        videoin::attach();
        ASSERT_EQ(vi_setup_port(0), 0);
        vi_set_callback(0, [](int, const vi_result &result) {
            arrivals.push_back({kernel::now_ms(), result.status, result.buffer});
        });
        buffer = static_cast<std::byte *>(chip::arena_allocate(2 * 288 * line_bytes));
    }
    void SetUp() override {
        arrivals.clear();
        std::memset(buffer, 0xee, 2 * 288 * line_bytes);
        videoin::plug(0, videoin::pal, videoin::test_picture);
        kernel::advance(40 - kernel::now_ms() % 40); // a frame begins
    }
    void TearDown() override { vi_abort_collect(0); }

    static inline std::byte *buffer;
    static int luma(int line, int pixel) {
        return std::to_integer<int>(buffer[line * line_bytes + 2 * pixel + 1]);
    }
};

} // namespace

TEST_F(VideoinDriver, CollectsBothFieldsOfAFrameIntoItsLines) {
    kernel::advance(5);
    const std::int64_t frame = kernel::now_ms() / 40 * 40 + 40;
    EXPECT_EQ(vi_start_collect(0, buffer, 2 * line_bytes, 288, pixels), 0);
    EXPECT_EQ(vi_start_collect(0, buffer + line_bytes, 2 * line_bytes, 288, pixels), 0);
    EXPECT_EQ(vi_start_collect(0, buffer, 2 * line_bytes, 288, pixels), -2);
    kernel::advance(80);

    ASSERT_EQ(arrivals.size(), 2u);
    EXPECT_EQ(arrivals[0].ms, frame + 19); // the last lines of a field are blank
    EXPECT_EQ(arrivals[1].ms, frame + 39);
    EXPECT_EQ(arrivals[1].buffer, buffer + line_bytes);
    for (const int line : {0, 1, 2, 287, 574, 575}) {
        EXPECT_EQ(luma(line, 0), line / 2 % 256) << line;
        EXPECT_EQ(luma(line, 1) % 2, line % 2) << line;
        EXPECT_EQ(luma(line, 719), 16) << line;
        EXPECT_EQ(luma(line, 720), 0xee) << line;
    }
}

TEST_F(VideoinDriver, RefusesWhatDmaCannotDo) {
    static std::byte elsewhere[64];
    const struct {
        int port;
        std::byte *to;
        int bytes, lines, width, status;
    } cases[] = {
        {4, buffer, 1440, 1, 720, -1},     {0, nullptr, 1440, 1, 720, -1},
        {0, buffer + 2, 1440, 1, 720, -1}, {0, buffer, 1442, 1, 720, -1},
        {0, buffer, 1440, 1, 719, -1},     {0, buffer, 1436, 1, 720, -1},
        {0, elsewhere, 64, 1, 32, -3},
    };
    for (const auto &each : cases)
        EXPECT_EQ(vi_start_collect(each.port, each.to, each.bytes, each.lines, each.width),
                  each.status);
    EXPECT_EQ(vi_abort_collect(0), -4);
    EXPECT_EQ(vi_abort_collect(4), -1);
}

TEST_F(VideoinDriver, AnAbortedCollectionIsOverAndTheNextOneWorks) {
    videoin::plug(0, videoin::pal, {});
    EXPECT_EQ(vi_start_collect(0, buffer, line_bytes, 288, pixels), 0);
    kernel::advance(200);
    EXPECT_TRUE(arrivals.empty());
    EXPECT_EQ(vi_abort_collect(0), 0);
    videoin::plug(0, videoin::ntsc, videoin::test_picture);
    kernel::advance(100);
    EXPECT_EQ(luma(0, 0), 0xee);

    EXPECT_EQ(vi_start_collect(0, buffer, line_bytes, 240, pixels), 0);
    kernel::advance(60);
    ASSERT_EQ(arrivals.size(), 1u);
    EXPECT_EQ(luma(239, 0), 239);
    EXPECT_EQ(luma(240, 0), 0xee);
}

TEST_F(VideoinDriver, ACollectionThatBeginsAmidAFieldWaitsForTheNextOne) {
    static bool restarted;
    restarted = false;
    videoin::plug(0, videoin::pal, [](std::int64_t field, unsigned line, std::span<std::byte> to) {
        videoin::test_picture(field, line, to);
        if (line != 100 || std::exchange(restarted, true)) return;
        EXPECT_EQ(vi_abort_collect(0), 0);
        EXPECT_EQ(vi_start_collect(0, buffer, line_bytes, 288, pixels), 0);
    });
    EXPECT_EQ(vi_start_collect(0, buffer, line_bytes, 288, pixels), 0);
    kernel::advance(160);
    ASSERT_EQ(arrivals.size(), 1u);
    for (const int line : {0, 1, 287}) EXPECT_EQ(luma(line, 0), line % 256) << line;
}

// A camera's own compressed picture: bytes in a row, whose end the front end knows.
TEST_F(VideoinDriver, LinearDataFillTheBufferOrEndEarly) {
    constexpr std::size_t size = 3 * 32768 + 100;
    EXPECT_EQ(vi_start_linear_collect(0, buffer, size), 0);
    kernel::advance(80);
    ASSERT_EQ(arrivals.size(), 1u);
    std::vector<std::byte> line(2 * pixels);
    for (std::size_t at = 0; at < size; at += line.size()) {
        const auto number = static_cast<unsigned>(at / line.size());
        videoin::test_picture(std::to_integer<int>(buffer[3]), number, line);
        ASSERT_EQ(std::memcmp(buffer + at, line.data(), std::min(line.size(), size - at)), 0) << at;
    }
    EXPECT_EQ(buffer[size], std::byte{0xee});

    static void (*data_ended)(int);
    vi_set_front_end(
        {[](int, int, void (*callback)(int)) { data_ended = callback; }, [](int, int, int) {}});
    vi_board board;
    board.front_end_ends_linear = true;
    vi_set_board(board);
    EXPECT_EQ(vi_start_linear_collect(0, buffer, 2 * 288 * line_bytes), 0);
    kernel::advance(45);
    data_ended(0);
    ASSERT_EQ(arrivals.size(), 2u);
    EXPECT_EQ(arrivals[1].status, 0);
}
