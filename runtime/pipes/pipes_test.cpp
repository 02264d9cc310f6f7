/*
 * Checks pipes and queues through their public functions. One stress test sends from a deferred
 * routine and four tasks at once into one pipe, while the test itself is the only receiver and
 * rebuilds each message to compare it. The smaller tests start tasks that come to wait on a full
 * or empty pipe, then read, reset or move the clock and look at what the tasks got. One tick is 10
 * units of `kernel::advance`, so a wait of 5 ticks ends at 50.
 */
#include "runtime/pipes/pipes.h"

#include "runtime/interrupts/interrupts.h"
#include "runtime/threads/errors.h"
#include "tests/support/in_task.h"

#include <algorithm>
#include <array>
#include <string>

#include <gtest/gtest.h>

namespace {

#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
// Fewer under the sanitizers, which slow the run. Either count must stay below 16,777,216, as
// `message::number` has 24 bits.
constexpr std::uint32_t messages_each = 100'000;
#else
constexpr std::uint32_t messages_each = 400'000;
#endif

// A message of 8 to 71 bytes whose every byte follows from its sender and its number.
struct message {
    // Counts the whole message, these first 8 bytes included. The receiver reads 8 bytes first and
    // learns from them how much filling follows.
    std::uint32_t length;
    std::uint32_t sender : 8;
    std::uint32_t number : 24;
    std::array<std::uint8_t, 63> filling;

