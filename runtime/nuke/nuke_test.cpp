#include "runtime/nuke/nuke.h"

#include "tests/support/in_task.h"

#include <array>

#include <gtest/gtest.h>

namespace {

TEST(NuSemaphores, TryOnceOrForSomeTicks) {
    os_sem sem;
    NU_Create_Semaphore(&sem, "test", 0);
    EXPECT_EQ(NU_Obtain_Semaphore(&sem, NU_NO_SUSPEND), -51);
    int status = 0;
    in_task([&] { status = NU_Obtain_Semaphore(&sem, 5); });
    kernel::advance(49);
    EXPECT_EQ(status, 0);
    kernel::advance(1);
    EXPECT_EQ(status, -51);
    NU_Release_Semaphore(&sem);
    EXPECT_EQ(NU_Obtain_Semaphore(&sem, NU_SUSPEND), 0);
}

TEST(NuQueues, CountInWords) {
    os_queue queue;
    std::array<std::uint32_t, 4> buffer{};
    ASSERT_EQ(NU_Create_Queue(&queue, "test", buffer.data(), 4, NU_FIXED_SIZE, 2, NU_FIFO), 0);
    std::array<std::uint32_t, 2> message{11, 22};
    EXPECT_EQ(NU_Send_To_Queue(&queue, message.data(), 2, NU_SUSPEND), 0);
    EXPECT_EQ(NU_Send_To_Queue(&queue, message.data(), 2, NU_NO_SUSPEND), 0);
    EXPECT_EQ(NU_Send_To_Queue(&queue, message.data(), 2, NU_NO_SUSPEND), -1);
    int status = 0;
    in_task([&] { status = NU_Send_To_Queue(&queue, message.data(), 2, 1); });
    kernel::advance(10);
    EXPECT_EQ(status, -50);
    message = {};
    std::size_t size = 0;
    EXPECT_EQ(NU_Receive_From_Queue(&queue, message.data(), 2, &size, NU_NO_SUSPEND), 0);
    EXPECT_EQ(size, 2U);
    EXPECT_EQ(message[1], 22U);
}

TEST(NuEvents, RefuseWhatIsNoOperation) {
    os_event_flags group;
    NU_Create_Event_Group(&group, "test");
    EXPECT_EQ(NU_Set_Events(&group, 1, 1), -13);
    EXPECT_EQ(NU_Set_Events(&group, 0b110, NU_OR), 0);
    std::uint32_t found = 0;
    EXPECT_EQ(NU_Retrieve_Events(&group, 1, 4, &found, NU_NO_SUSPEND), -13);
    EXPECT_EQ(NU_Retrieve_Events(&group, 0b011, NU_AND, &found, NU_NO_SUSPEND), -50);
    EXPECT_EQ(NU_Retrieve_Events(&group, 0b011, NU_OR_CONSUME, &found, NU_NO_SUSPEND), 0);
    EXPECT_EQ(found, 0b110U);
    EXPECT_EQ(NU_Retrieve_Events(&group, 0b010, NU_OR, &found, NU_NO_SUSPEND), -50);
}

TEST(NuTasks, WithoutPreemptionKeepEachOtherOutButMayWait) {
    std::array<int, 4> priorities{};
    int previous = 0;
    int steps = 0;
    kernel::semaphore go_on(0);
    in_task([&] {
        os_thread_record *self = NU_Current_Task();
        previous = NU_Change_Preemption(NU_NO_PREEMPT);
        priorities[0] = NU_Change_Priority(self, 0);
        NU_Change_Preemption(NU_Change_Preemption(NU_NO_PREEMPT)); // nested: stays off
        priorities[1] = NU_Change_Priority(self, 0);
        go_on.wait();
        ++steps;
        NU_Change_Preemption(NU_PREEMPT);
        priorities[2] = NU_Change_Priority(self, 0);
    });
    in_task([&] {
        NU_Change_Preemption(NU_NO_PREEMPT); // and ends like this
        ++steps;
    });
    EXPECT_EQ(steps, 1); // the first one waits
    go_on.post();
    kernel::settle();
    EXPECT_EQ(steps, 2);
    EXPECT_EQ(previous, NU_PREEMPT);
    EXPECT_EQ(priorities, (std::array{0, 0, 10, 0}));
    EXPECT_EQ(NU_Change_Preemption(3), 255);
}

} // namespace
