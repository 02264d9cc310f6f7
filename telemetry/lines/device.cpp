#include "telemetry/lines/internal.h"

#include "board/uart/uart.h"
#include "runtime/logger/logger.h"
#include "telemetry/protocols/protocols.h"

#include <string>

namespace telemetry_lines {

bool device::open() {
    if (is_open()) return true;
    handle_ = uart_open(("com" + std::to_string(port_ + 1)).c_str(), 0);
    if (is_open()) ser_set_port(port_); // the direction of an RS-485 line
    return is_open();
}

void device::close() {
    if (is_open()) uart_close(handle_);
    handle_ = -1;
}

// A frame that repeats would say the same every half second.
int device::tell(int result) {
    if (result != last_result_)
        log_printf(LOG_DEBUG, "TLM_LINE: COM%d, Reason: %s\n", port_ + 1, tlm_reason(result));
    return last_result_ = result;
}

int device::write(std::span<const std::uint8_t> bytes) {
    constexpr int patience = 25;
    constexpr int nap_ms = 10;
    if (!open()) return tell(TLM_PORT_NOT_CONFIGURED);
    const int taken = uart_write(handle_, bytes.data(), bytes.size());
    if (taken < 0) return tell(TLM_COMMS_FAILURE);
    if (taken != static_cast<int>(bytes.size())) return tell(TLM_OUT_QUEUE_FULL);

    // What waits in the driver would come too late for a camera that turns.
    uart_counts counts{};
    uart_ioctl(handle_, UART_GET_COUNTS, &counts);
    for (int idle = 0; counts.to_send > 0; ++idle) {
        if (idle == patience) return tell(TLM_COMMS_FAILURE);
        kernel::thread_sleep(nap_ms);
        const std::uint32_t before = counts.to_send;
        uart_ioctl(handle_, UART_GET_COUNTS, &counts);
        if (counts.to_send < before) idle = 0;
    }
    return tell(TLM_SUCCESS);
}

void device::drop_input() {
    if (open()) uart_ioctl(handle_, UART_FLUSH_INPUT, nullptr);
}

void device::read(std::vector<std::uint8_t> &bytes) {
    std::array<std::uint8_t, 256> some;
    const int count = is_open() ? uart_read(handle_, some.data(), some.size()) : 0;
    if (count > 0) bytes.insert(bytes.end(), some.begin(), some.begin() + count);
}

} // namespace telemetry_lines
