// What is recorded: for each schedule a profile for normal times and one for events.
#include "store/profiles/internal.h"
#include "store/profiles/settings.h"

#include "cameras/resolution/resolution.h"
#include "runtime/logger/logger.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <atomic>

namespace profiles {

namespace {

// Indexes into the storage that register_profile fills by position: the order has to be that of
// the table in create_record_settings. SETTINGS is their count.
enum setting { BIT_RATE, COMP, GOP_RATIO, MS, QUALITY, RES, TARGET, SETTINGS };
constexpr int states = 2;    // normal, event
constexpr int schedules = 3; // as profile_schedule

// By schedule, state, setting and camera, in this order.
std::array<std::array<std::array<camera_values, SETTINGS>, states>, schedules> global;
std::array<sv_mask, schedules> recorded;
// Cameras that other code has taken out of a schedule. Kept apart from the masks in "recorded", so
// that the user's setting isn't changed by it.
std::array<std::atomic<mask64>, schedules> left_out;
sv_int one_for_all{0};
sv_int all_gov_lengths{25};

std::atomic<int> schedule{PROFILE_UNSET};
std::atomic<mask64> in_event{0};

constexpr const char *state_names[] = {"normal", "event"};
constexpr const char *schedule_names[] = {"unset", "set", "over"};

// Normal and unset give "global_normal_unset_", to which a suffix like "ms" is added.
// register_profile chooses the group of settings by the beginning "global".
std::string group_name(std::size_t state, std::size_t when) {
    return std::string("global_") + state_names[state] + "_" + schedule_names[when] + "_";
}

// Overwrites the value of every camera in all six groups, whatever was set there singly, and
// announces each group's change. A single value can be set differently again afterwards.
void set_gov_lengths(const sv_change &) {
    log_printf(LOG_DEBUG, "REC_PROF: set all GOP ratios to %d\n", all_gov_lengths.load());
    for (std::size_t when = 0; when < schedules; ++when)
        for (std::size_t state = 0; state < states; ++state) {
            for (sv_int &each : global[when][state][GOP_RATIO]) each = all_gov_lengths.load();
            sv_post_change((group_name(state, when) + "gop_ratio").c_str());
        }
}

int usual_size() {
    // Looked up at the first call only, so "rec_size" has to exist by then; otherwise 20000 bytes
    // hold from there on.
    static const sysvar_entry *const size = find_sysvar("rec_size");
    return size != nullptr ? static_cast<int>(*static_cast<const sv_word *>(size->value)) : 20000;
}

// Hundredths of pictures a second that all cameras together should be recorded with.
std::int32_t desired_rate() {
    std::int32_t sum = 0;
    for (int camera = 0; camera < std::min(hw_config.cameras, profile_cameras); ++camera) {
        const int interval = current_record_profile(camera).interval();
        // Slow paces keep their fractions: 1500 ms adds 100000 / 1500 = 66. Others are rounded to
        // whole pictures first: 450 ms gives 1225 / 450 = 2 and adds 200. Without an interval
        // nothing is added.
        if (interval > 1000)
            sum += 100'000 / interval;
        else if (interval > 0)
            sum += (interval / 2 + 1000) / interval * 100;
    }
    return sum;
}

} // namespace

// Takes the values of the present schedule and lets the channel profile change them last. The
// camera counts from 0; a state other than 0 or 1 throws.
collection_profile record_profile(int camera, int state) {
    const auto &set =
        global.at(static_cast<std::size_t>(schedule.load())).at(static_cast<std::size_t>(state));
    // Only the settings come from the first camera then. The channel profile below still goes by
    // the camera's own number.
    const int whose = one_for_all != 0 ? 0 : camera;
    // Recordings have one pace, whatever the compression, so it serves for both intervals.
    const int interval = value_of(set[MS], whose);
    const int size = value_of(set[TARGET], whose);
    collection_profile profile = {.bit_rate = value_of(set[BIT_RATE], whose),
                                  .quality = value_of(set[QUALITY], whose),
                                  .mpeg_interval = interval,
                                  .gov_length = value_of(set[GOP_RATIO], whose),
                                  .jpeg_size = size > 0 ? size : usual_size(),
                                  .jpeg_interval = interval,
                                  .resolution = value_of(set[RES], whose),
                                  .compression = value_of(set[COMP], whose)};
    apply_channel_profile(camera, state, schedule == PROFILE_OVERRIDE, profile);
    return profile;
}

collection_profile current_record_profile(int camera) {
    return record_profile(camera, profile_is_event(camera + 1) ? 1 : 0);
}

void create_record_settings() {
    // Less than a second may be missing after a power cut. More often would cost viewers: four
    // cameras at one decoder take turns, and each turn takes 80 ms.
    constexpr int intervals[states] = {450, 100};
    // Six groups of seven settings. The defaults differ only in the interval, which is shorter for
    // events; the schedules begin alike.
    for (std::size_t when = 0; when < schedules; ++when)
        for (std::size_t state = 0; state < states; ++state) {
            const profile_setting settings[] = {
                {"bitrate", 500'000, "Bits a second of each camera's recorded stream"},
                {"comp", PROFILE_JPEG,
                 "0: JPEG, 1: MPEG-4, 3: MPEG-4 in groups of pictures, 4: H.264"},
                {"gop_ratio", all_gov_lengths, "Pictures from one key picture to the next"},
                {"ms", intervals[state],
                 "Milliseconds from one picture to the next; 0: no pictures"},
                {"quality", 0, "0: whatever meets the size or the bit rate"},
                {"res", RES_4CIF, "Resolution code"},
                {"target", 0, "Bytes of a JPEG picture; 0: as \"rec_size\" says"},
            };
            register_profile(group_name(state, when), settings, global[when][state]);
        }
    // Until a mask is set, no camera is excluded in any schedule.
    for (sv_mask &each : recorded) each.set(~std::uint64_t{0});
    // Two words of 4 bytes make up one 64-bit mask.
    constexpr int mask = SV_UNSIGNED | SV_INDEXED_WHOLE;
    const sv_definition table[] = {
        {"global_universal_switch", SV_SIGNED, &one_for_all, 4, 1, nullptr,
         "1: all cameras are recorded as the first one is"},
        {"global_prof_gop_ratio", SV_SIGNED | SV_SETS_OTHERS, &all_gov_lengths, 4, 1,
         set_gov_lengths, "Sets the pictures from one key picture to the next of all recordings"},
        {"rec_prof_unset_rec_mask", mask, &recorded[PROFILE_UNSET], 4, 2, nullptr,
         "Mask of the cameras that are recorded while the unit is unset"},
        {"rec_prof_set_rec_mask", mask, &recorded[PROFILE_SET], 4, 2, nullptr,
         "The same for a unit that is set"},
        {"rec_prof_override_rec_mask", mask, &recorded[PROFILE_OVERRIDE], 4, 2, nullptr,
         "The same in override"},
        {"rec_prof_desired_system_pps", SV_F_SINT | SV_NO_STORE | SV_READ_ONLY,
         sv_function(desired_rate), 4, 1, nullptr,
         "Pictures a second that should be recorded, in hundredths"},
    };
    sv_register(create_sysvar_group("recprof"), table);
}

} // namespace profiles

using namespace profiles;

void profile_select_schedule(int selected) {
    // The schedule is an index into several arrays whose at() would throw, so a wrong number must
    // not get into it.
    if (selected < 0 || selected >= schedules) {
        log_printf(LOG_DEBUG,
                   "GLOBAL_PROFS: Error - current schedule %d is out of range, resetting to UNSET "
                   "Schedule. \n",
                   selected);
        selected = PROFILE_UNSET;
    }
    schedule = selected;
}

int profile_present_schedule() {
    return schedule;
}

// A camera needs all three: an interval in its present profile, a codec, and its bit among the
// live cameras. An interval of 0 for events therefore takes it out while its event lasts.
mask64 profile_recordable_cameras() {
    mask64 cameras = 0;
    for (int camera = 1; camera <= std::min(hw_config.cameras, profile_cameras); ++camera)
        if (profile_record_interval(camera) > 0 && imgrequest_default_codec_for_camera(camera) >= 0)
            mask64_set_bit(cameras, static_cast<unsigned>(camera - 1));
    return cameras & safe_config.live_cameras.get();
}

mask64 profile_recorded_cameras() {
    const auto present = static_cast<std::size_t>(schedule.load());
    // With mask 15, camera 2 left out (bit value 2) and cameras 1 to 3 recordable (7), 15 & ~2 & 7
    // = 5 remains: cameras 1 and 3.
    return recorded.at(present).get() & ~left_out.at(present) & profile_recordable_cameras();
}

void profile_leave_out(int when, mask64 cameras) {
    // Replaces what was left out of that schedule before; a mask of 0 gives all of them back.
    left_out.at(static_cast<std::size_t>(when)) = cameras;
}

std::uint32_t profile_record_interval(int camera) {
    if (camera < 1 || camera > std::min(hw_config.cameras, profile_cameras)) return 0;
    // A negative interval becomes 0 first, since without a sign it would turn into a huge pause.
    return static_cast<std::uint32_t>(std::max(current_record_profile(camera - 1).interval(), 0));
}

int profile_record_requester(int camera) {
    // The range check keeps at() from throwing. A number within it that has no collector gives -1,
    // too.
    return camera >= 1 && camera <= profile_cameras ? record_requester(camera - 1) : -1;
}

void profile_set_event(int camera, bool on) {
    // Without this check camera 0 would shift by a huge count, which is undefined.
    if (camera < 1 || camera > profile_cameras) return;
    const mask64 bit = mask64{1} << static_cast<unsigned>(camera - 1);
    // Each change of the atomic mask is one step, so events of other cameras that are set at the
    // same time aren't lost.
    if (on)
        in_event |= bit;
    else
        in_event &= ~bit;
}

bool profile_is_event(int camera) {
    return camera > 0 && mask64_test_bit(in_event, static_cast<unsigned>(camera - 1));
}
