// The settings of the detectors, and what operators do with them.
#include "alarms/detectors/internal.h"

#include "cameras/vidfncs/vidfncs.h"
#include "cmd/services/services.h"
#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <cstdio>

namespace detectors {

settings_record settings;

namespace {

sv_word alarm_test{0};
sv_word omit{0}, restore{0};
sv_word is_advanced{0};
std::array<sv_int, most> camera_alarms{}, camera_changes{};

void configure(const sv_change &) {
    ask(REQUEST_CONFIGURE);
}

// The text is static because the returned pointer outlives the call; the next call overwrites it.
const char *omit_states() {
    static std::string text; // read with the variables locked
    text.clear();
    const auto count = std::min<std::size_t>(settings.contacts, most);
    // States 0, 2 and 4 become "0 ,2 ,4"; with no contacts the text is empty.
    for (std::size_t i = 0; i < count; ++i)
        text += (i == 0 ? "" : " ,") + std::to_string(settings.omitted[i].load());
    return text.c_str();
}

void test_alarm(const sv_change &) {
    // Read once, so that the number that is checked is also the one used below, even if it is set
    // again meanwhile. 0 and numbers above `most` do nothing.
    const std::uint32_t detector = alarm_test;
    if (detector < 1 || detector > most) return;
    detectors_simulate(static_cast<int>(detector), 1);
    // Detector 3 sets bit 2, the value 4. Bits set for other detectors stay.
    read_again |= 1U << (detector - 1);
}

void restore_all(const char *) {
    // All 32 bits are set before the request is raised, so that whoever serves it finds the mask
    // complete.
    restore_request = ~0U;
    ask(REQUEST_OMIT);
}

// What is omitted and reported where installers want it by the standard for intruder alarms.
void choose_defaults() {
    // Both ways write all of these values. Advanced watches every line and omits a detector after
    // 5 alarms within an hour or after 600 seconds in alarm; otherwise 0 turns each of these off.
    const bool advanced = settings.mode == detector_mode::advanced;
    log_printf(LOG_DEBUG, "ALARMS: %s BS8418 default values\n", advanced ? "set" : "disable");
    is_advanced = advanced ? 1 : 0;
    settings.supervised = advanced ? ~0U : 0;
    for (sv_word &each : settings.repeat_limit) each = advanced ? 5 : 0;
    for (sv_word &each : settings.stuck_time) each = advanced ? 600 : 0;
}

void write_detectors(int, std::string &text, std::uint32_t *) {
    // Adds nothing while no detector is in the alarm condition. A mask of 5 gives "Detector-state:
    // 00000005".
    if (settings.closed != 0)
        text += str_printf("Detector-state: %08X\r\n", settings.closed.load());
}

int alarm_command(tn_session *session) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    char alarm[12] = "";
    char state[12] = "";
    // The command's own name is skipped and not counted, so 2 means that both words are there. 11
    // characters and the terminator fill each buffer. A result below 1 includes EOF.
    const int words = std::sscanf(session->line, "%*s %11s %11s", alarm, state);
    if (words < 1) {
        std::fprintf(out, "set alarm - no alarm specified\r\n\n");
    } else if (words < 2) {
        std::fprintf(out, "set alarm - no action specified\r\n\n");
    } else {
        const int number = std::atoi(alarm);
        // atoi gives 0 for a word that isn't a number, so this refuses it, too.
        if (number < 1 || number > most) {
            std::fprintf(out, "Alarms are numbered from 1 to %d\r\n", most);
            return 0;
        }
        std::fprintf(out, "set alarm %s %s\r\n\n", alarm, state);
        // The choice by ?: covers the whole condition: "1", "7" and "ON" give 1, while "0", "off"
        // and other words that don't begin with a number give 0.
        detectors_simulate(number, std::atoi(state) != 0 || stricmp(state, "on") == 0 ? 1 : 0);
    }
    return 0;
}

} // namespace

void add_commands() {
    tn_cmd_add("ALARM", alarm_command, "<alarm> <state> simulate an alarm input\r\n");
}

} // namespace detectors

using namespace detectors;

// Only notes the mode. The defaults are derived from it once, in detectors_settings_init, so this
// has to be called before that to have an effect on them.
void detectors_set_mode(detector_mode mode) {
    settings.mode = mode;
}

