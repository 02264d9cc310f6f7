// "MAIL" takes one request after the other.
#include "transfer/mail/internal.h"

#include "alarms/services/services.h"
#include "board/eeprom/eeprom.h"
#include "cameras/resolution/resolution.h"
#include "cmd/mci/mci.h"
#include "drives/services/services.h"
#include "fs/posix/descriptor.h"
#include "fs/posix/posix.h"
#include "fs/tree/tree.h"
#include "net/interfaces/interfaces.h"
#include "net/zrnet/zrnet.h"
#include "runtime/encodings/encodings.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/task_queue.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"

#include <atomic>
#include <utility>

namespace {

constexpr std::size_t most_requests = 10;
constexpr std::size_t most_alarms = 64; // all zones may alarm at once
constexpr const char *client_version = "010";

struct queued {
    sendmail_request request;
    std::uint32_t test = 0; // else the value of "smtp_test", which is about the settings alone
};
task_queue<queued> waiting("mail", most_requests, most_alarms);
std::atomic<bool> runs{false};

void forget(const sendmail_request &request) {
    const char *const path = request.attachment.c_str();
    if (request.attachment.empty() || (request.picture && fs_read_file(path) != request.picture))
        return;
    posix::unlink(path);
}

int post(queued wanted, bool is_urgent = false) {
    if (runs && waiting.add(std::move(wanted), is_urgent)) return 0;
    log_printf(LOG_DEBUG, "SENDMAIL: Failed to post message to queue\n");
    forget(wanted.request);
    return -1;
}

// Of the unit itself: a program's reports may wait for a server that is away.
int post_urgent(sendmail_request request) {
    constexpr bool is_urgent = true;
    return post({std::move(request)}, is_urgent);
}

std::string log_path(const char *name) {
    return "/" + std::string(eeprom_boot.logdrive) + "/logs/" + name;
}
constexpr std::size_t most_lines = 2000;
task_queue<std::string> log_lines("mail log", most_lines);
bool keeps_log = false; // of the present session; "MAIL" only

// "MAIL_LOG": a slow card holds up no mail, nor the talk with its server. It takes all that was
// said meanwhile at once.
void store_log(std::intptr_t, void *) {
    constexpr std::uint64_t longest = 102'400;
    for (;;) {
        std::string text = log_lines.take();
        OS_SLEEP(os_ticks_per_second());
        while (!log_lines.is_empty()) text += log_lines.take();
        posix::stat_record file;
        if (posix::stat(log_path("sendmail.txt").c_str(), &file) == 0 && file.size > longest) {
            posix::unlink(log_path("sendmail_bak.txt").c_str());
            posix::rename(log_path("sendmail.txt").c_str(), log_path("sendmail_bak.txt").c_str());
        }
        const posix::descriptor log(log_path("sendmail.txt"),
                                    posix::WRONLY | posix::CREAT | posix::APPEND);
        if (log) posix::write(log.fd(), text.data(), text.size());
    }
}

void begin_log(const sendmail_request &request) {
    keeps_log = request.logging;
    const std::int32_t offset = sys_utc_offset();
    mail::log_session("\n>>> start communication\nSending message to " + request.recipient +
                      " at " + time_text(local_time_now(offset), "%c") + " " +
                      utc_offset_text(offset));
}

// A unit that has just started may have no network yet.
bool wait_for_network(const std::string &profile) {
    constexpr int patience = 60;
    static bool was_ready = false;
    if (was_ready || (!profile.empty() && strnicmp(profile, "ETHER", 5) != 0)) return true;
    log_printf(LOG_DEBUG, "MAILSRV: wait for Ethernet connection\n");
    for (int waited = 0; waited < patience; ++waited) {
        if (net_device_ready("ethernet") == 1) {
            log_printf(LOG_DEBUG, "MAILSRV: Ethernet connection ready\n");
            return was_ready = true;
        }
        OS_SLEEP(os_ticks_per_second());
    }
    return false;
}

std::string site() {
    const sv_guard held;
    return sys_unit_name();
}

sendmail_request test_mail(std::uint32_t value) {
    sendmail_request request = sendmail_init_request();
    if (value > 0xff) {
        request.message_id = request.subject = "CCTV Report";
        const auto text =
            fs_read_text(("/" + std::string(eeprom_boot.appdrive) + "/mail/body.html").c_str());
        if (text) request.body = text->substr(0, text->find('\n'));
        return request;
    }
    request.message_id = "System test";
    request.subject = "EMAIL test message";
    request.body = "Testing email settings<br>\r\nSite-Id: " + html_escape(site()) +
                   "<br>\r\nSMTP Client version: " + client_version + "<br>\r\n" +
                   zrnet_address_report();
    return request;
}

void send(const sendmail_request &request) {
    const char *const subject = request.subject.c_str();
    log_printf(LOG_DEBUG, "MAILSRV: send message (%s)\n", subject);
    if (request.subject.empty())
        log_printf(LOG_DEBUG, "SENDMAIL: warning - sending email with no subject!\n");
    begin_log(request);
    const mail::outcome result = wait_for_network(request.dial_profile)
                                     ? mail::send(request)
                                     : mail::outcome{-1, "there is no network"};
    mail::log_session("\n<<< end communication");
    mail::report(result);
    log_printf(LOG_DEBUG,
               result.code == 0 ? "MAILSRV: message (%s) sent\n"
                                : "MAILSRV: failed to send email %s\n",
               subject);
}

void mail_task(std::intptr_t, void *) {
    for (;;) {
        queued next = waiting.take();
        if (next.test != 0) next.request = test_mail(next.test);
        send(next.request);
        forget(next.request);
    }
}

// The next alarm of the same camera has a picture of that name, too.
std::string own_picture(const std::string &path) {
    static std::atomic<unsigned> number{0};
    if (path.empty()) return path;
    const std::string own = path.substr(0, path.rfind('/')) +
                            str_printf("/mail%u_%u.jpg", timer_wall_seconds(), ++number);
    posix::unlink(own.c_str());
    return posix::rename(path.c_str(), own.c_str()) == 0 ? own : path;
}

// A program's next mail may have its picture in a file of that name, too. Its own file stays until
// the mail has left: it may have other uses for it.
std::optional<std::string> present_picture(const std::string &path) {
    constexpr std::uint64_t largest = 1 << 20;
    posix::stat_record file;
    if (path.empty() || posix::stat(path.c_str(), &file) != 0 || file.size > largest) return {};
    return fs_read_file(path.c_str());
}

int send_alarm(const alarm_mail &alarm) {
    sendmail_request request = sendmail_init_request();
    if (!alarm.address.empty()) {
        request.recipient = alarm.address;
        request.recipient_name.clear();
    }
    request.subject = alarm.subject;
    request.body = alarm.body;
    if (alarm.is_thumbnail) request.resolution = RES_QCIF;
    // On other drives names of their own would pile up with each power cut.
    const std::string ram_disk = "/" + std::string(eeprom_boot.tempdrive) + "/";
    const bool is_there = strnicmp(alarm.picture, ram_disk, ram_disk.size()) == 0;
    request.attachment = is_there ? own_picture(alarm.picture) : alarm.picture;
    if (!is_there) request.picture = present_picture(alarm.picture);
    return post_urgent(std::move(request));
}

int send_of_drives(const std::string &address, const std::string &name, const std::string &subject,
                   const std::string &body) {
    sendmail_request request = sendmail_init_request();
    if (!address.empty()) {
        request.recipient = address;
        request.recipient_name = name;
    }
    request.subject = subject;
    request.body = body;
    return post_urgent(std::move(request));
}

int test_from_console(const std::string &) {
    sendmail_request request = sendmail_init_request();
    request.subject = "Mail test";
    request.body = "Site-Id: " + html_escape(site()) + "<br>\r\nTest email.";
    return sendmail_post(std::move(request)) == 0 ? mci_ok() : mci_refuse(1, "MAIL QUEUE FULL");
}

} // namespace

