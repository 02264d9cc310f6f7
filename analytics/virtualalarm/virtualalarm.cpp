/*
 * Sends short XML messages to up to two alarm servers over TCP and waits for their replies.
 * va_virtual_alarm_queue() builds the message in the caller's thread, puts it into a short queue
 * and posts a semaphore; the task started by create_virtual_alarm() takes one message for each
 * wake-up and sends it over a connection of its own. The test variable only raises a flag and
 * wakes the task, which then queues the test messages itself.
 */
#include "analytics/virtualalarm/virtualalarm.h"

#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"
#include "runtime/encodings/encodings.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <atomic>
#include <chrono>
#include <deque>

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr int alarms = 2;
// For both alarms together. The message being sent has already left the queue and doesn't count.
constexpr std::size_t most_waiting = 2;
// For each single wait, not for a whole message.
constexpr int patience_ms = 5000;

struct alarm_settings {
    sv_word server{0}, port{0}, camera{0}, preset{0}, number{0}, offset{0};
};
std::array<alarm_settings, alarms> settings;
sv_word test{0};

struct message {
    int alarm;
    std::string text;
};
// Made at the first call, so it doesn't depend on the order in which static objects of the program
// are built.
os_guarded<std::deque<message>> &waiting() {
    static os_guarded<std::deque<message>> all("virtual_alarm_req_q");
    return all;
}
kernel::semaphore work{0};
std::atomic<bool> is_tested{false};

// The text is escaped, so a "<" in it can't break the message; the name goes in as it is and has
// to be a plain tag.
std::string element(const char *name, const std::string &text) {
    return str_printf("<%s>%s</%s>\r\n", name, html_escape(text).c_str(), name);
}

std::string build(const alarm_settings &own, const std::string &text, const std::string &event) {
    return "<KARTO>\r\n" + element("CAMERA", std::to_string(own.camera)) +
           element("PRESET", std::to_string(own.preset)) + element("TEXT", text) +
           element("OFFSET", std::to_string(own.offset)) + element("EVENT", event) + "</KARTO>\r\n";
}

// ---------------------------------------------------------------- sending

class connection {
  public:
    // Non-blocking, so that open() can limit its wait by poll(). If no socket could be had,
    // connect() fails on the negative number and open() returns false.
    connection() : socket_(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)) {}
    ~connection() {
        if (socket_ >= 0) close(socket_);
    }
    // A copy would close the same socket a second time.
    connection(const connection &) = delete;
    connection &operator=(const connection &) = delete;

    bool open(const ip_address &host, int port) const {
        const sockaddr_in place = sock_place(host, port);
        if (connect(socket_, reinterpret_cast<const sockaddr *>(&place), sizeof place) == 0)
            return true;
        pollfd answer{socket_, POLLOUT, 0};
        const kernel::outside_kernel others_need_not_wait;
        // EINPROGRESS is the usual answer of a non-blocking connect(), and only then is it worth
        // waiting.
        int failure = errno == EINPROGRESS ? 0 : errno;
        socklen_t size = sizeof failure;
        // poll() also reports the socket as ready when the connection was refused, so SO_ERROR has
        // the last word.
        return failure == 0 && poll(&answer, 1, patience_ms) == 1 &&
               getsockopt(socket_, SOL_SOCKET, SO_ERROR, &failure, &size) == 0 && failure == 0;
    }
    bool send(const std::string &text) const {
        const sock_block block(text);
        return sock_write(socket_, {&block, 1}, patience_ms) == 0;
    }
    // Reads up to the tag, for a while in all: some servers send blanks for ever.
    bool await_tag(std::string_view wanted) const {
        constexpr std::size_t longest_tag = 32;
        constexpr std::chrono::seconds longest_answer(30);
        const auto begin = std::chrono::steady_clock::now();
        std::string tag;
        bool is_inside = false;
        // The patience begins anew with each byte: a server that sends one every 4 seconds would
        // hold the task for ever without this limit. It is checked between reads, so the last one
        // may run a little beyond it.
        for (char next = 0; std::chrono::steady_clock::now() - begin < longest_answer;) {
            // One byte at a time, so that nothing behind the tag is swallowed and the next call
            // goes on right there.
            const int count = sock_read(socket_, &next, 1, patience_ms);
            if (count <= 0) {
                log_printf(LOG_DEBUG, count == 0 ? "virtual_alarm: Other end quit\r\n"
                                                 : "virtual_alarm: Timed out\r\n");
                return false;
            }
            if (next == '<') {
                is_inside = true;
                tag.clear();
            } else if (next == '>') {
                // The whole content has to match, so a tag with attributes isn't recognised. A
                // longer tag is cut at 32 characters and can't be mistaken for the short ones
                // wanted here.
                if (is_inside && tag == wanted) return true;
                is_inside = false;
            } else if (is_inside && tag.size() < longest_tag) {
                tag += next;
            }
        }
        return false;
    }

  private:
    const int socket_;
};

