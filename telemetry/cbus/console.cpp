// What people see of the bus: its devices, and what passes.
#include "telemetry/cbus/internal.h"

#include "cmd/mci/mci.h"
#include "fs/posix/posix.h"
#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <memory>

namespace cbus {

namespace {

// ---------------------------------------------------------------- kinds of devices

enum class status_kind { none, unit, board, simple, keyboard };

// The status bytes are laid out differently from kind to kind, so status tells status_text how to
// read them.
struct device_type {
    std::uint8_t code;
    status_kind status;
    const char *name;
};
constexpr device_type types[] = {
    {1, status_kind::board, "Input board"},
    {2, status_kind::board, "Relay board"},
    {3, status_kind::board, "Input and relay board"},
    {4, status_kind::none, "Line repeater"},
    {5, status_kind::keyboard, "Keyboard"},
    {6, status_kind::board, "Detector"},
    {7, status_kind::board, "Detector with relay"},
    {8, status_kind::keyboard, "Keyboard with joystick"},
    {9, status_kind::keyboard, "Keyboard with display"},
    {10, status_kind::keyboard, "Small keyboard"},
    {16, status_kind::simple, "Text inserter"},
    {17, status_kind::simple, "Till interface"},
    {32, status_kind::unit, "Video controller"},
    {33, status_kind::unit, "Multiplexer, 4 cameras"},
    {34, status_kind::unit, "Multiplexer, 9 cameras"},
    {35, status_kind::unit, "Multiplexer, 16 cameras"},
    {36, status_kind::unit, "Video transmitter"},
    {37, status_kind::unit, "Video receiver"},
    {38, status_kind::unit, "Video recorder, 1 camera"},
    {39, status_kind::unit, "Video recorder"},
    {64, status_kind::unit, "Switcher"},
    {65, status_kind::unit, "Matrix"},
    {96, status_kind::unit, "Gateway"},
    {97, status_kind::unit, "Network gateway"},
    {144, status_kind::board, "Alarm board"},
    {145, status_kind::board, "Alarm board, 8 inputs"},
    {146, status_kind::board, "Alarm board, 16 inputs"},
    {147, status_kind::board, "Alarm board with relays"},
    {148, status_kind::board, "Alarm board with keypad"},
};

// Null for a code that isn't in the table, which both callers handle.
const device_type *find_type(std::uint8_t code) {
    const auto *const found = std::ranges::find(types, code, &device_type::code);
    return found != std::end(types) ? found : nullptr;
}

// Reads the stored status by the kind of device. Repeaters and unknown types give an empty text,
// as nothing is known of their bytes.
std::string status_text(const device &of) {
    const auto &bytes = of.status;
    const device_type *const type = find_type(of.type);
    switch (type != nullptr ? type->status : status_kind::none) {
    case status_kind::unit: {
        std::string text;
        // The name starts at byte 1 and ends at the first byte that can't be printed, or before
        // byte 32 at the latest, so a name without a terminator doesn't run on into the version at
        // 33.
        for (std::size_t n = 1; n < 32 && bytes[n] >= ' ' && bytes[n] <= '~'; ++n)
            text += static_cast<char>(bytes[n]);
        return str_printf("mode %d, version %d, %s", bytes[0], bytes[33], text.c_str());
    }
    case status_kind::board:
        // The flags in byte 0 say what a board lacks, so a pure relay board shows no inputs. The
        // texts made by the inner str_printf calls live until the whole return expression is done,
        // which is why their c_str() can be passed here.
        return str_printf("version %d%s%s%s", bytes[9],
                          (bytes[0] & busline::no_inputs) != 0
                              ? ""
                              : str_printf(", inputs %04X", of.inputs).c_str(),
                          (bytes[0] & busline::no_outputs) != 0
                              ? ""
                              : str_printf(", outputs %04X", of.outputs).c_str(),
                          of.has_16_bits() ? "" : ", 8 bits");
    case status_kind::simple: return str_printf("version %d", bytes[1]);
    case status_kind::keyboard: return str_printf("version %d", bytes[9]);
    case status_kind::none: break;
    }
    return "";
}

void list_devices(bool with_status) {
    // Copies the table, so the lock is held for the copying only and a slow terminal can't hold up
    // the bus. The copy lies on the heap, as 256 devices would weigh on the stack.
    const auto now = std::make_unique<std::array<device, 256>>(*devices.lock());
    tn_printf("Address of this unit: %d\r\n", own_address(only_channel));
    for (int address = 1; is_address(address); ++address) {
        const device &each = (*now)[static_cast<std::size_t>(address)];
        // Type 0 is a device that nobody has heard of. One that has left keeps its type and is
        // listed as removed.
        if (each.type == 0) continue;
        tn_printf("%3d  %-28s %s", address, type_name(each.type).c_str(),
                  each.online ? "online " : "removed");
        if (with_status) tn_printf("  %s", status_text(each).c_str());
        tn_printf("\r\n");
    }
}

// ---------------------------------------------------------------- traffic

constexpr std::array message_names = {
    "NULL",        "Negative ACK",  "Write Output",      "Request I/O",
    "I/O Packet",  "Input Change",  "Request Status",    "Status data",
    "Device Mode", "Scan type",     "PNP command",       "Remote procedure",
    "Undefined",   "Undefined",     "Undefined",         "Undefined",
    "Attach Req",  "Attach accept", "Detach request",    "Indicator data",
    "Undefined",   "Undefined",     "Undefined",         "Undefined",
    "Undefined",   "Undefined",     "Undefined",         "Undefined",
    "Undefined",   "Undefined",     "Undefined",         "Undefined",
    "MCI",         "RAW",           "Time sync (local)", "Time sync(gmt)"};

struct passed_message {
    std::int64_t ms = 0;
    bool sent = false;
    message what{};
};

// The latest ones; a count tells which were seen.
struct traffic {
    // Message n lies in slot n % 256. The count isn't wrapped with the slots, so a reader can tell
    // from it how many messages it has missed.
    std::array<passed_message, 256> messages{};
    std::size_t count = 0;
};
os_guarded<traffic> latest("CBUS_TRAFFIC");
// Held by one watcher at a time, and looked at by cbus_log_to_file too.
std::atomic<bool> is_watched{false};

std::string in_hex(std::span<const std::uint8_t> bytes) {
    std::string text;
    for (const std::uint8_t byte : bytes) text += str_printf(" %02X", byte);
    return text;
}

// Seconds and milliseconds, then the direction: 5123 ms is shown as 5.123, with > for what the
// unit sent and < for what it heard.
std::string stamp(const passed_message &passed) {
    return str_printf("%7lld.%03d %s", static_cast<long long>(passed.ms / 1000),
                      static_cast<int>(passed.ms % 1000), passed.sent ? ">" : "<");
}

std::string plain_line(const passed_message &passed) {
    // The buffer of a message may be larger than what it holds, so only the first length bytes are
    // shown.
    return stamp(passed) + in_hex(std::span(passed.what.frame).first(passed.what.length));
}

std::string decoded_line(const passed_message &passed) {
    const auto &frame = passed.what.frame;
    const std::uint8_t type = passed.what.type();
    const unsigned command = frame[busline::at_command];
    return stamp(passed) +
           str_printf(" %3d.%d -> %3d.%d %-24s%s%s", frame[busline::at_source],
                      frame[busline::at_source_part], frame[busline::at_destination],
                      frame[busline::at_destination_part],
                      type < message_names.size() ? message_names.at(type) : "Unknown Cbus Command",
                      (command & busline::wants_answer) != 0 ? " REQACK" : "",
                      (command & busline::is_answer) != 0 ? " ACK" : "") +
           in_hex(passed.what.payload());
}

// Returns copies of the messages after *seen, oldest first, and moves *seen up to the present
// count. The lock is released before the caller prints, so that note_traffic doesn't wait for a
// terminal or a file.
std::vector<passed_message> messages_since(std::size_t *seen) {
    std::vector<passed_message> found;
    const auto now = latest.lock();
    const std::size_t room = now->messages.size();
    // Skips what has been overwritten. With *seen at 10 and a count of 300, 290 messages are due
    // but 256 are left: *seen becomes 44, and 34 are lost.
    if (now->count - *seen > room) *seen = now->count - room;
    for (; *seen != now->count; ++*seen) found.push_back(now->messages.at(*seen % room));
    return found;
}

// Until the operator types Ctrl-C.
int watch(const tn_session &session, std::string (*line)(const passed_message &), int type) {
    // Tests and takes the place in one step, so two operators who start together can't both get
    // it.
    if (is_watched.exchange(true)) {
        tn_printf("485 MONITOR or PROTOCOL ANALYSER is currently in use, cannot connect\r\n\n");
        return 0;
    }
    // Frees the place on each way out from here on. It comes after the test above, so that an
    // operator who was refused doesn't free the place of the other.
    struct leave {
        ~leave() { is_watched = false; }
    } on_leaving;
    tn_printf("Ctrl-C ends this\r\n");
    constexpr int look_again_ms = 200;
    const std::uint32_t errors = cbus_com_errors();
    // Starts at the present count, so older messages aren't shown.
    for (std::size_t seen = latest.lock()->count; !tn_interrupted();) {
        for (const passed_message &each : messages_since(&seen))
            if (type < 0 || type == each.what.type()) tn_printf("%s\r\n", line(each).c_str());
        // Waits 200 ms at the most before it looks again. If more than 256 messages pass between
        // two looks, the oldest of them don't appear.
        tn_wait_input(session.socket, look_again_ms);
    }
    // The counter runs on for the whole bus; the difference is what broke during this watch.
    tn_printf("Broken frames: %u\r\n", cbus_com_errors() - errors);
    return 0;
}

int monitor(tn_session *session) {
    return watch(*session, plain_line, -1);
}

// "485 PA 6" shows messages of type 6 only.
int analyse(tn_session *session) {
    int type = -1;
    // Skips the two words of the command. Without a number after them type stays -1, and
    // everything is shown.
    std::sscanf(session->line, "%*s %*s %d", &type);
    return watch(*session, decoded_line, type);
}

// Waits for the device, up to a second. A device that doesn't answer isn't an error: the reply is
// NONE and the result still 0.
int check_device(const std::string &message) {
    constexpr int missing = 1;
    std::string address;
    if (!mci_get_field(message, 2, &address)) return mci_refuse(missing, "MISSING ARGUMENT\\1");
    const int device = std::atoi(address.c_str());
    if (cbus_device_check(device) != 0)
        mci_reply("CBUS_CHECK\\%s\\%d",
                  type_name((*devices.lock())[static_cast<std::size_t>(device)].type).c_str(),
                  device);
    else
        mci_reply("CBUS_CHECK\\NONE");
    return 0;
}

} // namespace

// Has a text for any code: 200, which isn't in the table, gives "UNKNOWN TYPE : 200".
std::string type_name(std::uint8_t type) {
    const device_type *const found = find_type(type);
    return found != nullptr ? found->name : str_printf("UNKNOWN TYPE : %d", type);
}

// Slot and count change under one lock, so a reader doesn't find a message that is counted but not
// yet written. The 257th message goes to slot 0, over the oldest.
void note_traffic(const message &message, bool sent) {
    const auto all = latest.lock();
    all->messages.at(all->count++ % all->messages.size()) = {kernel::now_ms(), sent, message};
}

void add_commands() {
    tn_cmd_add(
        "485 UNITS",
        [](tn_session *) {
            list_devices(false);
            return 0;
        },
        "list CBus peripherals with basic details\r\n");
    tn_cmd_add(
        "485 STATUS",
        [](tn_session *) {
            list_devices(true);
            return 0;
        },
        "list CBus peripherals with status information\r\n");
    mci_cmd_add({"CBUS_CHECK", check_device, "ask a device of the peripheral bus"});
    tn_cmd_add("485 MON", monitor, "simple CBus monitor to display all CBus activity\r\n");
    tn_cmd_add("485 PA", analyse, "CBus protocol analyser for more advanced CBus monitoring\r\n");
}

} // namespace cbus

using namespace cbus;

// Returns 0 as well when a monitor is running and the file holds just the notice about it.
int cbus_log_to_file(const char *path) {
    std::FILE *const file = posix::fopen(path, "w");
    if (file == nullptr) {
        log_printf(LOG_ERROR, "CBUS: Couldn't open %s\n", path);
        return -1;
    }
    std::fprintf(file, "CBus log @ %s\n",
                 time_text(local_time_now(sys_utc_offset()), "%H:%M:%S %d-%m-%Y").c_str());
    if (is_watched) {
        std::fprintf(file, "CBus monitor in use - data not available for log\n");
    } else {
        // From 0, messages_since moves on to the oldest message still kept, so up to 256 are
        // written.
        std::size_t seen = 0;
        for (const passed_message &each : messages_since(&seen))
            std::fprintf(file, "%s\n", decoded_line(each).c_str());
    }
    // Asked before fclose, after which the file can't be used. The result of fclose counts as
    // well, since buffered text may be written only then.
    const bool was_written = std::ferror(file) == 0;
    return std::fclose(file) == 0 && was_written ? 0 : -1;
}
