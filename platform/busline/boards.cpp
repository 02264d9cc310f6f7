/*
 * Plays an input board and a relay board on the peripheral bus, both in one thread. In each round
 * the thread hands received frames to both boards, lets them look at their files when that is due,
 * and gives the port what they have queued. Contacts travel from a file to the bus, relays from
 * the bus to a file. The boards and the queue belong to this thread alone and need no lock; the
 * port's callback merely posts the semaphore that ends the wait.
 */
#include "platform/busline/boards.h"

#include "platform/busline/frame.h"
#include "platform/kernel/kernel.h"
#include "platform/machine/machine.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <fstream>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <fcntl.h>
#include <unistd.h>

namespace busline {

namespace {

// The boards' side of the line. The port takes what it has room for, and wakes the thread when it
// has more.
class line {
  public:
    explicit line(chip::uart &port) : port_(port) {
        // The callback keeps `this`, so the object has to stay where it is for as long as the port
        // may call.
        port.connect([this] { wake_.post(); });
    }
    void wait(std::int64_t ms) { wake_.wait(ms); }

    void send(std::span<const std::uint8_t> frame) {
        const encoded bytes = encode(frame);
        waiting_.insert(waiting_.end(), bytes.bytes.begin(),
                        bytes.bytes.begin() + static_cast<std::ptrdiff_t>(bytes.size));
    }
    void move() {
        // The port may take only a part; the rest stays at the front, so frames keep their order
        // and are not torn.
        const std::size_t taken = port_.give(waiting_);
        waiting_.erase(waiting_.begin(), waiting_.begin() + static_cast<std::ptrdiff_t>(taken));
    }

    // A frame may be spread over several chunks or calls, since the decoder keeps its state
    // between them. `hear` has to use the frame at once: the next byte overwrites it. Damaged
    // frames are dropped silently.
    template <typename Hear> void receive(Hear hear) {
        std::array<std::uint8_t, chip::uart::fifo_size> bytes;
        while (const std::size_t count = port_.take(bytes)) {
            for (const std::uint8_t byte : std::span(bytes).first(count))
                if (decoder_.take(byte) == decoder::result::frame) hear(decoder_.frame());
            port_.sent();
        }
    }

  private:
    chip::uart &port_;
    kernel::semaphore wake_;
    decoder decoder_;
    std::vector<std::uint8_t> waiting_;
};

enum class board_kind : std::uint8_t { inputs = 1, relays = 2 }; // as boards report themselves

class board {
  public:
    board(std::uint8_t address, board_kind kind, line &bus)
        : address_(address), kind_(kind), bus_(bus),
          path_(machine::home() + "/bus" + std::to_string(address)) {
        // Opening for appending creates a missing file and leaves the contents of an existing one.
        std::ofstream(path_, std::ios::app); // plugged in
        switches_ = read_file();
    }
    void look();
    void hear(std::span<const std::uint8_t> frame);

  private:
    std::optional<std::uint32_t> read_file() const;
    void write_file() const;
    void send(unsigned command, std::uint8_t to, std::span<const std::uint8_t> message = {});
    void report_switches(unsigned command, std::uint8_t to);
    void report_status(unsigned command, std::uint8_t to);
    void power_up();
    void change(std::uint32_t now);

