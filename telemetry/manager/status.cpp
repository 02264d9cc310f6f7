// For whoever looks for the reason why a camera doesn't turn.
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "telemetry/lines/lines.h"
#include "telemetry/manager/internal.h"

#include <cctype>
#include <string>

using namespace telemetry;

namespace {

const char *way(std::uint32_t motion, std::uint32_t one, std::uint32_t other, const char *one_name,
                const char *other_name, const char *none) {
    if ((motion & one) != 0 && (motion & other) != 0) return "on its way";
    return (motion & one) != 0 ? one_name : (motion & other) != 0 ? other_name : none;
}

void say(const std::string &line) {
    log_printf(LOG_DEBUG, "%s\n", line.c_str());
}

} // namespace

void tlm_status_dump(int camera) {
    camera_state state;
    if (copy_state(camera, state) != TLM_SUCCESS) return;
    const std::uint32_t motion = state.motion | state.under_way;
    const tlm_protocol &protocol = tlm_protocol_table[state.protocol];
    say(str_printf("Telemetry status for camera %d", camera + 1));
    say(str_printf("Selected protocol: %d, %s", state.protocol, protocol.name));
    if (state.ops == nullptr) say("WARNING protocol command table not assigned");
    say(str_printf("%s, Pan speed %d",
                   way(motion, TLM_PAN_LEFT, TLM_PAN_RIGHT, "Panning left", "Panning right",
                       "Panning stopped"),
                   state.pan_speed));
    say(str_printf(
        "%s, Tilt speed %d",
        way(motion, TLM_TILT_UP, TLM_TILT_DOWN, "Tilting up", "Tilting down", "Tilting stopped"),
        state.tilt_speed));
    say(str_printf(
        "%s, Zoom speed %d",
        way(motion, TLM_ZOOM_IN, TLM_ZOOM_OUT, "Zooming in", "Zooming out", "Zooming stopped"),
        state.zoom_speed));
    say(str_printf("%s, Focus speed %d",
                   way(motion, TLM_FOCUS_NEAR, TLM_FOCUS_FAR, "Focusing near", "Focusing far",
                       "Focusing stopped"),
                   state.focus_speed));
    say(way(motion, TLM_IRIS_CLOSE, TLM_IRIS_OPEN, "Iris closing", "Iris opening", "Iris stopped"));
    say(state.patrol != 0 ? str_printf("Patrolling sequence number %d", state.patrol)
                          : "Patrol inactive");
    say(state.autopan != 0 ? str_printf("Autopanning sequence number %d", state.autopan)
                           : "Autopan inactive");
    if (state.preset >= 0) say(str_printf("At preset %d", state.preset));
    say(str_printf("Aux states: (%#x) Wipe=%d, Wash=%d, Lamp=%d", state.aux >> 1,
                   state.aux >> 2 & 1, state.aux >> 1 & 1, state.aux >> 3 & 1));
    say(str_printf("Menu %s", state.menu_open ? "ON" : "OFF"));
    if (state.last_command_ms != 0) {
        const auto ago = static_cast<long>(kernel::now_ms() - state.last_command_ms);
        say(str_printf("Time since last telemetry command accepted: %ld.%ld sec", ago / 1000,
                       ago % 1000 / 100));
    }
    say("Assigned port numbers: " + mask64_to_list_string(tlm_ports_of(state.protocol)));
    mask64 same = 0;
    for (int other = 0; other < tlm_cameras; ++other)
        if (tlm_cam_protocol(other + 1) == state.protocol) mask64_set_bit(same, other);
    say("Cameras assigned to this protocol: " + mask64_to_list_string(same));
}

int tlm_debug_packet(const void *data, std::size_t length, int port, bool wait) {
    constexpr std::uint32_t patience_ms = 3000;
    const std::span bytes(static_cast<const std::uint8_t *>(data), length);
    if (tlm_verbose())
        for (const std::uint8_t byte : bytes)
            log_printf(LOG_DEBUG, "TLM_MGR: debug packet %c (%X)\n",
                       std::isprint(byte) != 0 ? byte : '.', byte);
    std::vector<std::uint8_t> answer;
    std::size_t shown = 0;
    const auto show_lines = [&shown](std::vector<std::uint8_t> &heard) {
        for (std::size_t end = shown; end < heard.size(); ++end) {
            if (heard[end] != '\n') continue;
            const std::string line(heard.begin() + static_cast<std::ptrdiff_t>(shown),
                                   heard.begin() + static_cast<std::ptrdiff_t>(end));
            tn_printf("\r\n%s", std::string(str_trim_right_set(line, "\r\n")).c_str());
            shown = end + 1;
        }
        return false; // there may be more
    };
    const int result =
        tlm_exchange(port, bytes, patience_ms, wait ? show_lines : tlm_answer_reader(), answer);
    return wait && result == TLM_TIMEOUT ? +TLM_SUCCESS : result;
}
