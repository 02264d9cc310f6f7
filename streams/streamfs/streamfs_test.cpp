/*
 * Tests streams through the ordinary file calls on a file system that is mounted once for the
 * suite. Packets are written and read back, refused for want of a reader or of room, and brought
 * by a source that the test itself supplies. As the mount is shared, each test uses stream names
 * of its own and closes what it opened.
 */
#include "streams/streamfs/streamfs.h"

#include "fs/api/api.h"
#include "fs/posix/posix.h"
#include "runtime/threads/errors.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

int write(int file, const std::string &text) {
    return posix::write(file, text.data(), text.size());
}
// Gives the bytes that came, zeros included, or "error " and its number, so that one comparison
// covers both.
std::string read(int file, std::size_t length = 100) {
    std::string text(length, '\0');
    const int count = posix::read(file, text.data(), length);
    return count < 0 ? "error " + std::to_string(os_error())
                     : text.substr(0, static_cast<std::size_t>(count));
}

class Streams : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        // Comes first, since streams_init registers and mounts a file system.
        ASSERT_EQ(fs_init(), 0);
        ASSERT_EQ(streams_init(), 0);
    }
};

TEST_F(Streams, PacketsComeOutAsTheyWentIn) {
    const int writer = posix::open("/stream/slot2/image", posix::WRONLY);
    ASSERT_GE(writer, 0);
    // A writer alone isn't connected, so nothing is kept for a later reader.
    EXPECT_EQ(write(writer, "x"), -1);
    EXPECT_EQ(os_error(), STREAM_NOT_CONNECTED);
    // Spelled differently on purpose: it has to reach the writer's stream all the same.
    const int reader = posix::open("/STREAM/Slot2/IMAGE", posix::RDONLY);
    ASSERT_GE(reader, 0);
    EXPECT_EQ(read(reader), "error 11");
    EXPECT_EQ(write(writer, "hello"), 5);
    EXPECT_EQ(write(writer, "a long packet"), 13);
    char begin[4];
    stream_peek look{begin, sizeof begin};
    // The 5 bytes of "hello" count as 8, filled up with zeros. The result is the packet's whole
    // length although only 4 bytes fit here.
    EXPECT_EQ(posix::ioctl(reader, STREAM_IOCTL_PEEK, &look), 8);
    EXPECT_EQ(std::string(begin, 4), "hell");
    EXPECT_EQ(read(reader), std::string("hello\0\0\0", 8)) << "whole words";
    EXPECT_EQ(read(reader, 6), "a long") << "the rest is lost";
    EXPECT_EQ(read(reader), "error 11");

    posix::close(writer);
    EXPECT_EQ(write(reader, "x"), -1);
    posix::close(reader);
    // Both files had to be closed for this; after the first one the stream still had an opener.
    EXPECT_EQ(stream_find(STREAM_LOCAL, 2, "image"), nullptr);
}

TEST_F(Streams, RoomIsLimited) {
    const int writer = posix::open("/stream/local/x", posix::WRONLY);
    const int reader = posix::open("/stream/local/x", posix::RDONLY);
    stream_status status{.value = 1000};
    ASSERT_EQ(posix::ioctl(reader, STREAM_IOCTL_SET_SIZE, &status), 0);
    EXPECT_EQ(posix::ioctl(writer, STREAM_IOCTL_GET_SPACE, &status), 0);
    EXPECT_EQ(status.value, 980U);
    EXPECT_EQ(write(writer, std::string(980, 'x')), -1);
    EXPECT_EQ(os_error(), STREAM_TOO_LARGE);
    EXPECT_EQ(write(writer, std::string(900, 'x')), 900);
    // 100 bytes would fit an empty stream, so the answer is to try again later; after the purge
    // below the same packet goes in.
    EXPECT_EQ(write(writer, std::string(100, 'x')), -1);
    EXPECT_EQ(os_error(), OS_EAGAIN);
    EXPECT_EQ(posix::ioctl(reader, STREAM_IOCTL_GET_LEVEL, &status), 0);
    EXPECT_EQ(status.value, 900U);
    EXPECT_EQ(posix::ioctl(reader, STREAM_IOCTL_PURGE, &status), 0);
    EXPECT_EQ(write(writer, std::string(100, 'x')), 100);
    posix::close(writer);
    posix::close(reader);
}

TEST_F(Streams, NamesSayWhereTheyComeFrom) {
    const struct {
        const char *path;
        int error;
    } wrong[] = {{"/stream", OS_EINVAL},
                 {"/stream/local", 122},

                 {"/stream/vmux0/x", OS_ENODEV},
                 {"/stream/ip/cam1", 19}};
    for (const auto &[path, error] : wrong) {
        EXPECT_EQ(posix::open(path, posix::RDONLY), -1) << path;
        EXPECT_EQ(os_error(), error) << path;
    }
    // Static, because a lambda that becomes a plain function pointer can't capture anything.
    static stream_ref started;
    // Set only after the loop, where the default source had to refuse "/stream/ip/cam1" with 19.
    stream_set_source(STREAM_TCP, {.start = [](const stream_ref &stream) {
                          started = stream;
                          stream_attach(stream, STREAM_HAS_WRITER);
                          return 0;
                      }});
    const int reader = posix::open("/stream/ip/cam1", posix::RDONLY);
    ASSERT_GE(reader, 0);
    EXPECT_EQ(stream_name_of(*started), "cam1");
    const std::vector<std::uint8_t> packet = {'p', 'i', 'c', '!'};
    EXPECT_EQ(stream_write(started, packet), 4);
    EXPECT_EQ(read(reader), "pic!");
    posix::close(reader);
    // The test's own reference keeps the object, so it can still be asked after its last close.
    EXPECT_FALSE(stream_is_open(*started));
}

} // namespace
