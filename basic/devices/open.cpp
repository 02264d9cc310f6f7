// OPEN and CLOSE. Each device is opened by a task of its own, since a peer may take a minute to
// answer: meanwhile its process waits, and the others go on.
#include "basic/devices/devices.h"
#include "basic/devices/words.h"
#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/processes/interpreter.h"
#include "basic/web/web.h"
#include "board/eeprom/eeprom.h"
#include "board/rtc/rtc.h"
#include "board/watchdog/watchdog.h"
#include "cmd/services/services.h"
#include "fs/kept/kept.h"
#include "fs/posix/posix.h"
#include "net/udp/udp.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/errlog/errlog.h"
#include "sysvars/notify/notify.h"

#include <atomic>
#include <utility>

#include <fcntl.h>

namespace {

// Counts tasks, not devices: one whose process has given up still counts until its open returns.
constexpr int most_opening = 32;
constexpr std::int64_t patience_ms = 90'000;

// Raised by begin_to_open() before it creates a task, and lowered by the task at its end, or by
// begin_to_open() when none was created.
std::atomic<int> opening_now{0};

// What an OPEN asks for, filled from either of its two forms. RANDOM stays when the long form has
// no FOR; a line of 0 means that there is no FAIL=.
struct wanted_device {
    int mode = BAS_DEVICE_RANDOM;
    int number = 0;
    std::string name;
    int record_length = 0;
    int line_on_failure = 0;
};

// Between the task and the process that waits for it. What arrives when nobody waits any more is
// closed with the last holder.
struct opening {
    std::string path;
    int mode = 0;
    bool empties = false; // OUTPUT that somebody typed
    std::shared_ptr<std::FILE> stream;
    int socket = -1;
    // The task sets it last. The stream and the socket are plain members, so whoever waits must
    // see this set before looking at them.
    std::atomic<bool> is_done{false};
};

// Upper and lower case count as the same, so "\FORM" and "\form" name one device.
bool begins(std::string_view name, std::string_view with) {
    return strnicmp(name, with, with.size()) == 0;
}

// "\TELNET/..." is "/tool/telnet/...".
std::string path_of(const std::string &name) {
    std::string path = path_fix_slashes(name);
    // Only a backslash in the name as it was written makes a device of it; "/form/7" stays a path.
    // "\FORM/7" has become "/FORM/7" by now, its first 1 + 4 characters go, and "/tool/form" comes
    // before the "/7" that is left.
    for (const char *device : {"form", "telnet", "pipe"})
        if (name.starts_with('\\') && begins(name.substr(1), device))
            path =
                "/tool/" + std::string(device) + path.substr(1 + std::string_view(device).size());
    return bas_path_from_folder(path);
}

// ---------------------------------------------------------------- the task

int open_as(const std::string &path, int mode, bool empties) {
    using namespace posix;
    const auto attempt = [&](int flags) { return posix::open(path.c_str(), flags | NONBLOCK); };
    // Without TRUNC the old bytes stay until they are written over: "ab" written to a file of
    // "wxyz" leaves "abyz".
    const auto output = [&] { return attempt(WRONLY | CREAT | (empties ? TRUNC : 0)); };
    switch (mode) {
    case BAS_DEVICE_INPUT: return attempt(RDONLY);
    case BAS_DEVICE_OUTPUT: return output();
    case BAS_DEVICE_APPEND: {
        // A file that is there keeps its content and grows at its end. If that fails, it is opened
        // as for OUTPUT, which creates it.
        const int fd = attempt(WRONLY | APPEND);
        return fd >= 0 ? fd : output();
    }
    default: {
        // Tried without CREAT first, so that an existing file of records is taken as it is. There
        // is no TRUNC in either attempt.
        const int fd = attempt(RDWR);
        return fd >= 0 ? fd : attempt(RDWR | CREAT);
    }
    }
}

// Has to fit the flags in open_as(), since fdopen() may refuse a mode that the descriptor doesn't
// allow: "r+" needs RDWR, "a" and "w" need WRONLY. Unlike fopen(), it doesn't empty the file for
// "w".
const char *stream_mode(int mode) {
    switch (mode) {
    case BAS_DEVICE_INPUT: return "r";
    case BAS_DEVICE_APPEND: return "a";
    case BAS_DEVICE_RANDOM: return "r+";
    default: return "w";
    }
}

// Reads from a connection return at once, as from everything else that has no end.
int connection_of(int fd) {
    constexpr std::uint32_t asks_for_socket = 1;
    int socket = -1;
    // A failed call and a negative answer both mean that there is no socket, which is -1 in the
    // device as well.
    if (posix::ioctl(fd, asks_for_socket, &socket) != 0 || socket < 0) return -1;
    ::fcntl(socket, F_SETFL, ::fcntl(socket, F_GETFL) | O_NONBLOCK);
    return socket;
}

// A process that waits for a line asks again and again, so that the others have their turns.
void read_at_once(const std::string &path, int fd) {
    int waits = 0;
    if (begins(path, "/tool/udp/")) posix::ioctl(fd, UDP_SET_BLOCKING, &waits);
    if (begins(path, "/tool/svars")) posix::ioctl(fd, SV_NOTIFY_SET_BLOCKING, &waits);
}

// Runs in the task. The argument is a shared pointer on the heap, which the task owns and deletes:
// it keeps the `opening` alive even if the process has given up in the meantime. A failure isn't
// raised here but shows as a null stream once is_done is set.
void open_device(std::intptr_t, void *argument) {
    const std::unique_ptr<std::shared_ptr<opening>> own(
        static_cast<std::shared_ptr<opening> *>(argument));
    opening &wanted = **own;
    const int fd = open_as(wanted.path, wanted.mode, wanted.empties);
    if (fd >= 0) {
        if (begins(wanted.path, "/tool/telnet")) wanted.socket = connection_of(fd);
        if (wanted.mode == BAS_DEVICE_INPUT) read_at_once(wanted.path, fd);
        if (std::FILE *const stream = posix::fdopen(fd, stream_mode(wanted.mode))) {
            fs_keep(fd);
            // Keeping ends before fclose(): afterwards the system may give the same descriptor
            // number to another file, and that one's keeping would end instead.
            wanted.stream = {stream, [fd](std::FILE *each) {
                                 fs_keep_ended(fd);
                                 std::fclose(each);
                             }};
        } else {
            // A failed fdopen() leaves the descriptor open, and nobody else knows of it.
            posix::close(fd);
        }
    }
    log_printf(LOG_DEBUG, "BAS_DIO: %s %s\n", wanted.stream ? "Successful open" : "Failed fopen",
               wanted.path.c_str());
    // Has to follow the stream and the socket, which await_open() reads as soon as it sees this.
    // `wanted` stays valid after that, since `own` holds it until the function returns.
    wanted.is_done = true;
    --opening_now;
}

// Starts the task and returns what it shares with the process. It raises an error, with the count
// put back, when too many tasks are at work or none can be created.
std::shared_ptr<opening> begin_to_open(const wanted_device &wanted, bool is_typed) {
    const auto begun = std::make_shared<opening>();
    // A copy, since it may differ from the device's name: for INPUT "/tool/spipe/a" loses the
    // character behind its second slash and is opened as "/tool/pipe/a". install() still sees the
    // "spipe" in the name and sets brings_parts by it.
    begun->path = wanted.name;
    begun->mode = wanted.mode;
    begun->empties = is_typed;
    // A pipe that waits is the same one as without.
    if (wanted.mode == BAS_DEVICE_INPUT && begins(begun->path, "/tool/spipe/"))
        begun->path.erase(begun->path.find('/', 1) + 1, 1);
    auto argument = std::make_unique<std::shared_ptr<opening>>(begun);
    // Counted before it is compared, so that two who start at once can't both take the last place.
    // With 32 at work the count becomes 33, and the OPEN is refused.
    if (++opening_now > most_opening ||
        create_task("opentask", open_device, 0, argument.get(), 16384, 10) == nullptr) {
        --opening_now;
        bas_error("Couldn't launch open file task");
    }
    // The task may have run to its end and deleted the pointer by now. release() only forgets it
    // and doesn't touch what it pointed to.
    static_cast<void>(argument.release()); // the task's
    return begun;
}

// ---------------------------------------------------------------- the process

// A device's number while it is being opened. Somebody may close it meanwhile, and open it anew;
// with the process it is free again.
class taken_number {
  public:
    // Expects a number that check() has let through, as the pointer isn't tested here. With its
    // mode set the device counts as open, so that a second OPEN of the number is refused, while
    // its stream is still null.
    explicit taken_number(const wanted_device &wanted) : device_(*bas_device_find(wanted.number)) {
        device_.reset();
        device_.mode = wanted.mode;
        device_.name = wanted.name;
        // The address of this object is the mark, which is why it can't be copied.
        device_.taken_by = this;
    }
    ~taken_number() {
        // After install(), a CLOSE or another OPEN the mark is gone, and the device belongs to
        // somebody else: it must not be reset then.
        if (is_ours()) device_.reset();
    }
    taken_number(const taken_number &) = delete;
    taken_number &operator=(const taken_number &) = delete;

