/*
 * Holds the console's commands and runs the one that a line names. Fixed commands come first and
 * must match the whole line; then the added ones are searched for the longest name that begins it.
 * Before a handler runs, the activity log gets the line, with the arguments of secret-taking
 * commands replaced. Added commands and secret takers share one kind of table, which grows while
 * others read it.
 */
#include "runtime/commands/commands.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <array>
#include <atomic>
#include <cstring>
#include <memory>
#include <mutex>

namespace {

struct added_command {
    const char *name;
    tn_handler handler;
    const char *help;
};

// Entries are only ever added, and the count rises after the entry is complete: readers need no
// lock.
template <typename Entry, std::size_t Room> struct growing_table {
    std::array<Entry, Room> entries{};
    std::atomic<std::size_t> count{0};
    std::mutex adding{};

    bool add(const Entry &entry) {
        // Two threads adding at once could otherwise take the same place.
        const std::lock_guard hold(adding);
        const std::size_t place = count;
        if (place == Room) return false;
        entries[place] = entry;
        count = place + 1;
        return true;
    }
    // Covers the entries complete at this moment. They never move, so the span stays valid while
    // others are added.
    std::span<const Entry> used() const { return {entries.data(), count}; }
};

growing_table<added_command, 255> added_commands;
growing_table<const char *, 64> secret_takers;

std::atomic<tn_activity_log> activity_log{nullptr};

// Set once, while the unit starts.
std::span<const tn_fixed_command> fixed_commands;

void log_activity(const tn_session &session, const char *line) {
    // Loaded into a local, so that the log checked is the log called.
    if (const tn_activity_log log = activity_log) log(session, tn_cmd_loggable(line));
}

bool begins_with(const char *line, const char *name) {
    return strnicmp(line, name, std::strlen(name)) == 0;
}

// The longest name that begins the line: DATABASE doesn't hide DATABASE-FULL.
const added_command *find_added(const char *line) {
    // Only a longer name replaces the best one, so of two equal names the one added first wins.
    const added_command *best = nullptr;
    for (const added_command &each : added_commands.used())
        if (begins_with(line, each.name) &&
            (best == nullptr || std::strlen(each.name) > std::strlen(best->name)))
            best = &each;
    return best;
}

void list_one(std::FILE *stream, const char *name, const char *help, const char *filter) {
    if (help == nullptr) return;
    if (filter != nullptr && stristr(name, filter) == nullptr && stristr(help, filter) == nullptr)
        return;
    std::fprintf(stream, "   %-31s %s", str_lower_copy(name).c_str(), help);
}

} // namespace

int tn_cmd_add(const char *name, tn_handler handler, const char *help) {
    if (added_commands.add({name, handler, help})) return 1;
    log_printf(LOG_DEBUG, "TN_CMD: Table full; failed to add %s\n", name);
    return 0;
}

int tn_cmd_takes_secrets(const char *name) {
    return secret_takers.add(name) ? 1 : 0;
}

std::string tn_cmd_loggable(const char *line) {
    // Keeps the name as typed and drops all behind it: with LOGIN in the list, "login bob pw"
    // becomes "login ********".
    for (const char *name : secret_takers.used())
        if (begins_with(line, name)) return std::string(line, std::strlen(name)) + " ********";
    return line;
}

void tn_set_activity_log(tn_activity_log log) {
    activity_log = log;
}

void tn_set_fixed_commands(std::span<const tn_fixed_command> commands) {
    fixed_commands = commands;
}

int tn_cmd_dispatch(const char *line, tn_session *session) {
    for (const tn_fixed_command &each : fixed_commands) {
        if (stricmp(line, each.name) != 0) continue;
        std::FILE *output = OS_THREAD_STDOUT_GET();
        // Without an output the command isn't run or logged, but it counts as found, so the search
        // doesn't go on.
        if (output == nullptr) return 0;
        log_activity(*session, line);
        each.handler(output);
        std::fflush(output);
        return 0;
    }
    const added_command *command = find_added(line);
    if (command == nullptr) return 1;
    if (command->handler == nullptr) {
        log_printf(LOG_DEBUG, "TN_CMD: %s, NULL function pointer\n", command->name);
        return 0;
    }
    // `line` may be just the first word, as from tn_cmd_run_line; the session has the whole line,
    // so the caller must have filled it in. The handler's own result is dropped, as the status
    // only says whether there was a command.
    log_activity(*session, session->line);
    command->handler(session);
    return 0;
}

int tn_cmd_run_line(const char *line) {
    // On the heap, as its line buffer alone takes 1416 bytes of what may be a small stack. Its
    // defaults stand for nobody in particular.
    const auto session = std::make_unique<tn_session>();
    // Handlers find their arguments here; what goes beyond 1415 characters is cut off.
    std::snprintf(session->line, sizeof session->line, "%s", line);
    const std::string word(line, std::strcspn(line, " "));
    const int status = tn_cmd_dispatch(word.c_str(), session.get());
    if (status != 0) log_printf(LOG_DEBUG, "Error %d executing %s\r\n", status, word.c_str());
    return status;
}

void tn_cmd_list(std::FILE *stream, const char *filter) {
    for (const tn_fixed_command &each : fixed_commands)
        list_one(stream, each.name, each.help, filter);
    for (const added_command &each : added_commands.used())
        list_one(stream, each.name, each.help, filter);
}
