// What programs ask of their devices, input that is gathered until a character comes, and bits.
#include "basic/devices/devices.h"
#include "basic/devices/words.h"
#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/processes/interpreter.h"
#include "basic/waits/waits.h"
#include "fs/posix/posix.h"

#include <array>
#include <cstdint>
#include <optional>

#include <poll.h>
#include <sys/socket.h>

namespace {

bas_device &used_device(const bas_value &number) {
    bas_device *const device = bas_device_find(bas_integer(number));
    if (device == nullptr || !device->is_open()) bas_error(BAS_DEVICE_NUMBER);
    return *device;
}

} // namespace

std::shared_ptr<std::FILE> bas_device_input(const bas_device &device) {
    if (device.is_live && device.stream != nullptr && !bas_device_is_over(device))
        std::clearerr(device.stream.get());
    return device.stream;
}

bool bas_device_is_over(const bas_device &device) {
    return device.may_leave && device.read_ahead.empty() && std::feof(device.stream.get()) != 0;
}

int bas_device_next(bas_device &device, std::FILE &stream) {
    if (device.read_ahead.empty()) return std::getc(&stream);
    const char next = device.read_ahead.front();
    device.read_ahead.erase(0, 1);
    return static_cast<unsigned char>(next);
}

bool bas_device_has_room(const bas_device &device) {
    pollfd room{device.socket, POLLOUT, 0};
    return device.socket < 0 || poll(&room, 1, 0) != 0;
}

void bas_device_cut(const bas_device &device) {
    shutdown(device.socket, SHUT_RDWR);
}

void bas_devices_look() {
    std::array<char, 4096> dropped;
    for (int number = 0; number < bas_devices; ++number) {
        const bas_device &device = *bas_device_find(number);
        if (device.socket < 0 || device.stream == nullptr) continue;
        // Once a look: a peer that never stops would hold up the program.
        static_cast<void>(recv(device.socket, dropped.data(), dropped.size(), MSG_DONTWAIT));
    }
}

// ---------------------------------------------------------------- IOCTL

namespace {

constexpr std::size_t most_gathered = 65536;

// Takes what has come. Whether the program can go on with it: a whole line, or anything at all.
bool gather(bas_device &device, bool ends_at_character, char end) {
    const std::shared_ptr<std::FILE> stream = device.stream;
    std::optional<bas_pause> pause; // a file's drive may have to wake up; all else answers at once
    if (!device.is_live) pause.emplace();
    std::clearerr(stream.get()); // a file may have grown
    for (int each; device.gathered.size() < most_gathered &&
                   (each = bas_device_next(device, *stream)) != EOF;) {
        device.gathered += static_cast<char>(each);
        if (ends_at_character && static_cast<char>(each) != end) continue;
        device.gathered += '\0';
        return true;
    }
    return device.gathered.size() >= most_gathered;
}

// IOCTL #1, "WAIT" [, seconds, line]
bas_flow await_input(bas_statement_run &run, bas_device &device, int number) {
    bas_wait wait;
    wait.state = BAS_WAITS_IOCTL;
    wait.channel = number;
    wait.is_over = [&device, held = device.stream, by_character = device.ends_at_character,
                    end = device.end_character] {
        // Closed meanwhile, or opened anew.
        return device.stream != held || gather(device, by_character, end);
    };
    wait_read_limit(run, wait);
    bas_process_wait(run.process, std::move(wait));
    return bas_flow::next;
}

} // namespace

bas_flow bas_ioctl(bas_statement_run &run) {
    skip_hash(run);
    const bas_value given = bas_exp(run.text, run.position);
    if (given.is_text()) bas_error("String where integer was expected for device number");
    const int number = bas_integer(given);
    bas_device *const device = bas_device_find(number);
    if (device == nullptr) bas_error("in bas_ioctl(): Requested device number is out if range.");
    if (!device->is_open() || device->stream == nullptr)
        bas_error("in bas_ioctl(): Requested device number is not in use.");
    if (device->mode != BAS_DEVICE_INPUT && device->mode != BAS_DEVICE_BUFFERED)
        bas_error("in bas_ioctl(): Requested device mode not supported.");
    device->mode = BAS_DEVICE_BUFFERED;
    if (!bas_comma(run)) bas_error("in bas_ioctl(): Expected control string");
    const std::string control = str_upper(bas_text_argument(run, "Expected control string"));
    if (control == "WAIT") return await_input(run, *device, number);
    if (control != "RAW" && control != "LBUF" && control != "BUF") return bas_flow::next;
    device->ends_at_character = control != "RAW";
    device->end_character = '\n';
    if (control == "BUF" && bas_comma(run))
        device->end_character = static_cast<char>(bas_integer_argument(run));
    return bas_flow::next;
}

bas_value fnc_ioctl(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "IOCTL$");
    const int number = bas_integer(arguments[0]);
    const bas_device *const device = bas_device_find(number);
    if (device == nullptr || device->mode != BAS_DEVICE_BUFFERED)
        bas_error("IOCTL$: Device (%d) not open for buffered input.", number);
    return bas_value::of_text(std::to_string(device->gathered.size()));
}

// ---------------------------------------------------------------- where a file stands

bas_value fnc_eof(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "EOF");
    const bas_device &device = used_device(arguments[0]);
    return bas_value::of_integer(device.stream != nullptr && device.read_ahead.empty() &&
                                 std::feof(device.stream.get()) != 0);
}

bas_value fnc_lof(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "LOF");
    const std::string name = used_device(arguments[0]).name;
    posix::stat_record info;
    const bas_pause pause;
    if (posix::stat(name.c_str(), &info) != 0)
        bas_error("in fnc_lof(): failed to find file <%s>", name.c_str());
    return bas_value::of_single(static_cast<double>(info.size));
}

bas_value fnc_loc(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "LOC");
    const bas_device &device = used_device(arguments[0]);
    return bas_value::of_integer(device.has_moved ? device.next_record : 0);
}

// ---------------------------------------------------------------- bits, which count from 1

namespace {

bas_flow change_bit(bas_statement_run &run, const char *statement, bool on) {
    if (!bas_has_more(run)) bas_error("in %s(): failed to find variable", statement);
    const bas_element variable = var_scan_element(run.text, run.position);
    if (variable.variable->type != '%')
        bas_error("in %s(): assignment must be to INTEGER variable", statement);
    bas_comma_or_fail(run);
    const int bit = bas_integer_argument(run);
    if (bit < 1 || bit > 32) bas_error("in %s(): bit number %d out of range", statement, bit);
    const std::uint32_t mask = 1U << (bit - 1);
    const auto before = static_cast<std::uint32_t>(variable.get().integer);
    const std::uint32_t after = on ? before | mask : before & ~mask;
    variable.set(bas_value::of_integer(static_cast<std::int32_t>(after)));
    return bas_flow::next;
}

} // namespace

bas_flow bas_bclr(bas_statement_run &run) {
    return change_bit(run, "bas_bclr", false);
}
bas_flow bas_bset(bas_statement_run &run) {
    return change_bit(run, "bas_bset", true);
}

bas_value fnc_btest(bas_arguments arguments) {
    fnc_check_count(arguments, 2, 2, "btst");
    if (arguments[0].type != '%') bas_error("First parameter to function btst() must be integer.");
    const int bit = bas_integer(arguments[1]);
    if (bit < 1 || bit > 32) bas_error("Bit number parameter to function btst() out of range");
    const auto value = static_cast<std::uint32_t>(arguments[0].integer);
    return bas_value::of_integer(static_cast<int>((value >> (bit - 1)) & 1));
}
