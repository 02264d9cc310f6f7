/*
 * Plays the user at the far end of two serial lines, one on a pseudo terminal and one on a TCP
 * port, while a driven port plays the unit. Each test connects its line once and then lets two
 * users come and go, with the same short exchange both ways, so that a line that dies with its
 * first user fails. The ports are static because the line's thread goes on using them after the
 * test has returned.
 */
#include "platform/chip/map.h"
#include "platform/chip/serial_line.h"
#include "tests/support/driven_port.h"
#include "tests/support/tcp_pair.h"

#include <array>
#include <filesystem>
#include <string>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

namespace {

// May return more than `count` bytes, as each read takes up to 100, and fewer when the file ends
// or 5 seconds pass without any.
std::string read_some(int file, std::size_t count) {
    std::string text;
    std::array<char, 100> bytes;
    pollfd there{file, POLLIN, 0};
    while (text.size() < count && poll(&there, 1, 5000) > 0) {
        const ssize_t more = read(file, bytes.data(), bytes.size());
        if (more <= 0) break;
        text.append(bytes.data(), static_cast<std::size_t>(more));
    }
    return text;
}

void check_conversation(driven_port &port, int user) {
    port.write("login: ");
    EXPECT_EQ(read_some(user, 7), "login: ");
    EXPECT_EQ(write(user, "me\r\x03", 4), 4);
    EXPECT_EQ(port.receive(4), "me\r\x03");
}

} // namespace

TEST(SerialLine, APseudoTerminalOutlivesItsUsers) {
    static driven_port port(40);
    const std::string link =
        std::filesystem::temp_directory_path() / ("com-" + std::to_string(getpid()));
    chip::connect_serial_line(port.model, {machine::line_kind::pseudo_terminal, 0, link}, "com1");
    for (int user_number = 0; user_number < 2; ++user_number) {
        // O_NOCTTY keeps the pseudo terminal from becoming the controlling terminal of the test
        // process.
        const int user = open(link.c_str(), O_RDWR | O_NOCTTY);
        ASSERT_GE(user, 0);
        check_conversation(port, user);
        close(user);
    }
    // Nobody reads: the unit can go on talking all the same.
    for (int n = 0; n < 1000; ++n) {
        while ((port.model.read(0x14, 4) & 0x20) == 0) kernel::thread_yield();
        port.write("somebody there? ");
    }
    unlink(link.c_str());
    port.detach();
}

TEST(SerialLine, ATcpPortTakesOnePeerAfterTheOther) {
    static driven_port port(40);
    const int number = free_port();
    chip::connect_serial_line(port.model, {machine::line_kind::tcp, number, {}}, "com2");
    for (int peer = 0; peer < 2; ++peer) {
        const int user = connect_locally(number);
        // The line is there when the peer's first byte is.
        EXPECT_EQ(write(user, "!", 1), 1);
        EXPECT_EQ(port.receive(1), "!");
        EXPECT_NE(port.model.read(0x18, 4) & chip::uart::carrier, 0u);
        check_conversation(port, user);
        close(user);
    }
    port.detach();
}
