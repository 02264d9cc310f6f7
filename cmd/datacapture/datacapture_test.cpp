#include "cmd/datacapture/datacapture.h"

#include "board/tooldev/tooldev.h"
#include "fs/posix/descriptor.h"
#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"
#include "tests/support/in_task.h"
#include "tests/support/tcp_pair.h"

#include <array>
#include <atomic>
#include <string>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include <sys/ioctl.h>

namespace {

using namespace std::string_literals;

// A pipe that others write into and read.
class test_pipe {
  public:
    explicit test_pipe(const std::string &path) : pipe_(path, posix::RDWR) {}
    std::string take() const {
        std::array<char, 32768> data{};
        const int count = posix::read(pipe_.fd(), data.data(), data.size());
        return {data.data(), count > 0 ? static_cast<std::size_t>(count) : 0};
    }
    void put(const std::string &text) const { posix::write(pipe_.fd(), text.data(), text.size()); }

  private:
    posix::descriptor pipe_;
};

bool has_unread(int socket) {
    int count = 0;
    return ioctl(socket, FIONREAD, &count) == 0 && count > 0;
}

class DataCapture : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        timer_init();
        tool_mount();
        timer_set_wall_seconds(0x04030201);
    }

    static daemon_entry section(const std::string &lines) {
        daemon_entry entry = daemon_parse_ini("[Gate]\nport=1\n" + lines, 1).at(0);
        entry.path1 = "/tool/pipe/out";
        entry.path2 = "/tool/pipe/copy";
        entry.reply_path = "/tool/spipe/reply";
        data_capture_prepare(entry);
        return entry;
    }
    // Serves the connection in a task of its own.
    void serve(const daemon_entry &section) {
        ASSERT_NE(section.handler, nullptr);
        is_over_ = false;
        in_task([socket = peer_.server, section] {
            section.handler(socket, section);
            is_over_ = true;
            is_over_.notify_all();
        });
    }
    void send(const std::string &data) const {
        ::send(peer_.client, data.data(), data.size(), MSG_NOSIGNAL);
    }

    tcp_pair peer_;
    test_pipe out_{"/tool/pipe/out"}, copy_{"/tool/pipe/copy"}, reply_{"/tool/pipe/reply"};
    static inline std::atomic<bool> is_over_{false};
};

TEST_F(DataCapture, BringsPacketsWhereTheSectionSays) {
    const std::string fields = "n_fields=3\nfield=a 2 %hd\nfield=b 4 %d\nfield=c 4 %s\n";
    const std::string number = "\xfe\xff\x00\x01\x00\x00"s;
    const struct {
        std::string lines, sent, out, copy;
    } cases[] = {
        // As it came, behind the channel.
        {"total_field_size=8\nchannel=3\n", "12345678rest", "\0\0\0\00312345678"s, "12345678"},
        {"total_field_size=4\npersistent=1\n", "12345678half", "12345678half", "12345678half"},
        {"total_field_size=4\npersistent=1\n", "12345", "1234", "1234"},
        // Lines, filled up with zeros.
        {"total_field_size=6\ninput_format=text\n", "one\ntwo\n", "one\n\0\0"s, "one\n"},
        {"total_field_size=6\ninput_format=text\ndelim=59\npersistent=1\n", "a;bc;half",
         "a\n\0\0\0\0bc\n\0\0\0"s, "a\nbc\n"},
        {"total_field_size=4\ninput_format=text\npersistent=1\n", "12345678", "12345678",
         "12345678"},
        // Zero bytes end lines, too; those that only fill up bring nothing.
        {"total_field_size=6\ninput_format=text\n", "\0one\0"s, "one\n\0\0"s, "one\n"},
        {"total_field_size=4\ninput_format=text\npersistent=1\n",
         "one\n\0two\0\0\0\nsix\0\r\n\0end"s, "one\ntwo\nsix\n", "one\ntwo\nsix\n"},
        {"total_field_size=4\ninput_format=text\ndelim=10\n", "a\0\n"s, "a\0\n\0"s, "a\0\n"s},
        // The word behind the filter, with the time.
        {"total_field_size=16\ninput_format=text\nfilter_text=CARD\ntimestamp=1\n",
         "x CARD 42 ok\r\n", "\1\2\3\00442\0\0\0\0\0\0\0\0\0\0"s, "x CARD 42 ok\r\n"},
        {"total_field_size=4\ninput_format=text\nfilter_text=longer than a packet\npersistent=1\n",
         "12345678", "", "12345678"},
        // Fields: reversed, printed, and never beyond the packet.
        {"total_field_size=10\nlittle_endian=1\n" + fields, number + "GATE",
         "\xff\xfe\x00\x00\x01\x00GATE"s, number + "GATE"},
        {"total_field_size=10\nlittle_endian=1\noutput_format=csv\nchannel=1\n" + fields,
         number + "IN\0x"s, "-2,256,\"IN\"\n", number + "IN\0x"s},
        {"total_field_size=6\noutput_format=csv\nlittle_endian=1\n" + fields, number, "-2,256\n",
         number},
        {"total_field_size=4\noutput_format=csv\nn_fields=1\nfield=a 4 %n\n", "1234", "\n", "1234"},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.lines);
        tcp_pair own;
        std::swap(own.client, peer_.client);
        std::swap(own.server, peer_.server);
        send(each.sent);
        peer_.close_client();
        serve(section(each.lines));
        is_over_.wait(false);
        EXPECT_EQ(out_.take(), each.out);
        EXPECT_EQ(copy_.take(), each.copy);
    }
}

