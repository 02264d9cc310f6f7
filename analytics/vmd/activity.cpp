// Activity: how the grid is set up, and what pictures tell of it.
#include "analytics/vmd/internal.h"

#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "store/profiles/profiles.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <mutex>

namespace vmd {

namespace {

// Edges that stand still seem to move a little, since pictures are made of one field or of both.
constexpr std::uint32_t usual_sensitivity = 3;

constexpr std::uint32_t most_sensitivity = 4;

// The first holds what was written last, the second the last level in range; activity_config reads
// only the second.
std::array<sv_word, vmd_most_cameras> sensitivities, accepted;
std::array<sv_int, vmd_most_cameras> actions{};
// The camera's number, then its rows.
using mask_setting = std::array<std::atomic<std::uint16_t>, 17>;
std::array<mask_setting, vmd_most_cameras> masks;

// When each cell moved last, since each picture of a camera tells of it, whoever the picture is
// for.
struct seen_cells {
    // Set by the first results, even inhibited ones; until then write_activity writes nothing for
    // the camera.
    bool is_watched = false;
    std::array<std::uint64_t, 256> last{};
};
std::mutex seen_lock; // guards these
std::array<seen_cells, vmd_most_cameras> seen;

// A recorded picture tells what has happened since the one before.
std::uint64_t told_for_ms(int camera) {
    constexpr std::uint32_t least = 1000;
    constexpr std::uint32_t most = 60'000;
    // An interval of 200 ms counts as 1000, one of 120000 as 60000.
    return std::clamp(profile_record_interval(camera), least, most);
}

// There are no further levels: another number leaves the one before.
void sensitivity_changed(const sv_change &change) {
    const auto index = static_cast<std::size_t>(change.index);
    // The new value is already stored by now, so a bad one is replaced by the accepted level:
    // after a 3, a 7 is refused and 3 stands again.
    const std::uint32_t wanted = sensitivities.at(index);
    if (wanted > most_sensitivity) {
        sensitivities.at(index) = accepted.at(index).load();
        return sv_refuse();
    }
    accepted.at(index) = wanted;
    look_again();
}

} // namespace

void create_activity_settings(int cameras) {
    // Static, since the definitions below point into these strings, which therefore stay valid
    // after this returns.
    static std::array<std::string, vmd_most_cameras> names;
    for (sv_word &each : sensitivities) each = usual_sensitivity;
    for (sv_word &each : accepted) each = usual_sensitivity;
    const auto changed = [](const sv_change &) { look_again(); };
    const sv_definition table[] = {
        {"act_actions", SV_SIGNED | SV_INDEXED, &actions, 4, cameras, changed,
         "1: activity raises the camera's alarm, as its zones do"},
        {"act_sensitivity", SV_UNSIGNED | SV_INDEXED, &sensitivities, 4, cameras,
         sensitivity_changed,
         "How soon something counts as activity before each camera: 0 to 4, whose cells stay quiet "
         "longest"},
    };
    sv_register(SV_SYSTEM, table);
    for (int camera = 1; camera <= cameras; ++camera) {
        const auto index = static_cast<std::size_t>(camera - 1);
        mask_setting &mask = masks.at(index);
        // All cells count at first. The first element is then overwritten with the camera's
        // number, so row r of the grid is element r + 1, which is how activity_config reads it.
        for (auto &row : mask) row = 0xffff;
        mask[0] = static_cast<std::uint16_t>(camera);
        names.at(index) = str_printf("act_mask%d", camera);
        const sv_definition own[] = {
            {names.at(index).c_str(), SV_USHORT | SV_INDEXED_WHOLE, &mask, 2, 17, changed,
             "Where activity raises alarms: the camera's number, then 16 rows of 16 cells, the "
             "left one in "
             "the highest bit"},
        };
        sv_register(SV_SYSTEM, own);
    }
}

vmd_activity_config activity_config(int camera) {
    const auto index = static_cast<std::size_t>(camera - 1);
    vmd_activity_config config;
    config.sensitivity = accepted.at(index);
    for (std::size_t row = 0; row < config.mask.size(); ++row)
        config.mask.at(row) = masks.at(index).at(row + 1);
    return config;
}

bool activity_is_alarm(int camera) {
    return actions.at(static_cast<std::size_t>(camera - 1)) != 0;
}

// Results only stamp the cells that moved with the present time; write_activity later picks those
// recent enough for the recording interval.
void take_activity(int camera, const vmd_activity_results &results, bool is_inhibited) {
    const auto index = static_cast<std::size_t>(camera - 1);
    const std::uint64_t now = timer_get_ticks64();
    {
        const std::lock_guard hold(seen_lock);
        seen_cells &own = seen.at(index);
        own.is_watched = true;
        // The camera is marked as watched before this, so its mask can still be written while it
        // turns; only new movement and the alarm are left out.
        if (is_inhibited) return;
        // The left cell of a row is its highest bit: cell 18 is in row 1, at 0x8000 >> 2 = 0x2000.
        for (std::size_t cell = 0; cell < own.last.size(); ++cell)
            if ((results.active.at(cell / 16) & 0x8000 >> cell % 16) != 0) own.last.at(cell) = now;
    }
    // The lock is given up before trigger, which takes one of its own. Zone 0 marks the finding as
    // activity.
    if (results.alarm != 0 && activity_is_alarm(camera)) trigger({camera, VMD_MOTION, 0, ""});
}

void write_activity(int camera, std::string &text, std::uint32_t *) {
    if (camera < 1 || camera > vmd_most_cameras) return;
    const std::uint64_t now = timer_get_ticks64();
    // Soon after the start this stops at 0 instead of wrapping. A cell that never moved keeps 0,
    // which is never above it.
    const std::uint64_t since = now - std::min(now, told_for_ms(camera));
    vmd_cells rows{};
    {
        const std::lock_guard hold(seen_lock);
        const seen_cells &own = seen.at(static_cast<std::size_t>(camera - 1));
        if (!own.is_watched) return;
        for (std::size_t cell = 0; cell < own.last.size(); ++cell)
            if (own.last.at(cell) > since) rows.at(cell / 16) |= 0x8000 >> cell % 16;
    }
    text += "Actmask:";
    for (const std::uint16_t row : rows) text += str_printf("0x%04X,", row);
    // The comma after the last row becomes the end of the line.
    text.back() = '\n';
}

} // namespace vmd
