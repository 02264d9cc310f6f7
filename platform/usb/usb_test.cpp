/*
 * Plays the USB/IP server at one end of a socket pair while import_device() works at the other, so
 * the device code runs over a real stream without a network. The first test fixes the order of
 * messages to check how an aborted, a stalled and a late transfer end. The second has a thousand
 * servers misbehave at random and checks that each submitted transfer ends exactly once and that
 * no thread or file descriptor stays behind. In both, the server needs a thread of its own,
 * because import_device() waits for its answer.
 */
#include "platform/kernel/kernel.h"
#include "platform/usb/exported.h"
#include "platform/usb/wire.h"
#include "runtime/bytes/bytes.h"

#include <array>
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <random>
#include <thread>

#include <sys/socket.h>
#include <unistd.h>

#include <gtest/gtest.h>

namespace {

using namespace usbport;
using data = std::vector<std::uint8_t>;

// The other machine, which exports a device through `socket` and answers as it likes.
struct server {
    int socket;
    // Only answer_badly() draws from it; the first test leaves it at its default seed.
    std::mt19937 chance;

    // MSG_WAITALL gathers a message that arrives in pieces. Reading nothing succeeds without a
    // call, which take() relies on for messages without data.
    bool read(std::span<std::uint8_t> bytes) const {
        return bytes.empty() || recv(socket, bytes.data(), bytes.size(), MSG_WAITALL) ==
                                    static_cast<ssize_t>(bytes.size());
    }
    bool write(const data &bytes) const {
        // The device may have closed its end already. MSG_NOSIGNAL turns that into a failed send
        // instead of a SIGPIPE that would kill the test.
        return send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL) ==
               static_cast<ssize_t>(bytes.size());
    }
    // Reads 8 bytes of request head and 32 of bus ID. The answer is 8 bytes plus 312 of details,
    // and its zeros mean success.
    bool grant() const {
        std::array<std::uint8_t, 40> request;
        data answer(320);
        answer[3] = 3;
        return read(request) && request[3] == 3 && write(answer);
    }
    static data answer_to(std::span<const std::uint8_t> header, int status, const data &sent) {
        data answer(header_size);
        // A submit (1) is answered by 3, an unlink (2) by 4. The number in bytes 4 to 7 goes back
        // unchanged, as the device finds the transfer by it.
        answer[3] = header[3] == 2 ? 4 : 3;
        std::copy_n(&header[4], 4, &answer[4]);
        bytes::store_be32(&answer[20], static_cast<std::uint32_t>(status));
        bytes::store_be32(&answer[24], static_cast<std::uint32_t>(sent.size()));
        answer.insert(answer.end(), sent.begin(), sent.end());
        return answer;
    }
    // The next message's header, without the data that follows.
    bool take(std::array<std::uint8_t, header_size> &header) const {
        if (!read(header)) return false;
        // Only a submit towards the device has data behind its header. It must be drained, or the
        // next read would take it for a header.
        const bool sends = header[3] == 1 && header[15] == 0;
        data ignored(sends ? bytes::load_be32(&header[24]) : 0);
        return read(ignored);
    }
};

std::shared_ptr<transfer> make_transfer(std::uint8_t endpoint, std::size_t size,
                                        std::atomic<int> &ended) {
    auto made = std::make_shared<transfer>();
    made->endpoint = endpoint;
    made->data.resize(size);
    // Holds a reference, so the counter has to outlive the transfer.
    made->done = [&ended] { ++ended; };
    return made;
}

