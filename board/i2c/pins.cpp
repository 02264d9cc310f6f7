// Buses 1 and 2: two pins each, clocked by this code. A line is pulled low by making its pin an
// output, and released by making it an input; the board pulls it up then.
#include "board/i2c/internal.h"

#include "board/gpio/gpio.h"
#include "board/hwconfig/hwconfig.h"
#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <atomic>
#include <cstdio>

namespace i2c {

namespace {

constexpr std::uint32_t us(double time) {
    return static_cast<std::uint32_t>(time * chip::ticks_per_us);
}

// Standard-speed timing.
constexpr std::uint32_t bus_free = us(4.7); // also the clock's least low time
constexpr std::uint32_t hold = us(4.0);     // START hold, clock high, STOP set-up
constexpr std::uint32_t data_setup = us(0.25);
constexpr std::uint32_t data_hold = us(3.45);
constexpr std::uint32_t longest_stretch = us(50);
constexpr std::uint32_t longest_acknowledge = us(200);

class pin_bus {
  public:
    void set_up(int data_pin, int clock_pin);
    bool exists() const { return data_ >= 0; }

    int write(const i2c_request &request);
    int read(i2c_request &request);
    int reset();

  private:
    class claim;

    void pull(int pin) { set(pin, 1); }
    void release(int pin) { set(pin, 0); }
    void set(int pin, int low) {
        gpio_set_output(pin, low);
        last_edge_ = chip::hw_ticks();
    }
    void wait_since_edge(std::uint32_t ticks) const {
        while (chip::hw_ticks() - last_edge_ < ticks) {
        }
    }
    void pause(std::uint32_t ticks) {
        last_edge_ = chip::hw_ticks();
        wait_since_edge(ticks);
    }
    bool wait_for(int pin, int level, std::uint32_t longest) const;

    int pulse();
    int start(std::uint8_t address);
    int send(std::uint8_t byte);
    int receive(std::uint8_t &byte, bool last);
    int send_head(std::uint8_t address, const i2c_request &request);
    int stop();

    int data_ = -1;
    int clock_ = -1;
    bool busy_ = false;
    std::uint32_t last_edge_ = 0;
};

// Two transfers on one bus would spoil each other: the second is refused.
class pin_bus::claim {
  public:
    explicit claim(pin_bus &bus) : bus_(bus) {
        kernel::interrupt_mask masked;
        owned_ = !bus.busy_;
        bus.busy_ = true;
    }
    ~claim() {
        kernel::interrupt_mask masked;
        if (owned_) bus_.busy_ = false;
    }
    claim(const claim &) = delete;
    claim &operator=(const claim &) = delete;
    explicit operator bool() const { return owned_; }

