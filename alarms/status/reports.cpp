// The status reports: when packets go out, and what others may ask for.
#include "alarms/status/internal.h"

#include "alarms/status/status.h"
#include "board/bootwords/bootwords.h"
#include "net/udp/udp.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "web/http/http.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <iterator>
#include <utility>

namespace status {

namespace {

sv_word is_enabled, tells_debug, tells_start, tells_changes, answers_requests, logs_packets;
sv_word protocol, is_regular, interval_secs{300}, local_port{5203}, port{5204};
sv_word dvr_id{1}, camera_secs{30}, log_entries{1000};
// Plain text, unlike the numbers around it, so it may only be read under sv_guard, as send does.
char host[128] = "";
constexpr int labels = 2;
char label_texts[labels][32] = {"STATUS", "iBus"};
// The settings table wants pointers for an indexed text; these lead to label_texts.
const char *label_list[labels] = {label_texts[0], label_texts[1]};

constexpr int word = sizeof(std::uint32_t);
const sv_definition settings[] = {
    {"udp_status_enabled", SV_UNSIGNED, &is_enabled, word, 1, nullptr,
     "1: the unit reports how it fares, by UDP. Used from the next start on"},
    {"udp_status_idebug", SV_UNSIGNED, &tells_debug, word, 1, nullptr,
     "1: the log has each status packet"},
    {"udp_status_protocol", SV_UNSIGNED, &protocol, word, 1, nullptr,
     "how packets call their protocol: an element of udp_status_protocol_labels"},
    {"udp_status_local_port", SV_UNSIGNED, &local_port, word, 1, nullptr,
     "where status requests arrive. Used from the next start on"},
    {"udp_status_port", SV_UNSIGNED, &port, word, 1, nullptr, "where status packets go"},
    {"udp_status_ip", SV_STRING, host, sizeof host, 1, nullptr, "the machine that gets them"},
    {"udp_status_startup", SV_UNSIGNED, &tells_start, word, 1, nullptr,
     "1: everything is reported after a start"},
    {"udp_status_interval", SV_UNSIGNED, &is_regular, word, 1, nullptr,
     "1: the status is reported regularly"},
    {"udp_status_interval_secs", SV_UNSIGNED, &interval_secs, word, 1, nullptr, "so often"},
    {"udp_status_requests", SV_UNSIGNED, &answers_requests, word, 1, nullptr,
     "1: others may ask for packets, which go to udp_status_ip"},
    {"udp_status_instant_action", SV_UNSIGNED, &tells_changes, word, 1, nullptr,
     "1: faults, and changes of what cameras record, are reported at once"},
    {"udp_status_dvr_id", SV_UNSIGNED, &dvr_id, word, 1, nullptr, "the unit's number in packets"},
    {"udp_status_cam_power_delay", SV_UNSIGNED, &camera_secs, word, 1, nullptr,
     "seconds that cameras have after a start before they count as failed"},
    {"udp_status_log_to_file", SV_UNSIGNED, &logs_packets, word, 1, nullptr,
     "1: the log drive keeps what was sent"},
    {"udp_status_log_entries", SV_UNSIGNED, &log_entries, word, 1, nullptr,
     "so many packets; a new number empties the file"},
    {"udp_status_protocol_labels", SV_STRING | SV_INDEXED | SV_READ_ONLY | SV_NO_STORE, label_list,
     sizeof label_texts[0], labels, nullptr, "the names that packets may have for their protocol"},
};

// A bit a message.
os_event_flags wanted;
// Five messages make 0x1f, the bits that the sender waits for.
constexpr std::uint32_t all_messages = (1U << std::size(messages)) - 1;

// Only leaves a mark, so the receiver and the web page don't wait for the network; run_sender does
// the work. Asking twice before it wakes gives one report.
void want(message what) {
    os_event_flag_set(&wanted, 1U << static_cast<int>(what), OS_EVENT_OR);
}

// ---------------------------------------------------------------- sending

void send(const char *type, const std::string &content) {
    // Copied so that the guard is released before the packet is built, sent and logged.
    std::string to;
    {
        const sv_guard variables;
        to = host;
    }
    if (to.empty()) {
        log_printf(LOG_DEBUG, "UDP_STATUS: no destination address specified\n");
        return;
    }
    // A protocol number beyond the labels takes the last one: 0 sends "STATUS", 1 and everything
    // above "iBus".
    const std::string text =
        compile({.protocol = label_texts[std::min<std::uint32_t>(protocol, labels - 1)],
                 .version = "1.0",
                 .time = time_text(local_time_now(sys_utc_offset()), "%Y%m%d%H%M%S"),
                 .type = type,
                 .content = content});
    const int sent = udp_send_once(to, static_cast<int>(port.load()), text.data(), text.size());
    if (tells_debug != 0 || sent < 0)
        log_printf(LOG_DEBUG, "UDP_STATUS: packet %s: %s\n", sent < 0 ? "not sent" : "sent",
                   text.c_str());
    // Done whether or not the packet went out.
    if (logs_packets != 0) log_packet(text, log_entries);
}

// One packet for each record, all with the message's name as their type.
void send(const message_name &what) {
    for (const std::string &each : records(what.what)) send(what.name, each);
}

// First a packet of its own with the reason for the restart, a reason of 3 giving
// "DEV_STATUS=RESTART3", then each message in the order of the table.
void tell_start() {
    std::uint32_t reason = 0;
    std::uint32_t ignored = 0;
    rtc_nv_get_halt_info(&reason, &ignored);
    log_printf(LOG_DEBUG, "UDP_STATUS: restart_code = %d\n", static_cast<int>(reason));
    send("STATUS",
         str_printf("DEV_TYPE=DVR\tDEV_ID=%d\tDEV_STATUS=RESTART%u\t", device_id(), reason));
    for (const message_name &each : messages) send(each);
}

// What was reported last, to see what changed.
struct reported {
    std::vector<std::string> status = records(message::status);
    std::vector<std::string> cameras = records(message::cameras);
    std::vector<std::string> disks = records(message::disks);
};

// Records are compared by their place in the list. A changed or added one is sent at once, with a
// note behind it such as "iBus CAM 2 CONFIG". One that is gone from the end sends nothing, as the
// loop runs over the present list.
void tell_new_set_up(const char *kind, std::vector<std::string> &before, message what) {
    const auto now = records(what);
    for (std::size_t n = 0; n < now.size(); ++n)
        if (n >= before.size() || now[n] != before[n])
            send("STATUS",
                 now[n] + str_printf("DEV_STATUS=NOFAULT\tDEV_STATUS_TEXT=iBus %s %zu CONFIG\t",
                                     kind, n + 1));
    before = now;
}

void tell_what_changed(reported &before) {
    const auto now = records(message::status);
    // The exchange stores the new status and hands back the old one to compare. A difference sets
    // a mark, so the status goes out on the sender's next round, while changed set-ups below are
    // sent straight away.
    if (std::exchange(before.status, now) != now) want(message::status);
    tell_new_set_up("CAM", before.cameras, message::cameras);
    tell_new_set_up("DISK", before.disks, message::disks);
}

// The one task that sends packets. It wakes when something is wanted or after a second, sends what
// was asked for, looks for changes and then sees whether the regular report is due.
void run_sender(std::intptr_t, void *) {
    if (tells_start != 0) tell_start();
    // Taken after the start report, so the sender's first comparison finds only what has changed
    // since.
    reported before;
    std::int64_t last_ms = kernel::now_ms();
    for (;;) {
        constexpr std::int64_t second_ticks = 100;
        // Stays zero when the wait runs out, and then no message is sent.
        std::uint32_t asked = 0;
        OS_EVENT_FLAG_TIMEDWAIT(&wanted, all_messages, OS_EVENT_ANY | OS_EVENT_CONSUME, &asked,
                                second_ticks);
        for (const message_name &each : messages)
            if ((asked >> static_cast<int>(each.what) & 1) != 0) send(each);
        // The old state stands still while this is switched off, so switching it on reports what
        // changed in the meantime.
        if (tells_changes != 0) tell_what_changed(before);
        // An interval of 0 counts as 1 second. The product is 64 bits wide, as 5,000,000 seconds
        // in milliseconds are already too many for 32.
        const std::int64_t pause_ms =
            std::int64_t{1000} * std::max<std::uint32_t>(interval_secs, 1);
        if (is_regular == 0 || kernel::now_ms() - last_ms < pause_ms) continue;
        last_ms = kernel::now_ms();
        // Sent on the next round, whose wait ends at once because the bit is set.
        want(message::status);
    }
}

// ---------------------------------------------------------------- requests

// At most once a second: anybody may send as many packets as he likes.
void note_request(const std::string &text) {
    constexpr std::int64_t pause_ms = 1000;
    static std::int64_t next_ms = 0; // "UDP_STATUS_RECV"'s
    // Messages within the pause are dropped from the log, not kept for later; the requests behind
    // them are still handled.
    if (kernel::now_ms() < next_ms) return;
    next_ms = kernel::now_ms() + pause_ms;
    log_printf(LOG_DEBUG, "UDP_STATUS: %s\n", text.c_str());
}

// Takes a packet in compile's own form whose content is "QUERY=" and a message's name, as in
// "QUERY=STATUS". The first error found is the one noted, and each later step runs only without
// one. The packet's type isn't looked at.
void take_request(std::string_view datagram) {
    constexpr std::string_view prefix = "QUERY=";
    packet request;
    const char *error = parse(datagram, &request);
    // Trimmed because pairs have a tab behind them, which would spoil the comparison of names.
    // After a failed parse the content is still empty.
    const std::string_view content = str_trim(request.content);
    const message_name *what = nullptr;
    if (error == nullptr && !content.starts_with(prefix))
        error = "PACKET QUERY ERROR, UNABLE TO FIND QUERY PREFIX";
    if (error == nullptr) {
        what = find_message(content.substr(prefix.size()));
        if (what == nullptr) error = "PACKET QUERY ERROR, UNABLE TO FIND MESSAGE KEY";
    }
    if (error != nullptr) return note_request(error);
    note_request(str_printf("PACKET TYPE %d RECEIVED", static_cast<int>(what->what)));
    // A good request is noted even when requests aren't answered. The answer goes to the host in
    // the settings, not to whoever asked.
    if (answers_requests != 0) want(what->what);
}

void run_receiver(std::intptr_t, void *) {
    constexpr std::int64_t retry_ms = 60'000;
    // The pause of a minute comes after a failed open as well as after a failed read, so a broken
    // network doesn't keep the task spinning. The port is read anew for each try.
    for (;; kernel::thread_sleep(retry_ms)) {
        const int socket = udp_open(str_printf("udp/%u", local_port.load()).c_str(), 0);
        if (socket < 0) continue;
        // Ample for parse, which accepts no packet longer than 587 characters.
        std::array<char, 1500> datagram;
        for (int size = 0; (size = udp_read(socket, datagram.data(), datagram.size())) >= 0;)
            take_request({datagram.data(), static_cast<std::size_t>(size)});
        udp_close(socket);
    }
}

// Without an argument the page asks for the status.
constexpr cgi_argument cgi_arguments[] = {{"message", "STATUS"}};

// Works whatever udp_status_requests says. The reply means only that the message is marked for
// sending: it is written before the sender has done its part.
void answer_page(const http_request &request) {
    const message_name *const what = find_message(request.value("message"));
    if (what == nullptr) {
        http_send_not_found(request.socket, "there is no such status message");
        return;
    }
    want(what->what);
    http_respond(request.socket, "text/plain", "packet requested\r\n");
}

} // namespace

int device_id() {
    return static_cast<int>(dvr_id.load());
}
// At most a day, so that no setting can put off camera faults for good.
int seconds_for_cameras() {
    return static_cast<int>(std::min<std::uint32_t>(camera_secs, 86400));
}

} // namespace status

