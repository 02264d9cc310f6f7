#include "board/i2c/i2c.h"

#include "board/i2c/internal.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"

#include <algorithm>
#include <array>
#include <atomic>

namespace {

using namespace i2c;

// Guarded by masked interrupts.
request_pool<32> pool;
std::atomic<bool> is_queued{false};

i2c_request make_request(i2c_operation operation, std::uint32_t device, unsigned sub_length,
                         std::uint32_t sub_address, int count, const void *data) {
    i2c_request request;
    request.device = device;
    request.operation = operation;
    request.sub_length = std::min(sub_length, 4U);
    for (unsigned n = 0; n < request.sub_length; ++n)
        request.sub_address[n] =
            static_cast<std::uint8_t>(sub_address >> 8 * (request.sub_length - 1 - n));
    request.count = count;
    // A write only ever reads it.
    request.data = static_cast<std::uint8_t *>(const_cast<void *>(data));
    return request;
}

bool is_on_pins(const i2c_request &request) {
    return request.device > 0xff;
}

bool has_good_parameters(const i2c_request &request) {
    if (is_on_pins(request) && !pin_bus_exists(request.device >> 8)) return false;
    const int fewest = request.operation == i2c_operation::read ? 1 : 0;
    return request.count >= fewest && (request.count == 0 || request.data != nullptr);
}

bool runs_queued(const i2c_request &request) {
    return is_on_pins(request) ? pin_thread_runs() : is_queued.load();
}

int run_now(i2c_request &request) {
    return is_on_pins(request) ? run_on_pins(request) : run_polled(request);
}

// False without a free request.
bool enqueue(const i2c_request &wanted) {
    kernel::interrupt_mask masked;
    i2c_request *const request = is_on_pins(wanted) ? take_pin_request() : pool.take();
    if (request == nullptr) return false;
    *request = wanted;
    is_on_pins(wanted) ? submit_to_pins(*request) : submit(*request);
    return true;
}

// The driver writes to the waiting caller's stack and buffer: the caller stays until it is done,
// also when somebody cancels its thread.
class completion {
  public:
    completion() { OS_SEM_CREATE(&done_, "I2C_WAIT", 0); }
    ~completion() {
        if (expected_) OS_SEM_WAIT(&done_);
    }
    completion(const completion &) = delete;
    completion &operator=(const completion &) = delete;

    int wait() {
        OS_SEM_WAIT(&done_);
        expected_ = false;
        return status_;
    }
    void forget() { expected_ = false; }
    static void complete(i2c_request *request) {
        auto &self = *static_cast<completion *>(request->callback_data);
        self.status_ = request->status;
        os_sem_post(&self.done_);
    }

  private:
    os_sem done_;
    bool expected_ = true;
    int status_ = 0;
};

int refuse(const char *caller, const i2c_request &request, int status) {
    if (is_on_pins(request)) return status;
    constexpr std::array names = {"", "", "I2C_ERR_BUSY", "I2C_ERR_BADPARM",
                                  "I2C_ERR_TASK_CONTEXT"};
    log_printf(LOG_DEBUG, "I2C_DRV_5631: %s, %s\n", caller,
               names.at(static_cast<std::size_t>(status)));
    return status;
}

int run_and_wait(const char *caller, i2c_request request) {
    if (!has_good_parameters(request)) return refuse(caller, request, I2C_ERR_BADPARM);
    if (!runs_queued(request)) return run_now(request);
    if (OS_CURRENT_CONTEXT() != OS_CONTEXT_THREAD)
        return refuse(caller, request, I2C_ERR_TASK_CONTEXT);
    completion completed;
    request.callback = completion::complete;
    request.callback_data = &completed;
    if (enqueue(request)) return completed.wait();
    completed.forget();
    return refuse(caller, request, I2C_ERR_BUSY);
}

} // namespace

int i2c_put_wait(std::uint32_t device, unsigned sub_length, std::uint32_t sub_address, int count,
                 const void *data) {
    return run_and_wait("i2c_put_wait", make_request(i2c_operation::write, device, sub_length,
                                                     sub_address, count, data));
}

int i2c_get_wait(std::uint32_t device, unsigned sub_length, std::uint32_t sub_address, int count,
                 void *data) {
    return run_and_wait("i2c_get_wait", make_request(i2c_operation::read, device, sub_length,
                                                     sub_address, count, data));
}

int i2c_put_nowait(std::uint32_t device, unsigned sub_length, std::uint32_t sub_address, int count,
                   const void *data, i2c_callback callback, void *callback_data,
                   std::uintptr_t user_word) {
    i2c_request request =
        make_request(i2c_operation::write, device, sub_length, sub_address, count, data);
    request.callback = callback;
    request.callback_data = callback_data;
    request.user_word = user_word;
    if (!has_good_parameters(request)) return refuse("i2c_put_nowait", request, I2C_ERR_BADPARM);
    if (runs_queued(request))
        return enqueue(request) ? 0 : refuse("i2c_put_nowait", request, I2C_ERR_BUSY);
    request.status = run_now(request);
    if (callback != nullptr) callback(&request);
    return request.status;
}

void i2c_setup(int bus_count) {
    set_up_controller();
    if (bus_count > 1) set_up_pin_buses(bus_count);
}

int i2c_start_queue(int bus_count) {
    if (is_queued) return 0;
    if (OS_CURRENT_CONTEXT() != OS_CONTEXT_THREAD) return I2C_ERR_TASK_CONTEXT;
    set_up_controller();
    use_interrupt([](i2c_request &request) { pool.give_back(request); });
    is_queued = true;
    return bus_count > 1 ? start_pin_thread(bus_count) : 0;
}
