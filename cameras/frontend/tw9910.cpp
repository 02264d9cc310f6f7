// The driver of the TW9910 video decoders, whose inputs are the unit's cameras.
#include "cameras/frontend/drivers.h"

#include "board/gpio/gpio.h"
#include "board/hwconfig/hwconfig.h"
#include "board/i2c/i2c.h"
#include "cameras/frontend/frame_sync.h"
#include "cameras/frontend/register_command.h"
#include "cameras/frontend/tw9910_levels.h"
#include "cameras/vidfncs/vidfncs.h"
#include "platform/chip/map.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <atomic>
#include <bitset>
#include <cstdio>
#include <span>

namespace {

// Registers 0x00 to 0x6F are mirrored in memory. The arrays and bit sets below are indexed by
// register number, so a number must be checked against this before it gets there.
constexpr std::size_t register_count = 0x70;

enum place : std::uint8_t {
    identity = 0x00,
    chip_status = 0x01,
    input_selection = 0x02,
    output_control = 0x03,
    format_high_bits = 0x07,
    brightness_level = 0x10,
    contrast_level = 0x11,
    blue_level = 0x13,
    red_level = 0x14,
    colour_killer = 0x2a,
};

struct register_value {
    std::uint8_t number, value;
};
// The order counts, and a register may come twice: 0x19 gets 0x57 first and 0x06 near the end.
// init therefore writes the list one by one and waits for each.
constexpr register_value pal_registers[] = {
    {0x03, 0x87}, {0x05, 0x02}, {0x08, 0x19}, {0x09, 0x1F}, {0x19, 0x57}, {0x12, 0x15},
    {0x17, 0x32}, {0x1A, 0x0F}, {0x1B, 0x00}, {0x29, 0x03}, {0x2D, 0x06}, {0x4C, 0x0D},
    {0x55, 0x00}, {0x6B, 0x26}, {0x6C, 0x36}, {0x6D, 0xF0}, {0x6E, 0x28}, {0x06, 0x80},
    {0x28, 0x04}, {0x2E, 0x2D}, {0x2F, 0x00}, {0x1C, 0x01}, {0x19, 0x06}, {0x23, 0xD2}};
constexpr register_value ntsc_registers[] = {
    {0x03, 0x87}, {0x05, 0x02}, {0x08, 0x13}, {0x09, 0xF2}, {0x19, 0x57}, {0x1A, 0x0F},
    {0x1B, 0x00}, {0x29, 0x03}, {0x2D, 0x06}, {0x4C, 0x0D}, {0x55, 0x00}, {0x6B, 0x26},
    {0x6C, 0x36}, {0x6D, 0xF0}, {0x6E, 0x28}, {0x06, 0x80}, {0x28, 0x04}, {0x2E, 0x2D},
    {0x2F, 0x00}, {0x1C, 0x00}, {0x19, 0x06}, {0x23, 0xD2}};

// One of the board's decoders, and what its registers shall hold: changed with interrupts masked.
// The I2C driver sends straight from the wanted values, so that a value that is overtaken by a
// newer one is never the last to arrive.
struct video_decoder {
    std::uint32_t address = 0;
    std::array<std::uint8_t, register_count> wanted{};
    // One bit for each register whose wanted value still has to be handed to the I2C driver. want
    // sets it, take_run clears it.
    std::bitset<register_count> unsent;
    // Set as the last step of a decoder's own setup. Until then the level and colour killer
    // functions pass the decoder over, since its wanted values aren't complete.
    std::atomic<bool> is_initialised{false};
};
std::array<video_decoder, chip::video_decoder_address.size()> decoders;

// hw_config.decoders must not be above the size of the array, or first has no such span to give.
std::span<video_decoder> present_decoders() {
    return std::span(decoders).first(static_cast<std::size_t>(hw_config.decoders));
}

// ---------------------------------------------------------------- writing in the background

// Changed registers on their way, and who waits for them.
struct update {
    video_decoder &decoder;
    dmsd_completion done;
    void *argument;
    // Counts the transfers on their way, plus one for send_changes itself. That extra one keeps
    // the object alive while runs are still being started, even if the earlier ones have already
    // ended.
    std::atomic<int> open{1};
    std::atomic<int> status{0};

