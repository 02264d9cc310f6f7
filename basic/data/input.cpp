// INPUT and LINE INPUT. A process waits for its line from the console, and from senders who bring
// it in parts; other devices are read at once.
#include "basic/console/console.h"
#include "basic/data/assign.h"
#include "basic/data/data.h"
#include "basic/data/stream.h"
#include "basic/devices/devices.h"
#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/processes/process.h"
#include "basic/processes/statements.h"
#include "runtime/text/text.h"

#include <functional>
#include <memory>

namespace {

// The device that "#n," names; null for the console.
bas_device *device_to_read(bas_statement_run &run) {
    const std::optional<int> number = bas_device_argument(run, "bas_input");
    if (!number) return nullptr;
    bas_device *const device = bas_device_find(*number);
    if (device == nullptr) bas_error("in bas_input(): Requested device number is out if range.");
    if (device->mode == BAS_DEVICE_FREE || device->mode == BAS_DEVICE_DROPS)
        bas_error("in bas_input(): Requested device number is not open.");
    if (device->mode != BAS_DEVICE_INPUT && device->mode != BAS_DEVICE_BUFFERED)
        bas_error("in bas_input(): Requested device is not open for INPUT.");
    if (!device->stream) bas_error(BAS_DEVICE);
    return device;
}

// A text in quotes that the line gives, without them.
std::string prompt_of(bas_statement_run &run) {
    skip_blanks(run.text, run.position);
    if (bas_at(run.text, run.position) != '"') return {};
    const std::string quoted = next_element(run.text, run.position);
    return quoted.substr(1, quoted.size() - 1 - (quoted.size() > 1 && quoted.ends_with('"')));
}

// "NAME"; prints "NAME? ", "NAME", only "NAME". A comma before everything prints nothing.
void ask(bas_statement_run &run) {
    if (bas_comma(run)) return;
    skip_separators(run.text, run.position);
    const std::string prompt = prompt_of(run);
    const bool asks = !bas_comma(run);
    prn_puts(asks ? prompt + "? " : prompt);
    skip_separators(run.text, run.position);
}

void assign_reply(std::string_view variables, std::string_view reply) {
    for (std::size_t position = 0, next = 0; next != std::string_view::npos;) {
        skip_separators(variables, position);
        if (bas_ends_statement(bas_at(variables, position))) break;
        const bas_element variable = var_scan_element(variables, position);
        next = reply.find(',');
        assign_item(variable, reply.substr(0, next));
        if (next != std::string_view::npos) reply.remove_prefix(next + 1);
    }
}

void assign_from(bas_device &device, bas_statement_run &run) {
    const std::shared_ptr<std::FILE> stream = bas_device_input(device);
    while (skip_separators(run.text, run.position), bas_has_more(run)) {
        const bas_element variable = var_scan_element(run.text, run.position);
        assign_item(variable,
                    variable.variable->type == '$' ? stream_text(*stream) : stream_number(*stream));
    }
}

// ---------------------------------------------------------------- lines that come in parts

// What IOCTL gathers is waited for by IOCTL.
bool waits_for_lines(const bas_device &device) {
    return device.brings_parts && device.mode == BAS_DEVICE_INPUT;
}

// What has come since the last item.
struct arriving {
    bas_device &device;
    const std::shared_ptr<std::FILE> stream = device.stream;
    std::string text;
    bool is_all = bas_device_is_over(device); // its sender is gone, or ends no line