    bool is_ours() const { return device_.taken_by == this; }

  private:
    bas_device &device_;
};

// Turns the taken number into an open device. The reset wipes taken_by too, so that
// ~taken_number() leaves the device alone afterwards.
void install(const wanted_device &wanted, const opening &opened) {
    bas_device &device = *bas_device_find(wanted.number);
    device.reset();
    device.mode = wanted.mode;
    device.name = wanted.name;
    device.stream = opened.stream;
    device.is_live = begins(wanted.name, "/tool/") || begins(wanted.name, "/device/");
    device.may_leave = begins(wanted.name, "/tool/telnet/");
    device.brings_parts = device.may_leave || begins(wanted.name, "/tool/spipe/") ||
                          begins(wanted.name, "/tool/udp/") || begins(wanted.name, "/tool/svars");
    // The task asks for the socket of any telnet connection, but a device that is read keeps -1,
    // or its input would be dropped.
    if (wanted.mode == BAS_DEVICE_OUTPUT) device.socket = opened.socket;
    // Only RANDOM devices have a record, and GET and PUT refuse a device without one.
    if (wanted.mode != BAS_DEVICE_RANDOM) return;
    device.record = std::make_shared<bas_record>();
    // Blank until the first GET or LSET. Without LEN= it has no bytes, and FIELD finds no room in
    // it.
    device.record->bytes.assign(static_cast<std::size_t>(wanted.record_length), ' ');
}

void go_on_at(bas_process &process, int line) {
    bas_jump(process, line);
    process.execs.clear();
}

// What holds a device up for so long has stopped the whole unit before.
[[noreturn]] void restart(const wanted_device &wanted, int line) {
    constexpr unsigned error_line = 1, error_number = 2;
    log_printf(LOG_DEBUG, "BAS_CMD: line %d, FAIL= not specified\nBAS_CMD: restart\n", line);
    // Both are stored before the restart is asked for, since nothing behind that call can be
    // counted on to run.
    rtc_var_write(error_line, static_cast<std::uint32_t>(line));
    rtc_var_write(error_number, 0);
    log_printf(LOG_ERROR, "BAS_CMD: %s can't be opened: the unit restarts\n", wanted.name.c_str());
    wdog_restart(3);
    // wdog_restart() may come back before the unit goes down; the program must not run on until
    // then.
    throw bas_program_end();
}

// Whether the process goes on.
bool await_open(bas_process &process, const wanted_device &wanted, const opening &begun, int line,
                std::int64_t gives_up_at) {
    // Asked again and again while the process waits. There are three outcomes: the stream has come
    // and is installed, there is still time and the answer is false, or the opening has failed or
    // run out of time and the number is given back.
    bas_device &device = *bas_device_find(wanted.number);
    if (begun.is_done && begun.stream != nullptr) {
        install(wanted, begun);
        return true;
    }
    // An opening that has ended without a stream doesn't wait for the rest of the time.
    if (!begun.is_done && kernel::now_ms() < gives_up_at) return false;
    device.reset();
    if (begins(wanted.name, "/tool/form")) form_terminate(wanted.name);
    if (!begun.is_done) {
        log_printf(LOG_DEBUG, "BAS_CMD: timed out on WAIT_OPEN\n");
        // Lets go of the interpreter's lock while the log is written to the drive, so that other
        // processes go on.
        const bas_pause pause;
        errlog_debug_to_file(path_join(eeprom_boot.logdrive, "/logs/failopen.txt"));
    }
    // A typed statement has no program in which a line could be jumped to, so it gets an error
    // instead.
    if (process.number < 0) bas_error("Failed to open device <%s>", wanted.name.c_str());
    // FAIL= serves both a refused and a timed-out opening. Without it only the timeout restarts
    // the unit; after a refusal the program goes on with its next statement.
    if (wanted.line_on_failure != 0)
        go_on_at(process, wanted.line_on_failure);
    else if (!begun.is_done)
        restart(wanted, line);
    return true; // and finds the device closed
}

// ---------------------------------------------------------------- the statement

int mode_of(const std::string &word) {
    if (word == "INPUT") return BAS_DEVICE_INPUT;
    if (word == "OUTPUT") return BAS_DEVICE_OUTPUT;
    if (word == "APPEND") return BAS_DEVICE_APPEND;
    if (word == "RANDOM") return BAS_DEVICE_RANDOM;
    bas_error("in bas_open(): Invalid device i/o mode specified");
}

int device_number(const bas_value &value) {
    if (value.is_text()) bas_error("String where integer was expected for device number");
    return bas_integer(value);
}

// OPEN "I", #1, "NAME", 20
wanted_device read_short_form(bas_statement_run &run, const std::string &mode) {
    wanted_device wanted;
    // The first letter decides, so "INPUT" does as well as "I". An empty text becomes '\0' and
    // ends in the default, as does "A": this form has no append.
    switch (mode.empty() ? '\0' : mode[0]) {
    case 'I':
    case 'i': wanted.mode = BAS_DEVICE_INPUT; break;
    case 'O':
    case 'o': wanted.mode = BAS_DEVICE_OUTPUT; break;
    case 'R':
    case 'r': wanted.mode = BAS_DEVICE_RANDOM; break;
    default: bas_error("in bas_open(): invalid mode");
    }
    skip_hash(run);
    wanted.number = device_number(bas_exp(run.text, run.position));
    bas_comma_or_fail(run);
    wanted.name =
        bas_text_argument(run, "in bas_open(): number where string was expected for devname");
    // The length may be left out. There is no place for FAIL= in this form, so its line stays 0.
    if (bas_comma(run)) {
        const bas_value length = bas_exp(run.text, run.position);
        if (length.is_text()) bas_error("String where integer was expected for record length");
        wanted.record_length = bas_integer(length);
    }
    return wanted;
}

// OPEN "NAME" FOR INPUT AS #1 LEN=20 FAIL=500
wanted_device read_long_form(bas_statement_run &run, std::string name) {
    wanted_device wanted;
    wanted.name = std::move(name);
    std::string word = take_word(run);
    if (word == "FOR") {
        wanted.mode = mode_of(take_word(run));
        word = take_word(run);
    }
    if (word != "AS") bas_error("in bas_open(): expected AS statement");
    skip_hash(run);
    // The expression has to end before LEN or FAIL, which are words of the statement and not
    // variables.
    wanted.number = device_number(value_before_word(run, {"LEN", "FAIL"}));
    // LEN= and FAIL= may come in either order, and the later of two equal ones counts. Other words
    // are passed over.
    while (!(word = take_word(run)).empty()) {
        const bool is_length = word.starts_with("LEN"), is_line = word.starts_with("FAIL");
        if (!is_length && !is_line) continue;
        skip_blanks(run.text, run.position);
        if (bas_at(run.text, run.position) != '=')
            bas_error("Failed to find equals sign after LEN element");
        ++run.position;
        // The line of FAIL= is looked up right here: a missing one is an error of the OPEN itself,
        // even if the device could be opened.
        const int value = bas_integer(value_before_word(run, {"LEN", "FAIL"}));
        if (is_length)
            wanted.record_length = value;
        else
            wanted.line_on_failure = line_find_or_fail(value)->number;
    }
    return wanted;
}

// Comes before anything is started or changed, so that a refused OPEN leaves the device as it was.
// The number goes first, as the next test needs the device. One that drops its output doesn't
// count as open and can be taken.
void check(const wanted_device &wanted) {
    constexpr int longest_record = 65536;
    const bas_device *const device = bas_device_find(wanted.number);
    if (device == nullptr) bas_error("in bas_open(): Requested device number is out of range.");
    if (device->is_open()) bas_error("in bas_open(): Requested device number is already in use.");
    if (wanted.record_length < 0 || wanted.record_length > longest_record)
        bas_error(BAS_OUT_OF_RANGE);
    if (str_upper(wanted.name).find("ETC/") != std::string::npos)
        bas_error("illegal access to device <%s>", wanted.name.c_str());
}

} // namespace

