#include "usb/host/plugged.h"

#include "runtime/logger/logger.h"

#include <atomic>
#include <utility>

// It belongs to the listener and to the call that runs.
struct usb_listener::state : std::enable_shared_from_this<usb_listener::state> {
    usb_device_ref device;
    usb_endpoint endpoint;
    const char *log_name = "";
    hearing heard;

    std::shared_ptr<usbport::transfer> packet = std::make_shared<usbport::transfer>();
    std::shared_ptr<usbport::transfer> clearing = std::make_shared<usbport::transfer>();
    int errors = 0; // in a row
    bool has_told = false;
    std::atomic<bool> is_unwanted{false};
    kernel::semaphore ended;

    void prepare();
    void submit(const std::shared_ptr<usbport::transfer> &next);
    void on_packet();
    bool goes_on(usb_result result);
};

void usb_listener::state::prepare() {
    constexpr std::uint8_t clear_feature = 1;
    packet->endpoint = endpoint.address;
    packet->interval = std::max<std::uint8_t>(endpoint.interval, 1);
    packet->data.resize(std::max<std::size_t>(endpoint.packet_size, 1));
    packet->done = [weak = weak_from_this()] {
        if (const auto self = weak.lock()) self->on_packet();
    };
    clearing->setup = {USB_TO_ENDPOINT, clear_feature, 0, 0, endpoint.address, 0, 0, 0};
    clearing->done = [weak = weak_from_this()] {
        if (const auto self = weak.lock()) self->submit(self->packet);
    };
}

// Whoever doesn't want it any more may have aborted just before it began.
void usb_listener::state::submit(const std::shared_ptr<usbport::transfer> &next) {
    device->submit(next);
    if (is_unwanted) device->abort(*next);
}

bool usb_listener::state::goes_on(usb_result result) {
    constexpr int most_errors = 4;
    if (is_unwanted || result == USB_NO_DEVICE || result == USB_ABORTED) return false;
    if (result == USB_DONE) {
        errors = 0;
        return true;
    }
    if (++errors > most_errors) {
        log_printf(LOG_ERROR, "%s: too many errors on interrupt pipe\n", log_name);
        return false;
    }
    if (!std::exchange(has_told, true)) // a bad cable would fill the log
        log_printf(LOG_DEBUG, "%s: restarting interrupt pipe after %s\n", log_name,
                   usb_result_text(result));
    return true;
}

void usb_listener::state::on_packet() {
    const usb_result result = usb_result_of(packet->status);
    const bool has_data = result == USB_DONE || (result == USB_IO_ERROR && packet->moved > 0);
    if (has_data && !is_unwanted) heard(std::span(packet->data).first(packet->moved));
    if (!goes_on(result))
        ended.post();
    else
        submit(result == USB_STALLED ? clearing : packet);
}

usb_listener::usb_listener(const usb_device_ref &device, const usb_endpoint &endpoint,
                           const char *log_name, hearing heard)
    : state_(std::make_shared<state>()) {
    state_->device = device;
    state_->endpoint = endpoint;
    state_->log_name = log_name;
    state_->heard = std::move(heard);
    state_->prepare();
    state_->submit(state_->packet);
}

usb_listener::~usb_listener() {
    state_->is_unwanted = true;
    state_->device->abort(*state_->clearing);
    state_->device->abort(*state_->packet);
    state_->ended.wait_uncancelled();
}
