// What setting pages offer: the protocols that this unit speaks, with their lines.
#include "runtime/text/text.h"
#include "telemetry/manager/internal.h"

namespace telemetry {

namespace {

struct {
    std::array<sv_int, tlm_protocols> number, kind, baud, data_bits, stop_bits, parity;
} listed;

} // namespace

int baud_of(const tlm_protocol &protocol) {
    static constexpr int bauds[] = {1200, 2400, 4800, 9600, 19200, 38400, 57600, 115200};
    return bauds[protocol.baud_index & 7];
}

void list_protocols() {
    constexpr int name_size = 31;
    constexpr int shown = SV_SIGNED | SV_INDEXED | SV_READ_ONLY | SV_NO_STORE;
    const auto row = [](const char *name, std::array<sv_int, tlm_protocols> &values,
                        const char *help) {
        return sv_definition{name, shown, values.data(), 4, tlm_protocols, nullptr, help};
    };
    const sv_definition table[] = {
        row("telm_protocol_num", listed.number,
            "Numbers of the languages that the unit speaks; telm_protocol_name names them"),
        row("telm_protocol_interface", listed.kind, "2 RS-485, 3 RS-232, 4 the network"),
        row("telm_default_iface", listed.kind, "The same as telm_protocol_interface"),
        row("telm_default_baud", listed.baud, "The usual baud rate of each language"),
        row("telm_default_data_bits", listed.data_bits, "Its data bits"),
        row("telm_default_stop_bits", listed.stop_bits, "Its stop bits"),
        row("telm_default_parity", listed.parity, "Its parity: 0 none, 2 even"),
    };
    sv_register(SV_TELEM, table);
    char **const names = sv_create_string_array(
        SV_TELEM, "telm_protocol_name", tlm_protocols, name_size, SV_READ_ONLY | SV_NO_STORE,
        nullptr, nullptr, "Names of the languages that the unit speaks");
    std::size_t next = 0;
    for (int number = 0; number < tlm_protocols; ++number) {
        tlm_protocol_info info;
        if (tlm_get_protocol_info(number, &info) != 0 || !info.usable) continue;
        listed.number[next] = number;
        listed.kind[next] = info.kind;
        listed.baud[next] = info.kind == TLM_IP ? 0 : baud_of(tlm_protocol_table[number]);
        listed.data_bits[next] = info.data_bits;
        listed.stop_bits[next] = info.stop_bits;
        listed.parity[next] = info.parity;
        if (names != nullptr) strncpy_term({names[next], name_size}, info.name);
        ++next;
    }
}

} // namespace telemetry
