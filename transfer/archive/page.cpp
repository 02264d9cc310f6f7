/*
 * Answers "manual_archive.cgi", through which archives are estimated, started, watched and
 * aborted. The arguments are read into a question; once its destination and ranges are accepted,
 * either archive or a function of the table of requests gets it and answers with a line of numbers
 * and text. The copying isn't done here: archive writes the ranges as a list and hands it to the
 * archives' task by request_run. After a restart resume_request picks up such a list again, so it
 * has to agree with list_of on the first line.
 */
#include "transfer/archive/page.h"

#include "fs/api/api.h"
#include "fs/tree/tree.h"
#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "store/search/search.h"
#include "sysvars/core/core.h"
#include "transfer/archive/disc.h"
#include "transfer/archive/entries.h"
#include "transfer/archive/extras.h"
#include "transfer/archive/manager.h"
#include "transfer/archive/selected.h"
#include "transfer/archive/settings.h"
#include "web/activity/activity.h"
#include "web/http/http.h"
#include "web/realms/realms.h"
#include "web/server/target.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <set>

namespace archives {

namespace {

// The first number of an answer.
enum kind : int {
    ACCEPTED = 0,
    IN_PROGRESS = 1,
    ENDED = 2,
    NO_DESTINATION = 3,
    BUSY = 4,
    INVALID = 5,
    FAILED = 6,
    MEDIA = 7,
    NOT_READY = 8,
};

struct destination {
    const char *name;
    const char *title; // in the activity log
    const char *folder;
};
// Indexed by place_kind, and manual_archive turns a position in here back into one, so the order
// has to be that of the enum. The folders point into the settings and are read when a path is
// made.
const destination destinations[place_kinds] = {
    {"ftp", "FTP", settings.directory},
    {"cd", "CD/DVD", settings.disc_directory},
    {"drive", "USB", settings.drive_directory},
};

constexpr cgi_argument arguments[] = {
    {"format", "csv"},    {"request", "check"}, {"id", "0"},       {"ranges", ""},
    {"watermark", "yes"}, {"unprotect", "yes"}, {"verify", "yes"}, {"destination", "ftp"},
    {"eject", "no"},      {"endtime", "0"},     {"viewer", "yes"}, {"domain", "1"},
};

struct range {
    std::uint32_t start = 0;
    std::uint32_t end = 0;
    mask64 cameras = 0; // 0: of all, in whole partitions
    std::int32_t offset = 0;
};

// What somebody asks for, once his arguments have been read.
struct question {
    // Only a reference, so a question mustn't outlive the request that it was read from.
    const http_request &request;
    place_kind where = place_kind::ftp;
    rec_domain domain = REC_DOMAIN_PRIMARY;
    std::vector<range> ranges{};

