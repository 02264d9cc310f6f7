// Programs as an installer types them, and what they print.
#include "basic/console/internal.h"
#include "basic/processes/interpreter.h"
#include "basic/processes/processes.h"
#include "basic/processes/scheduler.h"
#include "basic/web/pages.h"
#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "board/rtc/rtc.h"
#include "cmd/services/services.h"
#include "fs/api/api.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "fs/update/update.h"
#include "net/udp/udp.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "sysvars/clock/clock.h"
#include "tests/support/tcp_pair.h"

#include <array>
#include <cstring>
#include <string>

#include <gtest/gtest.h>

namespace {

// One interpreter for all tests. Its console is nobody's, so that it shows no prompts.
class Programs : public testing::Test {
  protected:
    // Drive and clock stand before bas_start, as the task may look for its program at once. settle
    // then lets that task run far enough to open its console, and only after that are the pipes'
    // other ends opened here.
    static void SetUpTestSuite() {
        log_set_direct_output([](const char *, std::size_t) {});
        timer_init();
        static constexpr rtc_ops no_chip{.init = [] { return -1; },
                                         .set = [](int, int, int, int, int, int) {},
                                         .get = [](int *, int *, int *, int *, int *, int *) {}};
        rtc_install_ops(&no_chip);
        clock_start();
        clock_zone_init();
        ASSERT_EQ(memfs::mount("/HDD0"), 0);
        ASSERT_EQ(update_fs_register() + fs_mount("", "/SAFE_UPD", "UPDATE_FS"), 0);
        std::strcpy(eeprom_boot.appdrive, "hdd0");
        bas_start();
        kernel::settle();
        keys = posix::open(console_input_pipe, posix::WRONLY);
        screen = posix::open(console_output_pipe, posix::RDONLY);
    }
    // The interpreter outlives each test, so the former program is ended and its lines are deleted
    // first.
    void SetUp() override { enter("END\nNEW\n"); }

    // What is printed until the interpreter has nothing to do for now.
    static std::string enter(const std::string &lines, int ms = 500) {
        posix::write(keys, lines.data(), lines.size());
        // The kernel's clock moves only by what the test gives it. The default of 500 ms outlasts
        // the interpreter's longest nap of 200 ms.
        kernel::advance(ms);
        return printed();
    }
    // The same once so much has been printed: on a busy machine a socket's news take their time.
    static std::string hear(std::size_t length) {
        std::string text = enter("");
        // A hundred tries of 5 ms give the sockets half a second of real time. Each try also moves
        // the kernel's clock by 500 ms, some 50 seconds in all at most, which a tested program
        // must bear.
        for (int tries = 0; tries < 100 && text.size() < length; ++tries) {
            usleep(5000);
            text += enter("");
        }
        return text;
    }
    static std::string printed() {
        std::string text;
        std::array<char, 4096> portion;
        int count = 0;
        while ((count = posix::read(screen, portion.data(), portion.size())) > 0)
            text.append(portion.data(), static_cast<std::size_t>(count));
        return text;
    }
    static std::string run(const std::string &lines) {
        // Six seconds let the programs' short sleeps end, such as the three of one second each in
        // the case of lines that come in parts.
        return enter("END\nNEW\n" + lines + "\nRUN\n", 6000);
    }

    // Beside somebody who computes all the time the clock would stand still: here the test takes
    // the interpreter's place. Nothing may pause then, or the real one would run, too.
    static std::string work(int ms) {
        // Held for the whole call, which keeps the real task out of its own rounds. Each step of
        // 10 ms gives 50 rounds, so work(900) makes 4500 of them.
        const bas_guard hold;
        for (; ms > 0; ms -= 10) {
            for (int round = 0; round < 50; ++round) program_round();
            kernel::advance(10);
        }
        return printed();
    }
    static void type(const std::string &lines) { posix::write(keys, lines.data(), lines.size()); }
    static std::string begin(const std::string &lines) {
        enter(lines + "\n");
        // The lock is held from RUN on, so that the real task runs none of the program's lines.
        // work takes it again, which the count per thread allows.
        const bas_guard hold;
        program_type("RUN");
        return work(10);
    }
    void TearDown() override {
        // A test may leave a busy loop behind, and beside it the clock wouldn't move in the next
        // SetUp.
        const bas_guard hold;
        program_stop();
    }

