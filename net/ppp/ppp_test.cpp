/*
 * Joins two links in memory, or feeds hand-made bytes to a single one, so neither a serial line
 * nor real time is needed. `joined` carries what each end's take_line() gives to the other's
 * receive() and moves the clock itself; the tests then look at phases, addresses and reasons. The
 * random numbers drawn here start from fixed seeds, so damage and nonsense are the same in every
 * run.
 */
#include "net/ppp/ppp.h"

#include "net/ipv4/ipv4.h"
#include "net/ppp/frames.h"

#include <random>

#include <gtest/gtest.h>

namespace {

using ppp::buffer;

bool knows(std::string_view user, std::string_view password) {
    return user == "depot" && password == "secret";
}

const ppp_options caller{{}, {}, false, "depot", "secret", nullptr};
const ppp_options called{{10, 0, 0, 1}, {10, 0, 0, 2}, true, "", "", knows};
const ppp_options cable{{10, 0, 0, 1}, {10, 0, 0, 2}, false, "", "", nullptr};

// A line on which every so many bytes one is damaged.
struct joined {
    joined(const ppp_options &first, const ppp_options &second, unsigned damage = 0)
        : a(first, 1), b(second, 1), each(damage) {}
    void run(std::uint64_t milliseconds) {
        for (const std::uint64_t end = now + milliseconds; now < end; now += 100) {
            // Both lines are emptied before either end hears anything, so an answer travels in the
            // next round, 100 ms later at the earliest.
            buffer from_a = a.take_line();
            buffer from_b = b.take_line();
            // Damage falls by chance: with `each` at 100 about one byte in a hundred gets one bit
            // flipped. Zero is ruled out first, for nothing can be divided by it.
            for (buffer *line : {&from_a, &from_b})
                for (std::uint8_t &byte : *line)
                    if (each != 0 && random() % each == 0) byte ^= 0x10;
            b.receive(from_a, now);
            a.receive(from_b, now);
        }
    }
    std::string result() const {
        const auto text = [](const ppp_link &one) {
            return one.phase() == ppp_phase::up ? ip_text(one.local()) : one.reason();
        };
        return text(a) + ", " + text(b);
    }
    ppp_link a;
    ppp_link b;
    std::uint64_t now = 1;
    unsigned each;
    std::mt19937 random{7};
};

TEST(Ppp, BothEndsAgreeOrSayWhyNot) {
    const ppp_options forgetful{{}, {}, false, "depot", "wrong", nullptr};
    const ppp_options stranger{{}, {}, false, "", "", nullptr};
    // The first end's text stands before the second's: a wrong password gives "the other end
    // refuses the login" at the caller and "wrong name or password" at the called one.
    const struct {
        const ppp_options &first;
        const ppp_options &second;
        const char *result;
    } cases[] = {
        {caller, called, "10.0.0.2, 10.0.0.1"},
        {forgetful, called, "the other end refuses the login, wrong name or password"},
        {stranger, called, "the other end hangs up, the other end doesn't log in"},
    };
    for (const auto &each : cases) {
        joined line(each.first, each.second);
        line.run(2000);
        EXPECT_EQ(line.result(), each.result);
    }
    joined alike(cable, cable);
    alike.run(5000);
    EXPECT_EQ(alike.a.local(), alike.b.remote());
    EXPECT_EQ(alike.b.local(), alike.a.remote());
    EXPECT_NE(alike.b.local(), alike.a.local()) << alike.result();
}

TEST(Ppp, ADamagedLineOnlyTakesLonger) {
    joined line(caller, called, 100);
    line.run(55'000);
    ASSERT_EQ(line.result(), "10.0.0.2, 10.0.0.1");
    // PPP doesn't repeat a lost IP packet, so the line must be sound for the single one that
    // follows.
    line.each = 0;
    buffer packet;
    // Runs through all byte values, as the cast begins anew after 255, so those with a meaning in
    // framing are among them.
    for (int i = 0; i < 1500; ++i) packet.push_back(static_cast<std::uint8_t>(i));
    line.a.send(packet);
    line.run(100);
    const std::vector<buffer> arrived = line.b.take_packets();
    ASSERT_EQ(arrived.size(), 1u);
    EXPECT_EQ(arrived[0], packet);
    line.a.close();
    line.run(100);
    EXPECT_EQ(line.result(), "this end hangs up, the other end hangs up");
}

TEST(Ppp, SilenceAndItsOwnEchoEndIt) {
    ppp_link silent(caller, 1);
    silent.receive({}, 59'000);
    EXPECT_EQ(silent.phase(), ppp_phase::opening);
    // The link began at 1, so this is exactly 60,000 ms later; the call before was 1,001 ms short
    // of it.
    silent.receive({}, 60'001);
    EXPECT_EQ(silent.reason(), "the other end doesn't answer");
    ppp_link echo(called, 1);
    echo.receive(echo.take_line(), 100);
    EXPECT_EQ(echo.reason(), "the line comes back to this end");
}

// What a peer sent that asks for a login by CHAP, and the answer that it took: the digest of the
// number 1, "secret" and "0123456789abcdef".
TEST(Ppp, AnswersAChallenge) {
    ppp_link end(caller, 1);
    const auto hear = [&](std::uint16_t protocol, const buffer &packet) {
        buffer line;
        ppp::append_frame(line, protocol, packet);
        end.receive(line, 100);
    };
    // The other end accepts request 1 of this end, then asks in its own request 9 for a login by
    // CHAP. Only with both directions settled does the login begin.
    hear(ppp::LCP, {2, 1, 0, 4});
    hear(ppp::LCP, {1, 9, 0, 9, 3, 5, 0xc2, 0x23, 5});
    end.take_line();
    // The length 23 is made up of 4 bytes of header, 1 for the size of the challenge, its 16 bytes
    // and the 2 of the name.
    buffer challenge{1, 1, 0, 23, 16};
    for (const char each : std::string_view("0123456789abcdef"))
        challenge.push_back(static_cast<std::uint8_t>(each));
    challenge.insert(challenge.end(), {'h', 'q'});
    hear(ppp::CHAP, challenge);
    buffer answer;
    ppp::frame_reader().read(end.take_line(), [&](std::uint16_t protocol, ppp::view packet) {
        if (protocol == ppp::CHAP) answer.assign(packet.begin(), packet.end());
    });
    const buffer expected{0x02, 0x01, 0x00, 0x1a, 0x10, 0x11, 0x66, 0xc5, 0xa4,
                          0xd6, 0x53, 0xb5, 0xf4, 0x1c, 0xc0, 0x43, 0x15, 0x12,
                          0xa9, 0x1a, 0x1c, 'd',  'e',  'p',  'o',  't'};
    EXPECT_EQ(answer, expected);
}

// Whatever stands on a line before anybody has logged in.
TEST(Ppp, RandomPacketsDoNoHarm) {
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        ppp_link end(round % 2 != 0 ? caller : called, 1);
        for (std::uint64_t now = 1; now < 200; ++now) {
            buffer line;
            buffer packet;
            const unsigned length = random() % 40;
            // The length in the header is true from 4 on; below that the packet still has its 4
            // bytes and claims fewer.
            packet = {static_cast<std::uint8_t>(random() % 12), 1, 0,
                      static_cast<std::uint8_t>(length)};
            while (packet.size() < length)
                packet.push_back(static_cast<std::uint8_t>(random() % 9));
            constexpr std::uint16_t protocols[] = {ppp::LCP, ppp::PAP, ppp::CHAP, ppp::IPCP,
                                                   0x80fd};
            ppp::append_frame(line, protocols[random() % std::size(protocols)], packet);
            if (random() % 8 == 0)
                line[random() % line.size()] = static_cast<std::uint8_t>(random());
            end.receive(line, now);
            end.take_line();
        }
        EXPECT_NE(end.phase(), ppp_phase::up);
    }
}

} // namespace
