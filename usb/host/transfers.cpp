#include "usb/host/plugged.h"

#include <algorithm>
#include <cerrno>
#include <utility>

// ---------------------------------------------------------------- the line

usb_device::line_use::line_use(usb_device &device) : device_(device) {
    const std::lock_guard hold(device.lock_);
    is_there_ = !device.is_gone_;
    if (is_there_) ++device.users_;
}

usb_device::line_use::~line_use() {
    if (!is_there_) return;
    const std::lock_guard hold(device_.lock_);
    if (--device_.users_ == 0 && device_.is_gone_) device_.last_left_.post();
}

void usb_device::unplug() {
    bool is_used = false;
    {
        const std::lock_guard hold(lock_);
        is_gone_ = true;
        is_used = users_ > 0;
    }
    if (is_used) last_left_.wait_uncancelled();
    line_.reset(); // which ends what still runs
}

bool usb_device::is_plugged_in() {
    const std::lock_guard hold(lock_);
    return !is_gone_;
}

void usb_device::submit(const std::shared_ptr<usbport::transfer> &wanted) {
    {
        const line_use line(*this);
        if (line) return line_->submit(wanted);
    }
    wanted->status = ENODEV;
    wanted->done();
}

void usb_device::abort(const usbport::transfer &unwanted) {
    const line_use line(*this);
    if (line) line_->abort(unwanted);
}

// ---------------------------------------------------------------- one transfer

usb_result usb_result_of(int error) {
    switch (error) {
    case 0: return USB_DONE;
    case EPIPE: return USB_STALLED;
    case ENODEV:
    case ESHUTDOWN: return USB_NO_DEVICE;
    case ECONNRESET:
    case ENOENT: return USB_ABORTED;
    case ETIMEDOUT: return USB_TIMED_OUT;
    case EREMOTEIO: return USB_SHORT;
    case ENOMEM: return USB_NO_MEMORY;
    case EINVAL: return USB_INVALID;
    default: return USB_IO_ERROR;
    }
}

usb_moved usb_device::transfer(const std::shared_ptr<usbport::transfer> &wanted, int patience_ms) {
    const kernel::cancel_hold finish;
    const auto ended = std::make_shared<kernel::semaphore>();
    wanted->done = [ended] { ended->post(); };
    submit(wanted);
    const bool is_late = !ended->wait(patience_ms);
    if (is_late) {
        abort(*wanted);
        ended->wait();
    }
    const usb_result result = usb_result_of(wanted->status);
    return {is_late && result == USB_ABORTED ? USB_TIMED_OUT : result, wanted->moved};
}

namespace {

usb_moved move(usb_device &device, const std::shared_ptr<usbport::transfer> &wanted,
               std::span<std::uint8_t> answer, std::span<const std::uint8_t> data,
               int patience_ms) {
    wanted->data.assign(data.begin(), data.end());
    if (!answer.empty()) wanted->data.resize(answer.size());
    const usb_moved moved = device.transfer(wanted, patience_ms);
    if (!answer.empty())
        std::copy_n(wanted->data.begin(), std::min(moved.count, answer.size()), answer.begin());
    return moved;
}

usb_moved control(usb_device &device, const usb_request &request, std::span<std::uint8_t> answer,
                  std::span<const std::uint8_t> data, int patience_ms) {
    const std::size_t length = answer.size() + data.size();
    if (length > 0xFFFF) return {USB_INVALID, 0};
    const auto wanted = std::make_shared<usbport::transfer>();
    const auto low = [](std::size_t word) { return static_cast<std::uint8_t>(word); };
    const auto high = [](std::size_t word) { return static_cast<std::uint8_t>(word >> 8); };
    wanted->setup = {request.type,        request.request,    low(request.value),
                     high(request.value), low(request.index), high(request.index),
                     low(length),         high(length)};
    return move(device, wanted, answer, data, patience_ms);
}

std::shared_ptr<usbport::transfer> transfer_for(const usb_endpoint &endpoint) {
    auto wanted = std::make_shared<usbport::transfer>();
    wanted->endpoint = endpoint.address;
    if (endpoint.type == usb_transfer_type::interrupt)
        wanted->interval = std::max<std::uint8_t>(endpoint.interval, 1);
    return wanted;
}

usb_request clear_request(const usb_endpoint &endpoint) {
    constexpr std::uint8_t clear_feature = 1;
    return {USB_TO_ENDPOINT, clear_feature, 0, endpoint.address};
}

} // namespace

usb_moved usb_ask(usb_device &device, const usb_request &request, std::span<std::uint8_t> answer,
                  int patience_ms) {
    usb_request asked = request;
    asked.type |= USB_FROM_DEVICE;
    return control(device, asked, answer, {}, patience_ms);
}

usb_moved usb_tell(usb_device &device, const usb_request &request,
                   std::span<const std::uint8_t> data, int patience_ms) {
    return control(device, request, {}, data, patience_ms);
}

usb_moved usb_read(usb_device &device, const usb_endpoint &endpoint, std::span<std::uint8_t> data,
                   int patience_ms) {
    if (!endpoint.is_in()) return {USB_INVALID, 0};
    return move(device, transfer_for(endpoint), data, {}, patience_ms);
}

usb_moved usb_write(usb_device &device, const usb_endpoint &endpoint,
                    std::span<const std::uint8_t> data, int patience_ms) {
    if (endpoint.is_in()) return {USB_INVALID, 0};
    return move(device, transfer_for(endpoint), {}, data, patience_ms);
}

usb_result usb_clear_stall(usb_device &device, const usb_endpoint &endpoint) {
    return usb_tell(device, clear_request(endpoint)).result;
}

usb_result usb_configure(usb_device &device) {
    constexpr std::uint8_t set_configuration = 9;
    return usb_tell(device, {0, set_configuration, device.configuration, 0}).result;
}
