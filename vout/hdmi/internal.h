// What the transmitters' drivers have in common: reaching registers, the task that follows the
// monitor, and the console's commands.
#pragma once

#include "runtime/interrupts/interrupts.h"
#include "runtime/sync/sync.h"
#include "vout/hdmi/edid.h"

#include <atomic>
#include <cstdint>
#include <span>

struct hdmi_driver_ops {
    // Looks for the chip and starts it once. Whether a monitor is plugged in, or -1 without a chip.
    int (*initialise)();
    int (*set_audio_rate)(int hertz);
    int (*hotplug_state)();
};
extern const hdmi_driver_ops hdmi_ad7523;
extern const hdmi_driver_ops hdmi_ad9889;

namespace hdmi {

inline constexpr std::uint32_t chip_address = 0x72;
inline constexpr std::uint32_t edid_address = 0x7e;
inline constexpr std::size_t edid_segment_size = 256;

// ---------------------------------------------------------------- registers

// The register, or an I2C status, negated.
int read_register(std::uint8_t number);
// The bits of a mask, moved down to bit 0; 0 when the chip doesn't answer.
int read_field(std::uint8_t number, std::uint8_t mask);
int write_field(std::uint8_t number, std::uint8_t mask, int value);
int write_registers(std::uint8_t first, std::span<const std::uint8_t> values);

struct field_value {
    std::uint8_t number;
    std::uint8_t mask;
    std::uint8_t value;
};
void write_fields(std::span<const field_value> fields);

// ---------------------------------------------------------------- the monitor

// 1 when one is plugged in.
int read_hotplug();

// Takes the segment of the monitor's EDID that the chip has read, and adds what it tells; the first
// one begins anew. An edid_result.
int read_edid(const edid_rules &rules, int segment, hdmi_sink_caps &caps);

// ---------------------------------------------------------------- the monitor's task

struct event_rules {
    const char *name; // as it stands in the log
    bool low_level;   // the pin interrupts as long as it is low; else when it rises
    // By the chip's pin, or by the clock every two seconds. False when the chip had nothing to
    // tell: a pin that is stuck low must not keep the task busy, so it is heard again after the
    // next two.
    bool (*woken)(bool interrupted);
};

class event_task {
  public:
    explicit event_task(const event_rules &rules) : rules_(rules) {}

    // False when the semaphore, and so everything, is missing.
    bool create();
    // Adds the task and its interrupt.
    void start();

    // As `read_hotplug` was when the task last looked.
    int hotplug() const { return hotplug_; }

  private:
    void loop();

    const event_rules rules_;
    os_sem wake_;
    os_interrupt interrupt_;
    unsigned vector_ = os_no_vector;
    std::atomic<bool> interrupted_{false};
    std::atomic<int> hotplug_{0};
};

// "HDMI" and "HD_REGS", whose help names the chip.
void add_commands(const char *hdmi_help, const char *registers_help);

// ---------------------------------------------------------------- sound

// What both chips take for a sample rate.
struct audio_rate {
    int hertz;
    const char *name;
    int index;
    int clock_ratio;
};
// For later monitors, too; until then 48 kHz. False, with a line in the driver's log, for a rate
// that the chips don't know.
bool choose_audio_rate(const char *driver, int hertz);
const audio_rate &chosen_audio_rate();
// Tells the chip the samples' rate: `index` as in audio_rate.
void write_audio_rate(int index);
// 16-bit samples over I2S.
void select_i2s();

} // namespace hdmi