    // Whoever brings the count to zero reports and deletes, be it send_changes or the last
    // run_sent. With two runs open goes from 1 to 3, and the third leave calls done. The object
    // must not be touched after one's own leave.
    void leave() {
        if (--open > 0) return;
        if (done != nullptr) done(argument, status);
        delete this;
    }
};

void note_failure(update &owner, std::size_t first, std::size_t count) {
    // Never goes back to 0, so done hears of a failure even when other transfers of the same
    // update succeed.
    owner.status = -1;
    kernel::interrupt_mask masked;
    for (std::size_t n = first; n < first + count; ++n) owner.decoder.unsent.set(n);
}

void run_sent(i2c_request *request) {
    auto &owner = *static_cast<update *>(request->callback_data);
    // The request carries the number of its first register in user_word and the length of the run
    // in count. This has to come before leave, which may delete the owner.
    if (request->status != 0)
        note_failure(owner, request->user_word, static_cast<std::size_t>(request->count));
    owner.leave();
}

// Takes out the next run of unsent registers. A few unchanged ones are sent along, since a new
// transfer costs as much as four bytes.
std::span<const std::uint8_t> take_run(video_decoder &decoder) {
    kernel::interrupt_mask masked;
    std::size_t first = 0;
    while (first < register_count && !decoder.unsent[first]) ++first;
    // One past the last unsent register found so far. With nothing unsent first and end are both
    // register_count, and the span comes out empty, which ends the loop in send_changes.
    std::size_t end = first;
    // Bridges gaps of up to three unchanged registers. With 0x10, 0x11, 0x13 and 0x14 unsent, the
    // run is 0x10 to 0x14 and 0x12 goes along; with only 0x10 and 0x15 unsent, the run ends after
    // 0x10.
    for (std::size_t n = first; n < register_count && n < end + 4; ++n)
        if (decoder.unsent[n]) end = n + 1;
    // Cleared before the bytes travel, so that a want during the transfer sets the bit again and
    // the newer value goes out with a later run. Clearing afterwards would lose that change.
    for (std::size_t n = first; n < end; ++n) decoder.unsent.reset(n);
    return std::span(decoder.wanted).subspan(first, end - first);
}

// Starts the transfers and returns without waiting for them. When nothing is unsent, done is
// called from in here, before the return, so a caller must have its own state ready beforehand.
void send_changes(video_decoder &decoder, dmsd_completion done = nullptr,
                  void *argument = nullptr) {
    auto *const owner = new update{decoder, done, argument};
    for (auto run = take_run(decoder); !run.empty() && owner->status == 0;
         run = take_run(decoder)) {
        const auto first = static_cast<std::size_t>(run.data() - decoder.wanted.data());
        // Counted before the transfer starts, because run_sent may come before i2c_put_nowait has
        // returned. Otherwise its leave could take the last count and delete the owner under this
        // loop.
        ++owner->open;
        if (i2c_put_nowait(decoder.address, 1, static_cast<std::uint32_t>(first),
                           static_cast<int>(run.size()), run.data(), run_sent, owner, first) == 0)
            continue;
        note_failure(*owner, first, run.size());
        owner->leave();
    }
    owner->leave();
}

// Changes just the bits in mask and sends nothing itself; send_changes has to follow. A wanted
// 0x44 with value 0x08 and mask 0x0C becomes 0x48. Values wider than a byte are cut to their low
// eight bits, which set_image_format relies on.
void want(video_decoder &decoder, std::uint8_t number, int value, int mask = 0xff) {
    kernel::interrupt_mask masked;
    const auto next = static_cast<std::uint8_t>((decoder.wanted[number] & ~mask) | (value & mask));
    // An equal value leaves the bit as it is: the register may still be waiting to be sent from an
    // earlier change.
    if (next == decoder.wanted[number]) return;
    decoder.wanted[number] = next;
    decoder.unsent.set(number);
}

// ---------------------------------------------------------------- start

int read_register(const video_decoder &decoder, unsigned number) {
    std::uint8_t value = 0;
    return i2c_get_wait(decoder.address, 1, number, 1, &value) == 0 ? value : -1;
}

// Waits for the bus and writes even when the mirror already holds the value. The mirror is updated
// as well, so that later runs and masked changes don't bring the old value back.
void write_register(video_decoder &decoder, unsigned number, unsigned value) {
    if (number >= register_count) return;
    want(decoder, static_cast<std::uint8_t>(number), static_cast<int>(value));
    const auto byte = static_cast<std::uint8_t>(value);
    i2c_put_wait(decoder.address, 1, number, 1, &byte);
}

int wanted(const video_decoder &decoder, std::uint8_t number) {
    kernel::interrupt_mask masked;
    return decoder.wanted[number];
}

// Bits 2 and 3 hold the input, counted from 0; select_input writes the same two bits.
int selected_input(const video_decoder &decoder) {
    return wanted(decoder, input_selection) >> 2 & 3;
}

void want_colours(video_decoder &decoder, int input) {
    const tw9910_colours colours = tw9910_colours_of(input);
    want(decoder, brightness_level, colours.brightness);
    want(decoder, contrast_level, colours.contrast);
    want(decoder, blue_level, colours.blue);
    want(decoder, red_level, colours.red);
}

void add_commands();

// All decoders hang on the same pins: once one of them works, the others must do without a reset.
void wake_all(int standard) {
    // If a decoder fails its identity check it doesn't count here, so the next init resets the
    // chips and loads the calibration again.
    if (std::ranges::any_of(decoders, [](const auto &each) { return each.is_initialised.load(); }))
        return;
    gpio_write(chip::imager_power_down_pin, 0);
    gpio_set_output(chip::imager_power_down_pin, 1);
    dmsd_reset_chip();
    tw9910_load_calibration(standard);
}

void set_colour_killer(int level) {
    for (video_decoder &each : present_decoders()) {
        if (!each.is_initialised) continue; // is told again once it is
        want(each, colour_killer, level);
        send_changes(each);
    }
}

int init(int number, int standard) {
    if (number < 0 || number >= hw_config.decoders) return -1;
    const auto index = static_cast<std::size_t>(number);
    video_decoder &decoder = decoders[index];
    if (decoder.is_initialised) return 0;
    // A static's initialiser runs once, so the commands are added by the first init that gets this
    // far, whichever decoder it is for.
    [[maybe_unused]] static const bool once = (add_commands(), true);
    decoder.address = chip::video_decoder_address[index];
    wake_all(standard);

    constexpr int expected_chip = 11;
    const int found = read_register(decoder, identity);
    // The upper five bits are the chip and the lower three its revision, so 0x58 to 0x5F pass. A
    // failed read is -1 and is refused by the first test.
    if (found < 0 || found >> 3 != expected_chip) {
        log_printf(LOG_DEBUG, "TW9910: Decoder %d wrong ID %X (reg %X)\n", number, found >> 3,
                   found);
        return -1;
    }
    log_printf(LOG_DEBUG, "TW9910: Detected decoder %d revision %X (reg %X)\n", number, found & 7,
               found);
    // The mirror starts from what the chip holds. Otherwise a masked change would clear the
    // neighbouring bits, and a run that takes unchanged registers along would overwrite them with
    // zeros.
    for (unsigned n = 0; n < register_count; ++n)
        decoder.wanted[n] = static_cast<std::uint8_t>(std::max(read_register(decoder, n), 0));
    const std::span<const register_value> list =
        standard == 0 ? std::span<const register_value>(pal_registers) : ntsc_registers;
    // Sending by way of the mirror would go by register number and deliver just the last value of
    // a register that is listed twice.
    for (const auto &[place, value] : list) write_register(decoder, place, value);
    want_colours(decoder, selected_input(decoder));
    send_changes(decoder);
    frame_sync_init(number);
    decoder.is_initialised = true;
    // Comes after is_initialised is set, since set_colour_killer skips a decoder that isn't.
    vidfncs_set_colour_killer(set_colour_killer);
    return 0;
}

// ---------------------------------------------------------------- pictures

video_decoder &decoder_of(int number) {
    // A number outside the array, a negative one included, makes at throw instead of reaching
    // foreign memory.
    return decoders.at(static_cast<std::size_t>(number));
}

// The mask leaves the other bits of the register alone. The new input's colours aren't set here
// but by set_image_format, which has to follow.
void select_input(int decoder, int input, dmsd_completion done, void *argument) {
    want(decoder_of(decoder), input_selection, input << 2, 3 << 2);
    send_changes(decoder_of(decoder), done, argument);
}

void output_enable(int decoder, int enable, dmsd_completion done, void *argument) {
    // Replaces the whole register, including the 0x87 that both start lists put there.
    want(decoder_of(decoder), output_control, enable != 0 ? 0xA0 : 0xA7);
    send_changes(decoder_of(decoder), done, argument);
}

// Fills registers 0x07 to 0x0F in one pass and adds the input's colours, so that done reports on
// both. The input goes unchecked into the tables of levels and must be 0 to 3.
void set_image_format(int number, int standard, int input, const dmsd_format &format,
                      dmsd_completion done, void *argument) {
    video_decoder &decoder = decoder_of(number);
    const int vertical_delay = format.vertical_start + (standard == 0 ? 23 : 21);
    const int horizontal_delay = format.horizontal_start + format.horizontal_active - 710;
    // Sizes and delays have ten bits: the low eight go to a register of their own, the upper two
    // of all four share 0x07. For PAL with 256 lines from 0 and 704 pixels from 8, the delays are
    // 23 and 2, and 0x07 becomes 0x12.
    const auto high = [](int value) { return value >> 8 & 3; };
    // The position in this list decides the register, so 0x0C is given its present value merely to
    // keep its place. An unscaled picture, 0x100 both ways, puts 0x11 into 0x0E and 0 into 0x0D
    // and 0x0F.
    const int values[] = {
        high(vertical_delay) << 6 | high(format.vertical_active) << 4 |
            high(horizontal_delay) << 2 | high(format.horizontal_active),
        vertical_delay,
        format.vertical_active + 1,
        horizontal_delay,
        format.horizontal_active,
        wanted(decoder, 0x0c),
        format.vertical_scale,
        (format.vertical_scale >> 8 & 15) << 4 | (format.horizontal_scale >> 8 & 15),
        format.horizontal_scale,
    };
    std::uint8_t place = format_high_bits;
    for (const int value : values) want(decoder, place++, value);
    want_colours(decoder, input);
    send_changes(decoder, done, argument);
}

// A thread can wait for the bus and asks the chip itself. Elsewhere the mirror answers. A failed
// read counts as no picture.
int check_video_present(int decoder, int, int) {
    constexpr int no_signal = 0x80;
    const int status = OS_CURRENT_CONTEXT() == OS_CONTEXT_THREAD
                           ? read_register(decoder_of(decoder), chip_status)
                           : wanted(decoder_of(decoder), chip_status);
    return status >= 0 && (status & no_signal) == 0 ? 1 : 0;
}

// The level is a template argument because the operations table holds plain function pointers,
// which can't carry it along.
template <tw9910_level which> void set_level(int camera, int value) {
    if (!tw9910_set_level(camera, which, value)) return;
    for (video_decoder &each : present_decoders()) {
        if (!each.is_initialised) continue;
        {
            kernel::interrupt_mask masked;                    // or the input changes in between
            if (camera - 1 != selected_input(each)) continue; // it gets them with its next picture
            want_colours(each, camera - 1);
        }
        // Outside the masked block, so that interrupts are held off for the comparison and the new
        // values alone, not while transfers are started.
        send_changes(each);
    }
}

} // namespace

