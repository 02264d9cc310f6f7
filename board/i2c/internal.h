// What the parts of the I2C driver share.
#pragma once

#include "board/i2c/i2c.h"

#include <array>
#include <cstddef>

namespace i2c {

// First in, first out. Changed with interrupts masked.
class request_list {
  public:
    void push(i2c_request &request) {
        request.next = nullptr;
        (last_ != nullptr ? last_->next : first_) = &request;
        last_ = &request;
    }
    i2c_request *pop() {
        i2c_request *const taken = first_;
        if (taken == nullptr) return nullptr;
        first_ = taken->next;
        if (first_ == nullptr) last_ = nullptr;
        return taken;
    }

  private:
    i2c_request *first_ = nullptr;
    i2c_request *last_ = nullptr;
};

template <std::size_t Size> class request_pool {
  public:
    request_pool() {
        for (i2c_request &each : requests_) free_.push(each);
    }
    i2c_request *take() { return free_.pop(); }
    void give_back(i2c_request &request) {
        request = {};
        free_.push(request);
    }

  private:
    std::array<i2c_request, Size> requests_;
    request_list free_;
};

// ---------------------------------------------------------------- bus 0, the controller

void set_up_controller();

// Runs the transfer to its end in the caller, before the controller's interrupt is used.
int run_polled(i2c_request &request);

// Starts or queues it. Interrupts are masked.
void submit(i2c_request &request);

// From now on the controller's interrupt drives the transfers, and `finished` gets each request
// that has a callback, in the interrupt's deferred routine, and each that has none at once.
void use_interrupt(void (*finished)(i2c_request &request));

// ---------------------------------------------------------------- buses 1 and 2, on pins

// Releases the lines of the first `bus_count` buses and ends whatever their chips were doing. Once.
void set_up_pin_buses(int bus_count);

// Starts the thread that serves them. 0 or a status.
int start_pin_thread(int bus_count);
bool pin_thread_runs();

bool pin_bus_exists(unsigned bus);

int run_on_pins(i2c_request &request);

// Both with interrupts masked; the first is null without a free request.
i2c_request *take_pin_request();
void submit_to_pins(i2c_request &request);

} // namespace i2c
