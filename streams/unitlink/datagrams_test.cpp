/*
 * Plays a sender and a receiver of numbered datagrams against each other over a simulated line,
 * then hands odd input straight to both and to the packet reader. The class line holds the one
 * clock: send() puts a record head before a packet and feeds it to the sender, and
 * pass_millisecond() moves datagrams through the queue to the receiver, ready bytes through the
 * reader into got, and the receiver's wishes back to the sender. Time stands still unless
 * pass_millisecond() runs, so the tests call it to let things arrive. The random numbers have
 * fixed seeds, so each run meets the same losses.
 */
#include "streams/unitlink/datagrams.h"

#include "streams/packets/packets.h"
#include "streams/unitlink/wire.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <random>

using namespace unitlink;

namespace {

using data = std::vector<std::uint8_t>;

// Its number stands in every word, so that a torn one shows.
data packet(int number, std::size_t words) {
    // The words follow the packet's head, lowest byte first: number 258 becomes 2, 1, 0, 0.
    data made = stream_packet_make({.camera = number, .payload = {}});
    for (std::size_t i = 0; i < words; ++i)
        for (int shift = 0; shift < 32; shift += 8)
            made.push_back(static_cast<std::uint8_t>(number >> shift));
    return made;
}

// A sender and a receiver with a bad line between them, a millisecond at a time.
class line {
  public:
    // How many of a hundred datagrams are lost, the bytes that fit a millisecond, and how long they
    // are on their way.
    explicit line(unsigned loss, std::size_t width = 1 << 20, std::uint64_t delay = 3)
        : loss_(loss), width_(width), delay_(delay) {}

    // False when it stands still.
    bool send(const data &packet) {
        const auto head = record_head(packet.size());
        data all(head.begin(), head.end());
        all.insert(all.end(), packet.begin(), packet.end());
        int wait = 0;
        // Hands over as much as there is room for and lets time pass for the rest, since only
        // answers from the receiver make room again. With no room, count is 0 and the round merely
        // waits.
        for (std::span<const std::uint8_t> rest = all; !rest.empty() && wait < 20'000; ++wait) {
            const std::size_t count = std::min(rest.size(), sender.room());
            sender.add(rest.first(count));
            rest = rest.subspan(count);
            // A packet that fits at once doesn't move the clock, so a loop that runs until some
            // time is reached gets there only by filling the sender's room.
            if (!rest.empty()) pass_millisecond();
        }
        return wait < 20'000;
    }

    void pass_millisecond() {
        ++now;
        // At most 8 * 1436 = 11'488 bytes leave in a millisecond. With nothing to send the pieces
        // are empty, and post() passes over them.
        for (int i = 0; i < 8; ++i) post(sender.next(1436));
        while (!wire_.empty() && wire_.front().due <= now) {
            const datagram each = std::move(wire_.front());
            wire_.pop_front();
            receiver.take(each.count, each.bytes, now);
        }
        // The bytes behind a gap can't complete the packet begun before it, so the reader has to
        // start afresh before it gets them.
        if (receiver.has_lost_some()) reader_.next();
        // The reader may take less than it is offered, as it stops at the end of a packet; done()
        // gives back just what it took, and the rest comes round again.
        while (!receiver.ready().empty()) {
            receiver.done(reader_.take(receiver.ready()));
            if (!reader_.is_whole()) continue;
            got.push_back(std::move(reader_.packet()));
            reader_.next();
        }
        // The way back loses as many as the way there, but knows neither delay nor width. A wish
        // with a length asks for bytes once more, in pieces: 3000 become 1436, 1436 and 128. One
        // without a length acknowledges all up to its count.
        for (const auto &wish : receiver.wishes(now)) {
            if (is_cut || random_() % 100 < loss_) continue;
            if (wish.length > 0)
                for (int done = 0; done < wish.length; done += 1436)
                    post({wish.count + static_cast<std::uint32_t>(done),
                          static_cast<std::size_t>(std::min(1436, wish.length - done))});
            else if (sender.acknowledge(wish.count, now) == sent_bytes::answer::repeated)
                post(sender.last_word());
        }
    }

    std::uint64_t now = 1;
    sent_bytes sender;
    arrived_bytes receiver;
    std::vector<data> got;
    std::size_t posted = 0; // bytes
    bool is_cut = false;