void send(const message &next) {
    const alarm_settings &own = settings.at(static_cast<std::size_t>(next.alarm));
    // The address is read when sending, while the text was built when queueing: a server changed
    // in between gets messages with the former camera and preset. The highest byte comes first, so
    // 0x01020304 becomes 1, 2, 3, 4.
    const std::uint32_t server = own.server;
    const ip_address host{
        static_cast<std::uint8_t>(server >> 24), static_cast<std::uint8_t>(server >> 16),
        static_cast<std::uint8_t>(server >> 8), static_cast<std::uint8_t>(server)};
    const connection line;
    // The message has left the queue by now, so a failure is logged and the message is not tried
    // again.
    if (!line.open(host, static_cast<int>(own.port & 0xffff))) {
        log_printf(LOG_DEBUG, "virtual_alarm: failed to connect to server.\r\n");
    } else if (!line.send(next.text)) {
        log_printf(LOG_DEBUG, "virtual_alarm: failed to send.\r\n");
    } else {
        log_printf(LOG_DEBUG, "virtual_alarm: Wait for XML reply...\r\n");
        if (line.await_tag("KARTO") && line.await_tag("/KARTO"))
            log_printf(LOG_DEBUG, "virtual_alarm: Received XML reply\r\n");
    }
}

void queue_tests() {
    std::string site;
    {
        // Held only while the name is copied, not while messages are queued.
        const sv_guard held;
        site = sys_unit_name();
    }
    const std::string text = "Virt alm test";
    for (int alarm = 0; alarm < alarms; ++alarm)
        va_virtual_alarm_queue(alarm, text, text + "(" + site + ")");
}

void send_virtual_alarm(std::intptr_t, void *) {
    for (;;) {
        work.wait(kernel::forever);
        // Cleared before the messages are queued, so a test asked for meanwhile gets its own
        // round.
        if (is_tested.exchange(false)) queue_tests();
        message next{};
        {
            // The lock ends with this block, before send(), which may take many seconds; whoever
            // queues an alarm would have to wait that long.
            const auto all = waiting().lock();
            // Normal after a test: with two servers there is one post for the test and one for
            // each message, so three wake-ups meet two messages.
            if (all->empty()) continue;
            next = std::move(all->front());
            all->pop_front();
        }
        send(next);
    }
}

} // namespace

void va_virtual_alarm_variables() {
    // Alarms count from 0 in the names too, unlike cameras.
    for (int alarm = 0; alarm < alarms; ++alarm) {
        alarm_settings &own = settings.at(static_cast<std::size_t>(alarm));
        const struct {
            const char *name;
            sv_word *value;
            const char *help;
        } rows[] = {
            {"va_virtual_alarm_server_%d", &own.server,
             "IPv4 address of an alarm server, as one number; 0: none"},
            {"va_virtual_alarm_port_%d", &own.port, "Its TCP port"},
            {"va_virtual_camera_number_%d", &own.camera, "The camera that it is told"},
            {"va_virtual_camera_preset_%d", &own.preset, "The preset that it is told"},
            {"va_virtual_alarm_number_%d", &own.number, "Kept for clients"},
            {"va_virtual_alarm_offset_%d", &own.offset, "The offset that it is told"},
        };
        for (const auto &[format, value, help] : rows) {
            const std::string name = str_printf(format, alarm);
            const sv_definition row[] = {{name.c_str(), SV_UNSIGNED, value, 4, 1, nullptr, help}};
            sv_register(SV_ANALYTICS, row);
        }
    }
    const sv_definition row[] = {{"va_virtual_alarm_test", SV_UNSIGNED | SV_NO_STORE, &test, 4, 1,
                                  [](const sv_change &change) {
                                      if (change.number == 0) return;
                                      // Set before the post, so that the woken task finds it.
                                      is_tested = true;
                                      work.post();
                                  },
                                  "1: each alarm server gets a message"}};
    sv_register(SV_ANALYTICS, row);
}

// A single task sends everything, so messages go out one after another, in the order in which they
// were queued.
void create_virtual_alarm() {
    create_task("Virtual alarm task", send_virtual_alarm, 0, nullptr, 8192, 10);
}

// Returns 0 once the message is queued, which doesn't mean that it arrives, and -1 for an unknown
// alarm, one without a server or a full queue.
int va_virtual_alarm_queue(int alarm, const std::string &text, const std::string &event) {
    if (alarm < 0 || alarm >= alarms) return -1;
    const alarm_settings &own = settings.at(static_cast<std::size_t>(alarm));
    if (own.server == 0) return -1;
    {
        const auto all = waiting().lock();
        // Checked under the same lock as the push, so several callers together can't exceed the
        // limit.
        if (all->size() >= most_waiting) {
            log_printf(LOG_DEBUG, "virtual_alarm: failed to queue message (%zu)\r\n", all->size());
            return -1;
        }
        all->push_back({alarm, build(own, text, event)});
    }
    // After the lock is released, so the task doesn't wake up only to wait for it.
    work.post();
    return 0;
}
