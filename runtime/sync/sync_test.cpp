#include "runtime/sync/sync.h"
#include "tests/support/in_task.h"

#include <gtest/gtest.h>

namespace {

TEST(Semaphores, CountPostsAndTimeOutInTicks) {
    os_sem sem;
    OS_SEM_CREATE(&sem, "test", 1);
    EXPECT_EQ(os_sem_trywait(&sem), 0);
    EXPECT_EQ(os_sem_trywait(&sem), -1);
    EXPECT_EQ(os_sem_timedwait(&sem, 0), -2);
    int result = 1;
    in_task([&] { result = os_sem_timedwait(&sem, 5); });
    kernel::advance(49);
    EXPECT_EQ(result, 1);
    kernel::advance(1);
    EXPECT_EQ(result, -2);
    os_sem_post(&sem);
    int count = 0;
    os_sem_count(&sem, &count);
    EXPECT_EQ(count, 1);
}

TEST(Mutexes, AreRecursiveAndOnlyTheOwnerUnlocks) {
    os_mutex mutex;
    os_mutex_create(&mutex, "test");
    char owner[5] = {};
    EXPECT_EQ(OS_MUTEX_OWNER_NAME(&mutex, owner, sizeof owner), -1);
    for (int i = 0; i < 3; ++i) os_mutex_lock(&mutex);
    EXPECT_EQ(OS_MUTEX_OWNER_NAME(&mutex, owner, 4), 0);
    EXPECT_STREQ(owner, "tes");

    int tried = 0;
    int unlocked = 0;
    bool locked = false;
    in_task([&] {
        tried = os_mutex_trylock(&mutex);
        unlocked = os_mutex_unlock(&mutex);
        os_mutex_guard hold(mutex);
        locked = true;
    });
    EXPECT_EQ(tried, -1);
    EXPECT_EQ(unlocked, -1);
    os_mutex_unlock(&mutex);
    os_mutex_unlock(&mutex);
    kernel::settle();
    EXPECT_FALSE(locked);
    EXPECT_EQ(os_mutex_unlock(&mutex), 0);
    kernel::settle();
    EXPECT_TRUE(locked);
}

TEST(EventFlags, OptionsDecideWhatSatisfiesAndWhatIsConsumed) {
    struct {
        std::uint32_t bits;
        int options;
        std::uint32_t found;
        std::uint32_t left;
    } const cases[] = {
        {0b0011, OS_EVENT_ANY, 0b0101, 0b0101},
        {0b0011, OS_EVENT_ALL, 0, 0b0101},
        {0b0011, OS_EVENT_ANY | OS_EVENT_CONSUME, 0b0101, 0b0100},
        {0b0011, OS_EVENT_ANY | OS_EVENT_ALL, 0b0101, 0b0101},
        {0b0101, OS_EVENT_ALL | OS_EVENT_CONSUME, 0b0101, 0},
        {0b0011, OS_EVENT_CONSUME, 0, 0b0101}, // neither any nor all: all
    };
    os_event_flags flags;
    for (const auto &each : cases) {
        OS_EVENT_FLAG_CREATE(&flags, "test");
        os_event_flag_set(&flags, 0b1101, OS_EVENT_OR);
        os_event_flag_set(&flags, 0b0111, OS_EVENT_AND);
        std::uint32_t value = 99;
        EXPECT_EQ(OS_EVENT_FLAG_TRYWAIT(&flags, each.bits, each.options, &value), each.found);
        EXPECT_EQ(value, each.found);
        EXPECT_EQ(flags.kernel_object.value(), each.left) << each.options;
    }

    int result = 1;
    in_task([&] { result = OS_EVENT_FLAG_TIMEDWAIT(&flags, 0x80, OS_EVENT_ALL, nullptr, 3); });
    kernel::advance(30);
    EXPECT_EQ(result, -2);
}

TEST(Mailboxes, HoldOneMessageOfPointers) {
    os_mailbox mailbox;
    os_mailbox_create(&mailbox, "test");
    const auto wide = reinterpret_cast<std::uintptr_t>(&mailbox);
    EXPECT_EQ(os_mailbox_send(&mailbox, {1, 2, 3, wide}), 0);
    EXPECT_EQ(os_mailbox_send_try(&mailbox, {5}), -1);
    int sent = 1;
    in_task([&] { sent = os_mailbox_send(&mailbox, {6}); });
    EXPECT_EQ(sent, 1);
    os_message message{};
    EXPECT_EQ(os_mailbox_receive(&mailbox, &message), 0);
    EXPECT_EQ(message, (os_message{1, 2, 3, wide}));
    kernel::settle();
    EXPECT_EQ(sent, 0);
    EXPECT_EQ(os_mailbox_receive_try(&mailbox, &message), 0);
    EXPECT_EQ(message[0], 6U);
    int received = 1;
    in_task([&] { received = os_mailbox_receive_timed(&mailbox, &message, 2); });
    kernel::advance(20);
    EXPECT_EQ(received, -2);
}

} // namespace
