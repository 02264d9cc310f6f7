/*
 * Registers the variables that steer text capture and ties them to the members of the shared
 * settings object, so that a value set by name is the one that the capturing code reads.
 */
#include "alarms/text/internal.h"

using namespace text_capture;

static constexpr int numbers = SV_UNSIGNED | SV_INDEXED;

void text_vars_create() {
    // Both arrays have one string per keyword. Index i of ti_keywords, ti_keyvals, ti_operands and
    // ti_links belongs to the same keyword, so their lengths have to stay equal.
    const auto texts = [](const char *name, int size, const char *help) {
        return sv_create_string_array(SV_TEXT, name, keywords, size, SV_STRING | SV_INDEXED,
                                      nullptr, nullptr, help);
    };
    // Has to outlive this call, since the variable is registered with its address.
    static std::array<char, 123> archive_exception{};
    settings.values = texts("ti_keyvals", 17, "Number that has to follow each keyword");
    settings.keywords = texts("ti_keywords", 21, "Words in captured text that raise an alarm");
    // The numbers are 4 bytes each and lie in the settings object itself. With 32 text inputs
    // ti_status has 64 entries: the first 32 are times, the other 32 are counts, and neither half
    // is stored.
    const sv_definition table[] = {
        {"ti_alarm_trigger", numbers, settings.triggers.data(), 4, text_channels, nullptr,
         "Which lines of each text input raise its zone input (33 to 64): 0 none, 1 those with a "
         "keyword, 2 all"},
        {"ti_pulse_ext", numbers, settings.pulses.data(), 4, text_channels, nullptr,
         "Seconds for which the zone input stays raised"},
        {"ti_actions", numbers, settings.actions.data(), 4, text_channels, nullptr,
         "1: such a line is an event, too"},
        {"ti_operands", numbers, settings.comparisons.data(), 4, keywords, nullptr,
         "How the number behind a keyword compares with ti_keyvals: 0 any, 1 equal, 2 not equal, "
         "3 less, 4 greater, 5 at most, 6 at least"},
        {"ti_links", numbers, settings.links.data(), 4, keywords, nullptr,
         "Zone input that a keyword raises in place of the line's own, 1 to 32 standing for 33 to "
         "64"},
        {"ti_status", numbers | SV_NO_STORE | SV_READ_ONLY, settings.status.data(), 4,
         2 * text_channels, nullptr,
         "When the last line came from each text input, then how many came"},
        {"ti_do_aux_text", SV_UNSIGNED | SV_NOT_BUILT, &settings.takes_aux_text, 4, 1, nullptr,
         "1: vehicle and position data is captured, too"},
        {"ti_arch_excep", SV_STRING | SV_NOT_BUILT, archive_exception.data(),
         static_cast<int>(archive_exception.size()), 1, nullptr,
         "Text that keeps recordings from being archived"},
    };
    sv_register(SV_TEXT, table);
}
