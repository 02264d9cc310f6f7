// How the cameras' pictures look. A change reaches the camera from a thread of this module, since
// its chip is slow and whoever sets a variable must not wait.
#include "board/systemstate/systemstate.h"
#include "cameras/frontend/frontend.h"
#include "cameras/vidfncs/internal.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <vector>

namespace {

struct setting {
    const char *name;
    void (*apply)(int camera, int value);
    const char *help;
    std::int32_t initially = 0;

    std::array<sv_int, most_cameras> values{};
    std::atomic<mask64> changed{0}; // cameras that haven't been told yet
};
std::array<setting, 7> settings = {{
    {"cam_contrast", dmsd_set_contrast, "Contrast of each camera's picture, -8 to 8"},
    {"cam_colour", dmsd_set_colour, "Colour of each camera's picture, -8 to 8"},
    {"cam_flip", dmsd_set_flip, "1: the camera's picture is turned upside down"},
    {"cam_mirror", dmsd_set_mirror, "1: the camera's picture is mirrored"},
    {"cam_wb_mode", dmsd_set_white_balance, "Automatic white balance of each camera", 1},
    {"cam_auto_exp_mode", dmsd_set_ae_mode, "Automatic exposure of each camera", 1},
    {"cam_auto_exp_target", dmsd_set_ae_target, "The brightness that it aims at", 45},
}};

sv_mask comb_filters;       // "comb_filter"
sv_word colour_killer{120}; // "tw9910_ckiller"
std::atomic<void (*)(int)> set_colour_killer{nullptr};
std::atomic<bool> inputs_changed{false};

os_event_flags something_changed;

void tell_worker() {
    os_event_flag_set(&something_changed, 1, OS_EVENT_OR);
}

void note_change(const sv_change &change) {
    for (setting &each : settings)
        if (change.data == each.values.data())
            each.changed |= mask64{1} << static_cast<unsigned>(change.index);
    tell_worker();
}

void note_input_change(const sv_change &) {
    vidfncs::apply_to_inputs();
}

void apply(setting &changed) {
    const mask64 cameras = changed.changed.exchange(0);
    for (int camera = 1; camera <= sys_camera_count(); ++camera)
        if (mask64_test_bit(cameras, static_cast<unsigned>(camera - 1)))
            changed.apply(camera, changed.values.at(static_cast<std::size_t>(camera - 1)));
}

void set_inputs() {
    log_printf(LOG_DEBUG, "VIDFNCS: setting camera comb filters to 0x%08X%08X\n",
               comb_filters.words[1].load(), comb_filters.words[0].load());
    for (int camera = 1; camera <= vidfncs::count_inputs(); ++camera) {
        const bool combed = mask64_test_bit(comb_filters.get(), static_cast<unsigned>(camera - 1));
        dmsd_set_comb_filter(camera, 1, combed ? 1 : 0);
        dmsd_set_cam_local(camera, vidfncs_camera_mode(camera) == CAMERA_ALTERNATE_INPUT ? 1 : 0);
    }
    const auto set_killer = set_colour_killer.load();
    if (set_killer != nullptr) set_killer(static_cast<int>(colour_killer.load()));
}

void worker(std::intptr_t, void *) {
    while (system_up_state() != SYSTEM_STOPPING) {
        OS_EVENT_FLAG_WAIT(&something_changed, 1, OS_EVENT_ANY | OS_EVENT_CONSUME, nullptr);
        for (setting &each : settings) apply(each);
        if (inputs_changed.exchange(false)) set_inputs();
    }
}

} // namespace

void vidfncs_set_colour_killer(void (*apply)(int level)) {
    set_colour_killer = apply;
    vidfncs::apply_to_inputs();
}

namespace vidfncs {

void apply_to_inputs() {
    inputs_changed = true;
    tell_worker();
}

void create_picture_settings() {
    OS_EVENT_FLAG_CREATE(&something_changed, "VIDFNCS");
    create_task("VIDFNCS", worker, 0, nullptr, 8192, 10);

    std::vector<sv_definition> table;
    for (setting &each : settings) {
        std::ranges::fill(each.values, each.initially);
        table.push_back({each.name, SV_SIGNED | SV_INDEXED, each.values.data(), 4,
                         std::max(sys_camera_count(), 1), note_change, each.help});
    }
    table.push_back({"comb_filter", SV_UNSIGNED | SV_INDEXED_WHOLE, &comb_filters, 4, 2,
                     note_input_change,
                     "Mask of the cameras whose colours are separated by a comb filter"});
    table.push_back({"tw9910_ckiller", SV_UNSIGNED, &colour_killer, 4, 1, note_input_change,
                     "Colour signal below which a picture becomes black and white, 0 to 255"});
    sv_register(SV_SYSTEM, table);
}

} // namespace vidfncs