TEST_F(DataCapture, SectionsThatCannotWorkAreNotStarted) {
    for (const char *lines : {"", "total_field_size=-5\n", "total_field_size=2000000000\n"})
        EXPECT_EQ(section(lines).handler, nullptr) << lines;
}

TEST_F(DataCapture, AnXmlClientTalksWithTwoPathsUntilHeLeaves) {
    send("<ask/>");
    serve(section("total_field_size=100\ninput_format=xml\npersistent=1\n"));
    kernel::advance(100);
    EXPECT_EQ(out_.take(), "<ask/>");
    reply_.put("<answer/>");
    kernel::settle();
    EXPECT_EQ(peer_.heard(), "<answer/>");
    EXPECT_FALSE(is_over_);
    peer_.close_client(); // while the unit waits for the next answer
    while (!is_over_) kernel::advance(10);
}

TEST_F(DataCapture, XmlMessagesArriveWholeHoweverTheirSendersEndThem) {
    const std::string many = "total_field_size=100\ninput_format=xml\npersistent=1\n";
    const std::string one = "total_field_size=100\ninput_format=xml\ntimeout=10000\n";
    const std::string binary = "\2\5\0\1ON"s;
    struct piece {
        std::string text;
        std::size_t messages; // that are there after it
    };
    const struct {
        std::string lines;
        std::vector<piece> pieces;
        std::vector<std::string> messages;
    } cases[] = {
        {many,
         {{"<one/>\0<two/>\0<th"s, 2}, {"ree/>\0"s, 3}},
         {"<one/>\0"s, "<two/>\0"s, "<three/>\0"s}},
        {many, {{"<one/>\0\0\0<two/>\0"s, 2}}, {"<one/>\0\0\0"s, "<two/>\0"s}},
        {many, {{"<one/>\0"s, 1}, {"\0\0"s, 1}, {"<two/>\0"s, 2}}, {"<one/>\0"s, "<two/>\0"s}},
        {many, {{"<one/>\n", 1}, {"<two/>", 2}}, {"<one/>\n", "<two/>"}},
        {many + "delim=256\n", {{binary, 1}, {"<two/>", 2}}, {binary, "<two/>"}},
        {one, {{"<o", 0}, {"ne/>\0<two/>"s, 1}}, {"<one/>\0"s}},
        {one, {{"<o", 0}, {"ne/>", 0}}, {"<one/>"}}, // until he leaves
        {one + "delim=10\n", {{"\0<o"s, 0}, {"ne/>\n", 1}}, {"\0<one/>\n"s}},
        {one + "delim=256\n", {{binary, 1}, {"<two/>", 1}}, {binary}},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.lines + each.pieces.front().text);
        tcp_pair own;
        std::swap(own.client, peer_.client);
        std::swap(own.server, peer_.server);
        serve(section(each.lines));
        std::vector<std::string> messages;
        const auto hear = [&] {
            kernel::advance(10);
            if (std::string message = out_.take(); !message.empty())
                messages.push_back(std::move(message));
        };
        for (const auto &[text, count] : each.pieces) {
            send(text);
            for (int n = 0; n < 100 && count == 0 && has_unread(peer_.server); ++n) hear();
            while (messages.size() < count) hear(); // the network takes its own time
        }
        peer_.close_client();
        while (!is_over_) hear();
        EXPECT_EQ(messages, each.messages);
    }
}

TEST_F(DataCapture, AnXmlClientWithOneMessageGetsItsAnswerInTime) {
    send("<ask/>");
    serve(section("total_field_size=100\ninput_format=xml\ndelim=62\n"));
    EXPECT_EQ(out_.take(), "<ask/>");
    kernel::advance(400);
    reply_.put("<answer/>");
    kernel::settle();
    EXPECT_EQ(peer_.heard(), "<answer/>");
    EXPECT_FALSE(is_over_);
    kernel::advance(600);
    EXPECT_TRUE(is_over_);
}

} // namespace
