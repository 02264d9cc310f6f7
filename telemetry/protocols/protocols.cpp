#include "telemetry/protocols/protocols.h"

#include "runtime/text/text.h"
#include "telemetry/drivers/drivers.h"
#include "telemetry/lines/lines.h"

// Kind; driver; poll mode; values a, b and c; default speed; baud rate, data bits, stop bits,
// parity.
const tlm_protocol tlm_protocol_table[tlm_protocols] = {
    {"None", TLM_BUILT_IN, nullptr, 0, 99, 0, 0, 0, 0, 0, 0, 0},
    {"Baxall-C", TLM_COAX, nullptr, 1, 99, 1, 9, 11, 0, 0, 0, 0},
    {"BBV-C", TLM_COAX, nullptr, 1, 99, 1, 2, 11, 0, 0, 0, 0},
    {"Tressa-C", TLM_COAX, nullptr, 1, 99, 1, 1, 11, 0, 0, 0, 0},
    {"QV-Coax", TLM_COAX, nullptr, 1, 99, 1, 2, 11, 0, 0, 0, 0},
    {"Pelco-C", TLM_COAX, nullptr, 1, 99, 1, 2, 11, 0, 0, 0, 0},
    {"QV-RS232", TLM_RS232, &qv_ops, 0, 99, 1, 2, 7, 3, 8, 1, 0},
    {"BBV-RS485", TLM_RS485, &bbv_ops, 1, 99, 1, 2, 7, 3, 8, 1, 0},
    {"Tressa", TLM_RS485, &tressa_ops, 1, 250, 120, 120, 7, 3, 8, 1, 0},
    {"QV-RS485", TLM_RS485, &tressa_ops, 1, 124, 1, 5, 7, 3, 8, 1, 0},
    {"Ernitec", TLM_RS485, &ernitec_ops, 1, 99, 1, 5, 7, 1, 8, 1, 0},
    {"JVC", TLM_RS485, &jvc_ops, 1, 99, 1, 3, 7, 3, 8, 1, 2},
    {"Kalatel", TLM_RS485, &kalatel_ops, 1, 99, 1, 4, 7, 2, 8, 1, 0},
    {"MarkMercer", TLM_RS485, &markmercer_ops, 0, 130, 1, 15, 7, 3, 8, 1, 0},
    {"Panasonic-WV-CS600", TLM_RS485, &panasonic_ops, 1, 64, 1, 3, 8, 4, 8, 1, 0},
    {"Panasonic-WV-CS850", TLM_RS485, &panasonic_ops, 1, 64, 1, 3, 8, 4, 8, 1, 0},
    {"Pelco-P", TLM_RS485, &pelco_ops, 1, 99, 1, 120, 7, 2, 8, 1, 0},
    {"Pelco-D", TLM_RS485, &pelco_ops, 1, 99, 1, 120, 7, 2, 8, 1, 0},
    {"Philips", TLM_RS485, &philips_ops, 1, 99, 1, 3, 8, 3, 8, 1, 0},
    {"Samsung", TLM_RS485, &samsung_ops, 1, 127, 1, 4, 7, 3, 8, 1, 0},
    {"Sanyo", TLM_RS485, &sanyo_ops, 1, 255, 1, 1, 7, 3, 8, 1, 0},
    {"Sensormatic", TLM_RS485, &sensormatic_ops, 1, 7, 1, 3, 10, 2, 8, 1, 0, "sen.dat"},
    {"Ultrak", TLM_RS485, &ultrak_ops, 1, 99, 0, 13, 7, 3, 8, 1, 2},
    {"Vantage", TLM_RS485, &vantage_ops, 0, 188, 1, 8, 7, 3, 8, 1, 0},
    {"VCL", TLM_RS485, nullptr, 2, 127, 1, 8, 7, 3, 8, 1, 0},
    {"Vicon", TLM_RS485, &vicon_ops, 1, 99, 1, 0, 7, 2, 8, 1, 0},
    {"Corbel PD 485", TLM_RS485, &corbel_ops, 1, 99, 1, 7, 7, 3, 8, 1, 0},
    {"Philips-232", TLM_RS232, &philips_ops, 1, 99, 1, 3, 8, 3, 8, 1, 0},
    {"ZR-Matrix", TLM_RS232, nullptr, 1, 99, 1, 1, 7, 0, 8, 1, 0},
    {"ZR168-Matrix", TLM_RS232, nullptr, 1, 99, 1, 1, 7, 0, 8, 1, 0},
    {"BBV-Matrix", TLM_RS232, nullptr, 1, 99, 1, 1, 7, 3, 8, 1, 0},
    {"VCL-Matrix", TLM_RS232, &vcl_matrix_ops, 1, 99, 1, 1, 7, 3, 8, 1, 0},
    {"Sony-232", TLM_RS232, &sony_ops, 0, 7, 0, 0, 8, 3, 8, 1, 0},
    {"QV-IP", TLM_IP, &qv_ops, 0, 99, 1, 1, 7, 3, 0, 0, 0},
    {"AXIS-IP", TLM_IP, &axis_ip_ops, 0, 99, 0, 0, 7, 0, 0, 0, 0},
    {"JVC-IP", TLM_IP, &jvc_ip_ops, 0, 99, 1, 4, 7, 0, 0, 0, 0},
    {"SONY-IP", TLM_IP, &sony_ip_ops, 0, 16, 0, 0, 7, 0, 0, 0, 0},
    {"Canon-IP", TLM_IP, nullptr, 0, 16, 0, 0, 7, 0, 0, 0, 0},
    {"PSIA-IP", TLM_IP, &psia_ip_ops, 0, 255, 0, 4, 7, 0, 0, 0, 0},
    {"QV_DOME", TLM_BUILT_IN, nullptr, 1, 99, 1, 4, 15, 3, 0, 0, 0}, // this board has none
};

const char *tlm_reason(int result) {
    static constexpr const char *reasons[] = {
        "Success",
        "Bad Parameter",
        "Camera Busy",
        "Telemetry Off",
        "In Queue Full",
        "Out Queue Full",
        "Unsupported Cmd",
        "Bad Protocol",
        "Bad Context",
        "Init Fail",
        "COM Port Not Assigned",
        "COM Port Not Configured",
        "Response timeout",
        "Internal Comms Failure",
        "Interface mis-match",
        "Inavlid response packet",
        "Response LRC mismatch",
        "Unexpected type of response",
        "Miscellaneous Error",
    };
    return result <= 0 && result >= TLM_MISC_ERROR ? reasons[-result] : reasons[-TLM_MISC_ERROR];
}

int tlm_get_protocol_info(int protocol, tlm_protocol_info *info) {
    if (protocol < 0 || protocol >= tlm_protocols) return -1;
    const tlm_protocol &known = tlm_protocol_table[protocol];
    *info = {};
    info->kind = known.kind;
    info->ports_assigned = tlm_ports_of(protocol);
    info->poll_mode = known.poll_mode;
    info->value_a = known.value_a;
    info->value_b = known.value_b;
    info->value_c = known.value_c;
    info->baud_index = known.baud_index;
    info->data_bits = known.data_bits;
    info->stop_bits = known.stop_bits;
    info->parity = known.parity;
    info->usable = protocol == 0 || (known.ops != nullptr && protocol != TLM_QV_DOME);
    strncpy_term(info->name, known.name);
    strncpy_term(info->data_file, known.data_file != nullptr ? known.data_file : "");
    return 0;
}
