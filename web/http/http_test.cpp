#include "web/http/internal.h"

#include "fs/posix/posix.h"
#include "net/udp/udp.h"
#include "tests/support/in_task.h"
#include "tests/support/tcp_pair.h"

#include <gtest/gtest.h>

namespace {

constexpr std::string_view boundary = "0plm(Karto-Connected:Server-Push:Boundary-String)1qaz";

TEST(Http, AnswersHaveTheirLength) {
    const tcp_pair peers;
    EXPECT_EQ(http_respond(peers.server, "text/plain", "four"), 0);
    EXPECT_EQ(peers.heard(), "HTTP/1.0 200 Document follows\r\nServer: ZRK-Web\r\n"
                             "Content-type: text/plain\r\nContent-length: 000004\r\n\r\nfour");
    const std::string large(100'000, 'x');
    EXPECT_EQ(http_printf(peers.server, "%s", large.c_str()), 0);
    EXPECT_EQ(peers.heard(), large);
    EXPECT_EQ(http_send_response_code(peers.server, HTTP_NOT_FOUND), 0);
    const std::string page = peers.heard();
    const std::string text = page.substr(page.find("\r\n\r\n") + 4);
    EXPECT_NE(page.find("Content-Length: " + std::to_string(text.size())), std::string::npos);
}

TEST(Http, OnePictureServesEveryViewer) {
    const std::string picture = "picture";
    const sock_block blocks[] = {picture, std::string_view("\xff\xd9")};
    const std::string header = http_part_header("image/jpeg", 9);
    const tcp_pair viewers[2];
    for (const tcp_pair &each : viewers) {
        {
            const http_push_owner push = http_begin_controlled_push(each.server, {});
            ASSERT_NE(push, nullptr);
            EXPECT_EQ(http_push_part(*push, header, blocks), 0);
        }
        const std::string edge = "\n--" + std::string(boundary);
        EXPECT_EQ(each.heard(), "HTTP/1.0 200 Document follows\r\nServer: ZRK-Web\r\n"
                                "Content-type: multipart/x-mixed-replace;boundary=" +
                                    std::string(boundary) + "\r\n\r\n" + edge +
                                    "\nServer: ZRK-Web\r\nContent-type: image/jpeg\r\n"
                                    "Content-length: 000009\r\n\r\npicture\xff\xd9" +
                                    edge + "--\n");
    }
}

TEST(Http, PartsWithoutBoundariesAreWholeAnswers) {
    const tcp_pair viewer;
    const http_push_owner push =
        http_begin_controlled_push(viewer.server, {.suppress_boundaries = true});
    const sock_block block = std::string_view("picture");
    EXPECT_EQ(http_push_blocks(*push, "image/jpeg", {&block, 1}), 0);
    EXPECT_EQ(viewer.heard(),
              http_format_header({.content_type = "image/jpeg", .content_length = 7}) + "picture");
    EXPECT_EQ(http_write_blocks(*push, {&block, 1}), 0);
    EXPECT_EQ(viewer.heard(), "picture");
}

// Through a router that gives the viewer another port, he speaks first.
TEST(Http, AViewerTellsHisPortByADatagram) {
    const tcp_pair viewer;
    http_push_owner push;
    kernel::semaphore has_met;
    in_task([&] {
        push = http_begin_controlled_push(viewer.server, {.udp_port = -1});
        has_met.post();
    });
    std::array<std::uint8_t, 2> port{};
    ASSERT_EQ(recv(viewer.client, port.data(), port.size(), MSG_WAITALL), 2);
    const std::string name = "udp/" + std::to_string(port[0] << 8 | port[1]) + "/127.0.0.1";
    const int socket = udp_open(name.c_str(), posix::RDWR);
    EXPECT_EQ(udp_write(socket, "no request", 10), 10);
    EXPECT_EQ(udp_write(socket, "\x80", 2), 2);
    has_met.wait();
    ASSERT_NE(push, nullptr);
    const sock_block block = std::string_view("picture");
    EXPECT_EQ(http_push_blocks(*push, "image/jpeg", {&block, 1}), 0);
    std::array<char, 100> data;
    EXPECT_EQ(udp_read(socket, data.data(), data.size()), 9);
    udp_close(socket);
}

TEST(Http, PacketsAreSentAgainToTheirViewer) {
    const tcp_pair viewer;
    const int socket = ::socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in own{};
    own.sin_family = AF_INET;
    own.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof own;
    bind(socket, reinterpret_cast<sockaddr *>(&own), length);
    getsockname(socket, reinterpret_cast<sockaddr *>(&own), &length);
    const auto hear = [&] {
        std::array<char, 100> data;
        const ssize_t count = recv(socket, data.data(), data.size(), MSG_DONTWAIT);
        return count < 0 ? "none" : std::string(data.data(), static_cast<std::size_t>(count));
    };

    const http_push_owner push = http_begin_controlled_push(
        viewer.server, {.packet_size = 4, .udp_port = ntohs(own.sin_port)});
    ASSERT_NE(push, nullptr);
    const sock_block block = std::string_view("picture");
    EXPECT_EQ(http_push_blocks(*push, "image/jpeg", {&block, 1}), 0);
    using namespace std::string_literals;
    EXPECT_EQ(hear(), "\0\0pict"s);
    EXPECT_EQ(hear(), "\0\1ure"s);

    sockaddr_in from{};
    EXPECT_EQ(http_push_blocks(*push, "image/jpeg", {&block, 1}), 0);
    std::array<char, 10> data;
    length = sizeof from;
    recvfrom(socket, data.data(), data.size(), 0, reinterpret_cast<sockaddr *>(&from), &length);
    hear();
    sendto(socket, "\0\1", 2, 0, reinterpret_cast<sockaddr *>(&from), length);
    EXPECT_EQ(http_push_blocks(*push, "image/jpeg", {&block, 1}), 0);
    EXPECT_EQ(hear(), "\2\0pict"s);
    EXPECT_EQ(hear(), "\0\1ure"s); // as it was asked for
    EXPECT_EQ(hear(), "\2\1ure"s);
    close(socket);
}

} // namespace
