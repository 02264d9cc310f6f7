/*
 * Carries the public calls over a `line`, which is either a serial port or TCP. To ask,
 * modbus_read(), modbus_write() and modbus_report_slave_id() build a question and give it to
 * ask(), which sends it through exchange() and strips a fitting answer down to its data. To be
 * asked, modbus_listen() fetches a request and modbus_manage_query() answers it from the tables,
 * in this order, since the line remembers whom to reply to. Failures mostly pass through the
 * session's fail(), which logs the reason and gives the -1 to return.
 */
#include "net/modbus/internal.h"

#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>

using namespace modbus;

struct modbus_session {
    // Not null: make() gets it from make_serial_line() or make_tcp_line(), which both create one.
    // It goes with the session, and so does the connection.
    std::unique_ptr<line> own;
    std::string name;
    bool reconnects = false;
    bool tells_all = false;

    // In the log "<-" is what the unit sends and "->" what reaches it, whichever side asks. Bytes
    // 1 and 3 show as " 01 03".
    void tell(const char *what, std::span<const std::uint8_t> bytes) const {
        if (!tells_all) return;
        std::string text;
        for (const std::uint8_t each : bytes) text += str_printf(" %02X", each);
        log_printf(LOG_DEBUG, "MODBUS: %s %s%s\n", name.c_str(), what, text.c_str());
    }
    int fail(const char *reason) const {
        log_printf(LOG_DEBUG, "MODBUS: %s: %s\n", name.c_str(), reason);
        return -1;
    }
};

namespace {

std::shared_ptr<modbus_session> make(std::unique_ptr<line> own, const std::string &name) {
    auto made = std::make_shared<modbus_session>();
    made->own = std::move(own);
    made->name = name;
    return made;
}

// Tries once, and once more over a fresh connection if the session reconnects. Without that, a
// closed line gives nothing at once, and a missing answer isn't asked for again.
std::optional<message> exchange(modbus_session &session, const message &question) {
    if (!session.own->is_open() && !(session.reconnects && session.own->open())) return {};
    session.tell("<-", question);
    auto answer = session.own->send(question) ? session.own->receive() : std::nullopt;
    if (!answer && session.reconnects) {
        // Closed first, so that the second try doesn't go on with what is left of the old
        // connection.
        session.own->close();
        if (session.own->open() && session.own->send(question)) answer = session.own->receive();
    }
    if (answer) session.tell("->", *answer);
    return answer;
}

// The answer's data; nothing when there is none, or the equipment refuses.
std::optional<message> ask(modbus_session &session, const message &question) {
    auto answer = exchange(session, question);
    if (!answer) {
        session.fail("no answer");
        return {};
    }
    // Three bytes is the shortest answer of use: address, function and a refusal's reason. This
    // also makes answer[2] below exist.
    const bool is_whole = answer->size() > 2 && (*answer)[0] == question[0];
    // Looked at before the function is compared, or a refusal, such as 0x83 to a 3, would pass for
    // an answer to something else.
    if (is_whole && (*answer)[1] == (question[1] | IS_REFUSED)) {
        session.fail(str_printf("refused, reason %d", (*answer)[2]).c_str());
        return {};
    }
    if (!is_whole || (*answer)[1] != question[1]) {
        session.fail("an answer to something else");
        return {};
    }
    // Address and function go. At least one byte stays, which for a read or a report is the byte
    // count.
    answer->erase(answer->begin(), answer->begin() + 2);
    return answer;
}

void add_word(message &text, std::size_t word) {
    text.push_back(static_cast<std::uint8_t>(word >> 8));
    text.push_back(static_cast<std::uint8_t>(word));
}

message begin(int slave, std::uint8_t function) {
    return {static_cast<std::uint8_t>(slave), function};
}

// Addresses end at 65535: one value there fits, as 65535 + 1 = 65536, but two don't. `address >=
// 0` comes before the cast, which would make a negative number huge.
bool is_place(int slave, int address, std::size_t count, std::size_t most) {
    return slave >= 0 && slave <= UINT8_MAX && address >= 0 && count >= 1 && count <= most &&
           static_cast<std::size_t>(address) + count <= UINT16_MAX + 1;
}

} // namespace

// Opens nothing yet; modbus_connect() does, or the first question if the session reconnects. The
// device is the name in the log.
std::shared_ptr<modbus_session> modbus_init_rtu(const modbus_serial &port) {
    return make(make_serial_line(port), port.device);
}

std::shared_ptr<modbus_session> modbus_init_tcp(const std::string &host, int port) {
    return make(make_tcp_line(host, port), str_printf("%s:%d", host.c_str(), port));
}

void modbus_set_error_handling(modbus_session &session, bool reconnects) {
    session.reconnects = reconnects;
}

