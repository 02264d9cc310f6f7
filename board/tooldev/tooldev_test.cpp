#include "board/tooldev/tooldev.h"

#include "board/uart/uart.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"
#include "tests/support/far_end.h"
#include "tests/support/in_task.h"

#include <array>
#include <atomic>
#include <string>

#include <gtest/gtest.h>

namespace {

void run_in_task(os_task_entry entry) {
    create_task("worker", entry, 0, nullptr, 0, 10);
    EXPECT_TRUE(kernel::settle());
}

// What threads print goes to the log, and whoever opens "VDBG" reads it there.
TEST(ToolDevices, ThreadsPrintIntoTheLog) {
    ASSERT_EQ(tool_mount(), 0);
    ASSERT_EQ(log_init("/tool/nil"), 0);
    log_enable_output(1);
    const int session = posix::open("/tool/vdbg", posix::RDONLY);
    ASSERT_GE(session, 0);

    run_in_task([](std::intptr_t, void *) {
        std::fprintf(OS_THREAD_STDOUT_GET(), "%d cameras\n", 4);
        std::FILE *errors = posix::fopen("/tool/errlog", "w");
        std::fprintf(errors, "no disk\n");
        std::fclose(errors);
    });
    std::string text;
    std::array<char, 4096> part{};
    while (text.find("no disk\r\n") == std::string::npos) {
        const int count = posix::read(session, part.data(), part.size());
        ASSERT_GT(count, 0);
        text.append(part.data(), static_cast<std::size_t>(count));
    }
    EXPECT_NE(text.find("4 cameras\r\n"), std::string::npos);
    EXPECT_EQ(posix::close(session), 0);
}

TEST(ToolDevices, ClosingTheLogEndsTheWaitOfWhoReadsIt) {
    static const int session = posix::open("/tool/vdbg", posix::RDONLY);
    static std::atomic<int> result{0};
    run_in_task([](std::intptr_t, void *) {
        std::array<char, 4096> part{};
        while ((result = posix::read(session, part.data(), part.size())) > 0) {
        }
    });
    EXPECT_GT(result, 0) << "it waits for more";
    EXPECT_EQ(posix::close(session), 0);
    kernel::settle();
    EXPECT_EQ(result, -1);
}

// A stream's text comes quicker than the port sends it.
TEST(ToolDevices, APortTakesLongTextsAndSaysWhatItLacks) {
    static far_end ends[] = {far_end(0), far_end(1), far_end(2)};
    uart_init();
    static int refused = 0;
    const std::string text = std::string(100'000, 'x') + '\n';
    in_task([&text] {
        const int port = posix::open("/tool/com1", posix::RDWR);
        int on = 1;
        os_error() = 0;
        refused = posix::ioctl(port, UART_USE_RS422, &on);
        std::FILE *stream = posix::fdopen(port, "w");
        std::fwrite(text.data(), 1, text.size(), stream);
        std::fclose(stream);
    });
    EXPECT_EQ(refused, -1);
    std::string arrived;
    for (int ticks = 0; ticks < 10; ++ticks) {
        arrived += ends[0].take();
        kernel::advance(10);
    }
    EXPECT_EQ(arrived, text);
}

// A thread that waits inside the C library's stream functions can still be cancelled.
TEST(ToolDevices, AThreadThatWaitsForALineCanBeCancelled) {
    static std::FILE *stream = nullptr;
    static os_thread_record *reader = nullptr;
    static bool unwound = false;
    run_in_task([](std::intptr_t, void *) {
        struct mark {
            ~mark() { unwound = true; }
        } const at_the_end;
        reader = OS_THREAD_CURRENT_POINTER();
        stream = posix::fopen("/tool/spipe/lines", "r");
        std::array<char, 80> line{};
        while (std::fgets(line.data(), line.size(), stream) != nullptr) {
        }
    });
    ASSERT_NE(reader, nullptr);
    os_thread_delete(reader);
    EXPECT_TRUE(kernel::settle());
    EXPECT_TRUE(unwound);
    EXPECT_EQ(std::fclose(stream), 0); // its lock is free again
}

} // namespace
