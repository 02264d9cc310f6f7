/*
 * Plays an alarm server on a local TCP listener, to check what is sent there and when. The
 * settings are registered first, then the alarm is started, and only once the listener is open do
 * the system variables point the alarm at it. The test variable sends the first message. The
 * second is queued before the first is answered, so that the answer is what lets it go.
 */
#include "analytics/virtualalarm/virtualalarm.h"

#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/tcp_pair.h"

#include <gtest/gtest.h>

#include <array>
#include <string>
#include <thread>

#include <sys/socket.h>
#include <unistd.h>

namespace {

// TCP may split a message anywhere, so parts are joined until the closing tag shows; a closed
// connection or an error returns what came by then.
std::string receive(int peer) {
    std::string text;
    std::array<char, 1000> part;
    while (text.find("</KARTO>") == std::string::npos) {
        const ssize_t count = recv(peer, part.data(), part.size(), 0);
        if (count <= 0) break;
        text.append(part.data(), static_cast<std::size_t>(count));
    }
    return text;
}

TEST(VirtualAlarm, TellsItsServerAndHearsTheAnswer) {
    va_virtual_alarm_variables();
    create_virtual_alarm();
    EXPECT_EQ(va_virtual_alarm_queue(0, "x", "y"), -1) << "it has no server";

    const auto [listener, port] = listen_locally();
    set_sysvar("va_virtual_alarm_server_1", "2130706433");
    set_sysvar("va_virtual_alarm_port_1", std::to_string(port).c_str());
    set_sysvar("va_virtual_camera_number_1", "3");
    set_sysvar("va_virtual_alarm_test", "1");
    const int first = accept(listener, nullptr, nullptr);
    const std::string text = receive(first);
    EXPECT_EQ(text.substr(0, text.find("<OFFSET>")), "<KARTO>\r\n<CAMERA>3</CAMERA>\r\n"
                                                     "<PRESET>0</PRESET>\r\n"
                                                     "<TEXT>Virt alm test</TEXT>\r\n");

    // The next one goes once this is answered, whatever comes before.
    EXPECT_EQ(va_virtual_alarm_queue(1, "A & B", "<x>"), 0);
    // Plain text and a long unknown tag stand before the answer, which must be found behind both.
    const std::string answer = "hello <a very long tag that means nothing at all to anybody here>"
                               "<KARTO>ok</KARTO>";
    ASSERT_EQ(send(first, answer.data(), answer.size(), MSG_NOSIGNAL),
              static_cast<ssize_t>(answer.size()));
    const int second = accept(listener, nullptr, nullptr);
    EXPECT_NE(receive(second).find("<TEXT>A &amp; B</TEXT>\r\n"), std::string::npos);
    for (const int each : {first, second, listener}) close(each);
}

} // namespace
