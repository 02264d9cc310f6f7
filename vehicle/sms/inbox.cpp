// What the modem has received. Anybody may send texts, with any content.
#include "vehicle/sms/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <cstdlib>

namespace sms {

namespace {

struct received {
    int location = -1;
    bool is_received = false; // the card also keeps sent ones
    std::string sender;
    std::string name; // the same in every list, until it's deleted
    std::vector<std::string> lines;
};

// The fields of a line in which some stand in quotes.
std::vector<std::string> fields_of(std::string_view line) {
    std::vector<std::string> fields(1);
    bool is_quoted = false;
    for (const char each : line) {
        if (each == '"')
            is_quoted = !is_quoted;
        else if (each == ',' && !is_quoted)
            fields.emplace_back();
        else
            fields.back() += each;
    }
    return fields;
}

// "+CMGL: 3,"REC UNREAD","+447700900123",,"27/01/01,12:00:00+00"", and the lines of its text.
std::vector<received> messages_in(const std::vector<std::string> &lines) {
    constexpr std::string_view head = "+CMGL:";
    std::vector<received> found;
    for (const std::string &line : lines) {
        if (!line.starts_with(head)) {
            if (found.empty()) continue;
            found.back().lines.push_back(line);
            found.back().name += "\n" + line;
            continue;
        }
        std::vector<std::string> fields = fields_of(line.substr(head.size()));
        fields.resize(std::max<std::size_t>(fields.size(), 5));
        const std::string location(str_trim(fields[0]));
        received next;
        if (str_is_digits(location) && !location.empty())
            next.location = std::atoi(location.c_str());
        next.is_received = fields[1].starts_with("REC");
        next.sender = fields[2];
        next.name = location + "\n" + fields[2] + "\n" + fields[4];
        found.push_back(std::move(next));
    }
    std::erase_if(found,
                  [](const received &each) { return !each.is_received || each.location < 0; });
    return found;
}

void run(const received &message, const std::string &password) {
    std::vector<std::string> shown;
    for (const std::string &line : message.lines) {
        shown.push_back(without_password(line, password));
        log_printf(LOG_DEBUG, "SMS_DRV: rx message: %s\n", shown.back().c_str());
    }
    log_received(message.location, shown);
    for (const std::string &line : message.lines) sms_command(line, message.sender);
}

} // namespace

void inbox::sms_poll_received(modem &from, const settings &now) {
    constexpr std::size_t most = 31;
    const answer list = ask_for_texts(from.line(), "AT+CMGL=\"ALL\"");
    std::vector<received> found = messages_in(list.lines);
    if (list.end == ending::silent && !found.empty()) found.pop_back(); // it may not be complete
    // Only a whole list shows what has gone.
    std::erase_if(undeleted_, [&](const std::string &name) {
        return list.end == ending::ok &&
               std::ranges::find(found, name, &received::name) == found.end();
    });
    // The others' turn comes with the next list.
    if (found.size() > most) found.resize(most);
    for (const received &each : found) {
        const bool was_run = std::ranges::find(undeleted_, each.name) != undeleted_.end();
        if (!was_run) run(each, now.password);
        const std::string command = str_printf("AT+CMGD=%d", each.location);
        if (ask(from.line(), command).end == ending::ok)
            std::erase(undeleted_, each.name);
        else if (!was_run)
            undeleted_.push_back(each.name);
    }
    if (list.end != ending::ok) from.set_up_again();
}

} // namespace sms
