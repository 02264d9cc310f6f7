#include "cmd/ssh/relay.h"

#include <gtest/gtest.h>

namespace {

using namespace std::string_literals;

// What the console wrote arrives in any pieces.
TEST(SshRelay, NeitherSideSeesOptions) {
    const std::string written = "\xff\xfd\x18\xff\xfb\x03\xff\xfb\x01"
                                "a\xff\xff"
                                "b\xff\xfa\x18\x01\xff\xf0\xff\xfb\x01\xff\xfe\x18\xff\xfd\x22"
                                "c";
    const std::string expected = "\xff\xfb\x18\xff\xfd\x03\xff\xfd\x01"
                                 "\xff\xfa\x18\x00xterm\xff\xf0"
                                 "\xff\xfc\x18\xff\xfc\x22"s;
    for (std::size_t length = 1; length <= written.size(); ++length) {
        telnet_client client(true, "xterm");
        std::string shown;
        std::string reply;
        for (std::size_t at = 0; at < written.size(); at += length)
            shown += client.hear(std::string_view(written).substr(at, length), reply);
        EXPECT_EQ(shown, "a\xff"
                         "bc");
        EXPECT_EQ(reply, expected);
    }
    EXPECT_EQ(telnet_client::say("1\xff"
                                 "2"),
              "1\xff\xff"
              "2");
}

} // namespace
