// Modbus. Sessions belong to the run; the tables of "modbus_mapping_new" lie in its memory, where
// the script reads and sets them.
#include "qnc/library/families.h"
#include "qnc/library/handles.h"

#include "net/modbus/modbus.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

namespace qnc {

namespace {

constexpr std::size_t most_values = 2000; // of one request

// ---------------------------------------------------------------- sessions

struct sessions_of_run {
    handle_table<modbus_session> all{"qnc_modbus", handle_kind::modbus, 20};
};

qnc_result add(const qnc_call &call, std::shared_ptr<modbus_session> made) {
    // Scripts may begin anew with each round: the one that was used least lately makes room.
    return qnc_result::of_pointer(static_cast<qnc_address>(
        call.belongings.get<sessions_of_run>().all.add(std::move(made), {})));
}

std::shared_ptr<modbus_session> session_of(const qnc_call &call) {
    return call.belongings.get<sessions_of_run>().all.find(call.integer(0));
}

qnc_result init_serial(const qnc_call &call) {
    modbus_serial port;
    port.device = call.text(0);
    if (call.integer(1) > 0) port.baud = call.integer(1);
    if (call.address(2) != 0) port.parity = call.text(2);
    if (call.integer(3) > 0) port.data_bits = call.integer(3);
    if (call.integer(4) > 0) port.stop_bits = call.integer(4);
    if (call.integer(5) > 0) port.own_address = call.integer(5);
    return add(call, modbus_init_rtu(port));
}

qnc_result init_tcp(const qnc_call &call) {
    constexpr int usual_port = 502;
    return add(call, modbus_init_tcp(std::string(call.text(0)),
                                     call.integer(1) != 0 ? call.integer(1) : usual_port));
}

template <int (*function)(modbus_session &)> qnc_result with_session(const qnc_call &call) {
    const auto session = session_of(call);
    return session != nullptr ? function(*session) : -1;
}

int close(modbus_session &session) {
    modbus_close(session);
    return 0;
}

template <auto function> qnc_result set_flag(const qnc_call &call) {
    const auto session = session_of(call);
    if (session == nullptr) return -1;
    function(*session, call.integer(1) != 0);
    return 0;
}

// ---------------------------------------------------------------- values in the script's memory
//
// A bit takes a byte, a register a "short".

using values = std::vector<std::uint16_t>;

constexpr std::size_t size_of(bool is_bits) {
    return is_bits ? 1 : 2;
}

values load(const qnc_memory &memory, qnc_address address, std::size_t count, bool is_bits) {
    values found(count);
    if (count == 0) return found;
    const auto there = memory.read(address, count * size_of(is_bits));
    if (is_bits)
        std::ranges::copy(there, found.begin());
    else
        std::memcpy(found.data(), there.data(), there.size());
    return found;
}

void store(qnc_memory &memory, qnc_address address, const values &given, bool is_bits) {
    if (given.empty()) return;
    const auto there = memory.write(address, given.size() * size_of(is_bits));
    if (is_bits)
        std::ranges::transform(given, there.begin(),
                               [](std::uint16_t each) { return static_cast<std::uint8_t>(each); });
    else
        std::memcpy(there.data(), given.data(), there.size());
}

constexpr bool is_bits(modbus_table table) {
    return table == MODBUS_COILS || table == MODBUS_INPUTS;
}

// ---------------------------------------------------------------- asking

template <modbus_table table> qnc_result read(const qnc_call &call) {
    const auto session = session_of(call);
    const int count = call.integer(3);
    if (session == nullptr || count < 1 || static_cast<std::size_t>(count) > most_values) return -1;
    values found(static_cast<std::size_t>(count));
    const int result = modbus_read(*session, call.integer(1), table, call.integer(2), found);
    if (result > 0) store(call.memory, call.address(4), found, is_bits(table));
    return result;
}

template <modbus_table table> qnc_result write(const qnc_call &call) {
    const auto session = session_of(call);
    const int count = call.integer(3);
    if (session == nullptr || count < 1 || static_cast<std::size_t>(count) > most_values) return -1;
    return modbus_write(
        *session, call.integer(1), table, call.integer(2),
        load(call.memory, call.address(4), static_cast<std::size_t>(count), is_bits(table)));
}

template <modbus_table table> qnc_result write_one(const qnc_call &call) {
    const auto session = session_of(call);
    const values value{static_cast<std::uint16_t>(call.integer(3))};
    return session != nullptr
               ? modbus_write(*session, call.integer(1), table, call.integer(2), value, true)
               : -1;
}

qnc_result report_id(const qnc_call &call) {
    const auto session = session_of(call);
    std::vector<std::uint8_t> id;
    const int size =
        session != nullptr ? modbus_report_slave_id(*session, call.integer(1), &id) : -1;
    if (size > 0) std::ranges::copy(id, call.memory.write(call.address(2), id.size()).begin());
    return size;
}

// ---------------------------------------------------------------- being asked
//
// "struct modbus_mapping" in "unit.h": four counts, then four addresses, both in the order of
// modbus_table.

constexpr std::size_t tables = 4;
constexpr qnc_address word = 4;

qnc_result new_mapping(const qnc_call &call) {
    constexpr int most = 65536;
    std::array<qnc_address, tables> sizes{};
    std::size_t all = 2 * tables * word;
    for (std::size_t i = 0; i < tables; ++i) {
        const int count = call.integer(i);
        if (count < 0 || count > most) return qnc_result::of_pointer(0);
        sizes[i] = static_cast<qnc_address>(static_cast<std::size_t>(count) *
                                            size_of(is_bits(static_cast<modbus_table>(i))));
        sizes[i] += sizes[i] % 2; // registers begin at even addresses
        all += sizes[i];
    }
    const qnc_address mapping = call.memory.allocate(all);
    if (mapping == 0) return qnc_result::of_pointer(0);
    std::ranges::fill(call.memory.write(mapping, all), std::uint8_t{0});
    qnc_address next = mapping + 2 * tables * word;
    for (std::size_t i = 0; i < tables; ++i) {
        const auto place = mapping + static_cast<qnc_address>(i) * word;
        call.memory.set_word(place, static_cast<std::uint32_t>(call.integer(i)));
        call.memory.set_word(place + tables * word, next);
        next += sizes[i];
    }
    return qnc_result::of_pointer(mapping);
}

qnc_result free_mapping(const qnc_call &call) {
    call.memory.release(call.address(0));
    return 0;
}

qnc_result listen(const qnc_call &call) {
    const auto session = session_of(call);
    std::vector<std::uint8_t> request;
    const int size = session != nullptr ? modbus_listen(*session, &request) : -1;
    if (size > 0)
        std::ranges::copy(request, call.memory.write(call.address(1), request.size()).begin());
    return size;
}

qnc_result manage_query(const qnc_call &call) {
    constexpr int longest = 254;
    const auto session = session_of(call);
    const int size = call.integer(2);
    if (session == nullptr || size < 1 || size > longest) return -1;
    const auto given = call.memory.read(call.address(1), static_cast<std::size_t>(size));
    const std::vector<std::uint8_t> request(given.begin(), given.end());
    modbus_tables known;
    std::array<qnc_address, tables> places{};
    for (std::size_t i = 0; i < tables; ++i) {
        const auto place = call.address(3) + static_cast<qnc_address>(i) * word;
        constexpr std::uint32_t most = 65536;
        places[i] = call.memory.word(place + tables * word);
        known[i] = load(call.memory, places[i], std::min(call.memory.word(place), most),
                        is_bits(static_cast<modbus_table>(i)));
    }
    const int result = modbus_manage_query(*session, request, known);
    for (const modbus_table each : {MODBUS_COILS, MODBUS_HOLDING_REGISTERS})
        store(call.memory, places[each], known[each], is_bits(each));
    return result;
}

// ---------------------------------------------------------------- bits and bytes

void unpack(const qnc_call &call, std::span<const std::uint8_t> bytes, std::size_t count) {
    const auto bits = call.memory.write(call.address(0) + call.address(1), count);
    for (std::size_t i = 0; i < count; ++i) bits[i] = bytes[i / 8] >> (i % 8) & 1;
}

qnc_result bits_from_byte(const qnc_call &call) {
    const auto byte = static_cast<std::uint8_t>(call.integer(2));
    unpack(call, {&byte, 1}, 8);
    return 0;
}

qnc_result bits_from_bytes(const qnc_call &call) {
    const int count = call.integer(2);
    if (count < 1) return 0;
    const auto size = static_cast<std::size_t>(count);
    const auto given = call.memory.read(call.address(3), (size + 7) / 8);
    unpack(call, std::vector<std::uint8_t>(given.begin(), given.end()), size);
    return 0;
}

qnc_result byte_from_bits(const qnc_call &call) {
    const auto count = static_cast<std::size_t>(std::clamp(call.integer(2), 0, 8));
    if (count == 0) return 0;
    const auto bits = call.memory.read(call.address(0) + call.address(1), count);
    int byte = 0;
    for (std::size_t i = 0; i < count; ++i) byte |= (bits[i] != 0 ? 1 : 0) << i;
    return byte;
}

constexpr qnc_builtin rows[] = {
    {"modbus_init_rtu", 220, "pipiii", init_serial, true},
    {"modbus_init_tcp", 221, "pi", init_tcp, true},
    {"modbus_set_error_handling", 222, "ii", set_flag<modbus_set_error_handling>},
    {"modbus_set_debug", 225, "ii", set_flag<modbus_set_debug>},
    {"modbus_connect", 223, "i", with_session<modbus_connect>, true},
    {"modbus_close", 224, "i", with_session<close>, true},

    {"read_coil_status", 211, "iiiip", read<MODBUS_COILS>, true},
    {"read_input_status", 212, "iiiip", read<MODBUS_INPUTS>, true},
    {"read_holding_registers", 213, "iiiip", read<MODBUS_HOLDING_REGISTERS>, true},
    {"read_input_registers", 214, "iiiip", read<MODBUS_INPUT_REGISTERS>, true},
    {"force_single_coil", 215, "iiii", write_one<MODBUS_COILS>, true},
    {"preset_single_register", 216, "iiii", write_one<MODBUS_HOLDING_REGISTERS>, true},
    {"force_multiple_coils", 217, "iiiip", write<MODBUS_COILS>, true},
    {"preset_multiple_registers", 218, "iiiip", write<MODBUS_HOLDING_REGISTERS>, true},
    {"report_slave_id", 219, "iip", report_id, true},

    {"modbus_mapping_new", 226, "iiii", new_mapping},
    {"modbus_mapping_free", 227, "p", free_mapping},
    {"modbus_init_listen_tcp", 228, "i", with_session<modbus_init_listen_tcp>, true},
    {"modbus_listen", 229, "ip", listen, true},
    {"modbus_manage_query", 230, "ipip", manage_query, true},

    {"set_bits_from_byte", 231, "pii", bits_from_byte},
    {"set_bits_from_bytes", 232, "piip", bits_from_bytes},
    {"get_byte_from_bits", 233, "pii", byte_from_bits},
};

} // namespace

constinit const functions modbus_functions = rows;

} // namespace qnc
