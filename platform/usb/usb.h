// What is plugged into the unit's four USB ports. The machine file's [usb] names devices in the
// network: real ones that their owner has exported by USB/IP, the protocol of Linux's own kernel.
//
// A device carries the transfers of its endpoints and knows nothing of what they mean.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

namespace usbport {

inline constexpr int port_count = 4; // they count from 1

// One transfer. Whoever submits it leaves it alone until `done` was called.
struct transfer {
    std::uint8_t endpoint = 0;           // its address: bit 7, from the device
    std::uint8_t interval = 0;           // as the endpoint's descriptor has it
    std::array<std::uint8_t, 8> setup{}; // of endpoint 0, whose direction it tells
    std::vector<std::uint8_t> data;      // what to send, or room for what comes

    int status = 0; // the answer: 0 or an errno number, EPIPE for a stalled endpoint
    std::size_t moved = 0;
    // Called once, mostly on the device's own thread, which mustn't wait for other transfers.
    std::function<void()> done;

    bool is_in() const { return (((endpoint & 0x7F) == 0 ? setup[0] : endpoint) & 0x80) != 0; }
};

// Any thread may call, also after it was pulled out: transfers then end with ENODEV at once.
class device {
  public:
    virtual ~device() = default;
    virtual void submit(const std::shared_ptr<transfer> &wanted) = 0;
    // It ends now, with ECONNRESET, unless it has ended already or is just doing so.
    virtual void abort(const transfer &unwanted) = 0;
    // Waits until it is pulled out.
    virtual void await_end() = 0;
    // Whoever used it before may have chosen a configuration; 0 for none.
    virtual std::uint8_t configuration() const = 0;
};

// Whether the machine file plugs anything in there.
bool is_wired(int port);
// Waits for an answer, a few seconds at most. Null: there is nothing at the moment.
std::unique_ptr<device> connect(int port);

} // namespace usbport
