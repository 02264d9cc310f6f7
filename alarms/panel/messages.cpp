// What the board says: commands, which are answered, and answers to the unit's own.
#include "alarms/panel/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <charconv>
#include <utility>

namespace panel {

namespace {

using field_list = std::vector<std::string>;

constexpr const char *ok = "P\\OK";
constexpr const char *invalid = "P\\NOK\\INVALID ARGUMENT\\2";

std::optional<std::uint16_t> number(const std::string &text, int base) {
    std::uint16_t value = 0;
    const char *const end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, value, base);
    return error == std::errc() && rest == end ? std::optional(value) : std::nullopt;
}
std::optional<std::uint16_t> hex(const std::string &text) {
    return number(text, 16);
}

device &bank(board &of, unsigned number) {
    return of.devices.at(PANEL_INPUTS + number);
}
void supervise(board &of, std::uint16_t mask, bool on) {
    of.devices[PANEL_SUPERVISION].set_inputs(mask, on ? mask : 0);
}

// ---------------------------------------------------------------- commands

const char *take_alarm(board &from, const field_list &fields) {
    const auto which = number(fields[2], 10);
    const auto inputs = hex(fields[3]);
    if (!which || *which > 2 || !inputs) return invalid;
    bank(from, *which).set_inputs(0xffff, *inputs);
    return ok;
}

const char *take_battery(board &from, const field_list &fields) {
    supervise(from, battery_good, fields[2] != "LOW");
    return ok;
}

const char *take_mains(board &from, const field_list &fields) {
    supervise(from, mains_present, fields[2] != "LOW");
    return ok;
}

const char *take_isdn(board &from, const field_list &fields) {
    supervise(from, fields[2] == "LINE" ? isdn_other_line : isdn_line, fields[3] != "FAULT");
    return ok;
}

// Buttons are inputs of the last bank, too.
template <std::uint16_t button> const char *take_button(board &from, const field_list &fields) {
    const auto state = hex(fields[2]);
    if (!state) return invalid;
    const bool on = (*state & 1) != 0;
    supervise(from, button, on);
    bank(from, 2).set_inputs(button, on ? button : 0);
    return ok;
}

const char *take_tamper(board &from, const field_list &fields) {
    if (fields[2] != "LID") {
        supervise(from, tamper_closed, fields[3] != "OPEN");
        return ok;
    }
    const auto state = hex(fields[3]);
    if (!state) return invalid;
    constexpr std::uint16_t lid = 1 << 7;
    constexpr std::uint16_t lid_tamper = 1 << 15;
    supervise(from, lid_open, (*state & 1) != 0);
    bank(from, 2).set_inputs(lid | lid_tamper,
                             static_cast<std::uint16_t>(((*state & 1) != 0 ? lid : 0) |
                                                        ((*state & 6) != 0 ? lid_tamper : 0)));
    return ok;
}

const char *take_message(board &from, const field_list &fields) {
    if (fields[3] != "COMPLETE") return "P\\NOK";
    set_playing(from, 0);
    return ok;
}

const char *take_startup(board &from, const field_list &) {
    log_printf(LOG_DEBUG, "COMMS: detected DRAVOA startup\n");
    // One that it hasn't taken yet is still to come.
    if (std::ranges::count(from.orders, PANEL_MESSAGE, &order::device) == 0) set_playing(from, 0);
    request_all(from);
    from.devices[PANEL_SUPERVISION].changed = 0xffff;
    return ok;
}

const char *take_nothing(board &, const field_list &) {
    return ok;
}

struct command {
    std::string_view name;
    std::size_t arguments;
    const char *(*take)(board &from, const field_list &fields);
};
constexpr command commands[] = {
    {"ACK_TIMEOUT", 0, take_nothing},
    {"ALARM", 2, take_alarm},
    {"BATTERY", 1, take_battery},
    {"DELAYED_ACK", 0, take_nothing},
    {"EXIT_TERM", 1, take_button<exit_button>},
    {"ISDN", 2, take_isdn},
    {"MAINS", 1, take_mains},
    {"MESSAGE", 2, take_message},
    {"PART_SET", 1, take_button<part_set_button>},
    {"SET", 1, take_button<set_button>},
    {"STARTUP", 0, take_startup},
    {"TAMPER", 2, take_tamper},
};

const char *take_command(board &from, const field_list &fields) {
    const std::string name = fields.size() > 1 ? fields[1] : "";
    const auto *const found = std::ranges::find(commands, name, &command::name);
    if (found == std::end(commands)) return "P\\NOK\\UNKNOWN COMMAND";
    if (found->arguments > 0 && fields.size() < 3) return "P\\NOK\\MISSING ARGUMENT\\1";
    if (found->arguments > 1 && fields.size() < 4) return "P\\NOK\\MISSING ARGUMENT\\2";
    return found->take(from, fields);
}

// ---------------------------------------------------------------- answers

bool load_inputs(board &from, const field_list &fields) {
    if (fields.size() < 4) return false;
    const auto which = number(fields[2], 10);
    const auto inputs = hex(fields[3]);
    const auto tamper = fields.size() > 4 ? hex(fields[4]) : std::optional<std::uint16_t>(0);
    if (!which || *which > 2 || !inputs || !tamper) return false;
    bank(from, *which).set_inputs(0xffff, static_cast<std::uint16_t>(*inputs | *tamper << 8));
    return true;
}

template <int number> bool load_outputs(board &from, const field_list &fields) {
    const auto word = fields.size() > 2 ? hex(fields[2]) : std::nullopt;
    if (word) from.devices[number].confirmed = *word;
    return word.has_value();
}

bool load_supervision(board &from, const field_list &fields) {
    constexpr std::uint16_t reported = 0x1ff;
    const auto word = fields.size() > 2 ? hex(fields[2]) : std::nullopt;
    if (word) from.devices[PANEL_SUPERVISION].set_inputs(reported, *word);
    return word.has_value();
}

// The last answer of a refresh: now it is known what the board has to be told again.
bool load_aux(board &from, const field_list &fields) {
    if (!load_outputs<PANEL_AUX>(from, fields)) return false;
    log_printf(LOG_DEBUG, "COMMS: dravoa reported status\n");
    supervise(from, status_unknown, false);
    repeat_requests(from);
    return true;
}

struct answer {
    std::string_view name;
    bool (*take)(board &from, const field_list &fields);
};
constexpr answer answers[] = {
    {"OK", [](board &, const field_list &) { return true; }},
    {"ALARMS", load_inputs},
    {"READ_RELAYS", load_outputs<PANEL_RELAYS>},
    {"READ_STU", load_outputs<PANEL_STU>},
    {"AUX_INPUTS", load_supervision},
    {"AUX_OUTPUTS", load_aux},
};

void take_answer(board &from, const field_list &fields, std::string_view line) {
    const std::string name = fields.size() > 1 ? fields[1] : "";
    if (!from.is_sent) {
        log_printf(LOG_DEBUG, "COMMS: response %s but no messages in queue\n", name.c_str());
        return;
    }
    if (from.orders.front().by_hand) {
        from.answer_by_hand = line;
        end_order(from, true);
        return;
    }
    const auto *const found = std::ranges::find(answers, name, &answer::name);
    if (found != std::end(answers) && found->take(from, fields)) return end_order(from, true);
    if (name == "NOK") log_printf(LOG_DEBUG, "COMMS: host returned NOK (bad format)\n");
    if (name == "NACK") log_printf(LOG_DEBUG, "COMMS: Host returned NACK (bad checksum)\n");
    refuse_order(from);
}

} // namespace

std::string take_line(board &from, std::string_view line) {
    const bool was_gone =
        std::exchange(from.line, line_state::connected) == line_state::disconnected;
    if (was_gone) request_all(from);
    const field_list fields = str_split(str_upper_copy(line), '\\');
    if (fields.empty() || fields[0].empty()) return "P\\NOK\\INVALID INPUT";
    if (fields[0] == "M") return take_command(from, fields);
    if (fields[0] != "P") return "P\\NOK\\NOT LOCAL COMMAND OR RESPONSE";
    take_answer(from, fields, line);
    return "";
}

} // namespace panel