    // Leaves the fields unset, for a message that is about to be received into.
    message() = default;
    // Sender 2 with number 10 gives 8 + (70 + 2) % 64 = 16 bytes, of which 8 are filling with the
    // value 12. The changing lengths let messages meet the end of the 10,000-byte buffer at
    // different places.
    message(std::uint32_t from, std::uint32_t count)
        : length(8 + (count * 7 + from) % 64), sender(from), number(count) {
        std::fill_n(filling.begin(), length - 8, static_cast<std::uint8_t>(count + from));
    }
};

struct stress {
    os_pipe pipe;
    std::array<char, 10'000> buffer;
    os_interrupt interrupt;
    // Touched by the deferred routine alone, so it needs no lock.
    std::uint32_t deferred_sent = 0;
};

void send_waiting(std::intptr_t sender, void *argument) {
    auto &pipe = static_cast<stress *>(argument)->pipe;
    for (std::uint32_t i = 0; i < messages_each; ++i) {
        const message next(sender, i);
        EXPECT_EQ(os_pipe_send_wait(&pipe, &next, next.length), 0);
    }
}

void send_trying(std::intptr_t sender, void *argument) {
    auto &pipe = static_cast<stress *>(argument)->pipe;
    for (std::uint32_t i = 0; i < messages_each; ++i) {
        const message next(sender, i);
        while (OS_PIPE_SEND_TRYWAIT(&pipe, &next, next.length) != 0) OS_THREAD_YIELD();
    }
}

// Sender 0. It can't wait, so it sends at most 10 messages a run and posts itself again until its
// share is done. When the pipe is full it leaves early; `deferred_sent` then hasn't moved, and the
// next run builds the same message again.
void send_deferred(os_interrupt *interrupt, std::uint32_t) {
    auto &test = *static_cast<stress *>(interrupt->data);
    for (int burst = 0; burst < 10 && test.deferred_sent < messages_each; ++burst) {
        const message next(0, test.deferred_sent);
        if (OS_PIPE_SEND_TRYWAIT(&test.pipe, &next, next.length) != 0) break;
        ++test.deferred_sent;
    }
    if (test.deferred_sent < messages_each) OS_INTERRUPT_POST_HISR(interrupt);
}

// One receive may give less than was asked for, so this goes on until `length` bytes are there.
// With length 0, as for the filling of an 8-byte message, it doesn't touch the pipe, where it
// would wait for bytes of the next message.
void receive_exactly(os_pipe &pipe, void *buffer, std::size_t length) {
    for (auto *place = static_cast<char *>(buffer); length > 0;) {
        const int part = os_pipe_recv(&pipe, place, length);
        ASSERT_GT(part, 0);
        place += part;
        length -= static_cast<std::size_t>(part);
    }
}

TEST(Pipe, MessagesOfAllSendersArriveWholeAndInOrder) {
    stress test;
    ASSERT_EQ(OS_PIPE_CREATE(&test.pipe, "stress", test.buffer.data(), test.buffer.size()), 0);
    OS_INTERRUPT_CREATE(&test.interrupt, "stress", os_no_vector, 0, nullptr, send_deferred, &test);
    OS_INTERRUPT_POST_HISR(&test.interrupt);
    // Sender 0 is the deferred routine posted above; of the tasks, 1 and 3 wait for room while 2
    // and 4 try and yield.
    constexpr int senders = 5;
    for (int sender = 1; sender < senders; ++sender)
        ASSERT_NE(create_task("sender", sender % 2 != 0 ? send_waiting : send_trying, sender, &test,
                              0, 10),
                  nullptr);

    // The next number due from each sender. Order holds only within one sender, since the messages
    // of different senders mix freely.
    std::array<std::uint32_t, senders> expected{};
    for (std::uint32_t i = 0; i < senders * messages_each; ++i) {
        message got;
        // Taking a message in two reads works only because nobody else receives from this pipe.
        receive_exactly(test.pipe, &got, 8);
        // Must come before the sender is used as an index into `expected`.
        ASSERT_LT(got.sender, senders);
        // A lost, repeated or overtaken message shows here as a number other than the expected
        // one.
        const message wanted(got.sender, expected[got.sender]++);
        ASSERT_EQ(got.number, wanted.number) << "from " << got.sender;
        ASSERT_EQ(got.length, wanted.length);
        receive_exactly(test.pipe, got.filling.data(), got.length - 8);
        ASSERT_TRUE(std::equal(got.filling.begin(), got.filling.begin() + got.length - 8,
                               wanted.filling.begin()));
    }
    // The last message can be received before its sender has returned from the send, and the pipe
    // lives on this stack, so the senders have to come to rest before it is deleted.
    kernel::settle();
    EXPECT_EQ(os_pipe_recv_trywait(&test.pipe, test.buffer.data(), 1), -1);
    EXPECT_EQ(os_error(), OS_EAGAIN);
    EXPECT_EQ(OS_PIPE_DELETE(&test.pipe), 0);
    os_interrupt_delete(&test.interrupt);
}

TEST(Pipe, GivesWhatIsThereAndTakesWhatFits) {
    os_pipe pipe;
    std::array<char, 100> buffer{};
    std::array<char, 200> data{};
    OS_PIPE_CREATE(&pipe, "test", buffer.data(), buffer.size());
    // 101 bytes could never fit into 100, hence OS_EINVAL; the single byte refused below would fit
    // later, hence OS_EAGAIN.
    EXPECT_EQ(OS_PIPE_SEND_TRYWAIT(&pipe, data.data(), 101), -1);
    EXPECT_EQ(os_error(), OS_EINVAL);
    EXPECT_EQ(OS_PIPE_SEND_TRYWAIT(&pipe, data.data(), 100), 0);
    EXPECT_EQ(OS_PIPE_SEND_TRYWAIT(&pipe, data.data(), 1), -1);
    EXPECT_EQ(os_error(), OS_EAGAIN);
    EXPECT_EQ(os_pipe_recv(&pipe, data.data(), 70), 70);
    // 100 - 70 leaves 30, which come at once although 200 were asked for.
    EXPECT_EQ(os_pipe_recv(&pipe, data.data(), 200), 30);

    int received = 0;
    int error = 0;
    in_task([&] {
        received = OS_PIPE_RECV_WAIT(&pipe, data.data(), 1, 4);
        error = os_error();
    });
    // Refused while the task waits in its receive; after the timeout the same call succeeds.
    EXPECT_EQ(OS_PIPE_DELETE(&pipe), -1);
    kernel::advance(40);
    EXPECT_EQ(received, -1);
    EXPECT_EQ(error, OS_ETIMEDOUT);
    EXPECT_EQ(OS_PIPE_DELETE(&pipe), 0);
}

// With 4 of 10 bytes taken, "Z" would fit at once but has to queue behind the 8 bytes that don't.
// Reading 3 bytes leaves 1, and 1 + 8 + 1 fills the pipe exactly.
TEST(Pipe, ASmallMessageDoesNotOvertakeALargeOneThatWaits) {
    os_pipe pipe;
    std::array<char, 10> buffer{};
    OS_PIPE_CREATE(&pipe, "test", buffer.data(), buffer.size());
    os_pipe_send_wait(&pipe, "1234", 4);
    in_task([&] { os_pipe_send_wait(&pipe, "abcdefgh", 8); });
    in_task([&] { os_pipe_send_wait(&pipe, "Z", 1); });
    std::string all;
    std::array<char, 3> part{};
    for (int size = 0; (size = os_pipe_recv_trywait(&pipe, part.data(), part.size())) > 0;)
        all.append(part.data(), static_cast<std::size_t>(size));
    EXPECT_EQ(all, "1234abcdefghZ");
}

// Nothing is read here: "Z" gets in only because the sender before it gives up after 5 ticks,
// between 49 and 50. `sent` starts at 1, which no send returns, so 1 means still waiting.
TEST(Pipe, ALargeMessageThatGivesUpMakesWay) {
    os_pipe pipe;
    std::array<char, 10> buffer{};
    OS_PIPE_CREATE(&pipe, "test", buffer.data(), buffer.size());
    os_pipe_send_wait(&pipe, "1234", 4);
    in_task([&] { OS_PIPE_SEND_TIMEDWAIT(&pipe, "abcdefgh", 8, 5); });
    int sent = 1;
    in_task([&] { sent = os_pipe_send_wait(&pipe, "Z", 1); });
    kernel::advance(49);
    EXPECT_EQ(sent, 1);
    kernel::advance(1);
    EXPECT_EQ(sent, 0);
}

// A queue for three ints together with its storage. `receive` gives -1 for an empty queue, so -1
// can't serve as a number to send.
struct number_queue {
    os_queue queue;
    std::array<int, 3> buffer;
    number_queue() {
        OS_QUEUE_CREATE(&queue, "numbers", buffer.data(), buffer.size(), sizeof(int));
    }
    int send(int number) { return OS_QUEUE_SEND_TRYWAIT(&queue, &number, sizeof number); }
    int receive() {
        int number = -1;
        return os_queue_recv_trywait(&queue, &number, sizeof number) > 0 ? number : -1;
    }
};

TEST(Queue, OverwritingDropsTheOldest) {
    number_queue numbers;
    for (int i = 1; i <= 3; ++i) EXPECT_EQ(numbers.send(i), 0);
    EXPECT_EQ(numbers.send(4), -1);
    // The queue holds 1, 2, 3, as 4 was refused. Sending 5 pushes out 1 and leaves the count at 3.
    const int newest = 5;
    EXPECT_EQ(os_queue_send_overwrite(&numbers.queue, &newest, sizeof newest), 0);
    EXPECT_EQ(os_queue_count(&numbers.queue), 3);
    EXPECT_EQ(numbers.receive(), 2);
    EXPECT_EQ(numbers.receive(), 3);
    EXPECT_EQ(numbers.receive(), 5);
    EXPECT_EQ(numbers.receive(), -1);
}

TEST(Queue, ResettingEmptiesItAndLetsWaitingSendersIn) {
    number_queue numbers;
    for (int i = 1; i <= 3; ++i) numbers.send(i);
    EXPECT_EQ(OS_QUEUE_RESET(&numbers.queue), 0);
    EXPECT_EQ(os_queue_count(&numbers.queue), 0);

    for (int i = 1; i <= 3; ++i) numbers.send(i);
    const int waits = 4;
    in_task([&] { OS_QUEUE_SEND_WAIT(&numbers.queue, &waits, sizeof waits); });
    // -1 reports that a sender was waiting; the queue is emptied all the same. 1, 2 and 3 are
    // gone, and the waiting 4 has moved in.
    EXPECT_EQ(OS_QUEUE_RESET(&numbers.queue), -1);
    EXPECT_EQ(numbers.receive(), 4);
    EXPECT_EQ(numbers.receive(), -1);

    // Never created, so the calls return -3 before they look at size or pipe.
    os_queue none;
    EXPECT_EQ(OS_QUEUE_RESET(&none), -3);
    EXPECT_EQ(OS_QUEUE_SEND_WAIT(&none, &waits, sizeof waits), -3);
}

} // namespace
