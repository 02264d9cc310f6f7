/*
 * Exercises the pipes mostly through the posix layer, as programs reach them, and fills the table
 * through the direct functions. The tests share one pipe table, so each closes what it opened and
 * the next finds the places free. Where another thread takes part, the kernel is left to settle
 * before the result is checked.
 */
#include "sysvars/pipedev/pipedev.h"

#include "fs/posix/posix.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

TEST(NamedPipes, OneNameIsOnePipeWhileSomebodyHasItOpen) {
    const int writer = posix::open("/tool/pipe/console", posix::RDWR);
    const int reader = posix::open("/TOOL/PIPE/CONSOLE", posix::RDWR);
    ASSERT_GE(writer, 0);
    ASSERT_GE(reader, 0);
    EXPECT_TRUE(pipe_exists("Console"));
    char text[16] = {};
    EXPECT_EQ(posix::read(reader, text, sizeof text), -1);
    EXPECT_EQ(os_error(), OS_EAGAIN);
    EXPECT_EQ(posix::write(writer, "hello", 5), 5);
    // The reader's link keeps the pipe and the unread message alive.
    posix::close(writer);
    EXPECT_EQ(posix::read(reader, text, sizeof text), 5);
    EXPECT_STREQ(text, "hello");
    EXPECT_EQ(posix::ioctl(reader, 9, nullptr), OS_EINVAL);

    const std::vector<char> much(40'000);
    // The pipe was emptied above, so a message of exactly its size fits.
    EXPECT_EQ(posix::write(reader, much.data(), 32'768), 32'768);
    EXPECT_EQ(posix::write(reader, much.data(), 1), 0); // full
    posix::close(reader);
    EXPECT_FALSE(pipe_exists("Console"));
    // Place 0 is empty again after the last close.
    EXPECT_EQ(pipe_write(0, "x", 1), -1);
    EXPECT_EQ(os_error(), OS_EBADF);
}

TEST(NamedPipes, AStreamReaderWaits) {
    static std::string heard;
    create_task(
        "listener",
        [](std::intptr_t, void *) {
            const int pipe = posix::open("/tool/spipe/gps", posix::RDONLY);
            char text[16] = {};
            if (posix::read(pipe, text, sizeof text) > 0) heard = text;
            posix::close(pipe);
        },
        0, nullptr, 0, 10);
    // Lets the listener reach its read before anything is written, so the read really has to wait.
    ASSERT_TRUE(kernel::settle());
    const int pipe = posix::open("/tool/pipe/GPS", posix::WRONLY);
    ASSERT_EQ(posix::write(pipe, "$GPRMC", 6), 6);
    ASSERT_TRUE(kernel::settle());
    EXPECT_EQ(heard, "$GPRMC");
    posix::close(pipe);
}

TEST(NamedPipes, AThreadDeletedWhileItPrintsLeavesTheStreamToOthers) {
    static std::FILE *stream;
    static bool went_on = false;
    const int pipe = posix::open("/tool/pipe/full", posix::RDWR);
    int waits = 1;
    posix::ioctl(pipe, PIPE_WRITE_WAITS, &waits);
    std::vector<char> all(32'768);
    // Fills the pipe to the last byte, so that with waiting writes the printer gets stuck.
    posix::write(pipe, all.data(), all.size());
    stream = posix::fdopen(pipe, "w");
    os_task *const printer = create_task(
        "printer",
        [](std::intptr_t, void *) {
            std::fprintf(stream, "no room for this\n");
            OS_SLEEP(1);
            went_on = true;
        },
        0, nullptr, 0, 10);
    ASSERT_TRUE(kernel::settle());
    const std::size_t threads = kernel::thread_list().size();
    os_thread_delete(task_thread(printer));
    ASSERT_TRUE(kernel::settle());
    EXPECT_EQ(kernel::thread_list().size(), threads - 1);
    EXPECT_FALSE(went_on);
    // Zero means that the deleted thread no longer holds the stream's lock.
    ASSERT_EQ(ftrylockfile(stream), 0);
    funlockfile(stream);
    // Makes room first, because closing may still write out text, and a full pipe would keep it
    // waiting.
    posix::read(pipe, all.data(), all.size());
    std::fclose(stream);
}

TEST(NamedPipes, ThereAre256) {
    std::vector<int> opened;
    for (int i = 0; i < 256; ++i)
        opened.push_back(pipe_open(("pipe/" + std::to_string(i)).c_str(), 0));
    // Free places are handed out from the start, so the last open gets 255 only if the table was
    // empty before.
    EXPECT_EQ(opened.back(), 255);
    EXPECT_EQ(pipe_open("pipe/one more", 0), -1);
    for (const int each : opened) pipe_close(each);
}

} // namespace