// Reads the statement, starts the task, takes the number and puts the process to wait; the device
// is installed later, from within is_over. The statement itself is done by then, which is why
// is_over carries copies of all that it needs.
bas_flow bas_open(bas_statement_run &run) {
    const bas_value first = value_before_word(run, {"FOR", "AS"});
    if (!first.is_text()) bas_error(BAS_STRING_EXPECTED);
    // A comma behind the first text makes it the mode of the short form; otherwise it is the name
    // in the long one.
    wanted_device wanted =
        bas_comma(run) ? read_short_form(run, first.text) : read_long_form(run, first.text);
    // Before check(), which looks for "ETC/" and would not find it in a name with backslashes.
    wanted.name = path_of(wanted.name);
    check(wanted);
    if (begins(wanted.name, "/tool/form") && !form_is_pending(wanted.name)) {
        // The browser may have been told by now that there is no page.
        if (wanted.line_on_failure != 0) return bas_jump(run.process, wanted.line_on_failure);
        bas_error("Attempted to open device <%s> - illegal socket", wanted.name.c_str());
    }
    // Goes before the number is taken: if no task can be started, the error leaves the device
    // untouched.
    const auto begun = begin_to_open(wanted, run.process.number < 0);
    // Shared, because is_over may be copied: the number must be given back once, when the last
    // copy goes, be it after the wait or with the process.
    const auto number = std::make_shared<const taken_number>(wanted);
    if (begins(wanted.name, "/tool/form")) form_opened(wanted.name, wanted.number);
    const auto is_over = [&process = run.process, wanted, begun, number, line = run.line->number,
                          until = kernel::now_ms() + patience_ms] {
        // A CLOSE while the device is being opened removes the mark, and the wait is over at once.
        // What the task still brings is then closed with the `opening`.
        return !number->is_ours() || await_open(process, wanted, *begun, line, until);
    };
    bas_process_wait(run.process,
                     {.state = BAS_WAITS_OPEN, .channel = wanted.number, .is_over = is_over}, true);
    return bas_flow::next;
}

