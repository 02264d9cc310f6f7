/*
 * Checks threads and tasks from creation to reclaiming, on the kernel's simulated course of time:
 * settle() lets the threads get on, and advance() moves the clock. The tests compare thread lists,
 * heap use, return values and printed lines. Records are mostly static, so that they outlast the
 * threads that use them.
 */
#include "runtime/threads/threads.h"

#include "runtime/interrupts/interrupts.h"
#include "tests/support/printed.h"

#include <atomic>
#include <cstring>
#include <memory>
#include <string>

#include <malloc.h>

#include <gtest/gtest.h>

namespace {

std::atomic<int> finished{0};

void finish(std::intptr_t, void *) {
    ++finished;
}

void run_short_tasks(int count) {
    finished = 0;
    for (int i = 0; i < count; ++i) {
        // A failed ASSERT leaves only this helper, not the test that called it.
        ASSERT_NE(create_task("short", finish, i, nullptr, 4096, 10), nullptr);
        // Lets the tasks run out after every hundred, so that thousands of them never exist at
        // once.
        if (i % 100 == 0) kernel::settle();
    }
    kernel::settle();
    EXPECT_EQ(finished, count);
}

TEST(Tasks, ThousandsOfThemLeaveNothingBehind) {
    run_short_tasks(500); // starts the servant, and fills what is kept for reuse
    const std::size_t threads = kernel::thread_list().size();
    const std::size_t heap = mallinfo2().uordblks;
    run_short_tasks(3000);
    EXPECT_EQ(kernel::thread_list().size(), threads);
    // Allows 20 bytes a task, 60,000 in all. The name field of a record alone takes 32, so one
    // block lost for each task would show.
    EXPECT_LT(mallinfo2().uordblks, heap + 3000 * 20);
}

TEST(Tasks, OneThatIsDeletedEarlyOrExitsIsReclaimedToo) {
    const std::size_t before = kernel::thread_list().size();
    // This one is cancelled in the middle of a kernel wait.
    os_task *sleeper = create_task(
        "sleeper", [](std::intptr_t, void *) { OS_SLEEP(1'000'000); }, 0, nullptr, 4096, 10);
    kernel::settle();
    EXPECT_EQ(os_thread_delete(task_thread(sleeper)), 0);
    static std::atomic<bool> deleted{false};
    // An atomic's wait isn't one of the kernel's, so the request is still pending when the entry
    // returns. The task must then hand itself to the servant in spite of it.
    os_task *busy = create_task(
        "busy", [](std::intptr_t, void *) { deleted.wait(false); }, 0, nullptr, 4096, 10);
    EXPECT_EQ(os_thread_delete(task_thread(busy)), 0);
    deleted = true;
    deleted.notify_all();
    create_task(
        "exits", [](std::intptr_t, void *) { OS_THREAD_CLEANEXIT(5); }, 0, nullptr, 4096, 10);
    kernel::settle();
    EXPECT_EQ(kernel::thread_list().size(), before);
}

TEST(Threads, TheNameKeeps31CharactersAndThePriorityItsOwnScale) {
    static os_thread_record record;
    // One character too many: 31 of the 32 remain, which is what substr(1) yields for the expected
    // line below.
    const std::string name(32, 'x');
    ASSERT_EQ(OS_THREAD_CREATE(
                  &record, name.c_str(),
                  [](std::intptr_t, void *) { OS_THREAD_SUSPEND(OS_THREAD_CURRENT_POINTER()); }, 0,
                  nullptr, &record, 4096, 10),
              0);
    kernel::settle();
    EXPECT_EQ(std::strlen(record.name), 31U);
    EXPECT_EQ(kernel::thread_priority(record.handle), 21);
    // 0 only reads, so the next call still finds 10 as the old priority; that one sets 4, which
    // the forced change to 0 then returns.
    EXPECT_EQ(OS_THREAD_CHANGE_PRIORITY(&record, 0), 10);
    EXPECT_EQ(OS_THREAD_CHANGE_PRIORITY(&record, 4), 10);
    EXPECT_EQ(os_thread_force_priority(&record, 0), 4);
    EXPECT_EQ(OS_THREAD_CHANGE_PRIORITY(&record, 0), 0);

    const std::string line = "<Thread: " + name.substr(1) + " (";
    const std::string shown = printed(os_thread_list_print);
    const std::size_t at = shown.find(line);
    ASSERT_NE(at, std::string::npos) << shown;
    EXPECT_NE(shown.find("State: SLEEP / Pri: 0 / CurPri: 0 / ", at), std::string::npos) << shown;

    os_thread_resume(&record);
    kernel::settle();
    EXPECT_EQ(printed(os_thread_list_print).find(line), std::string::npos);
    // The resumed thread returned from its entry and cleared its handle, hence -1.
    EXPECT_EQ(os_thread_delete(&record), -1); // it has gone
}

TEST(Threads, OneThatNobodyDeletesInTimeCanStillBeJoined) {
    static os_thread_record record;
    static std::atomic<int> ends;
    ends = 0;
    OS_THREAD_CREATE(
        &record, "patient",
        [](std::intptr_t, void *) {
            OS_THREAD_AWAIT_DELETION();
            ++ends;
        },
        0, nullptr, &record, 4096, 10);
    // One millisecond short of the 60 seconds that OS_THREAD_AWAIT_DELETION sleeps.
    kernel::advance(59'999);
    EXPECT_EQ(ends, 0);
    kernel::advance(1);
    EXPECT_EQ(ends, 1);
    // The offer left the handle in place, so the ended thread is still there to be joined.
    OS_THREAD_DELETE_WAIT(&record);
}

TEST(Threads, TheRecordOfADeletedOneMayGoOnceItHasEnded) {
    static std::atomic<bool> has_ended{false};
    static kernel::semaphore go_on{0};
    const auto record = std::make_unique<os_thread_record>();
    OS_THREAD_CREATE(
        record.get(), "tidy",
        [](std::intptr_t, void *) {
            struct tidying_up {
                ~tidying_up() {
                    // The destructor runs while the thread is being cancelled, so its wait must be
                    // one that cancellation doesn't interrupt.
                    go_on.wait_uncancelled();
                    has_ended = true;
                }
            } const at_the_end;
            OS_THREAD_SUSPEND(OS_THREAD_CURRENT_POINTER());
        },
        0, nullptr, record.get(), 4096, 10);
    kernel::settle();
    EXPECT_EQ(os_thread_delete(record.get()), 0);
    kernel::settle();
    // Until this post the thread is held in its destructor: os_thread_delete has returned, yet the
    // record is still in use.
    go_on.post();
    // Returns after departure's post, which follows the entry's destructors; so has_ended is true,
    // and the record can be freed at the end of the test.
    OS_THREAD_DELETE_WAIT(record.get());
    EXPECT_TRUE(has_ended);
}

TEST(Threads, HaveStreamsOfTheirOwn) {
    static os_thread_record record;
    static std::FILE *seen[2];
    OS_THREAD_CREATE(
        &record, "talker",
        [](std::intptr_t, void *) {
            seen[0] = OS_THREAD_STDOUT_GET();
            OS_THREAD_STDOUT_SET(stderr);
            seen[1] = OS_THREAD_STDOUT_GET();
        },
        0, nullptr, &record, 4096, 10);
    kernel::settle();
    // No opener was set here, so the thread began with the process's own stream.
    EXPECT_EQ(seen[0], stdout);
    EXPECT_EQ(seen[1], stderr);
    EXPECT_EQ(OS_THREAD_STDOUT_GET(), nullptr); // this thread isn't one of the unit's
}

} // namespace
