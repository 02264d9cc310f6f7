/*
 * Works out the answer to a request from the unit's own tables, whatever line it came over.
 * answer() makes a short-lived responder, whose run() picks a handler by the function byte. The
 * handlers first check length and values, then whether the table reaches that far, and change a
 * table last, so a refused request leaves the tables as they were. checksum() and pack_bits() keep
 * no state and are used outside this responder, too.
 */
#include "net/modbus/internal.h"

#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <string_view>

namespace modbus {

namespace {

enum refusal : std::uint8_t { UNKNOWN_FUNCTION = 1, NO_SUCH_ADDRESS = 2, BAD_VALUE = 3 };

constexpr std::size_t head_size = 6; // address, function and two words
// The one word besides 0 that write_one() takes for a coil.
constexpr std::uint16_t coil_on = 0xff00;

// High byte first: 0x1234 is added as 0x12, 0x34. Bits above the lowest sixteen are dropped.
void add_word(message &text, std::size_t word) {
    text.push_back(static_cast<std::uint8_t>(word >> 8));
    text.push_back(static_cast<std::uint8_t>(word));
}

// A request, and the tables that it is about.
class responder {
  public:
    // Keeps a view and a reference, so the request and the tables must outlast run().
    responder(std::span<const std::uint8_t> request, modbus_tables &tables)
        : request_(request), tables_(tables) {}

    message run() {
        switch (request_[1]) {
        case READ_COILS: return read(MODBUS_COILS);
        case READ_INPUTS: return read(MODBUS_INPUTS);
        case READ_HOLDING_REGISTERS: return read(MODBUS_HOLDING_REGISTERS);
        case READ_INPUT_REGISTERS: return read(MODBUS_INPUT_REGISTERS);
        case WRITE_COIL: return write_one(MODBUS_COILS);
        case WRITE_REGISTER: return write_one(MODBUS_HOLDING_REGISTERS);
        case WRITE_COILS: return write(MODBUS_COILS);
        case WRITE_REGISTERS: return write(MODBUS_HOLDING_REGISTERS);
        case REPORT_ID: return report();
        default: return refuse(UNKNOWN_FUNCTION);
        }
    }

  private:
    message begin() const { return {request_[0], request_[1]}; }
    // The function comes back with the refusal bit set, then the reason: a refused 3 becomes 0x83.
    message refuse(refusal reason) const {
        return {request_[0], static_cast<std::uint8_t>(request_[1] | IS_REFUSED), reason};
    }
    // The answer to a change repeats how the request begins.
    message confirm() const { return {request_.begin(), request_.begin() + head_size}; }

    // Needs four bytes of request, and second_word() six; the handlers compare the length before
    // they call either.
    std::size_t address() const { return bytes::load_be16(&request_[2]); }
    std::uint16_t second_word() const { return bytes::load_be16(&request_[4]); }

    // Empty when the table hasn't got all of them.
    std::span<std::uint16_t> find(modbus_table table, std::size_t count) const {
        const std::span<std::uint16_t> all = tables_.at(static_cast<std::size_t>(table));
        // Added as std::size_t, so a high address can't wrap around. Two registers from address 1
        // of a table of two give 3 > 2, hence nothing. The callers have refused a count of 0
        // before, so empty means out of reach.
        if (address() + count > all.size()) return {};
        return all.subspan(address(), count);
    }

    message read(modbus_table table) const {
        const bool is_bits = table == MODBUS_COILS || table == MODBUS_INPUTS;
        const std::size_t most = is_bits ? most_bits_read : most_registers_read;
        // The count is judged before the address: 200 registers from a table of two get BAD_VALUE,
        // not NO_SUCH_ADDRESS.
        if (request_.size() < head_size || second_word() < 1 || second_word() > most)
            return refuse(BAD_VALUE);
        const auto values = find(table, second_word());
        if (values.empty()) return refuse(NO_SUCH_ADDRESS);
        message data;
        if (is_bits)
            data = pack_bits(values);
        else
            for (const std::uint16_t each : values) add_word(data, each);
        message text = begin();
        // Fits in a byte: 2000 bits or 125 registers both make 250.
        text.push_back(static_cast<std::uint8_t>(data.size()));
        text.insert(text.end(), data.begin(), data.end());
        return text;
    }

    message write_one(modbus_table table) const {
        if (request_.size() < head_size ||
            (table == MODBUS_COILS && second_word() != 0 && second_word() != coil_on))
            return refuse(BAD_VALUE);
        const auto value = find(table, 1);
        if (value.empty()) return refuse(NO_SUCH_ADDRESS);
        // A coil is kept as 0 or 1, so 0xff00 becomes 1; a register takes the word as it is.
        value[0] = table == MODBUS_COILS ? second_word() != 0 : second_word();
        return confirm();
    }

    message write(modbus_table table) const {
        const bool is_bits = table == MODBUS_COILS;
        const std::size_t most = is_bits ? most_bits_written : most_registers_written;
        // A request without the byte after the two words counts as 0, and `count < 1` then stops
        // the test below before it reads request_[head_size].
        const std::size_t count = request_.size() > head_size ? second_word() : 0;
        // Three coils take (3 + 7) / 8 = 1 byte, two registers take 4.
        const std::size_t size = is_bits ? (count + 7) / 8 : count * 2;
        if (count < 1 || count > most || request_[head_size] != size ||
            request_.size() < head_size + 1 + size)
            return refuse(BAD_VALUE);
        const auto values = find(table, count);
        if (values.empty()) return refuse(NO_SUCH_ADDRESS);
        const auto data = request_.subspan(head_size + 1);
        for (std::size_t i = 0; i < count; ++i)
            values[i] = is_bits ? data[i / 8] >> (i % 8) & 1 : bytes::load_be16(&data[i * 2]);
        return confirm();
    }

    message report() const {
        constexpr std::string_view name = "Karto";
        constexpr std::uint8_t runs = 0xff;
        message text = begin();
        // Counts what follows it: the address, `runs` and the five letters, so 7.
        text.push_back(static_cast<std::uint8_t>(name.size() + 2));
        text.push_back(request_[0]);
        text.push_back(runs);
        text.insert(text.end(), name.begin(), name.end());
        return text;
    }

    std::span<const std::uint8_t> request_;
    modbus_tables &tables_;
};

} // namespace

// The CRC-16 of Modbus RTU, lowest bit first; 0xa001 is the polynomial 0x8005 with its bits
// reversed. For a zero byte the first step gives 0x7fff ^ 0xa001 = 0xdffe. No bytes give 0xffff.
std::uint16_t checksum(std::span<const std::uint8_t> bytes) {
    std::uint16_t sum = 0xffff;
    for (const std::uint8_t each : bytes) {
        sum ^= each;
        for (int bit = 0; bit < 8; ++bit)
            sum = static_cast<std::uint16_t>(sum >> 1 ^ (sum & 1 ? 0xa001 : 0));
    }
    return sum;
}

// Anything but 0 is a set bit, and the first value is the lowest bit: 1, 0, 1 becomes 5. Bits left
// over in the last byte stay 0.
message pack_bits(std::span<const std::uint16_t> bits) {
    message packed((bits.size() + 7) / 8);
    for (std::size_t i = 0; i < bits.size(); ++i)
        if (bits[i] != 0) packed[i / 8] |= static_cast<std::uint8_t>(1 << i % 8);
    return packed;
}

message answer(std::span<const std::uint8_t> request, modbus_tables &tables) {
    // run() reads the first two bytes without asking, so a shorter request gets an empty message
    // instead.
    return request.size() < 2 ? message() : responder(request, tables).run();
}

} // namespace modbus
