#include "board/rpc/internal.h"
#include "board/rpc/rpc.h"

#include "board/ipc/ipc.h"
#include "platform/chip/chip.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>
#include <vector>

namespace {

namespace field = dsp::call_header;

struct call_semaphores {
    os_sem gate;      // lets one call at a time reach the coprocessor
    os_sem completed; // posted once for the call that holds the gate, if it is answered in time
    call_semaphores() {
        OS_SEM_CREATE(&gate, "rpc_gsem", 1);
        OS_SEM_CREATE(&completed, "rpc_csem", 0);
    }
};

call_semaphores &semaphores() {
    static call_semaphores both;
    return both;
}

// The coprocessor works on copies, which it may write to until it completes the call, however late.
// So a caller that gives up leaves its copy here, and the completion frees it.
class posted_copies {
  public:
    void await(std::uint32_t copy) {
        std::lock_guard hold(lock_);
        awaited_ = copy;
    }

    // False when the completion came first; then the semaphore is posted.
    bool give_up() {
        std::lock_guard hold(lock_);
        if (awaited_ == 0) return false;
        abandoned_.push_back(std::exchange(awaited_, 0));
        return true;
    }

    void complete(std::uint32_t copy) {
        {
            std::lock_guard hold(lock_);
            if (copy != awaited_) {
                if (std::erase(abandoned_, copy) > 0) chip::arena_free(chip::host_pointer(copy));
                return;
            }
            awaited_ = 0;
        }
        // The kernel's own call, since this is an interrupt.
        semaphores().completed.kernel_object.post();
    }

  private:
    std::mutex lock_;
    std::uint32_t awaited_ = 0;
    std::vector<std::uint32_t> abandoned_;
};
posted_copies copies;

class posted_request {
  public:
    explicit posted_request(std::span<const std::byte> request)
        : bytes_(static_cast<std::byte *>(chip::arena_allocate(request.size()))) {
        if (bytes_ == nullptr) return;
        std::ranges::copy(request, bytes_);
        address_ = chip::bus_address(bytes_) | chip::uncached;
    }

    // Also when the caller is cancelled while it waits.
    ~posted_request() {
        if (waiting_) {
            if (copies.give_up()) return;
            const kernel::cancel_hold hold;
            OS_SEM_WAIT(&semaphores().completed);
        }
        chip::arena_free(bytes_);
    }
    posted_request(const posted_request &) = delete;
    posted_request &operator=(const posted_request &) = delete;

    bool send(int number) {
        if (bytes_ == nullptr) return false;
        copies.await(address_);
        waiting_ = true;
        const dsp::message call = {.number = static_cast<std::uint32_t>(number),
                                   .request = address_};
        if (ipc_send(dsp::message_kind::call, dsp::core_dsp, call) == 0) return true;
        waiting_ = false;
        copies.await(0);
        return false;
    }

    bool wait() {
        const int status = os_sem_timedwait(&semaphores().completed, os_ticks_per_second());
        waiting_ = status != 0;
        if (status == 0) return true;
        if (status != -2) {
            log_printf(LOG_DEBUG, "CW_RPC: Error waiting on sem\n");
            return false;
        }
        log_printf(LOG_DEBUG, "CW_RPC: Timed out waiting for slave to respond\n");
        log_printf(LOG_DEBUG, "CW_RPC: DSP PC = 0x%X, SAP PC = 0x%X\n",
                   chip::read32(dsp::start_register), chip::read32(dsp::sap_counter_register));
        return false;
    }

    bool done() const {
        return bytes::load_le16(bytes_ + field::result) ==
               static_cast<std::uint16_t>(dsp::call_result::done);
    }

    void copy_back(std::span<std::byte> request) const {
        std::copy_n(bytes_, request.size(), request.begin());
    }

  private:
    std::byte *bytes_;
    std::uint32_t address_ = 0;
    bool waiting_ = false;
};

// Time in calls, in counts of the free-running counter.
std::atomic<std::uint64_t> busy_counts{0};

struct busy_time {
    std::uint32_t begin = chip::hw_ticks();
    ~busy_time() { busy_counts += chip::hw_ticks() - begin; }
};

void fill_header(std::span<std::byte> request, int number) {
    bytes::store_le16(&request[field::number], static_cast<std::uint16_t>(number));
    bytes::store_le16(&request[field::ones], 1);
    bytes::store_le16(&request[field::caller], dsp::core_unit);
    bytes::store_le16(&request[field::caller + 2], 0);
    bytes::store_le32(&request[field::state], static_cast<std::uint32_t>(dsp::call_state::posted));
}

} // namespace

void rpc_init() {
    ipc_set_completion_handler([](std::uint32_t copy) { copies.complete(copy); });
    rpc_start_server();
}

int cwrpc_call(int number, std::span<std::byte> request) {
    os_sem_guard one_at_a_time(semaphores().gate);
    const busy_time counted;
    fill_header(request, number);
    posted_request posted(request);
    if (posted.send(number) && posted.wait() && posted.done()) {
        posted.copy_back(request);
        return 0;
    }
    log_printf(LOG_DEBUG, "CWRPC_API: RPC type %d, sub_system %d failed\n", number,
               static_cast<std::int16_t>(bytes::load_le16(&request[field::subsystem])));
    return -1;
}

std::uint32_t rpc_take_busy_ms() {
    return static_cast<std::uint32_t>(busy_counts.exchange(0) / (1000 * chip::ticks_per_us));
}
