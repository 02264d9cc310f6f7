// From the pipes of the text inputs into the text of the record domains.
#include "alarms/text/internal.h"

#include "alarms/feeders/feeders.h"
#include "alarms/services/services.h"
#include "fs/posix/descriptor.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "store/record/record.h"
#include "store/services/services.h"

#include <algorithm>

namespace text_capture {

settings_record settings;

text_cache &cache_of(rec_domain domain) {
    static text_cache primary(REC_DOMAIN_PRIMARY);
    static text_cache secondary(REC_DOMAIN_SECONDARY);
    return domain == REC_DOMAIN_SECONDARY ? secondary : primary;
}

namespace {

constexpr std::size_t stack_size = 16 * 1024;
constexpr int priority = 10;
constexpr std::size_t longest_line = 1000;

// ---------------------------------------------------------------- lines

// That of the pictures which belong to it.
rec_domain domain_of(int channel) {
    const auto camera = static_cast<unsigned>(channel - 1);
    const bool is_secondary = mask64_test_bit(rec_domain_cameras(REC_DOMAIN_SECONDARY), camera) &&
                              !mask64_test_bit(rec_domain_cameras(REC_DOMAIN_PRIMARY), camera);
    return is_secondary && fs_domain_partitions(REC_DOMAIN_SECONDARY) != 0 ? REC_DOMAIN_SECONDARY
                                                                           : REC_DOMAIN_PRIMARY;
}

void capture(int channel, std::string_view text) {
    captured_line line{timer_wall_seconds(), channel,
                       std::string(str_trim_right(text.substr(0, longest_line)))};
    std::ranges::replace_if(
        line.text, [](char each) { return static_cast<unsigned char>(each) < ' '; }, ' ');
    if (line.text.empty()) return;
    const auto at = static_cast<std::size_t>(channel - 1);
    settings.status[at] = line.time;
    ++settings.status[text_channels + at];
    stream_addtext_add(channel - 1, line.text + "\n");
    alarm_calls.show_text(channel, line.text);
    cache_of(domain_of(channel)).add(line);
    act_on_keywords(line);
}

// ---------------------------------------------------------------- the inputs

void input_task(std::intptr_t channel, void *) {
    const std::string path = str_printf("/tool/spipe/TEXT%02d", static_cast<int>(channel) - 1);
    const posix::descriptor pipe(path, posix::RDONLY);
    if (!pipe) {
        log_printf(LOG_ERROR, "ADDTEXT: failed to open %s, terminating\n", path.c_str());
        return;
    }
    std::string line;
    std::array<char, 4096> bytes{};
    for (;;) {
        const int count = posix::read(pipe.fd(), bytes.data(), bytes.size());
        if (count <= 0) {
            OS_SLEEP(10);
            continue;
        }
        for (const char each : std::string_view(bytes.data(), static_cast<std::size_t>(count))) {
            const bool is_end = each == '\n' || each == '\r' || each == '\0';
            if (!is_end) line += each;
            if (!is_end && line.size() < longest_line) continue;
            capture(static_cast<int>(channel), line);
            line.clear();
        }
    }
}

// ---------------------------------------------------------------- the domains

void domain_task(std::intptr_t number, void *) {
    constexpr std::int64_t pause_ticks = 20;
    constexpr std::int64_t retry_ticks = 50;
    constexpr std::uint64_t between_requests = 60'000;
    const rec_domain domain = rec_domain_from_number(static_cast<int>(number));
    text_cache &text = cache_of(domain);
    std::uint64_t next_request = 0;
    for (;;) {
        OS_SLEEP(text.save() ? pause_ticks : retry_ticks);
        if (!text.is_filling() || timer_get_ticks64() < next_request) continue;
        next_request = timer_get_ticks64() + between_requests;
        if (record_set_event_flag(1U << (number - 1), RECORD_TEXT) != 0)
            log_printf(LOG_DEBUG, "ADDTEXT: requesting text flush\n");
    }
}

void start(const char *name, os_task_entry entry, int number) {
    const std::string full = str_printf("%s%02d", name, number);
    if (create_task(full.c_str(), entry, number, nullptr, stack_size, priority) == nullptr)
        log_printf(LOG_ERROR, "ADDTEXT: failed to start %s\n", full.c_str());
}

void answer_the_store() {
    store_calls.text_get_block = [](rec_domain domain, std::size_t most) {
        return cache_of(domain).block(most);
    };
    store_calls.text_block_size = [](rec_domain domain) { return cache_of(domain).size(); };
    store_calls.text_stored = [](rec_domain domain, std::size_t length) {
        cache_of(domain).stored(length);
    };
}

} // namespace

} // namespace text_capture

using namespace text_capture;

void text_capture_start() {
    answer_the_store();
    begin_ending_pulses();
    add_page();
    for (int domain = 1; domain <= rec_domains; ++domain) start("TEXT_TASK", domain_task, domain);
    for (int channel = 1; channel <= text_channels; ++channel) start("ADDTXT", input_task, channel);
}

void text_post_aux_text(int channel, std::string_view line) {
    if (channel < 1 || channel > text_channels)
        log_printf(LOG_DEBUG, "ADDTEXT: attempting to add text for non-existant channel %d\n",
                   channel);
    else if (settings.takes_aux_text != 0)
        capture(channel, line);
}
