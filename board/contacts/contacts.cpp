#include "board/contacts/contacts.h"

#include "platform/machine/machine.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <fstream>
#include <iterator>

namespace {

constexpr std::int64_t most_terminals = 32;

int count(const char *entry, std::int64_t usual) {
    return static_cast<int>(
        std::clamp<std::int64_t>(machine::number(entry, usual), 0, most_terminals));
}

mask64 first(int terminals) {
    return (mask64{1} << terminals) - 1;
}

std::atomic<mask64> closed{0};
std::atomic<mask64> changed{0};

struct relay_board {
    mask64 on = 0;
    bool is_shown = false;
};
os_guarded<relay_board> &relays() {
    static os_guarded<relay_board> board("relays");
    return board;
}

// Whoever reads the file finds a whole list at any moment.
void show(relay_board &board) {
    const std::string path = machine::home() + "/relays";
    const std::string next = path + ".new";
    std::ofstream(next) << mask64_to_list_string(board.on) << "\n";
    board.is_shown = std::rename(next.c_str(), path.c_str()) == 0;
    if (!board.is_shown) log_printf(LOG_ERROR, "CONTACTS: can't write %s\n", path.c_str());
}

} // namespace

int board_contacts() {
    static const int contacts = count("alarms.contacts", 24);
    return contacts;
}

int board_relays() {
    static const int there = count("alarms.relays", 4);
    return there;
}

void contacts_poll() {
    static bool was_empty = false;
    std::ifstream file(machine::home() + "/contacts");
    const std::string list{std::istreambuf_iterator<char>(file), {}};
    // An editor or shell empties the file before it writes: that isn't believed at first sight.
    const bool is_being_written = file && list.empty() && !was_empty;
    was_empty = file && list.empty();
    if (is_being_written) return;
    const mask64 now = list_string_to_mask64(str_trim(list)) & first(board_contacts());
    changed |= closed.exchange(now) ^ now;
}

mask64 contacts_closed() {
    return closed;
}

mask64 contacts_take_changes() {
    return changed.exchange(0);
}

int board_relay_set(int relay, bool on) {
    if (relay < 0 || relay >= board_relays()) return -1;
    const auto board = relays().lock();
    const mask64 bit = mask64{1} << relay;
    const mask64 before = board->on;
    board->on = on ? before | bit : before & ~bit;
    if (board->on != before || !board->is_shown) show(*board);
    return 0;
}

mask64 board_relay_states() {
    return relays().lock()->on;
}
