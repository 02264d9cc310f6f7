// Where detectors are: the unit's own contacts, the panel's banks, or boards on the bus.
#include "alarms/detectors/internal.h"

#include "alarms/panel/panel.h"
#include "alarms/services/services.h"
#include "board/contacts/contacts.h"
#include "runtime/logger/logger.h"

#include <utility>

namespace detectors {

namespace {

constexpr int panel_contacts = 13; // another name of the unit's own
constexpr int bus_board = 96;
constexpr int board_inputs = 16;
bool lacks_bus_board = false; // "ALARM" has room for its inputs, but it hasn't answered yet

bool is_own(int device) {
    return device == PANEL_OWN_INPUTS || device == panel_contacts;
}

// Gives contacts to detectors in the order of the calls. What is left over keeps device 0, and
// contacts beyond the 32nd detector are dropped.
class input_list {
  public:
    void add(int device, int count) {
        log_printf(LOG_DEBUG, "ALARMS: check contacts on address %d, (%d-%d)\n", device, next_ + 1,
                   std::min(next_ + count, most));
        for (int contact = 0; contact < count && next_ < most; ++contact)
            inputs_.at(static_cast<std::size_t>(next_++)) = {device, contact};
    }
    void add_bus_board() {
        if (alarm_calls.bus_device_answers(bus_board))
            add(bus_board, board_inputs);
        else
            lacks_bus_board = next_ < most;
    }
    std::array<input, most> take() const { return inputs_; }

  private:
    std::array<input, most> inputs_{};
    int next_ = 0;
};

// Each detector names its own device and contact. A wrong entry leaves a gap with device 0 and
// doesn't move the detectors behind it.
std::array<input, most> generic_inputs() {
    std::array<input, most> inputs{};
    for (std::size_t i = 0; i < inputs.size(); ++i) {
        const input wanted{settings.generic_device[i], settings.generic_contact[i]};
        const int there = is_own(wanted.device) ? board_contacts() : board_inputs;
        if (wanted.device > 0 && wanted.contact >= 0 && wanted.contact < there) inputs[i] = wanted;
    }
    return inputs;
}

} // namespace

std::array<input, most> configured_inputs(int source) {
    input_list list;
    constexpr int half_bank = 8;
    // Decided anew with each setup; only add_bus_board() sets it again.
    lacks_bus_board = false;
    switch (source) {
    case SOURCE_NONE: break;
    case SOURCE_OWN:
        list.add(PANEL_OWN_INPUTS, board_contacts());
        list.add(PANEL_INPUTS + 2, half_bank);
        list.add_bus_board();
        break;
    case PANEL_INPUTS:
    case PANEL_INPUTS + 1:
    case PANEL_INPUTS + 2:
        list.add(source, board_inputs);
        // Half of a neighbouring bank follows: the next one, or for the last bank the one before.
        // That makes 16 + 8 = 24 detectors.
        list.add(source == PANEL_INPUTS + 2 ? source - 1 : source + 1, half_bank);
        break;
    case SOURCE_GENERIC: return generic_inputs();
    case SOURCE_VIRTUAL:
        list.add(PANEL_VIRTUAL, board_inputs);
        list.add_bus_board();
        break;
    default:
        // Higher numbers are boards on the bus; a source that fits nothing leaves all detectors
        // without an input.
        if (source > PANEL_VIRTUAL) list.add(source, board_inputs);
    }
    return list.take();
}

// What its contacts say follows its first answer, so that one is left to pass.
bool bus_board_has_come() {
    static bool has_answered = false;
    // The exchange returns the answer of the call before: if the board answers for the first time
    // now, this is still false, and true a call later. While no board is lacking, it isn't asked
    // at all.
    return lacks_bus_board &&
           std::exchange(has_answered, alarm_calls.bus_device_answers(bus_board));
}

// Gives 1 or 0 for the unit's own contacts, closed or open. What the bus tells is passed on as it
// is; process() inverts it.
int read(const input &where) {
    if (where.device <= 0 || where.contact < 0) return no_reading;
    if (is_own(where.device)) {
        if (where.contact >= board_contacts()) return no_reading;
        return mask64_test_bit(contacts_closed(), static_cast<unsigned>(where.contact)) ? 1 : 0;
    }
    if (where.is_on_bus()) return alarm_calls.bus_input(where.device, where.contact);
    // Asked first, so that a panel input not heard of yet isn't taken for an open one.
    if (!comms_input_is_known(where.device, where.contact)) return no_reading;
    const int state = comms_sense_input(where.device, where.contact);
    return state < 0 ? no_reading : state;
}

// For inputs that are asked one by one; poll() gets the unit's own from a mask.
bool take_change(const input &where) {
    if (where.device <= 0 || is_own(where.device)) return false; // those come all at once
    if (where.is_on_bus()) return alarm_calls.bus_input_changed(where.device, where.contact);
    return comms_input_changed(where.device, where.contact) > 0;
}

} // namespace detectors

int detectors_read_input(int device, int contact) {
    return detectors::read({device, contact});
}