void modbus_set_debug(modbus_session &session, bool tells_all) {
    session.tells_all = tells_all;
}

// An open line is left alone and counts as success.
int modbus_connect(modbus_session &session) {
    return session.own->is_open() || session.own->open() ? 0 : session.fail("can't connect");
}

void modbus_close(modbus_session &session) {
    session.own->close();
}

bool modbus_is_open(const modbus_session &session) {
    return session.own->is_open();
}

// Fills `values` after the whole answer has been checked, so on -1 they are as they were.
int modbus_read(modbus_session &session, int slave, modbus_table table, int address,
                std::span<std::uint16_t> values) {
    // In the order of modbus_table, which is the index below.
    constexpr std::uint8_t functions[] = {READ_COILS, READ_INPUTS, READ_HOLDING_REGISTERS,
                                          READ_INPUT_REGISTERS};
    const bool is_bits = table == MODBUS_COILS || table == MODBUS_INPUTS;
    if (!is_place(slave, address, values.size(), is_bits ? most_bits_read : most_registers_read))
        return session.fail("no such address");
    message question = begin(slave, functions[table]);
    add_word(question, static_cast<std::size_t>(address));
    add_word(question, values.size());
    const auto data = ask(session, question);
    if (!data) return -1;
    const std::size_t size = is_bits ? (values.size() + 7) / 8 : values.size() * 2;
    // One byte more than the data, for the count in front, which must agree: three registers need
    // a 6 and six bytes.
    if (data->size() != size + 1 || data->front() != size) return session.fail("a broken answer");
    // Undoes pack_bits(): bit 9 is bit 1 of the second data byte, and 1 + skips the count.
    for (std::size_t i = 0; i < values.size(); ++i)
        values[i] =
            is_bits ? (*data)[1 + i / 8] >> (i % 8) & 1 : bytes::load_be16(&(*data)[1 + i * 2]);
    return static_cast<int>(values.size());
}

int modbus_write(modbus_session &session, int slave, modbus_table table, int address,
                 std::span<const std::uint16_t> values, bool single) {
    const bool is_bits = table == MODBUS_COILS;
    const std::size_t most = single ? 1 : is_bits ? most_bits_written : most_registers_written;
    // Inputs and input registers can't be written. With `single`, `most` is 1, so exactly one
    // value gets through and values[0] exists.
    if ((!is_bits && table != MODBUS_HOLDING_REGISTERS) ||
        !is_place(slave, address, values.size(), most))
        return session.fail("no such address");
    message question;
    if (single) {
        constexpr std::uint16_t coil_on = 0xff00;
        question = begin(slave, is_bits ? WRITE_COIL : WRITE_REGISTER);
        add_word(question, static_cast<std::size_t>(address));
        // A register goes as it is; for a coil, anything but 0 becomes 0xff00, the form
        // write_one() expects.
        add_word(question, !is_bits ? values[0] : values[0] != 0 ? coil_on : 0);
    } else {
        question = begin(slave, is_bits ? WRITE_COILS : WRITE_REGISTERS);
        add_word(question, static_cast<std::size_t>(address));
        add_word(question, values.size());
        message data;
        if (is_bits)
            data = pack_bits(values);
        else
            for (const std::uint16_t each : values) add_word(data, each);
        // Fits in a byte: 1968 coils or 123 registers both make 246.
        question.push_back(static_cast<std::uint8_t>(data.size()));
        question.insert(question.end(), data.begin(), data.end());
    }
    return ask(session, question) ? static_cast<int>(values.size()) : -1;
}

int modbus_report_slave_id(modbus_session &session, int slave, std::vector<std::uint8_t> *id) {
    const auto data = ask(session, begin(slave, REPORT_ID));
    if (!data) return -1;
    // Leaves out the byte count; ask() has made sure that it is there.
    id->assign(data->begin() + 1, data->end());
    return static_cast<int>(id->size());
}

int modbus_init_listen_tcp(modbus_session &session) {
    return session.own->listen() ? 0 : session.fail("can't listen");
}

int modbus_listen(modbus_session &session, std::vector<std::uint8_t> *request) {
    auto next = session.own->wait_for_request();
    // Quiet is no failure while the line is open: 0 then, and `request` keeps what it had.
    if (!next) return session.own->is_open() ? 0 : -1;
    // Logged before the move, which takes the bytes away.
    session.tell("->", *next);
    *request = std::move(*next);
    return static_cast<int>(request->size());
}

int modbus_manage_query(modbus_session &session, std::span<const std::uint8_t> request,
                        modbus_tables &tables) {
    const message text = answer(request, tables);
    // Empty when the request has less than two bytes; then nothing is sent.
    if (text.empty()) return -1;
    session.tell("<-", text);
    return session.own->reply(text) ? 0 : session.fail("whoever asked is gone");
}
