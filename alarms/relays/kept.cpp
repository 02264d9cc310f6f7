// The file of outputs elsewhere that are kept on. It is written beside the orders: no siren waits
// for a slow card.
#include "alarms/relays/internal.h"

#include "alarms/reporting/reporting.h"
#include "drives/setup/setup.h"
#include "fs/tree/tree.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/forms/forms.h"

#include <cstdlib>
#include <set>
#include <utility>

namespace relays {

namespace {

constexpr const char *file = "relays.dat";

struct kept_outputs {
    std::set<std::pair<std::string, int>> all; // device in lower case, output from 0
    bool is_changed = false;
};
// Taken while the drives are locked.
os_guarded<kept_outputs> &kept() {
    static os_guarded<kept_outputs> one("relay_kept");
    return one;
}
os_sem changes;

// A line "OUTPUT DEVICE" for each.
void load() {
    const std::string name = alarm_memory_path(file);
    const char *const path = name.c_str();
    std::optional<std::string> text;
    for (bool is_told = false; !(text = fs_read_text(path)) && !fs_is_missing(path);) {
        if (!std::exchange(is_told, true))
            log_printf(LOG_ERROR,
                       "RELAYS: %s can't be read, so it isn't replaced: a power cut may "
                       "leave relays elsewhere on\n",
                       path);
        OS_SLEEP(10 * os_ticks_per_second());
    }
    for (const std::string &line : str_split(text.value_or(""), '\n')) {
        const std::size_t space = line.find(' ');
        if (space == line.npos) continue;
        const std::string device = line.substr(space + 1);
        const int output = std::atoi(line.c_str());
        kept().lock()->all.emplace(device, output);
        release_after_start(device, output);
    }
}

bool save() {
    if (!sv_owns_drive()) return false; // another unit's drive names what that one keeps on
    std::string text;
    {
        const auto now = kept().lock();
        if (!std::exchange(now->is_changed, false)) return true;
        for (const auto &[device, output] : now->all)
            text += std::to_string(output) + " " + device + "\n";
    }
    if (fs_store_text(alarm_memory_path(file), text) == 0) return true;
    kept().lock()->is_changed = true;
    return false;
}

void run(std::intptr_t, void *) {
    load();
    for (;;) {
        os_sem_timedwait(&changes, save() ? -1 : 10 * os_ticks_per_second());
        while (os_sem_trywait(&changes) == 0) continue;
    }
}

} // namespace

void note_kept(const std::string &device, int output, bool is_kept) {
    const std::pair place{str_lower_copy(device), output};
    {
        const auto now = kept().lock();
        if ((is_kept ? now->all.insert(place).second : now->all.erase(place) != 0) == false) return;
        now->is_changed = true;
    }
    os_sem_post(&changes);
}

void start_keeping() {
    OS_SEM_CREATE(&changes, "relay_kept", 0);
    // Another one was there when they changed.
    drv_on_application_drive([] {
        kept().lock()->is_changed = true;
        os_sem_post(&changes);
    });
    if (create_task("NR_KEPT", run, 0, nullptr, 0x4000, 10) == nullptr)
        log_printf(LOG_ERROR, "RELAYS: no task, a power cut leaves relays elsewhere on\n");
}

} // namespace relays