    const destination &place() const { return destinations[static_cast<int>(where)]; }
    bool is_on(const char *name) const {
        const std::string &value = request.value(name);
        return stricmp(value, "yes") == 0 || value == "1";
    }
};

void answer_text(const http_request &request, const std::string &text) {
    http_respond(request.socket, http_text_type("text/plain"), "MANARCH:" + text);
}

// ---------------------------------------------------------------- reading

bool parse_ranges(const std::string &text, std::vector<range> *ranges) {
    for (const std::string &each : str_split(text, ',')) {
        range found;
        unsigned low = 0, high = 0;
        // A range is start, end, low and high half of the cameras in hex, and offset:
        // "100-160-5-0--3600" is a minute of the cameras in mask 5 with an offset of -3600.
        // Without the last field the offset stays 0.
        const int fields = std::sscanf(each.c_str(), "%u-%u-%x-%x-%d", &found.start, &found.end,
                                       &low, &high, &found.offset);
        // Durations are later made by subtracting these unsigned numbers, so the end mustn't come
        // first; equal ones are allowed. Ranges read before a bad one stay in the vector, and the
        // caller has to ignore them.
        if (fields < 4 || found.end < found.start) return false;
        found.cameras = std::uint64_t{high} << 32 | low;
        // Whole partitions hold them all, and need no room to be put together.
        if ((sys_cam_mask() & ~found.cameras) == 0) found.cameras = 0;
        log_printf(LOG_DEBUG, "DOWNLOAD: Range: %u-%u, cams %08X, offset = %d\n", found.start,
                   found.end, low, found.offset);
        ranges->push_back(found);
    }
    return true;
}

rec_domain parse_domain(const std::string &text) {
    if (stricmp(text, "all") == 0) return REC_DOMAIN_ALL;
    if (stricmp(text, "secondary") == 0) return REC_DOMAIN_SECONDARY;
    return rec_domain_from_number(std::atoi(text.c_str()));
}

// Archives show what was recorded.
bool may_have(const http_request &request, const std::vector<range> &ranges) {
    const mask64 allowed = realm_visit(request.realm, request.user).cameras(camera_kind::replay);
    // With four cameras, a mask of 1111 has four ones from the bottom and so has all; 1011 has
    // only two and hasn't.
    const bool has_all = std::countr_one(allowed) >= sys_camera_count();
    return std::ranges::all_of(ranges, [&](const range &each) {
        // Whole partitions hold the pictures of every camera, so a range with mask 0 needs the
        // right to all of them.
        return has_all || (each.cameras != 0 && (each.cameras & ~allowed) == 0);
    });
}

// ---------------------------------------------------------------- archiving

void log_for_users(const question &asked) {
    constexpr int category = 6;
    for (const range &each : asked.ranges) {
        const auto time = [&](std::uint32_t seconds) {
            return time_text(std::int64_t{seconds} + sys_utc_offset(), "%d%b%Y %X");
        };
        const std::string cameras = each.cameras == 0 ? "all cameras"
                                    : std::has_single_bit(each.cameras)
                                        ? "camera " + mask64_to_list_string(each.cameras)
                                        : "cameras " + mask64_to_list_string(each.cameras);
        user_log_printf(category, asked.request.user.c_str(),
                        "%s archived to %s from time %s to %s", cameras.c_str(),
                        asked.place().title, time(each.start).c_str(), time(each.end).c_str());
    }
}

std::string list_of(const question &asked, const run_request &run) {
    static constexpr const char *domains[] = {"all", "primary", "secondary"};
    // The first line keeps what the sections don't have, the place, the options and the id, for
    // resume_request to read after a restart.
    std::string text =
        str_printf("#request=%d,%u,%d\r\n", static_cast<int>(run.where), run.options, run.id);
    const std::string name = "USER_" + time_text(local_time_now(sys_utc_offset()), "%H%M%S");
    int number = 0;
    for (const range &each : asked.ranges) {
        // The number keeps the names of several ranges apart, which share the time of asking:
        // "USER_142530_01", "USER_142530_02".
        text += str_printf("[%s_%02d]\r\nstart_time=%u\r\nduration=%u\r\noffset=%d\r\n",
                           name.c_str(), ++number, each.start, each.end - each.start, each.offset);
        // The high half comes first here, the other way round than in the page's argument.
        text += each.cameras == 0 ? "cameras=0\r\n"
                                  : str_printf("cameras=0x%08X,0x%08X\r\n",
                                               static_cast<std::uint32_t>(each.cameras >> 32),
                                               static_cast<std::uint32_t>(each.cameras));
        // The names begin with "all", so this needs REC_DOMAIN_ALL to be -1, the primary domain 0
        // and the secondary one 1.
        text += "domain=" + std::string(domains[asked.domain + 1]) + "\r\n";
        log_printf(LOG_DEBUG, "DOWNLOAD: using %s archiving!\n",
                   each.cameras == 0 ? "raw partition" : "selective");
    }
    return text;
}

std::string list_path(const destination &place) {
    return path_append("/datadrive/", path_fix_slashes(text_of(place.folder))) + "/download.ini";
}

void archive(const question &asked) {
    const bool selects =
        std::ranges::any_of(asked.ranges, [](const range &each) { return each.cameras != 0; });
    // Checked before anything else, so somebody without the right hears nothing about free
    // partitions or an archive that is running.
    if (!may_have(asked.request, asked.ranges))
        return void(http_send_response_code(asked.request.socket, HTTP_FORBIDDEN));
    // Whole partitions are copied as they are; only a selection needs the ones that are kept free.
    if (selects && !can_select_pictures()) {
        log_printf(LOG_ERROR, "DOWNLOAD: no partitions are kept free for archives of some cameras "
                              "(archive_reserve of the machine file)\n");
        return answer_text(
            asked.request,
            str_printf("%d:0:0:0:No room is kept for archives of some cameras\r\n", FAILED));
    }
    run_request run{.where = asked.where,
                    .list = list_path(asked.place()),
                    .options = 0,
                    .id = asked.request.number("id")};
    if (asked.is_on("verify")) run.options |= OPTION_VERIFY;
    if (asked.is_on("eject")) run.options |= OPTION_EJECT;
    if (asked.is_on("viewer")) run.options |= OPTION_VIEWER;
    // The other way round than the options above: this one switches watermarks off, so it is set
    // unless the argument is on.
    if (!asked.is_on("watermark")) run.options |= OPTION_NO_WATERMARK;
    place_kind busy_with{};
    switch (request_run(run, list_of(asked, run), &busy_with)) {
    case answer::accepted:
        // Only what the task has accepted gets into the users' log, not what was refused as busy.
        log_for_users(asked);
        return answer_text(asked.request, str_printf("%d:0:0:0:OK\r\n", ACCEPTED));
    case answer::busy: {
        const int with = static_cast<int>(busy_with);
        log_printf(LOG_DEBUG, "DOWNLOAD: An archive is already taking place\n");
        return answer_text(asked.request, str_printf("%d:%d:0:0:Busy(%d)\r\n", BUSY, with, with));
    }
    case answer::no_file:
        log_printf(LOG_ERROR, "DOWNLOAD: Could not open file %s\n", run.list.c_str());
        return answer_text(asked.request, str_printf("%d:0:0:0:File IO Error\r\n", FAILED));
    }
}

// ---------------------------------------------------------------- how large

os_mutex estimating("megsused"); // it reads a lot

std::uint64_t file_size(fs_partition_id id) {
    posix::stat_record file;
    // A file that can't be looked at counts as empty and doesn't spoil the whole sum.
    return posix::stat(fs_partition_path(id).c_str(), &file) == 0 ? file.size : 0;
}

// Of the partitions that an archive of the time copies, but for those that were counted before.
std::uint64_t size_of_partitions(rec_domain domain, std::uint32_t start, std::uint32_t end,
                                 std::set<std::pair<int, int>> &counted) {
    std::vector<fs_partition_id> files = fs_find_lead(domain, start, end);
    for (const auto &file : fs_find_partitions(domain, start, end)) files.push_back(file.id);
    std::uint64_t bytes = 0;
    // A partition may be both in the lead and in the time itself, or belong to two ranges; emplace
    // tells whether it is new, and only then is it added.
    for (const fs_partition_id id : files)
        if (counted.emplace(id.realm, id.file).second) bytes += file_size(id);
    return bytes;
}

void check(const question &asked) {
    // How much there is of a camera tells when something happened before it.
    std::vector<range> selected = asked.ranges;
    // Unlike archive, this asks for no right to ranges of whole partitions, whose size isn't that
    // of a single camera.
    std::erase_if(selected, [](const range &each) { return each.cameras == 0; });
    if (!may_have(asked.request, selected))
        return void(http_send_response_code(asked.request.socket, HTTP_FORBIDDEN));
    const os_mutex_guard hold(estimating);
    std::uint64_t bytes = 0;
    std::set<std::pair<int, int>> counted; // several ranges may share a partition
    for (const range &each : asked.ranges) {
        // Selections are added up range by range, while partitions that ranges of whole ones share
        // count once.
        if (each.cameras != 0)
            bytes += size_of_selected({.cameras = each.cameras,
                                       .start = each.start,
                                       .duration = each.end - each.start,
                                       .domain = asked.domain});
        else
            bytes += size_of_partitions(asked.domain, each.start, each.end, counted);
    }
    // Rounded up: a single byte is 1 MB, and 1048577 bytes are 2.
    const auto megabytes = static_cast<int>((bytes + (1 << 20) - 1) >> 20);
    answer_text(asked.request,
                str_printf("%d:1:%d:0:USED %d MB\r\n", ACCEPTED, megabytes, megabytes));
}

// What a disc or stick has for partitions, beside its own tables, the logs and the viewer. Each 64
// partitions take a folder there, and each has its line in the event's log.
std::uint64_t room_in(std::uint64_t free, std::uint64_t viewer = 0) {
    // Keeps back 1 MiB and a thousandth: of 700000000 free bytes that is 1748576, which leaves
    // 698251424. std::min keeps the unsigned result from wrapping, so 500000 bytes give 0.
    const std::uint64_t for_tables = (1 << 20) + free / 1000;
    return free - std::min(free, for_tables + viewer);
}

// The longest time before another one whose partitions fit.
void tell_span(const question &asked, std::uint64_t free) {
    const auto wanted = static_cast<std::uint32_t>(
        std::strtoul(asked.request.value("endtime").c_str(), nullptr, 10));
    constexpr std::uint32_t on_its_way = 2; // to the drive, maybe into a partition that begins
    const std::uint32_t end = wanted != 0 ? wanted : timer_wall_seconds() - on_its_way;
    const std::uint64_t room = room_in(free, asked.is_on("viewer") ? viewer_size() : 0);
    auto all = fs_find_partitions(asked.domain, 0, end);
    std::ranges::sort(all, {}, [](const auto &each) { return each.entry.end_time; });
    std::uint64_t size = 0;
    // Goes back from the newest partition while the sum fits. With a room of 100 and partitions of
    // 40 it takes two, which make 80, since a third would make 120.
    auto first = all.end();
    while (first != all.begin() && (size += file_size((first - 1)->id)) <= room) --first;
    std::uint32_t start = end;
    // What ends in the second of the start is copied, too, and what the first pictures need. To
    // find that many partitions are read: not again for each that is left out.
    while (first != all.end()) {
        // The partition before may overlap this one and would then be copied, too. If it ends at
        // 500 and this one starts at 480, the span begins at 501; std::clamp keeps it from leaving
        // this partition's start or the end.
        std::uint32_t begin = first->entry.start_time;
        if (first != all.begin()) begin = std::clamp((first - 1)->entry.end_time + 1, begin, end);
        std::set<std::pair<int, int>> counted;
        size = size_of_partitions(asked.domain, begin, end, counted);
        if (size <= room) {
            start = begin;
            break;
        }
        // If 110 were measured for a room of 100, leaving out a partition of 40 gives 70, and the
        // outer loop measures anew from the next one. At least one goes each time, so it comes to
        // an end; when none is left, start stays equal to end and the span is empty.
        for (; first != all.end() && size > room; ++first)
            size -= std::min(size, file_size(first->id));
    }
    answer_text(asked.request, str_printf("%d:%u:%u:0: Start time %u end time %u\r\n", ACCEPTED,
                                          start, end, start, end));
}

struct space {
    std::uint64_t free = 0;
    std::uint64_t all = 0;
};
space drive_space() {
    space found;
    fs_volume_info volume;
    const std::string root = drive_archive_root();
    // When either call fails both numbers are 0, also the one that was already read.
    if (fs_control(root.c_str(), FS_VOL_FREE_BYTES, &found.free) != 0 ||
        fs_control(root.c_str(), FS_VOL_INFO, &volume) != 0)
        return {};
    found.all = volume.capacity;
    return found;
}

// Of so many free bytes, those that partitions can fill, in KiB.
std::uint32_t for_video(std::uint64_t free) {
    // Starts at 1, so that the division below also works when no realm is enabled.
    std::uint64_t size = 1;
    for (const fs_realm_record &each : fs_list_realms())
        if (each.enabled) size = std::max<std::uint64_t>(size, each.filesize);
    // Rounds down to whole partitions of the largest size: 698251424 bytes have room for 41 of 16
    // MiB, which are 671744 KiB.
    return static_cast<std::uint32_t>(room_in(free) / size * size / 1024);
}

// ---------------------------------------------------------------- requests

void tell_progress(const question &asked, std::optional<int> id) {
    const run_state now = state_of_run(id);
    const bool is_burnt = (now.phase & (PHASE_BURN | PHASE_VERIFY)) != 0;
    // While a disc is burnt or verified disc_percent knows how far it is; otherwise the low 16
    // bits of the phase tell. A run that has ended shows 100 whatever its result was, and an id
    // that isn't known shows 0.
    const std::uint32_t percent =
        now.is_running   ? is_burnt ? disc_percent() : std::min(now.phase & 0xFFFF, 100U)
          : now.phase != 0 ? 100U
                         : 0U;
    // The high half is the step: PHASE_BURN gives 4, PHASE_VERIFY 8 and an ended run 32. One that
    // ended with code 0 is answered as "2:32:0:100:State 32, code 0, percent 100".
    const auto phase = static_cast<int>(now.phase >> 16);
    // Both formats get the same three values, so they have to take phase, second and percent in
    // this order.
    const auto text = [&](int answer_kind, int second, const char *format) {
        const auto first = str_printf("%d:%d:%d:%u:", answer_kind, phase, second, percent);
        answer_text(asked.request, first + str_printf(format, phase, second, percent));
    };
    if (now.is_running)
        text(IN_PROGRESS, now.id, "In Progress %d, id %d, percent %u\r\n");
    else
        text(ENDED, static_cast<int>(now.result), "State %d, code %d, percent %u\r\n");
}

void abort_run(const question &asked) {
    place_kind where{};
    // The place is filled in only when there is a run, so that is tested first below. The answer
    // doesn't wait until the run has really ended.
    const bool runs = cancel_run(&where);
    answer_text(asked.request,
                !runs ? str_printf("%d:0:0:0: No current archive to abort.\r\n", FAILED)
                : where != place_kind::ftp
                    ? str_printf("%d:0:0:0: Only an FTP archive maybe aborted.\r\n", FAILED)
                    : str_printf("%d:0:0:0: Aborted current FTP archive\r\n", ACCEPTED));
}

struct request_kind {
    const char *name;
    void (*function)(const question &asked);
};
// "archive" is missing here because it needs at least one range: manual_archive calls it directly,
// and without ranges its name isn't found and is answered as invalid.
constexpr request_kind requests[] = {
    {"check", check},
    {"progress", [](const question &asked) { tell_progress(asked, std::nullopt); }},
    {"id_progress",
     [](const question &asked) { tell_progress(asked, asked.request.number("id")); }},
    {"abort", abort_run},
    {"cd_media_info",
     [](const question &asked) {
         const disc_state disc = look_at_disc();
         // Widened before multiplying: a disc of 4700000 KiB has more bytes than 32 bits can hold.
         const std::uint32_t video = for_video(std::uint64_t{disc.capacity} * 1024);
         answer_text(asked.request,
                     str_printf("%d:%u:%u:%u:Media flags %08X, media capacity (kb) %u, video "
                                "capacity (kb) %u\r\n",
                                MEDIA, disc.flags, disc.capacity, video, disc.flags, disc.capacity,
                                video));
     }},
    {"drive_media_info",
     [](const question &asked) {
         const space drive = drive_space();
         const auto free = static_cast<std::uint32_t>(drive.free / 1024);
         const auto all = static_cast<std::uint32_t>(drive.all / 1024);
         const std::uint32_t video = for_video(drive.free);
         answer_text(asked.request, str_printf("%d:%u:%u:%u:Space (kb) %u, media capacity (kb) %u, "
                                               "video capacity (kb) %u\r\n",
                                               MEDIA, free, all, video, free, all, video));
     }},
    {"fill_media",
     [](const question &asked) {
         // A disc counts with its whole capacity, whereas "fill_drive_media" takes what is free.
         tell_span(asked, std::uint64_t{look_at_disc().capacity} * 1024);
     }},
    {"fill_drive_media", [](const question &asked) { tell_span(asked, drive_space().free); }},
    {"cdeject",
     [](const question &asked) {
         // Somebody else's archive may be about to burn it.
         const bool is_out = !is_wanted(place_kind::disc) && eject_disc();
         answer_text(asked.request, is_out ? str_printf("%d:0:0:0:OK\r\n", ACCEPTED)
                                           : str_printf("%d:0:0:0:No disc ejected\r\n", FAILED));
     }},
};

void manual_archive(const http_request &request) {
    if (settings.is_ready == 0)
        return answer_text(request,
                           str_printf("%d:0:0:0:Archiving system not initialised\n", NOT_READY));
    question asked{.request = request, .domain = parse_domain(request.value("domain"))};
    // An unknown destination ends each request here, also one such as "progress" that makes no use
    // of it.
    const auto *const place = std::ranges::find_if(destinations, [&](const destination &each) {
        return stricmp(each.name, request.value("destination")) == 0;
    });
    if (place == std::end(destinations))
        return answer_text(request, str_printf("%d:0:0:0:Destination %s unknown\n", NO_DESTINATION,
                                               loggable(request.value("destination")).c_str()));
    asked.where = static_cast<place_kind>(place - destinations);
    const std::string &wanted = request.value("request");
    // Ranges that can't be read make the request invalid, whatever it is, even if it wouldn't look
    // at them.
    const bool is_readable = parse_ranges(request.value("ranges"), &asked.ranges);
    if (is_readable && stricmp(wanted, "archive") == 0 && !asked.ranges.empty())
        return archive(asked);
    const auto *const known = std::ranges::find_if(
        requests, [&](const request_kind &each) { return stricmp(each.name, wanted) == 0; });
    if (is_readable && known != std::end(requests)) return known->function(asked);
    answer_text(request,
                str_printf("%d:0:0:0:Invalid request %s\r\n", INVALID, loggable(wanted).c_str()));
}

} // namespace

void page_start() {
    cgi_add("manual_archive.cgi", camera_kind::neither, manual_archive, arguments);
}

void resume_request() {
    for (const destination &each : destinations) {
        run_request run{.list = list_path(each)};
        // perform deletes the list when its run has ended, so one that is still here was
        // interrupted or never had its turn. A file that can't be read becomes "", which the
        // sscanf below turns down.
        const std::string text = fs_read_text(run.list.c_str()).value_or("");
        int where = 0;
        place_kind busy_with{};
        if (std::sscanf(text.c_str(), "#request=%d,%u,%d", &where, &run.options, &run.id) != 3 ||
            where < 0 || where >= place_kinds)
            continue;
        run.where = static_cast<place_kind>(where);
        // Only one request can wait, so the first list that is accepted gets the turn. A later one
        // is refused as busy, and its file stays where it is.
        request_run(run, text, &busy_with);
    }
}

} // namespace archives