    const std::uint8_t address_;
    const board_kind kind_;
    line &bus_;
    const std::string path_;
    std::optional<std::uint32_t> switches_; // none while it is unplugged
    std::optional<std::uint32_t> seen_;     // in the file, which somebody may just be writing
    int tries_left_ = 0;                    // to tell of a change that nobody has acknowledged
};

// None if the file can't be opened, which counts as unplugged. A failed read counts as an empty
// text. Only the first 256 bytes and the lowest 16 switches matter.
std::optional<std::uint32_t> board::read_file() const {
    const int file = open(path_.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return {};
    std::array<char, 256> list;
    const ssize_t size = read(file, list.data(), list.size());
    close(file);
    const std::string_view text(list.data(), static_cast<std::size_t>(std::max<ssize_t>(size, 0)));
    return static_cast<std::uint32_t>(list_string_to_mask64(str_trim(text)) & 0xffff);
}

// Makes no new file: the board may just have been unplugged.
void board::write_file() const {
    const std::string list = mask64_to_list_string(*switches_) + "\n";
    std::fstream(path_, std::ios::in | std::ios::out) << list;
    std::error_code ignored;
    // Opening didn't truncate the file, so a shorter list would leave the end of the old one
    // behind it. The temporary stream is already closed here, so its text is written before the
    // cut.
    std::filesystem::resize_file(path_, list.size(), ignored);
}

void board::send(unsigned command, std::uint8_t to, std::span<const std::uint8_t> message) {
    std::vector<std::uint8_t> frame{static_cast<std::uint8_t>(command), address_, 0, to, 0};
    frame.insert(frame.end(), message.begin(), message.end());
    bus_.send(frame);
}

void board::report_switches(unsigned command, std::uint8_t to) {
    // The low byte goes first: switches 0x0102 are sent as 02 01.
    send(command, to,
         std::array{static_cast<std::uint8_t>(*switches_),
                    static_cast<std::uint8_t>(*switches_ >> 8)});
}

void board::report_status(unsigned command, std::uint8_t to) {
    std::array<std::uint8_t, status_size> status{};
    status[at_board_flags] = has_16_bits | (kind_ == board_kind::inputs ? no_outputs : no_inputs);
    status[at_board_version] = 1;
    status[status_size - 2] = static_cast<std::uint8_t>(kind_);
    send(command, to, status);
}

// Relays are open without power.
void board::power_up() {
    // `look` calls this only after reading the same contents twice, so `seen_` has a value.
    switches_ = kind_ == board_kind::relays ? 0 : *seen_;
    if (kind_ == board_kind::relays) write_file();
    report_status(message_type::report_status, 0);
}

// The file of a relay board is output only; edits to it don't move the relays. For an input board,
// a new change starts the count of tries again, even if the last one was never acknowledged.
void board::change(std::uint32_t now) {
    constexpr int tries = 5;
    if (kind_ == board_kind::relays || now == *switches_) return;
    switches_ = now;
    tries_left_ = tries;
}

void board::look() {
    const auto now = read_file();
    // Acts only on what two looks in a row have read alike, so a half-written list isn't taken for
    // a change. The price is one more interval of delay.
    if (std::exchange(seen_, now) != now) return;
    if (!now)
        switches_.reset();
    else if (!switches_)
        power_up();
    else
        change(*now);
    if (!switches_ || tries_left_ == 0) return;
    // One try for each look, until `hear` gets an acknowledgement or five have been sent.
    --tries_left_;
    report_switches(input_change | wants_answer, 0);
}

void board::hear(std::span<const std::uint8_t> frame) {
    const std::uint8_t to = frame[at_destination];
    if (!switches_ || (to != address_ && to != 0)) return;
    const std::uint8_t sender = frame[at_source];
    const unsigned answer = (frame[at_command] & wants_answer) != 0 ? is_answer : 0U;
    // The decoder passes on no frame shorter than the header, so this can't reach beyond the end.
    const auto message = frame.subspan(header_size);
    switch (frame[at_command] & type_mask) {
    case acknowledge: tries_left_ = 0; return;
    case message_type::request_status:
        return report_status(message_type::report_status | answer, sender);
    case request_io: return report_switches(report_io | answer, sender);
    case write_output:
        if (kind_ == board_kind::relays && !message.empty()) {
            // The first byte holds the low eight relays: 05 01 gives 0x0105. A message of one byte
            // opens the upper eight.
            switches_ = message[0] | (message.size() > 1 ? message[1] << 8 : 0);
            write_file();
        }
        break;
    default: break;
    }
    // Both boards hear a frame to everybody, so neither acknowledges it. Requests for a report
    // have returned above and are answered even then.
    if (answer != 0 && to != 0) send(acknowledge | is_answer, sender);
}

void play_boards(void *port) {
    constexpr std::int64_t look_again_ms = 200;
    line bus(*static_cast<chip::uart *>(port));
    std::array boards{board(96, board_kind::inputs, bus), board(160, board_kind::relays, bus)};
    // Starting at 0 makes the first look due at once. Hearing comes before looking, so an
    // acknowledgement that has arrived stops a needless repetition, and `move` comes last to send
    // what both have queued.
    for (std::int64_t next_look = 0;;) {
        bus.receive([&boards](std::span<const std::uint8_t> frame) {
            for (board &each : boards) each.hear(frame);
        });
        if (const std::int64_t now = kernel::now_ms(); now >= next_look) {
            next_look = now + look_again_ms;
            for (board &each : boards) each.look();
        }
        bus.move();
        // Asks for at least 1 ms, even when the next look is overdue.
        bus.wait(std::max<std::int64_t>(next_look - kernel::now_ms(), 1));
    }
}

} // namespace

void connect_boards(chip::uart &port) {
    // The thread never ends, so the port has to outlive it.
    kernel::thread_create("bus boards", play_boards, &port, 0, 31);
}

} // namespace busline
