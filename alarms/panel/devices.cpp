// The devices by their numbers: the board's, and those that are the unit's own.
#include "alarms/detectors/detectors.h"
#include "alarms/panel/internal.h"
#include "alarms/services/services.h"
#include "board/contacts/contacts.h"
#include "board/hwconfig/hwconfig.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"

#include <atomic>
#include <utility>

namespace panel {

namespace {

constexpr std::array aux_names = {"BELL", "STROBE", "POWER", "TA", "STU", "DOOR_LED", "DOOR_RELAY"};
constexpr int outputs = 16;
constexpr int messages = 4;

constexpr bool is_on_board(int device) {
    return device >= PANEL_RELAYS && device <= PANEL_SUPERVISION;
}
constexpr bool is_own_input(int device) {
    constexpr int contacts = 13; // as the alarms call them, too
    return device == PANEL_OWN_INPUTS || device == contacts;
}
constexpr bool is_within(int number) {
    return number >= 0 && number < outputs;
}

enum query { sense, sense_change, sense_tamper, sense_tamper_change, state, drive_output };

// Once for each kind, or callers that ask ten times a second would fill the log.
void complain(query what, int device) {
    constexpr std::array texts = {"cannot SENSE",         "cannot give CHANGED state",
                                  "cannot report TAMPER", "cannot give TAMPER CHANGED state",
                                  "cannot report STATE",  "cannot DRIVE"};
    static std::atomic<unsigned> told{0};
    if ((told.fetch_or(1U << what) >> what & 1) == 0)
        log_printf(LOG_DEBUG, "COMMS: device %d not supported, %s\n", device, texts.at(what));
}

order make_order(const board &of, int device, int output) {
    const std::uint16_t word = of.devices.at(static_cast<std::size_t>(device)).requested;
    const int on = word >> output & 1;
    const auto bit = static_cast<std::uint16_t>(1U << output);
    switch (device) {
    case PANEL_RELAYS: return {str_printf("M\\RELAYS\\%X", word), device, 0xffff, word};
    case PANEL_AUDIO:
        return {str_printf("M\\AUDIO\\1\\%d\\%d", word & 0xff, word >> 8), device, 0xffff, word};
    case PANEL_STU: return {str_printf("M\\STU\\%d\\%d", output, on), device, bit, word};
    default:
        return {str_printf("M\\AUX\\%s\\%d", aux_names.at(static_cast<std::size_t>(output)), on),
                device, bit, word};
    }
}

int play(board &on, int message, int value) {
    // Its end may have got lost.
    constexpr std::int64_t longest_ms = 120'000;
    const bool plays = on.playing != 0 && kernel::now_ms() - on.playing_since_ms < longest_ms;
    if (message < 1 || message > messages || plays) return -1;
    if (!add_order(on, {str_printf("M\\MESSAGE\\%d\\%d", message, value), PANEL_MESSAGE}))
        return -1;
    set_playing(on, message);
    return 0;
}

// Units of this kind have no such board: their own sound takes its place.
bool has_own_sound() {
    return hw_config.front_end == "mt9d131";
}

int play_here(board &on, int number, int output, int value) {
    if (number == PANEL_AUDIO) return alarm_calls.play_tone(output, value) < 0 ? -1 : 0;
    if (output < 1 || output > messages || alarm_calls.play_message(output, 0, 0) < 0) return -1;
    set_playing(on, output);
    return 0;
}

int drive_board(int number, int output, int value) {
    const auto board = the_board.lock();
    if (!board->has_port && has_own_sound() && (number == PANEL_AUDIO || number == PANEL_MESSAGE))
        return play_here(*board, number, output, value);
    if (!board->has_port) {
        complain(drive_output, number);
        return -1;
    }
    device &driven = board->devices.at(static_cast<std::size_t>(number));
    const auto bit = static_cast<std::uint16_t>(1U << output);
    switch (number) {
    case PANEL_MESSAGE: return play(*board, output, value);
    case PANEL_AUDIO:
        driven.requested = static_cast<std::uint16_t>((value & 0xff) << 8 | output);
        break;
    case PANEL_AUX:
        if (output >= static_cast<int>(aux_names.size())) return -1;
        [[fallthrough]];
    case PANEL_RELAYS:
    case PANEL_STU:
        driven.requested =
            static_cast<std::uint16_t>((driven.requested & ~bit) | (value != 0 ? bit : 0));
        break;
    default: complain(drive_output, number); return -1;
    }
    add_order(*board, make_order(*board, number, output));
    return 0;
}

// Whether it has changed; the zones are told by the caller.
bool set_virtual(std::uint16_t mask, std::uint16_t value) {
    const auto board = the_board.lock();
    device &memory = board->devices[PANEL_VIRTUAL];
    const std::uint16_t before = memory.inputs;
    memory.set_inputs(mask, value);
    memory.requested = memory.confirmed = memory.inputs;
    return memory.inputs != before;
}

// The unit's own contacts are polled by the alarms, who take their changes.
int own_input_changed(int input) {
    static std::atomic<mask64> seen{0};
    const mask64 bit = mask64{1} << input;
    const mask64 changed = (contacts_closed() ^ seen) & bit;
    seen ^= changed;
    return changed != 0 ? 1 : 0;
}

// A board that isn't there has no inputs: 0.
template <typename Read> int read_board(int number, query what, Read read) {
    const bool is_known = is_on_board(number) || number == PANEL_VIRTUAL;
    const auto board = the_board.lock();
    if (!is_known || (number != PANEL_VIRTUAL && !board->has_port)) {
        complain(what, number);
        return 0;
    }
    return read(board->devices.at(static_cast<std::size_t>(number)));
}

int take_change(int device, int input, query what) {
    return read_board(device, what, [input](panel::device &from) {
        const int changed = from.changed >> input & 1;
        from.changed &= static_cast<std::uint16_t>(~(1U << input));
        return changed;
    });
}

constexpr int tamper_offset = 8;
constexpr bool has_tamper(int input) {
    return input >= 0 && input < outputs - tamper_offset;
}

} // namespace

void repeat_requests(board &of) {
    for (const int number : {PANEL_RELAYS, PANEL_AUDIO, PANEL_STU, PANEL_AUX}) {
        const device &each = of.devices.at(static_cast<std::size_t>(number));
        const int pending = each.requested ^ each.confirmed;
        const bool is_whole = number == PANEL_RELAYS || number == PANEL_AUDIO;
        const int last = number == PANEL_AUX ? static_cast<int>(aux_names.size()) : outputs;
        for (int output = 0; pending != 0 && output < (is_whole ? 1 : last); ++output) {
            if (!is_whole && (pending >> output & 1) == 0) continue;
            order again = make_order(of, number, output);
            log_printf(LOG_DEBUG, "COMMS: refresh %s\n", again.text.c_str());
            add_order(of, std::move(again));
        }
    }
}

} // namespace panel

