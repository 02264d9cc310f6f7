#include "vout/statusline/statusline.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <atomic>
#include <string>
#include <vector>

namespace {

struct message {
    int number;
    std::string text;
    int seconds; // left; below 0 for ever
};

struct status_line {
    std::vector<message> messages;
    std::size_t next = 0; // whose turn comes
    int shown = 0;        // a message's number; 0 is an empty line
    int last_number = 0;
};

os_guarded<status_line> &line() {
    static os_guarded<status_line> the_line("status-line");
    return the_line;
}

std::atomic<void (*)(const char *)> output{[](const char *) {}};

void erase(status_line &from, std::size_t which) {
    log_printf(LOG_DEBUG, "STATUS_LINE: remove message %s\n", from.messages[which].text.c_str());
    from.messages.erase(from.messages.begin() + static_cast<std::ptrdiff_t>(which));
    if (which < from.next) --from.next;
}

void count_down(status_line &all) {
    for (std::size_t i = all.messages.size(); i-- > 0;) {
        int &seconds = all.messages[i].seconds;
        if (seconds > 0) --seconds;
        if (seconds == 0) erase(all, i);
    }
}

// The text that the line changes to; null when it stays.
const std::string *take_turn(status_line &all) {
    static const std::string nothing;
    const int before = all.shown;
    if (all.messages.empty()) {
        all.shown = 0;
        return before != 0 ? &nothing : nullptr;
    }
    if (all.next >= all.messages.size()) all.next = 0;
    const message &now = all.messages[all.next++];
    all.shown = now.number;
    if (now.number == before) return nullptr;
    log_printf(LOG_DEBUG, "STATUS_LINE: %s\n", now.text.c_str());
    return &now.text;
}

void change(void (*what)(status_line &)) {
    std::string text;
    {
        const auto all = line().lock();
        what(*all);
        const std::string *const changed = take_turn(*all);
        if (changed == nullptr) return;
        text = *changed;
    }
    output.load()(text.c_str());
}

} // namespace

void status_line_init() {
    log_printf(LOG_DEBUG, "init status message\n");
    timer_add_second_callback([](std::uint32_t, void *) { change(count_down); }, nullptr, 0,
                              "status_line");
}

int status_line_add_message(std::string_view text, int seconds) {
    const auto all = line().lock();
    const std::string copy(text);
    log_printf(LOG_DEBUG, "STATUS_LINE: add message <%s> for %d seconds\n", copy.c_str(), seconds);
    const auto place = all->messages.begin() + static_cast<std::ptrdiff_t>(all->next);
    all->messages.insert(place, {++all->last_number, copy, seconds});
    return all->last_number;
}

void status_line_remove_message(int number) {
    bool was_last = false;
    {
        const auto all = line().lock();
        const auto found = std::ranges::find(all->messages, number, &message::number);
        if (found == all->messages.end()) return;
        erase(*all, static_cast<std::size_t>(found - all->messages.begin()));
        was_last = all->messages.empty();
    }
    if (was_last) change([](status_line &) {});
}

void status_line_set_output(void (*show)(const char *text)) {
    output = show;
}