  private:
    struct datagram {
        std::uint64_t due;
        std::uint32_t count;
        data bytes;
    };
    void post(sent_bytes::piece piece) {
        data bytes(piece.length);
        if (piece.length == 0 || !sender.copy(piece, bytes)) return;
        // Counted before the line may drop it, so that posted shows what the sender costs, lost
        // datagrams and copies included.
        posted += piece.length;
        constexpr std::uint64_t longest_queue = 200;
        // The line's time is measured in bytes: millisecond n begins at byte n * width_. With a
        // width of 250, 1436 bytes posted at 10 on an idle line go from 2500 to 3936, are out at
        // 3936 / 250 = 15 and due at 18 with a delay of 3. What would have to queue for more than
        // 200 ms is dropped, and takes up no time on the line.
        const std::uint64_t begin = std::max(now * width_, sent_);
        if (is_cut || random_() % 100 < loss_ || begin / width_ > now + longest_queue) return;
        sent_ = begin + piece.length;
        const std::uint64_t delay = delay_ + (random_() % 20 == 0 ? 6 : 0); // some are overtaken
        // Only 24 bits of the count travel, so the receiver has to find its place again when they
        // start over at 0.
        const datagram made{sent_ / width_ + delay, piece.count & 0xFFFFFF, std::move(bytes)};
        // Keeps the queue sorted by due time, on which the loop in pass_millisecond() relies;
        // those due together stay in the order they were sent.
        wire_.insert(std::ranges::upper_bound(wire_, made.due, {}, &datagram::due), made);
    }