TEST(UsbPort, TransfersAreAnsweredAbortedAndEnded) {
    std::array<int, 2> ends;
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends.data()), 0);
    std::thread other([&] {
        const server far{ends[1], {}};
        std::array<std::uint8_t, header_size> first, second, unlink;
        // Messages come in the order of the calls below: two submits, then the unlink that abort()
        // causes.
        ASSERT_TRUE(far.grant() && far.take(first) && far.take(second) && far.take(unlink));
        EXPECT_EQ(bytes::load_be32(&unlink[20]), bytes::load_be32(&first[4]));
        far.write(far.answer_to(first, 0, {1, 2})); // just before it heard of the abort
        far.write(far.answer_to(unlink, 0, {}));
        far.write(far.answer_to(second, -EPIPE, {})); // without data, and nothing behind it
    });
    const auto device = import_device(ends[0], "1-2");
    ASSERT_NE(device, nullptr);
    std::atomic<int> ended = 0;
    const auto aborted = make_transfer(0x81, 8, ended), stalled = make_transfer(0x82, 8, ended),
               late = make_transfer(0x81, 8, ended);
    device->submit(aborted);
    device->submit(stalled);
    device->abort(*aborted);
    // Checked without waiting, so abort() must have ended the transfer by the time it returns.
    EXPECT_EQ(aborted->status, ECONNRESET);
    other.join();
    // Closing the far end is what pulls the device out; await_end() wouldn't return before. The
    // answers written earlier can still be read, so the stalled transfer gets its EPIPE and not
    // ENODEV.
    close(ends[1]);
    device->await_end();
    EXPECT_EQ(stalled->status, EPIPE);
    device->submit(late);
    EXPECT_EQ(late->status, ENODEV);
    // One each for the three transfers: the late answer to the aborted one didn't call `done`
    // again.
    EXPECT_EQ(ended, 3);
}

std::ptrdiff_t open_files() {
    // The iterator's own descriptor is counted too, but in both measurements, so it cancels out.
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

constexpr int transfers = 12;

// Answers that are too long, belong to nobody, break off, or are none.
void answer_badly(server far) {
    std::array<std::uint8_t, header_size> header;
    if (far.chance() % 8 != 0 && far.grant())
        for (int left = transfers; left > 0 && far.take(header) && far.chance() % 8 != 0;) {
            // Unlinks don't count, as their number depends on the test's random aborts.
            if (header[3] == 1) --left;
            // Up to 9 bytes for a transfer with room for 8; for the other direction the remainder
            // by 1 is 0, so no data.
            data answer = far.answer_to(header, far.chance() % 3 == 0 ? -EPIPE : 0,
                                        data(far.chance() % (header[15] != 0 ? 10 : 1)));
            // The mask is 1 to 255 and never 0, so the chosen byte really changes.
            if (far.chance() % 8 == 0)
                answer[far.chance() % answer.size()] ^= 1 + far.chance() % 255;
            if (far.chance() % 8 == 0) answer.resize(far.chance() % answer.size());
            far.write(answer);
        }
    close(far.socket);
}

TEST(UsbPort, AThousandDevicesLeaveNothingBehind) {
    const auto files = open_files();
    const std::size_t threads = kernel::thread_list().size();
    // Fixed seeds make the random choices repeatable, and each thread has a generator of its own.
    std::mt19937 chance(1);
    for (unsigned round = 0; round < 1000; ++round) {
        std::array<int, 2> ends;
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends.data()), 0);
        std::thread other(answer_badly, server{ends[1], std::mt19937(round)});
        std::atomic<int> ended = 0;
        int begun = 0;
        if (auto device = import_device(ends[0], "1-2")) {
            for (; begun < transfers; ++begun) {
                const auto next =
                    make_transfer(std::array<std::uint8_t, 3>{0x81, 0x02, 0}[begun % 3], 8, ended);
                device->submit(next);
                if (chance() % 3 == 0) device->abort(*next);
            }
            // Even rounds wait for the server to hang up. Odd ones destroy the device with
            // transfers possibly still open, which its destructor then has to end before `ended`
            // is compared.
            if (round % 2 == 0) device->await_end();
        }
        EXPECT_EQ(ended, begun) << round;
        other.join();
    }
    EXPECT_EQ(open_files(), files);
    EXPECT_EQ(kernel::thread_list().size(), threads);
}

} // namespace
