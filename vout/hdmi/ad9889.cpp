// The AD9889 transmitter. It reads a monitor's EDID by itself, and forgets its set-up when the
// monitor goes.
//
// Nothing on the unit asks for enciphered pictures, so the chip's copy protection stays off.
#include "runtime/logger/logger.h"
#include "vout/hdmi/hdmi.h"
#include "vout/hdmi/internal.h"

#include <algorithm>
#include <atomic>

namespace {

using namespace hdmi;

constexpr const char *name = "HDMI_DRV_AD9889";
constexpr edid_rules rules = {name, "\n", false, 5};

void report_error(int code) {
    log_printf(LOG_DEBUG, "%s: Error %d (0x%X)\n", name, code, static_cast<unsigned>(code));
}

// Of the event task, and of initialise before it runs.
struct {
    bool edid_valid = false;
    int segment = 0;
    hdmi_sink_caps caps;
    int set_up_word = -1; // register 17 after the last set-up
} monitor;

std::atomic<bool> initialised{false};
std::atomic<bool> failed{false};

constexpr field_value signal_off[] = {
    {0xa1, 0x20, 1}, {0xa1, 0x10, 1}, {0xa1, 0x08, 1}, {0x45, 0x40, 1}, {0x45, 0x80, 0},
};
constexpr field_value signal_on[] = {
    {0xa1, 0x20, 0}, {0xa1, 0x10, 0}, {0xa1, 0x08, 0}, {0x45, 0x40, 0}, {0x45, 0x80, 1},
};
constexpr field_value protection_off[] = {{0xaf, 0x80, 0}, {0xaf, 0x10, 0}};

// ---------------------------------------------------------------- the output

// From YCbCr, as the video port sends it.
constexpr std::array<std::uint8_t, 24> unchanged = {
    0x08, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x08, 0x00, 0x00, 0x00,
    0x00, 0x00, 0x00, 0x00, 0x08, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,
};
constexpr std::array<std::uint8_t, 24> to_rgb = {
    0x06, 0x63, 0x04, 0xa8, 0x00, 0x00, 0x1c, 0x84, 0x1c, 0xc0, 0x04, 0xa8,
    0x1e, 0x6f, 0x02, 0x1e, 0x00, 0x00, 0x04, 0xa8, 0x08, 0x11, 0x1b, 0xad,
};

void set_up_video() {
    static constexpr field_value input_and_aspect[] = {
        {0x3b, 0x01, 1}, {0x17, 0x02, 1}, {0x46, 0x0c, 2}, {0x15, 0x0e, 1},
        {0x16, 0x30, 3}, {0x16, 0x0c, 3}, {0x16, 0x02, 0},
    };
    const bool is_hdmi = monitor.edid_valid && monitor.caps.is_hdmi;
    const bool takes_ycc = is_hdmi && (monitor.caps.ycc444 || monitor.caps.ycc422);
    write_field(0x16, 0xc0, !takes_ycc ? 0 : monitor.caps.ycc444 ? 1 : 2);
    write_field(0x45, 0x30, !takes_ycc ? 0 : monitor.caps.ycc444 ? 2 : 1);
    write_registers(0x18, takes_ycc ? unchanged : to_rgb);
    write_field(0x17, 0x18, takes_ycc ? 1 : 2);
    write_fields(input_and_aspect);
    write_field(0xaf, 0x02, is_hdmi ? 1 : 0);
    monitor.set_up_word = read_register(0x17);
}

void set_up_audio() {
    static constexpr field_value two_channels[] = {
        {0x0d, 0x1f, 16}, {0x50, 0xe0, 1}, {0x0c, 0x04, 1}, {0x0c, 0x08, 0},
        {0x0c, 0x10, 0},  {0x0c, 0x20, 0}, {0x51, 0x1f, 0},
    };
    const audio_rate &rate = chosen_audio_rate();
    select_i2s();
    write_audio_rate(rate.index);
    write_fields(two_channels);
    write_field(0x0a, 0x03, rate.clock_ratio);
    write_fields(signal_on);
}

void set_up_for_monitor() {
    static constexpr field_value presets[] = {
        {0xba, 0x10, 0},    {0x0c, 0x20, 0},    {0x0c, 0x10, 0},    {0x0c, 0x08, 0},
        {0x0c, 0x04, 0},    {0x41, 0x40, 0},    {0x0a, 0x60, 0},    {0x98, 0xff, 3},
        {0x9c, 0xff, 0x38}, {0xa2, 0xff, 0x87}, {0xa3, 0xff, 0x87}, {0xbb, 0xff, 0xff},
        {0xba, 0xe0, 3},    {0x47, 0xf0, 8},
    };
    write_fields(signal_off);
    write_fields(presets);
    log_printf(LOG_DEBUG, "%s:Zuzezu Presets Loaded\n", name);
    monitor.edid_valid = true;
    set_up_video();
    set_up_audio(); // the presets have switched the sound's lines off
}

// ---------------------------------------------------------------- the monitor

void process_edid() {
    log_printf(LOG_DEBUG, "%s:processing EDID...\n", name);
    const int next = read_edid(rules, monitor.segment, monitor.caps);
    log_printf(LOG_DEBUG, "%s:next segment is %d\n", name, std::max(next, 0));
    if (next <= 0) return set_up_for_monitor(); // whatever could be read
    monitor.segment = next;
    write_field(0xc4, 0xff, next);
}

// False when what the chip has read isn't the monitor's first segment: that comes with an event of
// its own.
bool plug_changed() {
    static constexpr field_value power_up[] = {
        {0xa1, 0x20, 1},
        {0xa1, 0x10, 1},
        {0xa1, 0x08, 1},
        {0x41, 0x40, 0},
    };
    monitor = {};
    const bool has_first_segment = read_register(0xc4) <= 0;
    if (!has_first_segment) write_field(0xc4, 0xff, 0);
    if (read_hotplug() == 0) return false;
    log_printf(LOG_DEBUG, "%s:POWER DOWN TMDS\n", name);
    write_fields(power_up);
    write_fields(protection_off);
    write_field(0x94, 0xff, 0x84);
    write_field(0x95, 0xc0, 3);
    return has_first_segment;
}

void handle_events() {
    constexpr int plug = 0x80, edid_ready = 0x04; // of register 96
    constexpr int wanted = 0xc4;
    constexpr int controller_failed = 0x80, keys_ready = 0x40; // of register 97
    constexpr int failed_for_good = 2;
    // A chip that never clears its events must not keep the task for itself.
    constexpr int most_rounds = 100;
    for (int round = 0; round < most_rounds; ++round) {
        const int events = std::max(read_register(0x96), 0) & wanted;
        const int above = std::max(read_register(0x97), 0) & (controller_failed | keys_ready);
        if (events == 0 && above == 0) break;
        write_field(0x96, 0xff, events);
        write_field(0x97, 0xff, above);
        if ((above & controller_failed) != 0) {
            const int error = read_field(0xc8, 0xf0);
            if (error == 4) write_field(0xc9, 0x0f, 0xf); // tries to read the EDID that often
            if (error != failed_for_good || read_field(0xc6, 0x04) != 0) report_error(error);
        }
        const bool is_current = (events & plug) == 0 || plug_changed();
        if ((events & edid_ready) != 0 && is_current && !monitor.edid_valid && read_hotplug() != 0)
            process_edid();
        if ((above & keys_ready) != 0)
            log_printf(LOG_DEBUG, "%s:Error: BKSV Interrupt with no Request\n", name);
    }
}

void keep_set_up() {
    const bool is_off = read_field(0x41, 0x40) != 0;
    if (!is_off && read_register(0x17) == monitor.set_up_word) return;
    write_field(0x41, 0x40, 0);
    set_up_video();
}

event_task task({
    .name = name,
    .low_level = false,
    .woken =
        [](bool) {
            keep_set_up();
            // The pin tells only that events begin: those that were there before it was heard count
            // as well.
            handle_events();
            return true;
        },
});

// ---------------------------------------------------------------- the driver's operations

// A monitor that is there needs a moment to say what it is; one that isn't tells by an interrupt.
void wait_for_edid() {
    constexpr int most_looks = 3;
    for (int look = 0; read_hotplug() != 0 && look < most_looks; ++look) {
        if (read_field(0xc5, 0x10) != 0) return process_edid();
        log_printf(LOG_DEBUG, "%s: waiting for EDID ready\n", name);
        OS_SLEEP(os_ticks_per_second());
    }
}

void start() {
    static constexpr field_value power_up[] = {
        {0xa1, 0x20, 0}, {0xa1, 0x10, 0}, {0xa1, 0x08, 0}, {0xa1, 0x04, 0}, {0x41, 0x40, 0},
    };
    if (!task.create()) return;
    write_fields(power_up);
    wait_for_edid();
    if (!monitor.edid_valid) {
        set_up_video();
        set_up_audio();
    }
    initialised = true;
    add_commands("Set / Enquire AD9889 regs\r\n", "Dump register set AD9889\r\n");
    task.start();
}

int initialise() {
    if (!initialised && !failed && read_register(0x00) < 0) {
        log_printf(LOG_DEBUG, "%s: Tranceiver not detected\n", name);
        failed = true;
    }
    if (!initialised && !failed) start();
    const int state = failed ? -1 : read_hotplug();
    log_printf(LOG_DEBUG, "HDMI_DRV: Initialise complete, state %d\n", state);
    return state;
}

int set_audio_rate(int hertz) {
    if (!initialised) hdmi_select_and_call();
    if (!initialised || !choose_audio_rate(name, hertz)) return -1;
    set_up_audio();
    return 0;
}

} // namespace

const hdmi_driver_ops hdmi_ad9889 = {
    .initialise = initialise,
    .set_audio_rate = set_audio_rate,
    .hotplug_state = [] { return task.hotplug(); },
};