    const unsigned loss_;
    const std::size_t width_;
    const std::uint64_t delay_;
    std::uint64_t sent_ = 0; // the line is busy until this many bytes from its beginning
    std::mt19937 random_{5};
    packet_reader reader_{1 << 20};
    std::deque<datagram> wire_;
};

// 18 MB go once round the numbers that travel.
TEST(Datagrams, EveryPacketArrivesWholeHoweverBadTheLine) {
    // Loss in percent and number of packets. Small packets have 20'000 bytes on average, so only
    // the 900 get past the 16'777'216 numbers; 200 make about 5 MB.
    constexpr std::pair<unsigned, int> lines[] = {{0, 200}, {5, 900}, {30, 200}};
    for (const auto &[loss, packets] : lines) {
        line bad(loss);
        std::vector<data> sent;
        std::mt19937 random(3);
        for (int number = 1; number <= packets; ++number) {
            const bool is_big = number % 150 == 0; // more than there is room for
            sent.push_back(packet(number, is_big ? 200'000 : random() % 10'000));
            ASSERT_TRUE(bad.send(sent.back())) << number;
        }
        for (int i = 0; i < 5000; ++i) bad.pass_millisecond(); // the last ones may have been lost
        // What began before anything had arrived may be lost.
        ASSERT_GE(bad.got.size(), sent.size() - 1) << loss;
        // Compared from the end, because the one that may be missing is the first.
        EXPECT_TRUE(std::equal(bad.got.rbegin(), bad.got.rend(), sent.rbegin())) << loss;
        EXPECT_FALSE(bad.receiver.is_silent(bad.now)) << "though nothing has been sent for seconds";
    }
}

// 25 pictures a second, now and then a large one, take half of it.
TEST(Datagrams, ANarrowLineIsNotFlooded) {
    // 250 bytes a millisecond carry 10'000 in the 40 ms between two pictures. A usual one has 3000
    // bytes, a large one 60'000, which keeps the line busy for 240 ms.
    line narrow(0, 250);
    for (int number = 1; number <= 500; ++number) {
        ASSERT_TRUE(narrow.send(packet(number, number % 25 == 0 ? 15'000 : 750)));
        for (int i = 0; i < 40; ++i) narrow.pass_millisecond();
    }
    for (int i = 0; i < 1000; ++i) narrow.pass_millisecond();
    EXPECT_EQ(narrow.got.size(), 500U);
    const std::size_t useful = 20 * 60'000 + 480 * 3000;
    // Heads and repeated bytes together must stay below the size of the pictures themselves.
    EXPECT_LT(narrow.posted, 2 * useful);
}

// Whoever sends too much, or asks again before an answer can be there, fills it with copies.
TEST(Datagrams, ATooNarrowLineCarriesWhatItCan) {
    constexpr std::size_t width = 100, words = 750;
    line narrow(2, width, 150);
    while (narrow.now < 60'000) ASSERT_TRUE(narrow.send(packet(1, words)));
    // The line could carry 6'000'000 bytes in that minute; 60% of them are 1200 packets of 3000
    // bytes.
    EXPECT_GT(narrow.got.size() * words * 4, 60'000 * width * 6 / 10);
}

TEST(Datagrams, GoOnSoonAfterACutLine) {
    line one(0);
    one.send(packet(1, 5000));
    for (int i = 0; i < 1000; ++i) one.pass_millisecond();
    one.is_cut = true;
    // Fills the room with zeros that hold no packet, so that the sender has much under way which
    // nobody answers.
    one.sender.add(data(one.sender.room()));
    for (int i = 0; i < 7000; ++i) {
        one.pass_millisecond();
        // The receiver doesn't start over by itself: its owner has to look for silence and call
        // begin_anew().
        if (one.receiver.is_silent(one.now)) one.receiver.begin_anew();
    }
    one.is_cut = false;
    for (int i = 0; i < 1000; ++i) one.pass_millisecond();
    EXPECT_GT(one.sender.room(), 0U) << "it still waits for an answer";
    one.send(packet(2, 5000));
    for (int i = 0; i < 1000; ++i) one.pass_millisecond();
    ASSERT_FALSE(one.got.empty());
    EXPECT_EQ(one.got.back(), packet(2, 5000));
}

TEST(Datagrams, ASenderMayBeginAnew) {
    line one(0);
    one.send(packet(1, 5000));
    one.send(packet(2, 5000));
    // A datagram posted in the first of these arrives in the fourth, unless it is a slow one,
    // while later ones are still on their way when the sender is replaced.
    for (int i = 0; i < 4; ++i) one.pass_millisecond(); // in the midst of them
    one.sender = {};
    one.send(packet(3, 20000));
    for (int i = 0; i < 200; ++i) one.pass_millisecond();
    ASSERT_FALSE(one.got.empty());
    EXPECT_EQ(one.got.back(), packet(3, 20000));
}

TEST(Datagrams, AReceiverMayBeginAnew) {
    line one(0);
    one.is_cut = true;
    one.sender.add(data(one.sender.room()));
    for (int i = 0; i < 100; ++i) one.pass_millisecond();
    one.is_cut = false;
    // The cut line has swallowed all that was posted so far, so the receiver knows nothing of the
    // first roomful; what is added after this call must arrive whole nevertheless.
    one.sender.forget_unread();
    one.send(packet(1, 5000));
    for (int i = 0; i < 200; ++i) one.pass_millisecond();
    ASSERT_FALSE(one.got.empty());
    EXPECT_EQ(one.got.back(), packet(1, 5000));
}

TEST(Datagrams, ForgedOnesDoNoHarm) {
    constexpr std::uint64_t now = 100;
    const data word(4, 'x'), much(1436, 'x');
    arrived_bytes receiver;
    receiver.take(0xFFFFF0, word, now);
    // The first word ends at 0xFFFFF4, where the next byte is expected. This one lies a whole
    // window further, so it must add nothing to what is ready.
    receiver.take(0xFFFFF4 + datagram_window, much, now); // ahead of the room
    EXPECT_EQ(receiver.ready().size(), 4U);
    EXPECT_EQ(receiver.wishes(now).size(), 1U);
    // Words of 4 bytes, 8 apart, leave 4 missing before each. The numbers wrap on the way:
    // 0xFFFFFC is followed by 4.
    for (std::uint32_t i = 1; i < 60000; ++i)
        receiver.take((0xFFFFF4 + 8 * i) & 0xFFFFFF, word, now);
    EXPECT_LE(receiver.wishes(now).size(), 101U) << "a gap behind every word";

    sent_bytes sender;
    sender.add(much);
    // Of the 1436 bytes 1000 count as sent, which is the border for copy() and acknowledge()
    // below: 1200 has been added but not sent, so it is beyond.
    sender.next(1000);
    data into(2000);
    EXPECT_TRUE(sender.copy({0, 1000}, into));
    EXPECT_FALSE(sender.copy({0, 1001}, into)) << "it wasn't sent";
    // In 24 bits 0xFFFFF0 is 16 before 0, so this piece would reach across the beginning.
    EXPECT_FALSE(sender.copy({0xFFFFF0, 32}, into)) << "before the beginning";
    EXPECT_EQ(sender.acknowledge(500, now), sent_bytes::answer::moves_on);
    EXPECT_EQ(sender.acknowledge(400, now), sent_bytes::answer::stale);
    EXPECT_EQ(sender.acknowledge(1200, now), sent_bytes::answer::beyond);
    sender.add(data(sender.room()));
    EXPECT_EQ(sender.room(), 0U);
}

TEST(Packets, AreFoundAmongRubbish) {
    data all(37, 0xAB);
    // A head that promises almost 4 GB. The reader, made for 1000, must not wait for that but look
    // for the next one.
    const auto endless = record_head(0xFFFFFFFC);
    all.insert(all.end(), endless.begin(), endless.end());
    all.insert(all.end(), {0x89, 0xEF, 0x12, 0xAB});
    for (int number : {1, 2}) {
        const data each = packet(number, 30);
        const auto head = record_head(each.size());
        all.insert(all.end(), head.begin(), head.end());
        all.insert(all.end(), each.begin(), each.end());
        all.insert(all.end(), 5, 0);
    }
    // Single bytes tear every head apart, 33 cut at changing places, and all at once puts both
    // packets into one call.
    for (const std::size_t step : {std::size_t{1}, std::size_t{33}, all.size()}) {
        packet_reader reader(1000);
        std::vector<data> got;
        for (std::size_t at = 0; at < all.size();) {
            // take() stops behind a whole packet, so at moves on by what was taken, not by step.
            at += reader.take(std::span(all).subspan(at, std::min(step, all.size() - at)));
            if (!reader.is_whole()) continue;
            got.push_back(reader.packet());
            reader.next();
        }
        EXPECT_EQ(got, (std::vector{packet(1, 30), packet(2, 30)}));
    }
}

} // namespace
