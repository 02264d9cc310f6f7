#include "basic/printing/output.h"

#include "basic/errors/errors.h"
#include "basic/processes/interpreter.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"

namespace {

// A line that couldn't go out counts as written to stdio: only the stream's mark tells.
bool write(std::FILE *stream, const std::string &text) {
    std::clearerr(stream);
    return std::fwrite(text.data(), 1, text.size(), stream) == text.size() &&
           std::fflush(stream) == 0 && std::ferror(stream) == 0;
}

void write_to_device(int number, const std::shared_ptr<std::FILE> &stream,
                     const std::string &text) {
    bool is_written = false;
    {
        const bas_pause pause;
        is_written = stream != nullptr && write(stream.get(), text);
    }
    if (!is_written) var_set_int("DEVERR", number);
}

// The process waits for a slow reader, and the others go on.
void write_when_there_is_room(bas_process &process, int number, const bas_device &device,
                              const std::string &text) {
    constexpr std::int64_t patience_ms = 30'000;
    const auto is_over = [number, device, text, until = kernel::now_ms() + patience_ms] {
        if (!bas_device_has_room(device)) {
            if (kernel::now_ms() < until) return false;
            bas_device_cut(device);
        }
        write_to_device(number, device.stream, text);
        return true;
    };
    bas_process_wait(process, {.state = BAS_WAITS_OUTPUT, .channel = number, .is_over = is_over},
                     true);
}

// True when the device takes no output, and the rest of the line is to be skipped.
bool drops_output(bas_device &device, int number) {
    if (device.mode == BAS_DEVICE_DROPS) {
        log_printf(LOG_DEBUG, "BAS_PRN: dumping data due to closed device\n");
        return true;
    }
    if (device.mode != BAS_DEVICE_FREE) return false;
    device.mode = BAS_DEVICE_DROPS;
    log_printf(LOG_DEBUG, "BAS_PRN: device closed, dump data\n");
    var_set_int("DEVERR", number);
    return true;
}

// What was printed before an error goes out, too.
template <typename Write>
void print_and_write(prn_line &line, const std::function<void(prn_output &output)> &print,
                     Write write) {
    prn_output output{line, {}};
    try {
        print(output);
    } catch (...) {
        write(output.text);
        throw;
    }
    write(output.text);
}

} // namespace

bas_flow prn_to_output(bas_statement_run &run, const char *statement,
                       const std::function<void(prn_output &output)> &print) {
    const std::optional<int> number = bas_device_argument(run, statement);
    if (!number) {
        print_and_write(prn_console(), print,
                        [](const std::string &text) { write(bas_output(), text); });
        return bas_flow::next;
    }
    bas_device *const device = bas_device_find(*number);
    if (device == nullptr)
        bas_error("in %s(): Requested device number is out of range.", statement);
    if (drops_output(*device, *number)) return bas_flow::skip;
    if (device->mode != BAS_DEVICE_OUTPUT && device->mode != BAS_DEVICE_APPEND)
        bas_error("in %s(): Requested device is not open for OUTPUT.", statement);
    print_and_write(device->line, print, [&](const std::string &text) {
        if (bas_device_has_room(*device))
            write_to_device(*number, device->stream, text);
        else
            write_when_there_is_room(run.process, *number, *device, text);
    });
    return bas_flow::next;
}