    // Takes the next line, or what has come of it. Whether it is whole, or nothing follows.
    bool take_line(std::size_t most) {
        bas_device_input(device);
        for (int each; text.size() < most && (each = bas_device_next(device, *stream)) != EOF;) {
            text += static_cast<char>(each);
            if (each == '\n') return true;
        }
        // An empty datagram, as port scanners send, is no end.
        const bool is_over = device.may_leave || !text.empty();
        is_all = (is_over && std::feof(stream.get()) != 0) || text.size() >= most;
        return is_all;
    }
};

// Assigns what has come. Whether all variables have their values.
bool assign_what_came(arriving &from, std::string_view variables, std::size_t &position) {
    constexpr std::size_t most = 65536;
    while (skip_separators(variables, position), !bas_ends_statement(bas_at(variables, position))) {
        if (from.is_all && from.text.empty()) bas_error(BAS_OUT_OF_DATA);
        std::size_t behind = position;
        const bas_element variable = var_scan_element(variables, behind);
        const bool is_text = variable.variable->type == '$';
        std::optional<std::string> item;
        while (!(item = text_item(from.text, is_text, !from.is_all)))
            if (!from.take_line(most)) return false;
        assign_item(variable, *item);
        position = behind;
    }
    from.device.read_ahead.insert(0, from.text);
    return true;
}

// Until `take` has what it needs, or the device is closed. `take` is asked at once.
bas_flow await_device(bas_statement_run &run, bas_device &device,
                      std::function<bool(arriving &)> take) {
    const auto from = std::make_shared<arriving>(device);
    if (take(*from)) return bas_flow::next;
    const auto is_over = [from, line = run.line, take = std::move(take)] {
        return from->device.stream != from->stream || take(*from);
    };
    const auto number = static_cast<int>(&device - bas_device_find(0));
    bas_process_wait(run.process, {.state = BAS_WAITS_IOCTL, .channel = number, .is_over = is_over},
                     true);
    return bas_flow::next;
}

// The rest of the statement, which the reply fills.
std::string_view rest_of(bas_statement_run &run) {
    const std::size_t begin = run.position;
    bool is_quoted = false;
    for (char each; !bas_ends_line(each = bas_at(run.text, run.position)); ++run.position) {
        if (each == '"') is_quoted = !is_quoted;
        if (each == ':' && !is_quoted) break;
    }
    return run.text.substr(begin, run.position - begin);
}

std::string line_from(bas_device &device) {
    if (device.mode != BAS_DEVICE_BUFFERED) {
        const std::shared_ptr<std::FILE> stream = bas_device_input(device);
        return stream_line(*stream);
    }
    const std::string bytes = device.gathered.substr(0, bas_longest_text);
    device.gathered.erase(0, bytes.size());
    return bytes;
}

} // namespace

bas_flow bas_input(bas_statement_run &run) {
    if (bas_device *const device = device_to_read(run)) {
        if (waits_for_lines(*device))
            return await_device(
                run, *device,
                [variables = rest_of(run), position = std::size_t{0}](arriving &from) mutable {
                    return assign_what_came(from, variables, position);
                });
        assign_from(*device, run);
        return bas_flow::next;
    }
    ask(run);
    const std::string_view variables = rest_of(run);
    bas_console_ask(run.process, [line = run.line, variables](std::string_view reply) {
        assign_reply(variables, reply);
    });
    return bas_flow::next;
}

bas_flow bas_line_input(bas_statement_run &run) {
    if (str_upper(next_element(run.text, run.position)) != "INPUT") bas_error(BAS_SYNTAX);
    skip_blanks(run.text, run.position);
    if (bas_at(run.text, run.position) == ';') ++run.position;
    bas_device *const device = device_to_read(run);
    bas_comma(run);
    if (const std::string prompt = prompt_of(run); !prompt.empty()) prn_puts(prompt);
    skip_separators(run.text, run.position);
    const bas_element variable = var_scan_element(run.text, run.position);
    if (variable.variable->type != '$') bas_error("in bas_line(): String variable required");
    if (device != nullptr && waits_for_lines(*device))
        return await_device(run, *device, [variable](arriving &from) {
            if (!from.take_line(bas_longest_line)) return false;
            variable.set(bas_value::of_text(str_trim_right_set(from.text, "\r\n")));
            return true;
        });
    if (device != nullptr)
        variable.set(bas_value::of_text(line_from(*device)));
    else
        bas_console_ask(run.process, [variable](std::string_view reply) {
            variable.set(bas_value::of_text(reply));
        });
    return bas_flow::next;
}