using namespace status;

void status_settings_init() {
    sv_register(SV_UDP_STATUS, settings);
    watchdog_settings_init();
}

// The watchdog starts even when the reports are off; the tasks, the event flags and the page
// don't.
void status_start() {
    watchdog_start();
    if (is_enabled == 0) {
        log_printf(LOG_DEBUG, "UDP_STATUS: feature is disabled.\n");
        return;
    }
    // Must exist before the tasks and the page, which wait on these flags or set them.
    OS_EVENT_FLAG_CREATE(&wanted, "UDP_STATUS_EVTS");
    constexpr std::size_t stack_size = 16384;
    constexpr int priority = 10;
    // A task that can't be created is only logged, and the other parts start all the same.
    if (create_task("UDP_STATUS_SEND", run_sender, 0, nullptr, stack_size, priority) == nullptr)
        log_printf(LOG_ERROR, "UDP_STATUS: Error creating udp_status_send_task, abort task.\n");
    if (create_task("UDP_STATUS_RECV", run_receiver, 0, nullptr, stack_size, priority) == nullptr)
        log_printf(LOG_ERROR, "UDP_STATUS: Error creating udp_status_receive_task, abort task.\n");
    cgi_add("udp_status.cgi", camera_kind::neither, answer_page, cgi_arguments);
    log_printf(LOG_DEBUG, "UDP_STATUS: initialisation complete.\n");
}
