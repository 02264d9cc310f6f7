// The board's serial port, and the settings that show it.
#include "alarms/panel/internal.h"

#include "alarms/services/services.h"
#include "board/hwconfig/hwconfig.h"
#include "board/uart/uart.h"
#include "runtime/commands/commands.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"

#include <cstdio>
#include <utility>

namespace panel {

namespace {

constexpr int no_port = -1;

// The one whose usage it is, unless somebody still reads it.
int find_port() {
    for (int port = 0; port < serial_port_count; ++port)
        if (ser_is_usable(port) && ser_usage(port) == SERIAL_COMMUNICATOR &&
            port + 1 != hw_config.debug_port && ser_owner(port) == serial_owner::nobody)
            return port;
    return no_port;
}

// Finds lines among the bytes. What came before a line's first character doesn't belong to it.
class line_reader {
  public:
    // True when a line is complete.
    bool take(char byte) {
        constexpr std::size_t longest = 1024;
        constexpr char escape = '\x1b';
        if (byte == escape || byte == '$') {
            line_.clear();
            is_inside_ = true;
        } else if (byte == '\n') {
            return std::exchange(is_inside_, false);
        } else if (is_inside_ && byte != '\r') {
            line_ += byte;
            is_inside_ = line_.size() <= longest;
        }
        return false;
    }
    const std::string &line() const { return line_; }

  private:
    std::string line_;
    bool is_inside_ = false;
};

void send(int handle, const std::string &line) {
    if (!line.empty()) uart_write(handle, line.data(), line.size());
}

void serve(int port, int handle) {
    constexpr int poll_ticks = 10;
    line_reader reader;
    while (find_port() == port) {
        std::array<char, 512> bytes;
        const int count = uart_read(handle, bytes.data(), bytes.size());
        for (int n = 0; n < count; ++n) {
            if (!reader.take(bytes.at(static_cast<std::size_t>(n)))) continue;
            const std::string answer = take_line(*the_board.lock(), reader.line());
            if (!answer.empty()) send(handle, "\x1b" + answer + "\n");
        }
        send(handle, next_line(*the_board.lock()));
        // An answer is followed by the next order at once.
        if (count <= 0) OS_SLEEP(poll_ticks);
    }
}

void run(std::intptr_t, void *) {
    for (;;) {
        const int port = find_port();
        const int handle =
            port != no_port ? uart_open(("com" + std::to_string(port + 1)).c_str(), 0) : no_port;
        if (handle < 0) {
            if (!alarm_calls.is_playing()) set_playing(*the_board.lock(), 0);
            OS_SLEEP(os_ticks_per_second());
            continue;
        }
        ser_store_settings(port, {9600, 8, 1, "none", "none"}, SERIAL_COMMUNICATOR);
        ser_set_port(port);
        uart_ioctl(handle, UART_FLUSH_INPUT, nullptr);
        connect(*the_board.lock());
        serve(port, handle);
        disconnect(*the_board.lock());
        uart_close(handle);
        log_printf(LOG_DEBUG, "COMMS: port usage changed\n");
    }
}

// ---------------------------------------------------------------- what people see

sv_int playing_message{0};

const char *line_text() {
    return comms_board_is_connected() ? "Connected" : "Disconnected";
}

// The board tells when the message is over.
void play_message(const sv_change &change) {
    if (comms_drive_output(PANEL_MESSAGE, static_cast<int>(change.number), 1) == 0) return;
    playing_message = the_board.lock()->playing;
    sv_refuse();
}

constexpr int word = sizeof(std::int32_t);
const sv_definition settings[] = {
    {"communicator", SV_F_STRING | SV_NO_STORE | SV_READ_ONLY, sv_function(line_text), 0, 1,
     nullptr, "whether the alarm-panel board answers"},
    {"message", SV_SIGNED | SV_NO_STORE, &playing_message, word, 1, play_message,
     "the recorded message that the alarm-panel board plays, 1 to 4; setting it starts one, unless "
     "another plays"},
};

// "COMMUNICATOR AUX_INPUTS" asks the board by hand.
int ask_board(tn_session *session) {
    std::array<char, tn_line_size> message{};
    std::sscanf(session->line, "%*s %1400s", message.data());
    {
        const auto board = the_board.lock();
        if (!board->has_port) {
            tn_printf("Communicator not supported on this product\r\n");
            return 0;
        }
        board->answer_by_hand.reset();
        tn_printf("Communicator status: <%s>\r\n", line_text());
        if (!add_order(*board, {.text = std::string("M\\") + message.data(), .by_hand = true})) {
            tn_printf("Failed to send MCI message <%s>\r\n\n", message.data());
            return 0;
        }
    }
    constexpr int looks = 100;
    constexpr int ticks = 10;
    const auto answer = [] { return the_board.lock()->answer_by_hand; };
    for (int n = 0; n < looks && !answer() && !tn_output_lost(); ++n) OS_SLEEP(ticks);
    tn_printf("           response: <%s>\r\n\n", answer().value_or("").c_str());
    return 0;
}

} // namespace

void set_playing(board &of, int message) {
    if (of.playing == message) return;
    of.playing = playing_message = message;
    of.playing_since_ms = kernel::now_ms();
    sv_post_change("message");
}

} // namespace panel

using namespace panel;

void panel_settings_init() {
    sv_register(SV_ALARMS, settings);
}

void panel_start() {
    constexpr std::size_t stack_size = 8192;
    constexpr int priority = 10;
    tn_cmd_takes_secrets("COMMUNICATOR"); // messages set passwords, too
    tn_cmd_add("COMMUNICATOR", ask_board,
               "<mci> Sends an MCI message to the communicator and displays the response\r\n");
    if (create_task("COMMS", run, 0, nullptr, stack_size, priority) == nullptr)
        log_printf(LOG_ERROR, "COMMS: the panel board's line can't be served\n");
}