void mail::log_session(std::string_view text) {
    if (keeps_log) log_lines.add(std::string(text) + "\r\n");
}

void mail::post_test(std::uint32_t value) {
    if (post({{}, value}) != 0) log_printf(LOG_DEBUG, "MAILSRV: failed to send test message\n");
}

int sendmail_post(sendmail_request request) {
    return post({std::move(request)});
}

int send_mail(const std::string &recipient, const std::string &subject, const std::string &body,
              const std::string &attachment, bool attach_as_file, bool aspect, int resolution) {
    constexpr std::size_t longest_path = 131;
    sendmail_request request = sendmail_init_request();
    if (!recipient.empty()) request.recipient = recipient;
    if (!subject.empty()) request.subject = subject;
    if (body.empty()) log_printf(LOG_DEBUG, "SENDMAIL: no message!\n");
    request.body = body;
    request.attach_as_file = attach_as_file;
    request.aspect = aspect;
    request.resolution = resolution;
    if (!attachment.empty())
        request.attachment = "/" + std::string(eeprom_boot.datadrive) + "/" + attachment;
    if (request.attachment.size() > longest_path) {
        log_printf(LOG_DEBUG, "SENDMAIL: send_mail - filename too long %s\n", attachment.c_str());
        return -1;
    }
    request.picture = present_picture(request.attachment);
    return sendmail_post(std::move(request));
}

void mail_init() {
    runs = create_task("MAIL", mail_task, 0, nullptr, 128 * 1024, 10) != nullptr;
    if (!runs) log_printf(LOG_ERROR, "MAILSRV: Couldn't create mail task\n");
    create_task("MAIL_LOG", store_log, 0, nullptr, 0x4000, 10);
    alarm_calls.send_mail = send_alarm;
    drive_calls.send_mail = send_of_drives;
    mci_cmd_add({"MAILTEST", test_from_console, "send a mail to try the settings"});
}