using namespace panel;

bool comms_board_is_connected() {
    return the_board.lock()->line == line_state::connected;
}

bool comms_input_is_known(int device, int input) {
    if (is_own_input(device) || device == PANEL_VIRTUAL) return true;
    if (!is_on_board(device) || !is_within(input)) return false;
    const auto board = the_board.lock();
    return board->line == line_state::connected &&
           (board->devices.at(static_cast<std::size_t>(device)).told >> input & 1) != 0;
}

int comms_sense_input(int device, int input) {
    if (is_own_input(device))
        return input >= 0 && input < board_contacts()
                   ? static_cast<int>(contacts_closed() >> input & 1)
                   : -1;
    if (!is_within(input)) return -1;
    return read_board(device, sense,
                      [input](const panel::device &from) { return from.inputs >> input & 1; });
}

int comms_report_tamper(int device, int input) {
    if (is_own_input(device)) return 0;
    return has_tamper(input) ? comms_sense_input(device, input + tamper_offset) : -1;
}

int comms_input_changed(int device, int input) {
    if (is_own_input(device))
        return input >= 0 && input < board_contacts() ? own_input_changed(input) : 0;
    return is_within(input) ? take_change(device, input, sense_change) : 0;
}

int comms_tamper_changed(int device, int input) {
    if (is_own_input(device) || !has_tamper(input)) return 0;
    return take_change(device, input + tamper_offset, sense_tamper_change);
}

int comms_output_state(int device, int output) {
    if (!is_within(output)) return -1;
    if (device == PANEL_OWN_INPUTS || device == PANEL_OWN_OUTPUT)
        return static_cast<int>(board_relay_states() >> output & 1);
    return read_board(device, state, [device, output](const panel::device &from) {
        if (device != PANEL_AUDIO) return from.confirmed >> output & 1;
        return from.confirmed >> 8 != 0 && (from.confirmed & 0xff) == output ? 1 : 0;
    });
}

int comms_drive_outputs(int device, std::uint16_t bits) {
    switch (device) {
    case PANEL_OWN_INPUTS:
    case PANEL_OWN_OUTPUT:
        for (int relay = 0; relay < board_relays(); ++relay)
            board_relay_set(relay, (bits >> relay & 1) != 0);
        return 0;
    case PANEL_VIRTUAL: set_virtual(0xffff, bits); return 0;
    case PANEL_RELAYS: break;
    default:
        log_printf(LOG_DEBUG, "COMMS: device %d cannot drive multiple outputs\n", device);
        return -1;
    }
    const auto board = the_board.lock();
    if (!board->has_port) {
        complain(drive_output, device);
        return -1;
    }
    board->devices[PANEL_RELAYS].requested = bits;
    add_order(*board, make_order(*board, PANEL_RELAYS, 0));
    return 0;
}

int comms_drive_output(int device, int output, int value) {
    if (!is_within(output)) return -1;
    const bool on = value != 0;
    if (device == PANEL_OWN_INPUTS || device == PANEL_OWN_OUTPUT)
        return board_relay_set(output, on);
    if (device != PANEL_VIRTUAL)
        return is_on_board(device) ? drive_board(device, output, value) : -1;
    const auto bit = static_cast<std::uint16_t>(1U << output);
    if (set_virtual(bit, on ? bit : 0)) detectors_virtual_input(output, on);
    return 0;
}