const dmsd_ops tw9910_operations = {
    .init = init,
    .select_input = select_input,
    .output_enable = output_enable,
    .set_image_format = set_image_format,
    .int_attach = frame_sync_attach,
    .int_control = frame_sync_control,
    .check_video_present = check_video_present,
    .get_settling_details =
        [](dmsd_settling &details) {
            details = {35, 120, 20};
        },
    .get_max_res =
        [](int, int standard, int &width, int &height) {
            width = 704;
            height = standard == 0 ? 256 : 240;
            return 0;
        },
    .set_contrast = set_level<tw9910_level::contrast>,
    .set_brightness = set_level<tw9910_level::brightness>,
    .set_colour = set_level<tw9910_level::colour>,
};

// ---------------------------------------------------------------- console commands

namespace {

int control_register(tn_session *session) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    unsigned place = 0;
    unsigned value = 0;
    // The command's own name is skipped and not counted. An empty rest gives 0 or EOF, and both
    // are below 1.
    const int fields = std::sscanf(session->line, "%*s %X %X", &place, &value);
    if (fields < 1) std::fputs("DEC_CTRL: Insufficient arguments\r\n", out);
    int number = 0;
    for (video_decoder &each : present_decoders()) {
        if (fields >= 1)
            std::fprintf(out, "Cur val for decoder %d reg 0x%X is 0x%X\r\n", number, place,
                         read_register(each, place));
        if (fields >= 2) {
            std::fprintf(out, "Setting decoder %d reg 0x%X to 0x%X\r\n", number, place, value);
            write_register(each, place, value);
        }
        ++number;
    }
    return 0;
}

// Reaches the first decoder alone, whereas DEC_CTRL goes through all that are present.
int set_register(tn_session *session) {
    constexpr register_texts texts = {"Usage dmsd_reg <reg> [new_val]\r\n", "Reg %04X is %02X\r\n",
                                      "Setting reg %04X to %02X\r\n"};
    return register_command(
        *session, texts, [](unsigned place) { return read_register(decoders[0], place); },
        [](unsigned place, unsigned value) { write_register(decoders[0], place, value); });
}

int print_registers(tn_session *) {
    // Each value is read from the chip with a wait, not taken from the mirror. A read that fails
    // shows as FFFFFFFF.
    for (const video_decoder &each : present_decoders())
        for (unsigned n = 0; n < register_count; ++n)
            std::fprintf(OS_THREAD_STDOUT_GET(), "%X %X\r\n", n, read_register(each, n));
    return 0;
}

void add_commands() {
    tn_cmd_add("DEC_CTRL", control_register,
               "Set or enquire decoder registers <reg_num> [new_val]\r\n");
    tn_cmd_add("DEC_REGS", print_registers, "\r\n");
    tn_cmd_add("DEC_SET", set_register, "\r\n");
}

} // namespace
