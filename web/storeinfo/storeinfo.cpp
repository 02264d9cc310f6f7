/*
 * Serves pages about the video store: its totals, its realms and the records of one partition. Two
 * more pages act on it: one reports drives and saves the realms' configuration, the other records
 * a picture on request. Each function reads its arguments from the request, asks the store and
 * writes to the request's socket, and the functions share no state of their own. storeinfo_init
 * enters them with their defaults and has "vparts.cgi" added as well.
 */
#include "web/storeinfo/storeinfo.h"

#include "drives/setup/setup.h"
#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "store/realms/realms.h"
#include "store/record/record.h"
#include "store/search/search.h"
#include "store/services/services.h"
#include "sysvars/registry/sysvars.h"
#include "web/http/http.h"
#include "web/storeinfo/partitions.h"

#include <array>
#include <bit>

namespace {

constexpr const char *plain = "text/plain";

void partition_info(const http_request &request) {
    const std::string &format = request.value("format");
    if (format.empty()) {
        log_printf(LOG_DEBUG, "FSIMAGEP: Bad format parameter for partition_info.cgi\n");
        return;
    }
    const fs_store_figures now = fs_get_figures();
    // Any other format that isn't empty gets the text with labels.
    const bool is_csv = format == "csv";
    // The figures of the two domains are added only when the plan has more than one recording
    // task.
    const bool has_two = drv_record_plan().tasks > 1;
    std::array<char, 512> text{};
    // `length` is where the second part goes on, so it must stay within the array: std::snprintf
    // returns the full length even when it cuts the text. With numbers of ten digits both parts
    // together need fewer than 400 characters; longer labels need a new count.
    int length = std::snprintf(
        text.data(), text.size(),
        is_csv ? "%u, %u, %u, %u, %u, %u"
               : "Video storage = %u MB\nVideo Partitions = %u\nMax protected partitions = %u\n"
                 "Protected partitions = %u\nReserved partitions = %u\nEarliest protected = %u\n",
        now.storage, now.partitions, now.most_protected, now.protected_now, now.reserved,
        now.earliest_protected);
    if (has_two)
        length += std::snprintf(
            text.data() + length, text.size() - static_cast<std::size_t>(length),
            is_csv ? ", %u, %u, %u, %u"
                   : "Primary Domain Storage = %u\nPrimary Domain Video Partitions = %u\n"
                     "Secondary Domain Storage = %u\nSecondary Domain Video Partitions = %u\n",
            now.domain_storage[0], now.domain_partitions[0], now.domain_storage[1],
            now.domain_partitions[1]);
    http_respond(request.socket, plain,
                 std::string(text.data(), static_cast<std::size_t>(length)) +
                     (is_csv ? "\n\n" : ""));
}

// ---------------------------------------------------------------- realms

void vrealms(const http_request &request) {
    const bool is_script = request.value("format") == "js";
    log_printf(LOG_DEBUG, "FSIMAGEP: Uploading index data...\n");
    http_send_header(request.socket, {.content_type = plain});
    if (is_script)
        http_put_line(request.socket,
                      "function realm_data_entry(realm, drive, path, nfiles, par_size, "
                      "record_domain, earliest, latest)\r\n{\r\n\tthis.realm = realm;\r\n"
                      "\tthis.drive = drive;\r\n\tthis.path = path;\r\n\tthis.nfiles = nfiles;\r\n"
                      "\tthis.par_size = par_size;\r\n\tthis.record_domain = record_domain;\r\n"
                      "\tthis.earliest = earliest;\r\n\tthis.latest = latest;\r\n}\r\n"
                      "realm_data = new realm_data_array();\r\n"
                      "function realm_data_array()\r\n{\r\n");
    // `number` counts every realm, `shown` those that were written. With 3, 0 and 5 files a script
    // gets this[0] for realm 0 and this[1] for realm 2, so the array has no gaps while the realm
    // numbers stay true.
    int number = 0;
    int shown = 0;
    for (const fs_realm_record &realm : fs_list_realms()) {
        const int slot = number++;
        // Left out of scripts only; the plain list shows empty realms too.
        if (is_script && realm.files == 0) continue;
        const int domain = rec_domain_number(realm.domain);
        const int status =
            is_script
                ? http_printf(request.socket,
                              "\tthis[%d] = new realm_data_entry(%d, \"%s\", \"%s\", %d, %u, %d, "
                              "%u, %u );\r\n",
                              shown, slot, realm.drive.c_str(), realm.path.c_str(), realm.files,
                              realm.filesize, domain, realm.earliest, realm.latest)
                : http_printf(request.socket, "%d, %s, %s, %d, %u, %d, %u, %u\n", slot,
                              realm.drive.c_str(), realm.path.c_str(), realm.files, realm.filesize,
                              domain, realm.earliest, realm.latest);
        // The client can't be reached, so the rest and the closing lines are given up.
        if (status < 0) return;
        ++shown;
    }
    if (is_script)
        http_printf(request.socket, "\tthis.length = %d;\r\n\treturn this;\r\n}\r\n", shown);
    log_printf(LOG_DEBUG, "FSIMAGEP: Upload complete\n");
}

// ---------------------------------------------------------------- one partition

void vindex(const http_request &request) {
    const int realm = request.number("realm");
    const int file = request.number("fileno");
    // Looked up before the header goes out, while "not found" can still be the status.
    const auto records = fs_list_records(realm, file);
    if (!records) {
        log_printf(LOG_DEBUG, "FSIMAGE: Bad realm no %d, file %d for vindex.cgi\n", realm, file);
        http_send_response_code(request.socket, HTTP_NOT_FOUND);
        return;
    }
    http_send_header(request.socket, {.content_type = plain});
    if (request.value("format") != "csv") return;
    int number = 0;
    // The first column is the record's place within the partition, from 0.
    for (const fs_record_info &each : *records)
        if (http_printf(request.socket, "%d, %d, 0x%02X, %u, %u, %u\n", number++, each.camera,
                        each.flags, each.seconds, each.milliseconds, each.offset) < 0)
            return;
}

// ---------------------------------------------------------------- configuration

void vidcfg_upgrade(const http_request &request) {
    // Zeroed, so it reads as empty if nothing is written to it.
    std::array<char, 64> chosen{};
    sv_sysvar_value("video_disk_config", chosen.data(), chosen.size());
    const bool is_wanted = request.value("run") == "true";
    bool done = false;
    if (chosen[0] == '\0' && is_wanted) {
        log_printf(LOG_DEBUG, "FSIMAGEP: starting upgrade process\n");
        // Enabled realms are reported one by one, so a drive that holds several is reported
        // several times. The configuration is saved after all of them.
        for (const fs_realm_record &each : fs_list_realms())
            if (each.enabled) store_calls.drive_allocated(each.drive.c_str());
        done = fs_save_realm_config();
        log_printf(LOG_DEBUG, "FSIMAGEP: upgrade process %s\n", done ? "successful" : "failed");
    }
    // An empty answer means either that nothing was started or that saving failed; the log tells
    // which.
    http_respond(request.socket, plain, done ? "OK\r\n" : "");
}

// ---------------------------------------------------------------- recording a picture

void async_record_page(const http_request &request) {
    const std::uint64_t cameras = list_string_to_mask64(request.value("seq"));
    // "seq" goes before "cam", and of several cameras the lowest is taken: bits 2 and 3 set give
    // two zeros below them, hence camera 3.
    const int camera = cameras != 0 ? std::countr_zero(cameras) + 1 : request.number("cam");
    const std::string &text = request.value("text");
    async_record(camera, request.value("res"), text);
    // Without a text the picture is recorded but no event is posted.
    if (!text.empty()) store_calls.post_event(text, camera);
    // The text comes from the request and goes inside a quoted attribute, so it has to be escaped
    // there.
    http_respond(request.socket, http_text_type("text/html"),
                 "<html><body><form><input type=\"text\" name=\"async\" size=\"50\" value=\"" +
                     std::to_string(timer_wall_seconds()) + " " + html_escape(text) +
                     "\"></form></body></html>\r\n");
}

constexpr cgi_argument async_arguments[] = {
    {"cam", "1"}, {"res", "med"}, {"text", ""}, {"seq", ""}};
// Shared by "partition_info.cgi" and "vrealms.cgi"; a new default changes both.
constexpr cgi_argument info_arguments[] = {{"format", "csv"}};
constexpr cgi_argument index_arguments[] = {{"format", "csv"}, {"realm", "0"}, {"fileno", "0"}};
constexpr cgi_argument upgrade_arguments[] = {{"run", ""}};

} // namespace

void storeinfo_init() {
    cgi_add("partition_info.cgi", camera_kind::neither, partition_info, info_arguments);
    cgi_add("vrealms.cgi", camera_kind::neither, vrealms, info_arguments);
    cgi_add("vindex.cgi", camera_kind::neither, vindex, index_arguments);
    cgi_add("vidcfg_upgrade.cgi", camera_kind::neither, vidcfg_upgrade, upgrade_arguments);
    cgi_add("async_record.cgi", camera_kind::neither, async_record_page, async_arguments);
    vparts_init();
}