namespace {

// Whoever prints to a connection may have to wait for its last bytes.
void close_device(bas_device &device) {
    if (begins(device.name, "/tool/form")) form_terminate(device.name);
    // Taken out first, so that the reset below doesn't close the stream while the lock is held.
    std::shared_ptr<std::FILE> stream = std::move(device.stream);
    // Has to be read before the reset, which clears name and mode. It stays empty for INPUT and
    // for devices that aren't open, and then nothing is reported.
    const std::string written =
        device.is_open() && device.mode != BAS_DEVICE_INPUT ? device.name : "";
    device.reset();
    // The device is free by now, and without the lock another process may take it: nothing below
    // may touch it.
    const bas_pause pause;
    // Closes the file unless somebody who reads or writes it still holds the stream; then it
    // closes when they are done.
    stream.reset();
    if (!written.empty()) cmd_calls.file_copied(written);
}

} // namespace

// Goes through the list one by one: if #2 isn't in use in CLOSE #1, #2, the error comes after #1
// has been closed. A device that is still being opened counts as in use and can be closed.
bas_flow bas_close(bas_statement_run &run) {
    do {
        skip_hash(run);
        bas_device *const device = bas_device_find(device_number(bas_exp(run.text, run.position)));
        if (device == nullptr)
            bas_error("in bas_close(): Requested device number is out if range.");
        if (!device->is_open()) bas_error("in bas_close(): Requested device number is not in use.");
        close_device(*device);
    } while (bas_comma(run));
    return bas_flow::next;
}

void bas_devices_close() {
    log_printf(LOG_DEBUG, "BAS_CMD: attempt to close all open devices\n");
    // Free devices may go through this as well: they have no stream and report no name. Those that
    // drop their output become free again.
    for (int number = 0; number < bas_devices; ++number) close_device(*bas_device_find(number));
}
