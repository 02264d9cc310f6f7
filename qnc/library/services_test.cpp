/*
 * Tests the services that scripts call: settings, semaphores and events, device reads, XML
 * documents and the console of a connection. Calls go by name through a `script_caller`, and two
 * of them in one test stand for two scripts that share the unit. Work that blocks runs in
 * `in_task`, while the test moves the clock with `kernel::advance` and reads the results from
 * captured variables. The order of these steps matters, because a result is there only once the
 * task has got that far.
 */
#include "qnc/library/connection.h"
#include "qnc/testing/script_caller.h"

#include "fs/posix/posix.h"
#include "fs/testing/memfs.h"
#include "runtime/timers/timers.h"
#include "runtime/turn/turn.h"
#include "sysvars/forms/forms.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/in_task.h"
#include "tests/support/tcp_pair.h"

#include <atomic>
#include <optional>

#include <gtest/gtest.h>

namespace {

TEST(Services, SettingsOfScriptsOutliveThem) {
    ASSERT_EQ(memfs::mount("/SAFE_UPD") + memfs::mount("/appdrive"), 0);
    // The value lies in the file before any script has created the setting. Loading the master
    // can't place it yet; creating the setting must fetch it, hence the 7 below.
    memfs::the_volume().nodes["/frm_data/master.sfm"] =
        std::make_shared<memfs::node>(memfs::node{"gate_count=7\r\n", false, 0});
    sv_load_master();

    script_caller first, second;
    const int group = first.number("create_sysvar_group", {"GATES"});
    const int place = first.number("sv_create_numeric", {group, "gate_count", 1});
    ASSERT_NE(place, 0);
    const auto address = static_cast<qnc_address>(place);
    EXPECT_EQ(first.memory->word(address), 7U); // from before the restart
    first.memory->set_word(address, 8);
    first.memory->settle();
    // The same name, type and count give the same address again. The 8 written through the first
    // script's memory is seen through the second's.
    EXPECT_EQ(second.number("sv_create_numeric", {group, "gate_count", 1}), place);
    EXPECT_EQ(second.memory->word(address), 8U);
    const qnc_address text = second.place("", 20);
    EXPECT_EQ(second.number("getsysvar", {"gate_count", text}), 0);
    EXPECT_EQ(second.memory->text(text), "8");
    EXPECT_EQ(second.number("getsysvar", {"gate_cuont", text}), -1);

    // Each of these must be refused: another count, another type, a name that would break the
    // form's lines, and a size beyond the room for all settings.
    EXPECT_EQ(second.number("sv_create_numeric", {group, "gate_count", 2}), 0);
    EXPECT_EQ(second.number("sv_create_string", {group, "gate_count", 4}), 0);
    EXPECT_EQ(second.number("sv_create_string", {group, "a=1\r\nb", 4}), 0);
    EXPECT_EQ(second.number("sv_create_string", {group, "huge", INT32_MAX}), 0);

    const auto names = static_cast<qnc_address>(
        second.number("sv_create_string_array_v", {group, "gate_names", 10, 3}));
    ASSERT_NE(names, 0U);
    // `names` is the address of an array of 32-bit addresses, so the one of text 1 lies 4 bytes
    // in. The text is written there and then read back by its name with an index.
    second.memory->set_text(second.memory->word(names + 4), "north");
    second.memory->settle();
    std::array<char, 10> value{};
    sv_sysvar_value("gate_names[1]", value.data(), value.size());
    EXPECT_STREQ(value.data(), "north");
}

TEST(Services, ScriptsWaitForEachOther) {
    script_caller giver;
    const int semaphore = giver.number("create_semaphore", {"gate", 1});
    const int events = giver.number("create_events", {"gate"});
    std::optional<int> first, second, bits, deleted;
    // The task goes through four waits in turn, and the test lets it out of one after the other.
    // The first takes the semaphore's only unit at once, the second runs out of time, the third
    // waits for events and the last waits without limit.
    in_task([&] {
        script_caller taker; // which knows the numbers as text
        const qnc_address result = taker.place("", 4);
        first = taker.number("obtain_semaphore", {semaphore, 0});
        second = taker.number("obtain_semaphore", {semaphore, 5});
        if (taker.number("retrieve_events", {events, 6, result, -1}) == 1)
            bits = static_cast<int>(taker.memory->word(result));
        deleted = taker.number("obtain_semaphore", {semaphore, -1});
    });
    EXPECT_EQ(first, 1);
    // Still empty, as the task is inside its second wait and the clock hasn't moved.
    EXPECT_FALSE(second);
    kernel::advance(60);
    EXPECT_EQ(second, 0);
    // The task waits for bits 6, binary 110, and gets 5, binary 101. The bit in common is 4.
    giver.call("set_events", {events, 5});
    kernel::settle();
    EXPECT_EQ(bits, 4);
    // By now the task is in its last wait, which the deletion must end with -1.
    EXPECT_EQ(giver.number("delete_semaphore", {semaphore}), 0);
    kernel::settle();
    EXPECT_EQ(deleted, -1); // whoever waited doesn't for ever
    EXPECT_EQ(giver.number("delete_semaphore", {semaphore}), -1);
    EXPECT_EQ(giver.number("delete_semaphore", {events}), -1); // it's no semaphore
}

TEST(Services, AScriptThatReadsKeysActsForTheirUserUntilItSleeps) {
    ASSERT_EQ(memfs::mount("/DEVICE"), 0);
    // The lengths are given because the texts contain zero bytes, at which a plain literal would
    // end.
    const std::string moved("\5\0\1\0", 4), pressed("\1\0\x11\0", 4);
    for (const auto &[name, events] :
         {std::pair("/KBD0", pressed), {"/UIF0", pressed}, {"/MOUS_mouse0", moved + pressed}})
        memfs::the_volume().nodes[name] =
            std::make_shared<memfs::node>(memfs::node{events, false, 0});
    std::string seen;
    in_task([&] {
        const program_turn turn;
        script_caller script;
        // Notes one letter after each step, 'a' for automatic and 'p' for a person, so that a
        // single comparison checks the whole course.
        const auto look = [&] { seen += turn_is_automatic() ? 'a' : 'p'; };
        const qnc_address event = script.place("", 4);
        const int mouse = script.number("open", {"/DEVICE/MOUS_mouse0", posix::RDONLY});
        const int module = script.number("open", {"/DEVICE/UIF0", posix::RDONLY});
        // The mouse is read twice, since its file holds a movement and then a press. The module's
        // read leaves 'a', the movement 'a' and the press 'p'. The sleep brings back 'a', and the
        // key read through a stream gives 'p' again: "aapap".
        for (const int device : {module, mouse, mouse}) {
            script.call("read", {device, event, 4});
            look();
        }
        script.call("sleep", {1});
        look();
        script.call("fgetc", {script.number("fopen", {"/DEVICE/KBD0", "r"})});
        look();
    });
    // Lets the sleep end, without which the last two letters would be missing.
    kernel::advance(10);
    EXPECT_EQ(seen, "aapap") << "who moves his mouse chooses nothing";
}

// A script that polls a file for years, and never deletes what it read.
TEST(Services, XmlIsReadInConstantMemory) {
    std::string text = "<gates>";
    for (int i = 0; i < 200; ++i) text += "<gate id='" + std::to_string(i) + "'>open</gate>";
    text += "</gates>";
    constexpr int rounds = 2000;
    for (int i = 0; i < rounds; ++i) {
        // A new script for each round, which is gone at its end with whatever documents it still
        // has.
        script_caller run;
        const qnc_address source = run.place(text);
        for (int again = 0; again < 3; ++again) {
            const int document = run.number("xml_doc_from_buffer", {source, 0});
            ASSERT_NE(document, 0) << i;
            int gate = run.number("xml_doc_get_child", {document, "gate"});
            // The first gate has the id 0, so its neighbour must have 1.
            gate = run.number("xml_doc_get_next_node", {gate});
            EXPECT_EQ(run.text("xml_doc_get_attr", {gate, "id"}), "1");
            EXPECT_EQ(run.text("xml_doc_get_text", {gate}), "open");
            // Half of the rounds delete their documents and half leave them, so both ways must
            // give the room back.
            if (i % 2 == 0) run.number("xml_doc_delete", {document});
        }
    }
}

// It runs for months. One that reads each camera's has them all.
TEST(Services, AScriptThatForgetsXmlDocumentsLeavesRoomForOthers) {
    script_caller forgetful, other;
    // 200 documents that are neither used again nor deleted, by a script that goes on living.
    for (int day = 0; day < 200; ++day) forgetful.number("xml_doc_create", {"day"});
    const int first = other.number("xml_doc_create", {"gate"});
    for (int camera = 2; camera <= 100; ++camera)
        EXPECT_NE(other.number("xml_doc_create", {"camera"}), 0);
    // Asked last, after 99 more documents: the first must still be there when the script has all
    // 100.
    EXPECT_EQ(other.text("xml_doc_get_node_name", {first}), "gate");
}

TEST(Services, XmlDocumentsAreChanged) {
    script_caller run;
    const int document = run.number("xml_doc_create", {"site"});
    const int gate = run.number("xml_doc_add_child", {document, "gate", "a < b"});
    EXPECT_EQ(run.number("xml_doc_set_attr", {gate, "id", "1"}), 0);
    const int inner = run.number("xml_doc_add_child", {gate, "light"});
    // The text is escaped on the way out and stands before the child that was added after it.
    EXPECT_EQ(run.text("xml_doc_to_string", {document}),
              R"(<site><gate id="1">a &lt; b<light/></gate></site>)");
    EXPECT_EQ(run.text("xml_doc_get_attr", {gate, "name"}), "(null)");
    EXPECT_EQ(run.number("xml_doc_remove_node", {gate}), 0);
    EXPECT_EQ(run.text("xml_doc_get_node_name", {inner}), "(null)"); // it went, too
    // The root can't be taken out of its document; the whole document has to be released instead.
    EXPECT_EQ(run.number("xml_doc_remove_node", {document}), -1);
    // Nothing lasts for ever: its texts are replaced, again and again.
    for (int i = 0; i < 100; ++i)
        ASSERT_EQ(run.number("xml_doc_set_text", {document, std::string(50'000, 'x').c_str()}), 0);
    EXPECT_EQ(run.number("xml_doc_release", {document}), 0);
    EXPECT_EQ(run.text("xml_doc_get_node_name", {document}), "(null)");

    // A parser that calls itself for each level would need 100,000 calls on the stack. Such a
    // document must be refused with 0, as must one whose tags don't match.
    std::string deep;
    for (int i = 0; i < 100'000; ++i) deep += "<a>";
    for (int i = 0; i < 100'000; ++i) deep += "</a>";
    EXPECT_EQ(run.number("xml_doc_parse", {deep.c_str()}), 0);
    EXPECT_EQ(run.number("xml_doc_parse", {"<a><b></a>"}), 0);
}

TEST(Services, AnOperatorSeesAndStopsHisScript) {
    timer_init();
    const tcp_pair line;
    // Set last, and waited for by the test. As it is atomic, the plain variables written before it
    // can be read once it is true.
    std::atomic<bool> has_ended{false};
    std::string seen;
    int key = 0;
    bool sleeps_on = true, waits_on = true, is_automatic = true;
    in_task([&] {
        const program_turn turn;
        const std::string path = "/tool/telnet/" + std::to_string(line.server);
        OS_THREAD_STDIN_SET(posix::fopen(path.c_str(), "rb"));
        OS_THREAD_STDOUT_SET(posix::fopen(path.c_str(), "w"));
        script_caller run;
        const qnc_operator watches;
        run.number("printf", {"Gate 7\r\nopen\nHow long? "});
        // Read before anything is sent: the prompt has no line break at its end and must have gone
        // out all the same. A lone "\n" arrives as "\r\n", while an existing "\r\n" stays as it
        // is.
        seen = line.heard();
        // All in one go: "42" and Return for scanf, "x" for getch, and Ctrl+C for the sleep. The
        // last one arrives before the sleep begins and must still end it.
        send(line.client, "42\rx\x03", 5, 0);
        run.number("scanf", {"%d", run.place("", 4)});
        key = run.number("getch", {});
        is_automatic = turn_is_automatic();
        const auto is_stopped = [&](const char *wait, const std::vector<script_value> &values) {
            try {
                run.number(wait, values);
            } catch (const qnc_fault &fault) {
                return fault.number == QNC_INTERRUPTED;
            }
            return false;
        };
        sleeps_on = !is_stopped("sleep", {30'000});
        send(line.client, "\x03", 1, 0);
        // It starts with no units and nobody gives one, so only the operator's Ctrl+C can end the
        // wait.
        const int never = run.number("create_semaphore", {"never", 0});
        waits_on = !is_stopped("obtain_semaphore", {never, -1});
        has_ended = true;
    });
    while (!has_ended) kernel::advance(1);
    EXPECT_EQ(seen, "Gate 7\r\nopen\r\nHow long? ");
    EXPECT_EQ(key, 'x'); // not the rest of the line before
    EXPECT_FALSE(is_automatic) << "he has chosen it";
    EXPECT_FALSE(sleeps_on || waits_on);
}

TEST(Services, AScriptEndsWithItsConnection) {
    const auto [listener, port] = listen_locally();
    // The connection is made and closed before it is accepted. Accepting it still works, but its
    // input is at the end from the start.
    close(connect_locally(port)); // a client that vanishes
    const int socket = accept(listener, nullptr, nullptr);
    std::atomic<int> reads{0};
    std::atomic<bool> has_exited{false}, goes_on{false};
    in_task([&] {
        const std::string path = "/tool/telnet/" + std::to_string(socket);
        OS_THREAD_STDIN_SET(posix::fopen(path.c_str(), "rb"));
        OS_THREAD_STDOUT_SET(posix::fopen(path.c_str(), "w"));
        {
            script_caller run;
            // Lasts as long as this block. Afterwards the same thread reads the same ended input
            // without being tied to the connection.
            const qnc_connection answers(socket);
            try {
                // `reads` grows only after a call that returned, so 99 means that the hundredth
                // threw.
                for (; reads < 1000; ++reads) run.number("getchar", {});
            } catch (const qnc_exit &) {
                has_exited = true;
            }
        }
        script_caller started_elsewhere;
        // Twice as many reads as ended the first script, and none of them may throw.
        for (int i = 0; i < 200; ++i) started_elsewhere.number("getchar", {});
        goes_on = true;
    });
    while (!goes_on) kernel::advance(1); // a socket's wait looks like the end
    EXPECT_TRUE(has_exited);
    EXPECT_EQ(reads, 99);
    close(socket);
    close(listener);
}

// It may have nothing to say for days.
TEST(Services, AScriptWaitsAsLongAsSomebodyListens) {
    tcp_pair line;
    std::atomic<bool> has_exited{false};
    in_task([&] {
        script_caller run;
        const qnc_connection answers(line.server);
        const int events = run.number("create_events", {"alarms"});
        try {
            run.number("retrieve_events", {events, 1, 0, -1});
        } catch (const qnc_exit &) {
            has_exited = true;
        }
    });
    // The client sends no more but can still receive. That is no reason to end the script, however
    // long it waits.
    shutdown(line.client, SHUT_WR);
    kernel::advance(500'000);
    EXPECT_FALSE(has_exited);
    // With a linger time of 0, closing resets the connection instead of ending it in the normal
    // way. This is how the server learns that nobody listens any more.
    const linger forgets{.l_onoff = 1, .l_linger = 0};
    setsockopt(line.client, SOL_SOCKET, SO_LINGER, &forgets, sizeof forgets);
    line.close_client();
    kernel::advance(2000);
    EXPECT_TRUE(has_exited);
}

} // namespace
