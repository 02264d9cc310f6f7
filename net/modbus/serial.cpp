// Over a serial port: a checksum follows the message, and its length shows from how it begins.
#include "net/modbus/internal.h"

#include "board/uart/uart.h"
#include "fs/posix/descriptor.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/text/text.h"
#include "sysvars/serialset/serialset.h"

namespace modbus {

namespace {

// Low byte first, after the message; the callers of this line don't see it.
constexpr std::size_t checksum_size = 2;

// Messages here carry no number and no length of their own. read() works out from the first bytes
// how many must come, and an answer is matched to its question just by flushing old input before
// asking.
class serial_line final : public line {
  public:
    explicit serial_line(const modbus_serial &port) : port_(port) {}
    // Names the class because virtual calls don't reach further down from a destructor. A session
    // dropped without modbus_close() gives its port back this way.
    ~serial_line() override { serial_line::close(); }
    serial_line(const serial_line &) = delete;
    serial_line &operator=(const serial_line &) = delete;

    bool open() override {
        file_ = posix::descriptor(port_.device, posix::RDWR);
        uart_line settings{static_cast<std::uint32_t>(port_.baud),
                           static_cast<std::uint32_t>(port_.data_bits),
                           static_cast<std::uint32_t>(port_.stop_bits),
                           {},
                           {}};
        strncpy_term(settings.parity, port_.parity);
        // If the settings are refused, the port is let go, and is_open() reports the failure.
        strncpy_term(settings.flow, "none");
        // Anything else would answer as it likes.
        if (file_ && posix::ioctl(file_.fd(), UART_SET_LINE, &settings) != 0) file_ = {};
        return is_open();
    }
    void close() override {
        // Makes a second close do nothing, so the destructor doesn't set the port up again after
        // modbus_close().
        if (!file_) return;
        file_ = {};
        give_back();
    }
    bool is_open() const override { return static_cast<bool>(file_); }

    bool send(const message &question) override {
        posix::ioctl(file_.fd(), UART_FLUSH_INPUT, nullptr); // an answer that came too late
        return write(question);
    }
    std::optional<message> receive() override { return read(false); }

    bool listen() override { return is_open() || open(); }
    std::optional<message> wait_for_request() override {
        // read() needs a descriptor. A request for another address also ends as nothing, which
        // modbus_listen() reports as 0 while the port is open.
        if (!is_open()) return {};
        auto request = read(true);
        // Others on the line are asked, too.
        return request && request->front() == port_.own_address ? request : std::nullopt;
    }
    bool reply(const message &answer) override { return is_open() && write(answer); }

  private:
    // Cameras that turn may be on the port, too: they are told on in their own language.
    void give_back() const {
        // The last character gives the port, counted from 0: "/tool/com2" is 1.
        const int port = port_.device.back() - '1';
        const std::uint32_t usage = ser_is_usable(port) ? ser_usage(port) : +SERIAL_GENERAL;
        // Just a port with a particular use of its own is set up again; a general or disabled one
        // stays as it is.
        if (usage != SERIAL_GENERAL && usage != SERIAL_DISABLED) ser_set_port(port);
    }

    // Takes a copy, since the checksum is added to it. 0x8776 goes out as 0x76, 0x87. Fewer bytes
    // written than given counts as failure.
    bool write(message bytes) const {
        const std::uint16_t sum = checksum(bytes);
        bytes.push_back(static_cast<std::uint8_t>(sum));
        bytes.push_back(static_cast<std::uint8_t>(sum >> 8));
        return posix::write(file_.fd(), bytes.data(), bytes.size()) ==
               static_cast<int>(bytes.size());
    }

    // Until the message has as many bytes.
    bool read_up_to(message &bytes, std::size_t size, std::int64_t until) const {
        // The deadline is looked at when no byte is there, so bytes that have already arrived are
        // still taken after it. It stops exactly at `size` and leaves the rest for the next
        // message.
        while (bytes.size() < size) {
            std::uint8_t next = 0;
            const int count = posix::read(file_.fd(), &next, 1);
            if (count == 1)
                bytes.push_back(next);
            else if (kernel::now_ms() >= until)
                return false;
            else
                OS_SLEEP(1);
        }
        return true;
    }

    std::optional<message> read(bool is_request) const {
        // One deadline for the whole message, not a new one for each part.
        const std::int64_t until = kernel::now_ms() + patience_ms;
        message bytes;
        constexpr std::size_t first = 3; // the third byte may count those that follow
        if (!read_up_to(bytes, first, until)) return {};
        // These two requests have their byte count in the seventh place, after address, function
        // and two words, so size_of() needs seven bytes to find it at the end.
        const bool is_counted =
            is_request && (bytes[1] == WRITE_COILS || bytes[1] == WRITE_REGISTERS);
        constexpr std::size_t with_count = 7;
        if (is_counted && !read_up_to(bytes, with_count, until)) return {};
        if (!read_up_to(bytes, size_of(bytes, is_request) + checksum_size, until)) return {};
        const std::size_t size = bytes.size() - checksum_size;
        // Put together as write() takes it apart, low byte first.
        const auto sum = static_cast<std::uint16_t>(bytes[size] | bytes[size + 1] << 8);
        bytes.resize(size);
        if (checksum(bytes) == sum) return bytes;
        posix::ioctl(file_.fd(), UART_FLUSH_INPUT, nullptr); // nobody knows where the next begins
        return {};
    }

    // The length without checksum. Where a count is used, it must be the last byte read so far:
    // after 0x11, 3, 6 an answer has 3 + 6 = 9 bytes. A request for REPORT_ID has two, fewer than
    // the three already read, but with its checksum four, so one more is fetched.
    static std::size_t size_of(const message &bytes, bool is_request) {
        constexpr std::size_t with_two_words = 6;
        switch (bytes[1]) {
        case WRITE_COIL:
        case WRITE_REGISTER: return with_two_words;
        case WRITE_COILS:
        case WRITE_REGISTERS: return is_request ? bytes.size() + bytes.back() : with_two_words;
        case REPORT_ID: return is_request ? 2 : bytes.size() + bytes.back();
        case READ_COILS:
        case READ_INPUTS:
        case READ_HOLDING_REGISTERS:
        case READ_INPUT_REGISTERS: return is_request ? with_two_words : bytes.size() + bytes.back();
        // A refusal's function has the extra bit and so matches no case; its three bytes are
        // already there.
        default: return bytes.size(); // a refusal
        }
    }

    modbus_serial port_;
    posix::descriptor file_;
};

} // namespace

std::unique_ptr<line> make_serial_line(const modbus_serial &port) {
    return std::make_unique<serial_line>(port);
}

} // namespace modbus
