// "sms.txt" and "sms_srv.txt" on the data drive.
#include "vehicle/sms/internal.h"

#include "board/eeprom/eeprom.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"

#include <cstdio>
#include <memory>

namespace sms {

namespace {

constexpr std::string_view separator = "======================================\n";

std::string path_of(const char *name) {
    return "/" + std::string(eeprom_boot.datadrive) + "/logs/" + name;
}

std::string time_line() {
    const std::int32_t offset = sys_utc_offset();
    return str_printf("%s %+05d\n", time_text(local_time_now(offset), "%c").c_str(), offset / 36);
}

void append(const char *name, const std::string &text) {
    const std::string path = path_of(name);
    std::FILE *const file = posix::fopen(path.c_str(), "a");
    if (file == nullptr) {
        log_printf(LOG_DEBUG, "SMS_DRV: Couldn't open %s\n", path.c_str());
        return;
    }
    std::fputs(text.c_str(), file);
    std::fclose(file);
}

void back_up_if_large(const char *name, const char *backup, std::uint64_t largest) {
    const std::string path = path_of(name);
    posix::stat_record record;
    if (posix::stat(path.c_str(), &record) != 0 || record.size <= largest) return;
    log_printf(LOG_DEBUG, "ERRLOG: logfile size %llu\n",
               static_cast<unsigned long long>(record.size));
    const std::string older = path_of(backup);
    posix::unlink(older.c_str());
    posix::rename(path.c_str(), older.c_str());
}

void add_to_sent(const std::string &entry) {
    back_up_if_large("sms.txt", "sms_old.txt", 1024 * 1024);
    append("sms.txt", entry);
}

} // namespace

void log_sent(const char *way, const std::string &to, const std::string &text,
              const std::string &response) {
    std::string entry = "\n" + std::string(separator) + time_line();
    entry += str_printf("%s to:       %s\nSMS message:  %s\n", way, to.c_str(), text.c_str());
    if (!response.empty()) entry += "SMS response: " + response + "\n";
    add_to_sent(entry);
}

void log_waiting(const std::string &to, const std::string &text) {
    add_to_sent(str_printf("SMS to:      %s\nSMS message: %s\nSMS service not configured\n",
                           to.c_str(), text.c_str()));
}

void log_received(int location, const std::vector<std::string> &lines) {
    back_up_if_large("sms_srv.txt", "sms_bak.txt", 20480);
    std::string entry(separator);
    entry += str_printf("SMS message received into location %d\n", location) + time_line();
    for (const std::string &each : lines) entry += each + "\n";
    append("sms_srv.txt", entry);
}

} // namespace sms