  private:
    pin_bus &bus_;
    bool owned_ = false;
};

bool pin_bus::wait_for(int pin, int level, std::uint32_t longest) const {
    const std::uint32_t begin = chip::hw_ticks();
    while (gpio_read(pin) != level)
        if (chip::hw_ticks() - begin > longest) return false;
    return true;
}

int pin_bus::pulse() {
    release(clock_);
    if (!wait_for(clock_, 1, longest_stretch)) return I2C_ERR_TIMEOUT;
    pause(hold);
    pull(clock_);
    return 0;
}

int pin_bus::start(std::uint8_t address) {
    wait_since_edge(bus_free);
    release(data_);
    release(clock_);
    pause(data_setup);
    if (!wait_for(clock_, 1, longest_stretch)) return I2C_ERR_TIMEOUT;
    pull(data_);
    pause(hold);
    pull(clock_);
    pause(data_setup);
    return send(address);
}

int pin_bus::send(std::uint8_t byte) {
    for (int bit = 7; bit >= 0; --bit) {
        wait_since_edge(bus_free);
        set(data_, (byte >> bit & 1) == 0);
        pause(data_setup);
        if (const int status = pulse(); status != 0) return status;
    }
    release(data_);
    pause(data_setup);
    if (!wait_for(data_, 0, longest_acknowledge)) return I2C_ERR_ABORT;
    return pulse();
}

int pin_bus::receive(std::uint8_t &byte, bool last) {
    unsigned value = 0;
    for (int bit = 0; bit < 8; ++bit) {
        wait_since_edge(bus_free);
        release(clock_);
        if (!wait_for(clock_, 1, longest_stretch)) return I2C_ERR_TIMEOUT;
        value = value << 1 | static_cast<unsigned>(gpio_read(data_));
        pause(hold);
        pull(clock_);
    }
    byte = static_cast<std::uint8_t>(value);
    if (last) return 0;
    pull(data_);
    pause(data_setup);
    wait_since_edge(bus_free);
    const int status = pulse();
    pause(data_hold);
    release(data_);
    return status;
}

int pin_bus::stop() {
    wait_since_edge(bus_free);
    pull(data_);
    pause(data_setup);
    release(clock_);
    pause(hold);
    const bool high = wait_for(clock_, 1, longest_stretch);
    release(data_);
    return high ? 0 : I2C_ERR_TIMEOUT;
}

int pin_bus::send_head(std::uint8_t address, const i2c_request &request) {
    int status = start(address);
    const unsigned sent = request.sub_length == 2 ? 2 : std::min(request.sub_length, 1U);
    for (unsigned n = 0; status == 0 && n < sent; ++n) status = send(request.sub_address[n]);
    return status;
}

int pin_bus::write(const i2c_request &request) {
    const claim mine(*this);
    if (!mine) return I2C_ERR_BUSY;
    int status = send_head(static_cast<std::uint8_t>(request.device), request);
    for (int n = 0; status == 0 && n < request.count; ++n) status = send(request.data[n]);
    stop();
    return status;
}

int pin_bus::read(i2c_request &request) {
    const claim mine(*this);
    if (!mine) return I2C_ERR_BUSY;
    const auto address = static_cast<std::uint8_t>(request.device);
    int status = request.sub_length > 0 ? send_head(address, request) : 0;
    if (status == 0) status = start(address | 1);
    for (int n = 0; status == 0 && n < request.count; ++n)
        status = receive(request.data[n], n == request.count - 1);
    // Nobody acknowledges the last byte, which tells the chip that it was the last.
    release(data_);
    pulse();
    stop();
    return status;
}

// A chip that was cut off in the middle of a byte holds the data line until it has got rid of it.
int pin_bus::reset() {
    const claim mine(*this);
    if (!mine) return I2C_ERR_BUSY;
    release(clock_);
    release(data_);
    wait_since_edge(bus_free);
    int status = 0;
    for (int n = 0; n < 16 && status == 0; ++n) {
        status = pulse();
        wait_since_edge(bus_free);
    }
    const int stopped = stop();
    return status != 0 ? status : stopped;
}

void pin_bus::set_up(int data_pin, int clock_pin) {
    data_ = data_pin;
    clock_ = clock_pin;
    if (!exists()) return;
    gpio_write(data_, 0);
    gpio_write(clock_, 0);
    pull(clock_);
    stop();
    reset();
}

std::array<pin_bus, 3> buses;
std::atomic<unsigned> buses_in_use{0};

// Guarded by masked interrupts.
request_pool<96> pool;
request_list pending;

os_sem requests_pending;
std::atomic<bool> thread_runs{false};

void serve_requests(std::intptr_t, void *) {
    std::fputs("I2C Driver task started\r\n", OS_THREAD_STDOUT_GET());
    for (;;) {
        OS_SEM_WAIT(&requests_pending);
        i2c_request *request = nullptr;
        {
            kernel::interrupt_mask masked;
            request = pending.pop();
        }
        request->status = run_on_pins(*request);
        i2c_request done = *request;
        {
            kernel::interrupt_mask masked;
            pool.give_back(*request); // free before the caller goes on, who may need it at once
        }
        if (done.callback != nullptr) done.callback(&done);
    }
}

} // namespace

void set_up_pin_buses(int bus_count) {
    if (buses_in_use != 0) return;
    const auto count = std::min(static_cast<std::size_t>(bus_count), buses.size());
    for (std::size_t n = 0; n < count; ++n)
        buses[n].set_up(hw_config.i2c_data_pins[n], hw_config.i2c_clock_pins[n]);
    buses_in_use = static_cast<unsigned>(count);
}

int start_pin_thread(int bus_count) {
    if (bus_count != 2 && bus_count != 3) return I2C_ERR_BADPARM;
    if (thread_runs) return 0;
    set_up_pin_buses(bus_count);
    OS_SEM_CREATE(&requests_pending, "I2C_GPIO_SEM", 0);
    if (create_task("I2C", serve_requests, 0, nullptr, 16384, 8) == nullptr) return I2C_ERR_MALLOC;
    thread_runs = true;
    return 0;
}

bool pin_thread_runs() {
    return thread_runs;
}

bool pin_bus_exists(unsigned bus) {
    return bus < buses_in_use && buses[bus].exists();
}

int run_on_pins(i2c_request &request) {
    pin_bus &bus = buses[request.device >> 8];
    switch (request.operation) {
    case i2c_operation::write: return bus.write(request);
    case i2c_operation::read: return bus.read(request);
    case i2c_operation::reset: break;
    }
    return bus.reset();
}

i2c_request *take_pin_request() {
    return pool.take();
}

void submit_to_pins(i2c_request &request) {
    pending.push(request);
    os_sem_post(&requests_pending);
}

} // namespace i2c