    static int keys, screen;
};
int Programs::keys = -1, Programs::screen = -1;

// What is typed and what must come of it: the output, or in the test of errors the line's number
// with its message.
struct program {
    const char *lines, *printed;
};

// Each program is typed and run by itself, and its whole output is compared. Lines are kept by
// number: a 10 typed after a 20 runs first, and a second 20 replaces the first. A number prints
// with a blank before it, and a closing semicolon holds back the line's end, so the nested loops
// give their eight numbers in one piece.
TEST_F(Programs, LinesRunInTheOrderThatStatementsSay) {
    // Some results are particular to this dialect. FOR doesn't test its limit before the first
    // pass, so 1 TO 0 still runs once; 10 TO 1 STEP -3 gives 10, 7, 4 and 1, as -2 would be past
    // the limit. IF takes 2 for true, but WHILE doesn't and skips its loop. IF 0 without THEN goes
    // on to the next line, whereas IF 1 without THEN is an error in the test of errors. A text run
    // by EXEC may open a loop that later lines close.
    for (const auto &[lines, printed] : std::initializer_list<program>{
             {"20 PRINT 2\n10 PRINT 1: PRINT \"a\"\n20 PRINT 3", " 1\na\n 3\n"},
             {"10 print 1\n  20 REM x: PRINT 2\n\n30 :: PRINT 3", " 1\n 3\n"},
             {"10 GOTO 30\n20 PRINT 2\n30 PRINT 3", " 3\n"},
             {"10 GOSUB 100: PRINT 1\n20 END\n100 PRINT 9\n110 RETURN", " 9\n 1\n"},
             {"10 IF 1 THEN PRINT 1: PRINT 2 ELSE PRINT 3", " 1\n 2\n"},
             {"10 IF 0 THEN PRINT 1: PRINT 2 ELSE PRINT 3: PRINT 4", " 3\n 4\n"},
             {"10 IF 2 THEN 30\n20 PRINT 2\n30 PRINT 3", " 3\n"},
             {"10 IF 0\n20 PRINT 2", " 2\n"},
             {"10 IF 1 THEN PRINT \"NO ELSE HERE\"", "NO ELSE HERE\n"},
             {"10 IF 1 THEN IF 0 THEN PRINT 1 ELSE PRINT 2 ELSE PRINT 3", " 2\n"},
             {"10 IF 1 THEN IF 0 THEN PRINT 1 ELSE PRINT 2", ""}, // the only ELSE is the first IF's
             {"10 IF 1 THEN PRINT 1 ELSE IF 1 THEN PRINT 2 ELSE PRINT 3", " 1\n"},
             {"10 IF 0 THEN PRINT 1 ELSE IF 1 THEN PRINT 2 ELSE PRINT 3", " 2\n"},
             // From a THEN part a subroutine comes back to the next line.
             {"10 IF 1 THEN GOSUB 40: PRINT 1\n20 PRINT 2\n30 END\n40 RETURN", " 2\n"},
             {"10 FOR I=10 TO 1 STEP -3: PRINT I;: NEXT I: PRINT", " 10 7 4 1\n"},
             {"10 FOR I=1 TO 0\n20 PRINT I\n30 NEXT I", " 1\n"},
             {"10 FOR I=1 TO 2\n20 FOR J=1 TO 2\n30 PRINT I;J;\n40 NEXT J\n50 NEXT I",
              " 1 1 1 2 2 1 2 2"},
             {"10 A=1\n20 WHILE A<3\n30 PRINT A\n40 A=A+1\n50 WEND\n60 PRINT 9", " 1\n 2\n 9\n"},
             {"10 WHILE 2\n20 PRINT 1\n30 WEND\n40 PRINT 2", " 2\n"},
             {"10 A=2: ON A GOTO 20,30\n20 PRINT 1\n30 PRINT 2", " 2\n"},
             {"10 ON 1 GOSUB 40\n20 PRINT 2\n30 END\n40 PRINT 1\n50 RETURN", " 1\n 2\n"},
             {"10 EXEC \"PRINT 1: PRINT 2\": PRINT 3", " 1\n 2\n 3\n"},
             {"10 EXEC \"FOR I=1 TO 2\"\n20 PRINT I\n30 NEXT I", " 1\n 2\n"},
             {"10 EXEC \"GOTO 30\": PRINT 1\n20 PRINT 2\n30 PRINT 3", " 3\n"},
         })
        EXPECT_EQ(run(lines), printed) << lines;
}

TEST_F(Programs, ADeviceKeepsItsWidth) {
    // The width is set before the device is opened and must survive OPEN. Had the 150 letters been
    // broken into several lines, LINE INPUT would return a shorter first piece.
    EXPECT_EQ(run("10 WIDTH #1,200: OPEN \"/hdd0/W\" FOR OUTPUT AS #1: PRINT #1,STRING$(150,65): "
                  "CLOSE #1\n"
                  "20 OPEN \"/hdd0/W\" FOR INPUT AS #1: LINE INPUT #1,A$: PRINT LEN(A$)"),
              " 150\n");
}

// The levels end where the stacks of bas_process do: GOTO 10 behind a FOR opens one more loop on
// each pass until 35 are there, and GOSUB, WHILE and EXEC are filled in the same way. Two STARTs
// in one line collide, since the program's state holds a single line to start until the next line
// runs. In the last program each new process starts another, and SLEEP 100 keeps them in use until
// the memory that proc_start claims runs out.
TEST_F(Programs, ErrorsNameTheirLine) {
    for (const auto &[lines, error] : std::initializer_list<program>{
             {"10 GOTO 99", "10: Line number 99 not found"},
             {"10 GOTO", "10: No line number"},
             {"20 FROB", "20: Unknown command"},
             {"10 IF 1", "10: IF without THEN"},
             {"10 IF 1 THEN FROB", "10: Unknown command"},
             {"10 GOSUB 10", "10: Maximum GOSUB levels exceeded."},
             {"10 FOR I=1 TO 2: GOTO 10", "10: Maximum FOR levels exceeded."},
             {"10 WHILE 1\n20 GOTO 10\n30 WEND", "10: Maximum WHILE levels exceeded."},
             {"10 A$=\"EXEC A$\": EXEC A$", "10: Maximum EXEC levels exceeded."},
             {"10 NEXT I", "10: NEXT without FOR"},
             {"10 FOR I=1 TO 2\n20 NEXT J", "20: NEXT has invalid variable"},
             {"10 WEND", "10: in bas_wend(): WEND without WHILE"},
             {"10 WHILE 0", "10: WHILE without WEND"},
             {"10 RETURN", "10: in bas_return(): current_proc->bas_gssc <0>"},
             {"10 ON 3 GOTO 10,10", "10: Value is out of range"},
             {"10 ERROR 13", "10: Type mismatch"},
             {"10 START 20: START 20\n20 END", "10: Process already waiting"},
             {"10 START 10\n20 SLEEP 100\n30 GOTO 10", "10: Failed to find memory"},
         })
        EXPECT_EQ(run(lines), "\nERROR in line " + std::string(error) + "\n") << lines;
}

// START takes effect before the next line, so the new process prints 9 and its number 1 before
// process 0 prints anything. A semaphore variable reads 1 while it is held, and DBASE is the hook
// that bas_start registers. STOP ends only its own process: after it the other one still prints 2.
// VAREVENT hands "a" to its new process as N@$, and that is printed once though X is set to 2
// twice.
TEST_F(Programs, ProcessesTakeTurnsBetweenLines) {
    for (const auto &[lines, printed] : std::initializer_list<program>{
             {"10 START 50\n20 PRINT 1: PRINT 2\n30 PRINT 3\n40 END\n50 PRINT 9: PRINT PROCESS()",
              " 9\n 1\n 1\n 2\n 3\n"},
             // The wait begins behind its line, and a lock lasts for eleven.
             {"10 START 40\n20 SLEEP 5: PRINT 1\n30 END\n40 PRINT 9", " 9\n 1\n"},
             {"10 START 40\n20 SEMAPHORE S\n30 PRINT 9: STOP\n"
              "40 SEMAPHORE S\n50 PRINT S\n60 SLEEP 0\n70 RELEASE S",
              " 1\n 9\n"},
             {"10 SEMAPHORE DBASE\n20 START 50\n30 PRINT 1\n40 RELEASE DBASE: STOP\n"
              "50 SEMAPHORE DBASE\n60 PRINT 2",
              " 1\n 2\n"},
             {"10 START 40\n20 VARWAIT X,-2\n30 PRINT X: STOP\n40 SLEEP 0\n50 X=7", " 7\n"},
             {"10 VAREVENT 40,X,2,\"a\"\n20 X=2: SLEEP 0\n30 X=1: X=2: SLEEP 0: STOP\n40 PRINT N@$",
              "a\n"},
         })
        EXPECT_EQ(run(lines), printed) << lines;
}

// Processes 0 and 2 compute without end, while 1 sleeps for a second and 3 gives up its WAIT after
// two. begin takes 10 ms and brings the 1, which stands in SLEEP's own line. At 910 ms nothing is
// new, by 1210 "slept" has come and by 2210 "late". Typed commands get their turns beside the
// loops, too, and END stops them all.
TEST_F(Programs, ABusyLineHoldsUpNobody) {
    EXPECT_EQ(begin("10 START 100\n20 START 200\n30 START 300\n40 N=N+1: GOTO 40\n"
                    "100 SLEEP 1: PRINT 1\n110 PRINT \"slept\": STOP\n"
                    "200 IF X=0 THEN 200\n"
                    "300 WAIT 96,1,7,2,310\n310 PRINT \"late\": STOP"),
              " 1\n");
    EXPECT_EQ(work(900), "");
    EXPECT_EQ(work(300), "slept\n");
    EXPECT_EQ(work(1000), "late\n");
    type("OPEN \"/hdd0/busy\" FOR OUTPUT AS #3\nPRINT 3\n");
    EXPECT_EQ(work(100), " 3\n");
    type("END\n");
    work(100);
    EXPECT_FALSE(bas_is_running());
}

// All wait for the same sign, and whoever gets it takes it away.
TEST_F(Programs, ProcessesThatTakeTurnsAreNeverInsideTogether) {
    EXPECT_EQ(begin("10 F=1: START 100\n20 START 100\n30 START 100\n40 N=N+1: GOTO 40\n"
                    "100 VARWAIT F,1\n110 F=0: IN=IN+1: IF IN>MOST THEN MOST=IN\n"
                    "120 SLEEP 0\n130 IN=IN-1: F=1: TURNS=TURNS+1: GOTO 100"),
              "");
    work(1000);
    type("PRINT MOST;TURNS>9\n");
    EXPECT_EQ(work(100), " 1 1\n");
}

// What was pasted together runs one after the other, but END helps at any time.
TEST_F(Programs, ATypedCommandIsNotCutOff) {
    // END comes in the same paste as the loop of 1000 passes and must not cut it short, so the
    // full 1000 is printed.
    type("N=0\nFOR I=1 TO 1000: N=N+1: NEXT I\nPRINT N\nEND\n");
    EXPECT_EQ(work(1000), " 1000\n");
    // The limit still fits into 32 bits, and the loop can't finish in the time given here. An END
    // that is typed later, even in small letters, breaks it off, as the answer 2 shows.
    type("FOR I=1 TO 2000000000: N=N+1: NEXT I\nPRINT 1\n");
    EXPECT_EQ(work(1000), "");
    type("end\n");
    work(200);
    type("PRINT 2\n");
    EXPECT_EQ(work(100), " 2\n");
}

// In the second program process 1 closes #1 while process 0 is still opening it, and opens /hdd0/b
// there; a LOF(2) of 0 shows that the "a" didn't reach /hdd0/a. The pipe without a reader is
// offered 400 lines of 121 characters, 48400 in all, and the program goes on with DEVERR 1 instead
// of hanging. The file q is made in the folder x and found as x/q after CHDIR.
TEST_F(Programs, DevicesServeAllProcesses) {
    // Lines in parts come with a second between "hel" and "lo", between "12" and "3", and within a
    // quoted text; together they give hello, 123, x and rest. 1700003600 must keep all its digits,
    // which a single-precision float couldn't. Of the form's lines A(2)=7 is taken, A(9) lies
    // outside DIM A(5) and raises no error, and the index 1+2 isn't computed, so A(3) stays 0. A
    // plus sign in a text becomes a blank.
    for (const auto &[lines, printed] : std::initializer_list<program>{
             // Whoever was opening it is gone.
             {"10 START 50\n20 OPEN \"/hdd0/a\" FOR OUTPUT AS #1\n30 STOP\n50 REM\n"
              "60 STOP 0: OPEN \"/hdd0/b\" FOR OUTPUT AS #1: PRINT 2",
              " 2\n"},
             // It was closed before it was open, and is another one's by now.
             {"10 START 50\n20 OPEN \"/hdd0/a\" FOR OUTPUT AS #1\n30 PRINT #1,\"a\": STOP\n50 REM\n"
              "60 CLOSE #1: OPEN \"/hdd0/b\" FOR OUTPUT AS #1\n70 OPEN \"/hdd0/a\" AS #2\n"
              "80 PRINT LOF(2)",
              " 0\n"},
             {"10 OPEN \"/tool/pipe/full\" FOR OUTPUT AS #1: T$=STRING$(120,\"x\")\n"
              "20 FOR I=1 TO 400: PRINT #1,T$: NEXT I\n30 PRINT DEVERR: CLOSE #1",
              " 1\n"},
             // What another process writes arrives, though the file had ended.
             {"10 OPEN \"/hdd0/log\" FOR OUTPUT AS #1: START 50\n"
              "20 OPEN \"/hdd0/log\" FOR INPUT AS #2: IOCTL #2,\"LBUF\": IOCTL #2,\"WAIT\",9,40\n"
              "30 PRINT IOCTL$(2): STOP\n40 PRINT \"none\": STOP\n50 SLEEP 1\n60 PRINT #1,\"b\"",
              "3\n"},
             {"10 MKDIR \"/hdd0/x\": CHDIR \"/hdd0/x\": OPEN \"q\" FOR OUTPUT AS #1\n"
              "20 PRINT #1,\"a\": CLOSE #1: CHDIR \"/hdd0\": OPEN \"x/q\" FOR INPUT AS #1\n"
              "30 PRINT LOF(1)",
              " 2\n"},
             // Lines that come in parts are read as a whole, meanwhile others run.
             {"10 START 50\n20 OPEN \"/tool/spipe/parts\" FOR INPUT AS #1: LINE INPUT #1,A$\n"
              "30 INPUT #1,A,B$: LINE INPUT #1,C$: PRINT A$;A;B$;C$: STOP\n"
              "50 OPEN \"/tool/pipe/parts\" FOR OUTPUT AS #2: PRINT #2,\"hel\";: SLEEP 1\n"
              "60 PRINT #2,\"lo\": PRINT #2,\"12\";: SLEEP 1\n"
              "70 PRINT #2,\"3\": PRINT #2,CHR$(34);\"x\";: SLEEP 1\n"
              "80 PRINT #2,CHR$(34);\",rest\"",
              "hello 123xrest\n"},
             // A request for a page needs no line's end, and statements no capitals.
             {"10 x=0: OPEN \"/tool/pipe/frm_req\" FOR OUTPUT AS #1\n"
              "20 PRINT #1,\"x 7\";: varwait x,7\n30 PRINT x: STOP",
              " 7\n"},
             {"10 DEF FNX(T)=T+3600\n20 PRINT FNX(1700000000): T%=FNX(1700000000): PRINT T%",
              " 1700003600\n 1700003600\n"},
             // What SAVE has made is found in small letters, too.
             {"10 SAVE \"old\": NAME \"/hdd0/basic/old.bas\" AS \"/hdd0/basic/new.bas\"\n"
              "20 CHDIR \"/hdd0/basic\": OPEN \"NEW.BAS\" FOR INPUT AS #1: PRINT LOF(1)>9\n"
              "30 CLOSE #1: CHDIR \"/hdd0\": RMDIR \"/hdd0/basic\"",
              " 1\n"},
             // A browser's form sets variables, and does nothing else.
             {"10 DIM A(5): MKDIR \"/hdd0/frm_data\"\n"
              "20 OPEN \"/hdd0/frm_data/gate.frm\" FOR OUTPUT AS #1\n"
              "30 PRINT #1,\"A(2)=7\": PRINT #1,\"A(9)=1\": PRINT #1,\"A(1+2)=9\"\n"
              "40 PRINT #1,\"T$=two+words\": CLOSE #1: DFILE \"gate\": PRINT A(2);A(3);T$",
              " 7 0two words\n"},
         })
        EXPECT_EQ(run(lines), printed) << lines;
}

TEST_F(Programs, AFileThatGetsAScriptsNameIsTold) {
    // Static, so that the handler reaches it without a capture. The first path comes from writing
    // the file, the second from renaming it.
    static std::string told;
    cmd_calls.file_copied = [](const std::string &path) { told += path + " "; };
    run("10 OPEN \"/hdd0/new\" FOR OUTPUT AS #1: CLOSE #1: NAME \"/hdd0/new\" AS \"/hdd0/gate.c\"");
    EXPECT_EQ(told, "/hdd0/new /hdd0/gate.c ");
    // The table of calls is shared by all tests, so the handler that fills `told` is replaced by
    // one that does nothing.
    cmd_calls.file_copied = [](const std::string &) {};
}

// What a peer said counts after it has left, but it says no more than that.
TEST_F(Programs, APeerMayLeaveWithinALine) {
    tcp_pair line;
    send(line.client, "12\nha", 5, 0);
    EXPECT_EQ(run("10 OPEN \"/tool/telnet/" + std::to_string(line.server) +
                  "\" FOR INPUT AS #1: INPUT #1,A\n"
                  "20 LINE INPUT #1,A$: PRINT A;A$\n30 INPUT #1,A,B"),
              "");
    send(line.client, "lf", 2, 0);
    line.close_client();
    const std::string wanted = " 12half\n\nERROR in line 30: Out of data\n";
    EXPECT_EQ(hear(wanted.size()), wanted);
}

// As a file does: its end counts as an empty item once, for programs that ask EOF.
TEST_F(Programs, WhoeverReadsFromAPeerThatLeftHearsOfIt) {
    // The first pass reads 5 while EOF is still 0. The second gets the empty item, which reads as
    // 0, and EOF turns to 1. The third finds nothing more and ends with the error.
    tcp_pair line;
    send(line.client, "5\n", 2, 0);
    line.close_client();
    EXPECT_EQ(run("10 OPEN \"/tool/telnet/" + std::to_string(line.server) +
                  "\" FOR INPUT AS #1\n20 INPUT #1,A: PRINT A;EOF(1)\n30 GOTO 20"),
              " 5 0\n 0 1\n\nERROR in line 20: Out of data\n");
}

// Who writes to a pipe may leave, and the next one come.
TEST_F(Programs, APipeHasNoEnd) {
    // The writer opens the pipe, sends N, closes it and sleeps for a second, and does so twice.
    // The reader keeps #1 open throughout: the close after the 1 must neither fail its second
    // INPUT nor give it an empty item, which would print 0.
    EXPECT_EQ(run("10 OPEN \"/tool/spipe/next\" FOR INPUT AS #1: START 50\n"
                  "20 FOR I=1 TO 2: INPUT #1,A: PRINT A: NEXT I: STOP\n"
                  "50 FOR N=1 TO 2: OPEN \"/tool/pipe/next\" FOR OUTPUT AS #2: PRINT #2,N\n"
                  "60 CLOSE #2: SLEEP 1: NEXT N"),
              " 1\n 2\n");
}

// Who waits for a datagram or for the unit's settings holds up nobody.
TEST_F(Programs, ListenersLeaveTheOthersTheirTurns) {
    // Port 0 lets the system choose a free one. It is closed again once its number is known, so
    // that the program can open it.
    const int own = udp_open("udp/0", 0);
    std::uint16_t port = 0;
    udp_ioctl(own, UDP_GET_LOCAL_PORT, &port);
    udp_close(own);
    const std::string from =
        "\" FOR INPUT AS #1: START 50\n"
        "20 LINE INPUT #1,A$: PRINT A$: STOP\n50 SLEEP 1\n60 PRINT 5: SLEEP 60";
    // Process 0 waits in LINE INPUT while process 1 sleeps and prints its 5. hear waits for three
    // characters: the blank, the digit and the line's end.
    type("10 OPEN \"/tool/udp/" + std::to_string(port) + from + "\nRUN\n");
    EXPECT_EQ(hear(3), " 5\n");
    EXPECT_EQ(udp_send_once("127.0.0.1", port, "", 0), 0); // brings nothing
    EXPECT_EQ(enter(""), "");
    // The datagram's own line end isn't part of A$; "door" and the newline of PRINT make the five
    // characters awaited.
    EXPECT_EQ(udp_send_once("127.0.0.1", port, "door\r\n", 6), 6);
    EXPECT_EQ(hear(5), "door\n");

    // The same program, now listening to the settings: process 1 again prints after its second,
    // and the first line from the unit comes only in the 30 seconds that follow.
    EXPECT_EQ(run("10 OPEN \"/tool/svars" + from), " 5\n");
    EXPECT_EQ(enter("", 30'000), "notify_keepalive=1\n");
}

TEST_F(Programs, ABrowserThatGaveUpEndsNoProgram) {
    // Page 7 is there when the program opens its form, but 121 seconds later RESPOND only sets
    // DEVERR to 2, and the program goes on. Page 8 was never begun, so opening its form fails, and
    // FAIL=90 leads to "late" instead of an error. The sleeps take 121 + 31 = 152 seconds, within
    // the 160 that enter allows.
    page_begin(7);
    EXPECT_EQ(enter("10 X=0: OPEN \"/tool/pipe/frm_req\" FOR OUTPUT AS #1\n"
                    "20 PRINT #1,\"X 7\": VARWAIT X,7\n"
                    "30 OPEN \"/tool/form/7\" FOR OUTPUT AS #2: SLEEP 121\n"
                    "40 RESPOND #2,\"rest.htm\": PRINT DEVERR: CLOSE #2\n"
                    "50 PRINT #1,\"X 8\": VARWAIT X,8\n"
                    "60 SLEEP 31\n"
                    "70 OPEN \"/tool/form/8\" FOR OUTPUT AS #2 FAIL=90\n"
                    "80 END\n"
                    "90 PRINT \"late\"\nRUN\n",
                    160'000),
              " 2\nlate\n");
    page_end(7);
}

TEST_F(Programs, AProgramWaitsWithoutLosingItsTime) {
    // Waits must last neither shorter nor noticeably longer than they say. SLEEP 5 is silent at
    // 4.9 seconds and over by 5.4. The WAIT of 10 seconds then runs out at about 15, so 14.8 is
    // still silent and 15.4 has brought the 2.
    const std::string lines = "10 SLEEP 5\n20 PRINT 1\n30 WAIT 96,1,7,10,50\n40 END\n50 PRINT 2";
    EXPECT_EQ(enter("END\nNEW\n" + lines + "\nRUN\n", 4900), "");
    EXPECT_EQ(enter("", 500), " 1\n");
    EXPECT_EQ(enter("", 9400), "");
    EXPECT_EQ(enter("", 600), " 2\n");
}

// At its time on the wall, though summer time begins or ends meanwhile.
TEST_F(Programs, ATimeOfDayFollowsTheClock) {
    constexpr int hour = 3600, minute = 60;
    sys_set_zone(hour, "");
    // The time is typed in hours and minutes, so its seconds are cut off, and a target two minutes
    // ahead is reached within those two minutes.
    const auto sleep_until = [](std::int64_t local) {
        enter("END\nNEW\n10 TSLEEP \"" + time_text(local, "%H:%M") + "\"\n20 PRINT 1\nRUN\n");
    };
    const std::int64_t now = local_time_now(hour);
    sleep_until(now + 2 * minute);
    EXPECT_EQ(enter("", 2 * minute * 1000), " 1\n");
    // The target is 62 minutes after `now`, of which two have gone by. Setting the zone an hour
    // further brings the clock to it, and the wait ends within a second.
    sleep_until(now + hour + 2 * minute);
    EXPECT_EQ(enter("", 1000), "");
    sys_set_zone(2 * hour, "");
    EXPECT_EQ(enter("", 1000), " 1\n");
    // Now the other way: the target is less than two minutes off when the clock goes back an hour.
    // Three minutes later nothing may have been printed. With the hour returned the target has
    // passed, and the wait ends.
    sleep_until(now + hour + 4 * minute);
    sys_set_zone(hour, "");
    EXPECT_EQ(enter("", 3 * minute * 1000), "");
    sys_set_zone(2 * hour, "");
    EXPECT_EQ(enter("", 1000), " 1\n");
}

TEST_F(Programs, TheUnitsOwnProgramComesBackFiveTimes) {
    EXPECT_EQ(enter("10 PRINT 1: FROB\nSAVE \"system\"\nNEW\nRUN \"SYSTEM\"\n"),
              " 1\n\nERROR in line 10: Unknown command\n");
    // The reload comes 30 seconds after the error: 29 are silent, and the next one brings it. A
    // typed PRINT doesn't put it off. After five reloads even 1000 seconds stay silent.
    for (int reload = 1; reload <= 5; ++reload) {
        EXPECT_EQ(enter("", 29'000), "") << reload;
        EXPECT_EQ(enter("PRINT 5\n", 1'000), " 5\n\r\nReloading \"/hdd0/BASIC/SYSTEM.BAS\"\r\n 1\n"
                                             "\nERROR in line 10: Unknown command\n")
            << reload;
    }
    EXPECT_EQ(enter("", 1'000'000), "");
}

TEST_F(Programs, TheUnitsOwnProgramComesBackWithItsDrive) {
    EXPECT_EQ(enter("10 PRINT 1: FROB\nSAVE \"system\"\nNEW\nRUN \"SYSTEM\"\n"),
              " 1\n\nERROR in line 10: Unknown command\n");
    // The drive is away for 600 seconds, time enough for twenty reloads, and still the program
    // comes back within 31 seconds of its return: a missing drive doesn't use up the five.
    fs_umount("/HDD0");
    EXPECT_EQ(enter("", 600'000), "");
    fs_mount("", "/HDD0", "MEM_FS");
    EXPECT_EQ(enter("", 31'000), "\r\nReloading \"/hdd0/BASIC/SYSTEM.BAS\"\r\n 1\n"
                                 "\nERROR in line 10: Unknown command\n");
}

TEST_F(Programs, ATypedGotoLeavesTheConsoleOpen) {
    enter("10 I=I+1: SLEEP 1\n20 GOTO 10\nI=0: GOTO 10\n");
    EXPECT_EQ(enter("PRINT I\n", 1000), " 1\n");
    EXPECT_EQ(enter("FROB\nPRINT I\n"), "\nERROR in line -1: Unknown command\n 2\n");
    enter("END\nI=0\n", 3000);
    EXPECT_EQ(enter("PRINT I\n"), " 0\n");
}

TEST_F(Programs, TypedCommandsWaitForTheirDevices) {
    // The lines arrive all at once, but each waits for the one before it: PRINT #3 finds its
    // device open, and LOF counts "a" and its line's end as 2. An error ends only its own command,
    // so the 5 is still printed.
    EXPECT_EQ(enter("CLOSE #3\nOPEN \"/hdd0/t\" FOR OUTPUT AS #3\nPRINT #3,\"a\"\nPRINT LOF(3)\n"
                    "OPEN \"/hdd0/none\" FOR INPUT AS #4\nPRINT 5\n"),
              "\nERROR in line -1: in bas_close(): Requested device number is not in use.\n 2\n"
              "\nERROR in line -1: Failed to open device </hdd0/none>\n 5\n");
}

// Whoever mends a program after its error isn't interrupted by the old one.
TEST_F(Programs, WhatIsTypedStays) {
    enter("10 FROB\nSAVE \"SYSTEM\"\nRUN\n");
    enter("10 PRINT 2\n");
    EXPECT_EQ(enter("", 60'000), "");
    EXPECT_EQ(enter("FROB\n", 60'000), "\nERROR in line -1: Unknown command\n");
    EXPECT_EQ(enter("LIST\n"), "10 PRINT 2\n");
    // Nor is what he hasn't stored yet.
    enter("10 PRINT 3: FROB\nRUN\n");
    // What runs again is the text in memory, which prints 3; the stored SYSTEM still holds only
    // the FROB from the beginning.
    EXPECT_EQ(enter("", 30'000), "\r\nStarting the typed program again\r\n 3\n"
                                 "\nERROR in line 10: Unknown command\n");
    // In a safe mode the restart stays away. The mode is global, so it is set back for whatever
    // follows.
    safe_mode = SAFE_MODE_USER;
    EXPECT_EQ(enter("", 30'000), "");
    safe_mode = SAFE_MODE_NONE;
    enter("10 PRINT 2\n");
    // A file that isn't there takes nothing away.
    EXPECT_EQ(enter("LOAD \"gone\"\nLIST\n"),
              "\nERROR in line -1: Failed to open file GONE\n10 PRINT 2\n");
}

TEST_F(Programs, AStoredProgramMayBeOdd) {
    ASSERT_EQ(fs_store_text("/hdd0/BASIC/LONG.BAS",
                            "10 PRINT 1\n20 REM " + std::string(2000, 'x') + "\n30 PRINT 3"),
              0);
    EXPECT_EQ(enter("LOAD \"long\"\nLIST\n"),
              "Line 20 has more than 1024 characters: left out\n10 PRINT 1\n30 PRINT 3\n");

    enter("10 FROB\nSAVE \"SYSTEM\"\nRUN\n");
    // The stored file is replaced by one without a line number. It is reloaded after the error,
    // but its PRINT 1 isn't carried out as a typed command would be, and no program runs
    // afterwards.
    ASSERT_EQ(fs_store_text("/hdd0/BASIC/SYSTEM.BAS", "PRINT 1\n"), 0);
    EXPECT_EQ(enter("", 60'000), "\r\nReloading \"/hdd0/BASIC/SYSTEM.BAS\"\r\n");
    EXPECT_FALSE(bas_is_running());
}

} // namespace
