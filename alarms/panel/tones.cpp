// Which tone the panel sounds.
#include "alarms/panel/panel.h"
#include "runtime/sync/guarded.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <vector>

namespace {

struct sounding {
    const void *who; // null: whoever leaves or enters
    panel_tone tone;
};
struct tone_list {
    std::vector<sounding> all; // the newest last
    // An alarm that began before this tick no longer gets a tone.
    std::uint64_t silenced = 0;

    panel_tone newest() const { return all.empty() ? TONE_NONE : all.back().tone; }
    auto passage() const { return std::ranges::find(all, nullptr, &sounding::who); }
    void end(const void *who) {
        std::erase_if(all, [who](const sounding &each) { return each.who == who; });
    }
};
// Locked until the panel has the order, or an older one might come last.
os_guarded<tone_list> &tones() {
    static os_guarded<tone_list> one("panel_tones");
    return one;
}

void sound(panel_tone tone) {
    constexpr int loud = 2;
    comms_drive_output(PANEL_AUDIO, tone, tone != TONE_NONE ? loud : 0);
}

} // namespace

void panel_passage_tone(panel_tone tone, bool is_unset) {
    const auto list = tones().lock();
    list->end(nullptr);
    if (is_unset) {
        list->all.clear();
        list->silenced = timer_get_ticks64();
    }
    if (tone != TONE_NONE) list->all.push_back({nullptr, tone});
    sound(list->newest());
}

void panel_alarm_begins(const void *alarm, std::uint64_t begin, bool is_entry_route) {
    const auto list = tones().lock();
    if (begin < list->silenced) return;
    // An alarm on the entry route goes beneath the passage's tone: [passage] becomes [alarm,
    // passage], so the passage sounds on and the alarm is heard once it ends. With nobody passing,
    // passage() is the end of the list and the alarm sounds at once.
    const auto place = is_entry_route ? list->passage() : list->all.end();
    // Compared before the insertion, which makes both iterators invalid.
    const bool is_newest = place == list->all.end();
    list->all.insert(place, {alarm, TONE_ALARM});
    if (is_newest) sound(TONE_ALARM);
}

void panel_alarm_ends(const void *alarm) {
    const auto list = tones().lock();
    // With just two alarms in the list, the end of one leaves TONE_ALARM the newest, and the panel
    // isn't told again.
    const panel_tone before = list->newest();
    list->end(alarm);
    if (list->newest() != before) sound(list->newest());
}
