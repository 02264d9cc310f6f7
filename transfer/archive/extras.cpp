/*
 * Exchanges lists, a status report and the viewer with a destination, through the archive_target
 * interface. fetch_lists comes first: its status list decides whether this server is the unit's
 * home, and report_status answers that same list with the variables' values over a telnet stream.
 * The viewer's folder is copied by a recursive walk that skips what the destination has in the
 * same size, and a similar walk adds up how much it holds.
 */
#include "transfer/archive/extras.h"

#include "cmd/upgrade/upgrade.h"
#include "fs/tree/tree.h"
#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"
#include "transfer/archive/archive.h"
#include "transfer/archive/settings.h"
#include "transfer/archive/userevents.h"

#include <array>
#include <memory>

namespace archives {

namespace {

// A comment of "status.ini" may name the only server at which the unit archives: "#{my_home=NAME}".
std::string home_of(const std::string &status) {
    // The first such line wins: "#{my_home=NAS1} text" gives "NAS1", and without a closing brace
    // the rest of the line is the name. When no line has the mark, the setting decides.
    constexpr std::string_view mark = "{my_home=";
    for (const std::string &line : text_lines(status)) {
        const std::size_t at = line.find(mark);
        if (line[0] != '#' || at == line.npos) continue;
        const std::string_view name = std::string_view(line).substr(at + mark.size());
        return std::string(name.substr(0, name.find('}')));
    }
    return text_of(settings.home);
}

bool is_time_for_report() {
    static std::uint64_t last = 0; // milliseconds of the unit's run
    const std::uint64_t now = timer_get_ticks64();
    // The frequency is in seconds: 60 lets the next report pass 60000 milliseconds after the last.
    // The product is taken in 64 bits, so a long period can't overflow.
    if (last != 0 && now < last + std::uint64_t{settings.report_frequency} * 1000) return false;
    // Set before anything is sent, so a report that fails waits for the next period too.
    last = now;
    return true;
}

// Size alone tells whether a file is there already, so a repeated run sends what is missing or
// differs in length. "." and ".." must be skipped, or the recursion would not end.
void add_folder(archive_target &target, const std::string &from, const std::string &to) {
    posix::open_directory folder(from);
    if (!folder) log_printf(LOG_ERROR, "DOWNLOAD: Directory doesn't exist (%s)\n", from.c_str());
    while (const posix::dir_entry *each = folder ? folder.next() : nullptr) {
        const std::string name = each->name;
        if (name == "." || name == "..") continue;
        if ((each->mode & posix::MODE_DIR) != 0)
            add_folder(target, from + "/" + name, to + "/" + name);
        else if (target.size_of(to + "/" + name) != static_cast<std::int64_t>(each->size))
            target.put(from + "/" + name, to + "/" + name);
    }
}

std::uint64_t size_of_folder(const std::string &path) {
    std::uint64_t size = 0;
    posix::open_directory folder(path);
    while (const posix::dir_entry *each = folder ? folder.next() : nullptr) {
        const std::string name = each->name;
        if (name == "." || name == "..") continue;
        const bool is_folder = (each->mode & posix::MODE_DIR) != 0;
        size += is_folder ? size_of_folder(path + "/" + name) : each->size;
    }
    return size;
}

} // namespace

server_lists fetch_lists(archive_target &target) {
    server_lists lists;
    lists.status = target.read_list("status.ini", false);
    if (lists.status.empty() && settings.looks_in_root != 0)
        lists.status = target.read_list("status.ini", true);
    const std::string home = home_of(lists.status);
    const std::string server = text_of(settings.server);
    // Without a named home, or without an address to report to, the unit counts as at home.
    // Otherwise the names must match, whatever their case.
    lists.is_at_home = home.empty() || target.reports_to().empty() || stricmp(home, server) == 0;
    if (!lists.is_at_home) {
        log_printf(LOG_DEBUG, "DOWNLOAD: server not at home, can't download any events here!\n");
        return lists;
    }
    const std::string wanted = target.read_list("download.ini", false);
    if (!wanted.empty()) parse_user_list(wanted);
    if (settings.supports_cancel == 0) return lists;
    // Parsed after download.ini, so a cancellation meets what that list has just named. The file
    // is removed once parsed, or the next fetch would apply it again.
    if (const std::string cancelled = target.read_list("cancel.ini", false); !cancelled.empty()) {
        parse_cancel_list(cancelled);
        target.remove("cancel.ini");
    }
    return lists;
}

void report_status(const archive_target &target, const server_lists &lists, std::uint32_t events) {
    const std::string host = target.reports_to();
    // is_time_for_report comes last because its yes starts a new period: a missing list or address
    // must not use that up.
    if (lists.status.empty() || host.empty() || !is_time_for_report()) return;
    std::string report;
    int count = 0;
    for (const std::string &line : text_lines(lists.status)) {
        const std::string name(str_trim(line));
        std::array<char, 512> value{};
        if (name.empty() || name[0] == '#' || name[0] == '{') continue;
        // A name that isn't found still gets its line in the report; it just isn't counted.
        if (find_sysvar_value(name.c_str(), value.data(), value.size(), true) == 0) ++count;
        report += name + " = " + value.data() + "\r\n";
    }
    report += str_printf("%u events to download\r\n", events);
    const std::string path =
        str_printf("/tool/telnet/%s/ETHER/%u", host.c_str(), settings.report_port.load());
    const std::unique_ptr<std::FILE, int (*)(std::FILE *)> stream(posix::fopen(path.c_str(), "w"),
                                                                  std::fclose);
    // A short report may sit in the stream's buffer until fflush, so a broken connection can show
    // only there. last_report is set after that has succeeded.
    if (stream == nullptr || std::fputs(report.c_str(), stream.get()) < 0 ||
        std::fflush(stream.get()) != 0) {
        log_printf(LOG_ERROR, "DOWNLOAD: failed to make connection %s\n", path.c_str());
        return;
    }
    settings.last_report = timer_wall_seconds();
    log_printf(LOG_DEBUG, "DOWNLOAD: %d system variables reported to %s\n", count, host.c_str());
}

void add_viewer(archive_target &target) {
    add_folder(target, download_orvel_path(), std::string(viewer_folder));
}

std::uint64_t viewer_size() {
    return size_of_folder(download_orvel_path());
}

std::string request_list_place() {
    // The clock is read once for both parts: two readings around midnight could pair the old day
    // with "req0000".
    const std::int64_t now = local_time_now(sys_utc_offset());
    return time_text(now, "%d%b%Y") + "/req" + time_text(now, "%H%M") + ".txt";
}

} // namespace archives

std::string download_orvel_path() {
    return upgrade_viewer_folder;
}