// The defaults are written before the variables are registered, so that registering finds them in
// place and values set later replace them.
void detectors_settings_init() {
    cmd_calls.find_silent_contact = detectors_test;
    settings.address[0] = SOURCE_OWN;
    choose_defaults();
    constexpr int list = SV_UNSIGNED | SV_INDEXED;
    constexpr int shown = SV_UNSIGNED | SV_READ_ONLY | SV_NO_STORE;
    // Requests act when they are set and aren't stored, so they don't act again at the next start.
    constexpr int request = SV_UNSIGNED | SV_NO_STORE;
    // A row gives name, flags, address, size of an element, count of elements, handler for changes
    // and help. Size and count have to fit the variable behind the address.
    const sv_definition table[] = {
        {"advanced_alarms", shown, &is_advanced, 4, 1, nullptr,
         "1: the defaults are those of BS8418, which omit detectors that are stuck or call often. "
         "What is stored counts more"},
        {"alm_address", SV_UNSIGNED | SV_INDEXED_WHOLE, settings.address.data(), 4, most, configure,
         "The first one says where the detectors are. 0: nowhere, 1: the unit's own contacts, 4 to "
         "6: a bank of the panel, 13: as gen_ip_module says, 15: virtual ones, above: that board "
         "of "
         "the bus"},
        {"alm_active", shown | SV_INDEXED_WHOLE, &settings.active, 4, 2, nullptr,
         "Mask of the detectors in alarm"},
        {"alm_contacts", shown, &settings.contacts, 4, 1, nullptr, "How many contacts there are"},
        {"alm_enable", SV_UNSIGNED, &settings.enabled, 4, 1, configure,
         "Mask of the detectors that may alarm"},
        {"alm_eol", shown, &settings.can_be_supervised, 4, 1, nullptr,
         "Mask of the inputs that can notice a cut or shorted line"},
        {"alm_omit_detector", request, &omit, 4, 1,
         [](const sv_change &) {
             // Added to what is there: masks 1 and 4 set in quick succession leave 5, where an
             // assignment would lose the first.
             omit_request |= omit;
             ask(REQUEST_OMIT);
         },
         "Omits the detectors of the mask until they are restored"},
        {"alm_restore_detector", request, &restore, 4, 1,
         [](const sv_change &) {
             restore_request |= restore;
             ask(REQUEST_OMIT);
         },
         "Restores the detectors of the mask"},
        {"alm_omit_reset", SV_FUNCTION | SV_NO_STORE, sv_function(restore_all), 0, 1, nullptr,
         "Restores all detectors"},
        {"alm_omit_string", SV_F_STRING | SV_READ_ONLY | SV_NO_STORE, sv_function(omit_states), 128,
         1, nullptr,
         "Each detector's state. 0: it counts; omitted 1: as set up, 2: it is stuck, 3: it calls "
         "too "
         "often, 4: by hand"},
        {"alm_rec_duration", list, settings.duration.data(), 4, most, nullptr,
         "Seconds for which each detector stays in alarm after its contact has opened"},
        {"alm_repeat_limit", list, settings.repeat_limit.data(), 4, most, nullptr,
         "Alarms within an hour after which each detector is omitted; 0: never"},
        {"alm_sense", SV_UNSIGNED | SV_INDEXED_WHOLE, &settings.sense, 4, 2, configure,
         "Mask of the detectors that alarm when their contact opens"},
        {"alm_stuck_time", list, settings.stuck_time.data(), 4, most, nullptr,
         "Seconds in alarm after which each detector is omitted; 0: never"},
        {"alm_tamper", shown, &settings.tampered, 4, 1, nullptr,
         "Mask of the detectors whose line was cut or shorted"},
        {"alm_test", request, &alarm_test, 4, 1, test_alarm,
         "Raises the alarm of this detector for a moment, as if its contact had closed"},
        {"alm_type", SV_UNSIGNED, &settings.supervised, 4, 1, configure,
         "Mask of the inputs whose lines are watched for cuts and shorts"},
        {"detector_state", shown, &settings.closed, 4, 1, nullptr,
         "Mask of the detectors whose contact is in the alarm condition"},
        {"gen_ip_module", SV_SIGNED | SV_INDEXED, settings.generic_device.data(), 4, most,
         configure, "With alm_address[0]=13: the device of each detector"},
        {"gen_ip_contact", SV_SIGNED | SV_INDEXED, settings.generic_contact.data(), 4, most,
         configure, "Its contact there, from 0"},
        {"gen_ip_sense", SV_SIGNED, &settings.generic_sense, 4, 1, configure,
         "With alm_address[0]=13: mask of the detectors that alarm when their contact opens"},
        {"vcam_module_sense", SV_SIGNED | SV_INDEXED | SV_NO_STORE, camera_alarms.data(), 4, most,
         nullptr, "Latest alarm word of each IP camera"},
        {"vcam_module_changed", SV_SIGNED | SV_INDEXED | SV_NO_STORE, camera_changes.data(), 4,
         most, nullptr, "Which of its bits changed then"},
    };
    sv_register(SV_SYSTEM, table);
    vidfncs_set_comment_writer(COMMENT_DETECTORS, write_detectors);
}

void alarms_ip_stream_alarm_status_changed(int camera, std::uint32_t alarms) {
    if (camera < 1 || camera > most) return;
    const auto index = static_cast<std::size_t>(camera - 1);
    const auto now = static_cast<std::int32_t>(alarms);
    // Storing and fetching are one step, so that two reports at once for a camera each compare
    // with the word they replaced.
    const std::int32_t before = camera_alarms[index].exchange(now);
    if (before == now) return;
    // From 5 to 6 bits 0 and 1 differ, which gives 3. A report without a change has returned above
    // and leaves the former difference visible.
    camera_changes[index] = before ^ now;
    log_printf(LOG_DEBUG, "IMG_STREAMS: alarms_ip_stream_alarm_status_changed cam(%d)(%02X)\n",
               camera, alarms);
}
