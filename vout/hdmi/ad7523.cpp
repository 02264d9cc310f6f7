// The AD7523 transmitter: finds the chip, follows its monitor, and sets the output up as the
// monitor's EDID asks.
#include "vout/hdmi/ad7523.h"

#include "runtime/logger/logger.h"
#include "vout/hdmi/hdmi.h"

#include <atomic>

namespace hdmi::ad7523 {

namespace {

constexpr const char *name = "HDMI_DRV_AD7523";
constexpr edid_rules rules = {name, "\n\r", true, 8};

// Not a result of hdmi::read_edid but added to them here, so it must differ from EDID_DONE,
// EDID_BAD and any segment number.
constexpr int edid_busy = -3;

enum report : int {
    edid_controller = 15,
    read_aborted = 16,
    controller_busy = 17,
    no_more_tries = 18
};

void report_error(int code) {
    log_printf(LOG_DEBUG, "%s: Error %d (0x%X)\n", name, code, static_cast<unsigned>(code));
}

// Of the event task, and of initialise before it runs.
struct {
    // While this holds, handle_events passes over further EDID events; a change of plug or a
    // power-up clears it, so that the next EDID is read.
    bool edid_valid = false;
    // Makes the task look at the controller again at its next waking, even without an interrupt.
    bool is_busy = false;
    int retries = 0;
    int segment = 0;
    hdmi_sink_caps caps;
} monitor;

std::atomic<bool> initialised{false};
// Once set it stays: initialise then gives -1 without looking for the chip again.
std::atomic<bool> failed{false};

constexpr field_value mute_sound[] = {{0x40, 0x80, 1}, {0x4b, 0xc0, 1}};
constexpr field_value unmute_sound[] = {{0x40, 0x80, 1}, {0x4b, 0xc0, 2}};
// Each entry is register, mask and value, the value counted from the mask's lowest bit: 0xf under
// 0x3c sets all four bits.
constexpr field_value signal_off[] = {{0xa1, 0x3c, 0xf}};
// A sequence, not a set: the bits in d5 and d6 are raised before a1 is cleared and dropped after
// it.
constexpr field_value signal_on[] = {
    {0xd5, 0x10, 1}, {0xd6, 0x08, 1}, {0xa1, 0x3c, 0}, {0xd5, 0x10, 0}, {0xd6, 0x08, 0},
};
// The bit goes to 0 first, so that the 1 is a change even if it was set already.
constexpr field_value read_edid_anew[] = {{0xc9, 0x10, 0}, {0xc9, 0x10, 1}};

void load_presets() {
    static constexpr field_value presets[] = {
        {0x0c, 0x04, 0},    {0x41, 0x40, 0},    {0xe4, 0x04, 0}, {0xe4, 0x02, 0},
        {0x98, 0x0f, 3},    {0x9c, 0xff, 0x38}, {0x9d, 0x03, 1}, {0xa2, 0xff, 0xa0},
        {0xa3, 0xff, 0xa0}, {0xe4, 0x04, 1},    {0xba, 0xe0, 3}, {0x56, 0x0f, 8},
        {0xde, 0xff, 0x82}, {0xe6, 0x02, 0},    {0xe5, 0x80, 1}, {0xeb, 0x02, 1},
    };
    // Sound and signal go off before the presets change anything. The presets also clear bit 0x04
    // of register 0c, which write_audio_format sets again, so the audio set-up has to come after
    // them.
    write_fields(mute_sound);
    write_fields(signal_off);
    write_fields(presets);
    log_printf(LOG_DEBUG, "%s:HDMI Tx Presets Loaded\n", name);
}

bool has_receiver() {
    return read_field(0x42, 0x20) != 0;
}

// ---------------------------------------------------------------- the monitor's EDID

void retry_edid() {
    constexpr int most_tries = 25;
    log_printf(LOG_DEBUG, "%s:edid_retry %d (max %d)\n", name, monitor.retries + 1, most_tries);
    // The first read counts as a try: with `retries` at 23 the read is started once more, at 24 it
    // is given up. Then nothing is written, and only a change of plug or a power-up sets the count
    // back.
    if (monitor.retries < most_tries - 1) {
        ++monitor.retries;
        monitor.segment = 0;
        write_field(0xc4, 0xff, 0);
        write_fields(read_edid_anew);
        return;
    }
    log_printf(LOG_DEBUG, "%s:Max EDID Tries reached\n", name);
    report_error(no_more_tries);
}

int read_edid() {
    if (read_field(0xc8, 0x0f) == 1) {
        monitor.is_busy = true;
        return edid_busy;
    }
    return hdmi::read_edid(rules, monitor.segment, monitor.caps);
}

// The output stays dark and mute from load_presets until all registers are written; the signal
// comes back before the sound.
void set_up_output() {
    log_printf(LOG_DEBUG,
               "%s:TxEval: EDID Parsing Successful, now commencing setup_audio_video\n\r", name);
    load_presets();
    monitor.edid_valid = true;
    set_up_audio_video(monitor.caps);
    write_fields(signal_on);
    write_fields(unmute_sound);
    log_printf(LOG_DEBUG, "%s:TxEval: Done with setup_audio_video\n\r", name);
}

void act_on_edid(int result) {
    // Nothing is changed here: read_edid has set is_busy, and poll_edid takes it up later.
    if (result == edid_busy) return report_error(controller_busy);
    if (result == EDID_DONE) return set_up_output();
    if (result == EDID_BAD) {
        report_error(read_aborted);
        log_printf(LOG_DEBUG, "%s:EDID Read Aborted\n", name);
        // Segments read before the failure may have left their mark in caps, and the retry begins
        // again at segment 0.
        monitor.caps = {};
        return retry_edid();
    }
    log_printf(LOG_DEBUG, "%s:next segment is %d\n\r", name, result);
    // The next segment is only asked for here; its own EDID event brings handle_events back to
    // read_edid, which goes by this number.
    monitor.segment = result;
    write_field(0xc4, 0xff, result);
    write_field(0xc9, 0x10, 1);
}

// ---------------------------------------------------------------- what the chip tells

void power_by_sense() {
    const int receiver = has_receiver() ? 1 : 0;
    const int plugged = read_hotplug();
    // The signal goes off in both cases. After a power-up only set_up_output switches it on again,
    // once the EDID has been read; that is why edid_valid has to be cleared below.
    write_fields(signal_off);
    const bool is_on = receiver != 0 && plugged != 0;
    log_printf(LOG_DEBUG, "%s:POWER %s rx_sense %d, hpd_sense %d\n", name, is_on ? "UP" : "DOWN",
               receiver, plugged);
    if (!is_on) return;
    monitor.edid_valid = false;
    monitor.segment = 0;
    monitor.retries = 0; // it may have been switched off and on for years
    write_field(0x41, 0x40, 0);
    write_field(0xc4, 0xff, 0);
    write_fields(read_edid_anew);
}

void plug_changed() {
    static constexpr field_value plugged[] = {
        {0xa1, 0x40, 0}, {0x94, 0x80, 1}, {0x94, 0x40, 1},
        {0x94, 0x04, 1}, {0x95, 0x80, 1}, {0xc9, 0x0f, 9},
    };
    static constexpr field_value unplugged[] = {{0xe6, 0x01, 0}, {0xa1, 0x40, 1}};
    log_printf(LOG_DEBUG, "%s:TxEval: HPD Interrupt Received\n\r", name);
    log_printf(LOG_DEBUG, "%s:Handling HPD INT\n", name);
    // This also clears is_busy, so a poll for the monitor that was there before is dropped.
    monitor = {};
    if (read_hotplug() == 0) {
        log_printf(LOG_DEBUG, "%s:HPD unplugged\n", name);
        write_fields(signal_off);
        return write_fields(unplugged);
    }
    log_printf(LOG_DEBUG, "%s:HPD plugged\n", name);
    write_fields(plugged);
    // Without a receiver yet, its sense event will call power_by_sense later. One that is there
    // already may bring no such event, so the call is made here.
    if (!has_receiver()) return;
    power_by_sense();
    log_printf(LOG_DEBUG, "%s:Rx Sense already high before HPD\n", name);
}

void edid_controller_failed() {
    const int error = read_field(0xc8, 0xf0);
    // Error 4 is logged as 15, others under their own number. Error 2 with no receiver is passed
    // over.
    if (error == 4)
        report_error(edid_controller);
    else if (error != 2 || has_receiver())
        report_error(error);
}

// False when there were none.
bool handle_events() {
    constexpr int plug = 0x80, sense = 0x40, edid_ready = 0x04; // of register 96
    constexpr int wanted = 0xe6;
    constexpr int wanted_above = 0xc0; // of register 97
    log_printf(LOG_DEBUG, "%s: HTX_interrupt_handler\n", name);
    // A chip that never clears its events must not keep the task for itself.
    constexpr int most_rounds = 100;
    int round = 0;
    for (; round < most_rounds; ++round) {
        // A failed read is negative and counts as no events, which ends the loop instead of
        // setting every bit.
        const int events = std::max(read_register(0x96), 0);
        const int above = std::max(read_register(0x97), 0);
        // Bit 0x20 is in `wanted` but not in this mask: alone it starts no round, but it is
        // acknowledged with the others and then switched off in register 94.
        if ((events & 0xc6) == 0 && (above & wanted_above) == 0) break;
        // Acknowledged before they are acted on, so that an event which comes meanwhile is found
        // in the next round and not wiped out.
        write_field(0x96, 0xff, events & wanted);
        write_field(0x97, 0xff, above & wanted_above);
        log_printf(LOG_DEBUG,
                   "%s:ADV7523_24 Interrupt Detected  Register 0x97 = 0x%2.2x, Register 0x96 = "
                   "0x%2.2x\r\n",
                   name, static_cast<unsigned>(above), static_cast<unsigned>(events));
        if ((events & 0x20) != 0) write_field(0x94, 0x20, 0);
        if ((above & 0x80) != 0) edid_controller_failed();
        // A plug event covers a sense event of the same round, as plug_changed calls
        // power_by_sense itself when there is a receiver.
        if ((events & plug) != 0)
            plug_changed();
        else if ((events & sense) != 0)
            power_by_sense();
        if ((events & edid_ready) == 0 || read_hotplug() == 0) continue;
        log_printf(LOG_DEBUG, "%s:TxEval: EDID Interrupt Received\n\r", name);
        log_printf(LOG_DEBUG, "%s:Checking if EDID already exists\n\r", name);
        if (monitor.edid_valid) continue;
        log_printf(LOG_DEBUG, "%s:TxEval: Now Processing EDID...\n\r", name);
        act_on_edid(read_edid());
    }
    return round > 0;
}

void poll_edid() {
    if (read_field(0xc8, 0x0f) == 1) return report_error(controller_busy);
    // Cleared before the read, because read_edid may find the controller busy again and set it
    // anew.
    monitor.is_busy = false;
    act_on_edid(read_edid());
}

event_task task({
    .name = name,
    .low_level = true,
    .woken =
        [](bool interrupted) {
            // Events come first: a change of plug may end the polling that the next line would do.
            const bool is_served = interrupted && handle_events();
            if (monitor.is_busy) poll_edid();
            return is_served;
        },
});

// ---------------------------------------------------------------- the driver's operations

bool find_chip() {
    constexpr int first_identity = 0x75;
    constexpr int second_identity = 0x24;
    if (read_register(0x00) < 0) {
        log_printf(LOG_DEBUG, "%s: Tranceiver not detected\n", name);
        return false;
    }
    const bool first_fits = read_register(0xf5) == first_identity;
    // The second number is read only if the first fits; otherwise -1 stands for it, which can't
    // match.
    const int second = first_fits ? read_register(0xf6) : -1;
    if (second == second_identity) return true;
    log_printf(LOG_DEBUG, "%s: Tranceiver not detected  0x%02X 0x%02X\n", name,
               first_fits ? 0U : 1U, static_cast<unsigned>(second));
    return false;
}

void start() {
    // `initialised` and `failed` both stay false here, so a later initialise tries again.
    if (!task.create()) return;
    load_presets();
    initialised = true;
    log_printf(LOG_DEBUG, "%s: hdmi_initialised\n", name);
    add_commands("Set / Enquire AD7523 regs\r\n", "Dump register set AD7523\r\n");
    write_field(0x94, 0x04, 1);
    write_fields(read_edid_anew);
    // Last, since the task owns `monitor` from now on.
    task.start();
}

int initialise() {
    if (failed) return -1;
    if (!initialised) {
        if (!find_chip()) {
            failed = true;
            return -1;
        }
        start();
    }
    return read_hotplug();
}

int set_audio_rate(int hertz) {
    if (!initialised) hdmi_select_and_call();
    // The rate has to be chosen before write_audio_format, which takes it from chosen_audio_rate.
    // The first test is repeated because hdmi_select_and_call may have initialised the chip.
    if (!initialised || !choose_audio_rate(name, hertz)) return -1;
    write_audio_format();
    write_fields(unmute_sound);
    return 0;
}

} // namespace

// Leaves the sound muted or not as it was: set_audio_rate and set_up_output unmute it afterwards.
void write_audio_format() {
    const audio_rate &rate = chosen_audio_rate();
    select_i2s();
    write_audio_rate(rate.index);
    write_field(0x0d, 0x1f, 16); // bits of a sample
    write_field(0x73, 0x07, 1);  // two channels
    write_field(0x0c, 0x04, 1);
    write_field(0x76, 0xff, 0);
    write_field(0x0a, 0x03, rate.clock_ratio);
}

} // namespace hdmi::ad7523

const hdmi_driver_ops hdmi_ad7523 = {
    .initialise = hdmi::ad7523::initialise,
    .set_audio_rate = hdmi::ad7523::set_audio_rate,
    .hotplug_state = [] { return hdmi::ad7523::task.hotplug(); },
};
