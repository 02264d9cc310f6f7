#include "board/rpc/internal.h"
#include "board/rpc/rpc.h"

#include "board/ipc/ipc.h"
#include "platform/chip/chip.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"

#include <algorithm>
#include <atomic>
#include <list>
#include <mutex>

namespace {

namespace field = dsp::call_header;

// The coprocessor works on copies, which it may write to until it completes the call, however late.
// So a caller that gives up leaves its copy here, and the completion frees it.
class posted_calls {
  public:
    enum class state { free, awaited, answered, abandoned };
    // Where a caller waits. Places are used again, never freed: whoever posts the semaphore may
    // still be at it when the caller has gone on.
    struct place {
        state now = state::free;
        std::uint32_t copy = 0;
        os_sem completed;
        place() { OS_SEM_CREATE(&completed, "rpc_csem", 0); }
    };

    place &take(std::uint32_t copy) {
        std::lock_guard hold(lock_);
        auto found = std::ranges::find(places_, state::free, &place::now);
        if (found == places_.end()) found = places_.emplace(places_.end());
        found->now = state::awaited;
        found->copy = copy;
        return *found;
    }

    void give_back(place &used) {
        std::lock_guard hold(lock_);
        used.now = state::free;
    }

    // False when the completion came first; then the semaphore is posted.
    bool abandon(place &left) {
        std::lock_guard hold(lock_);
        if (left.now == state::answered) return false;
        left.now = state::abandoned;
        return true;
    }

    void complete(std::uint32_t copy) {
        place *answered = nullptr;
        {
            std::lock_guard hold(lock_);
            const auto found = std::ranges::find_if(places_, [copy](const place &each) {
                return each.copy == copy && each.now != state::free;
            });
            if (found == places_.end()) return;
            if (found->now == state::abandoned) {
                found->now = state::free;
                chip::arena_free(chip::host_pointer(copy));
                return;
            }
            found->now = state::answered;
            answered = &*found;
        }
        // The kernel's own call, since this is an interrupt.
        answered->completed.kernel_object.post();
    }

  private:
    std::mutex lock_;
    std::list<place> places_;
};
posted_calls &calls() {
    static posted_calls &all = *new posted_calls; // threads may call while the program ends
    return all;
}

class posted_request {
  public:
    explicit posted_request(std::span<const std::byte> request)
        : bytes_(static_cast<std::byte *>(chip::arena_allocate(request.size())), request.size()) {
        if (bytes_.data() != nullptr) std::ranges::copy(request, bytes_.data());
    }

    // Also when the caller is cancelled while it waits.
    ~posted_request() {
        if (place_ != nullptr) {
            if (withdraw() && calls().abandon(*place_)) return;
            const kernel::cancel_hold hold;
            OS_SEM_WAIT(&place_->completed);
            calls().give_back(*place_);
        }
        chip::arena_free(bytes_.data());
    }
    posted_request(const posted_request &) = delete;
    posted_request &operator=(const posted_request &) = delete;

    bool send(int number) {
        if (bytes_.data() == nullptr) return false;
        const std::uint32_t address = chip::bus_address(bytes_.data()) | chip::uncached;
        place_ = &calls().take(address);
        const dsp::message call = {.number = static_cast<std::uint32_t>(number),
                                   .request = address};
        if (ipc_send(dsp::message_kind::call, dsp::core_dsp, call) == 0) return true;
        leave();
        return false;
    }

    // The coprocessor may use the caller's memory from the moment when it begins. So only a call
    // that it hasn't begun in time is given up; any other one is answered.
    bool wait() {
        int status = os_sem_timedwait(&place_->completed, os_ticks_per_second());
        if (status == -2 && !withdraw()) status = OS_SEM_WAIT(&place_->completed);
        if (status == 0) {
            leave();
            return true;
        }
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
        return bytes::load_le16(&bytes_[field::result]) ==
               static_cast<std::uint16_t>(dsp::call_result::done);
    }

    void copy_back(std::span<std::byte> request) const {
        std::ranges::copy(bytes_, request.begin());
    }

  private:
    bool withdraw() {
        if (!withdrawn_) withdrawn_ = dsp::withdraw_request(bytes_);
        return withdrawn_;
    }
    void leave() {
        calls().give_back(*place_);
        place_ = nullptr;
    }

    std::span<std::byte> bytes_;
    posted_calls::place *place_ = nullptr; // while the coprocessor has the copy
    bool withdrawn_ = false;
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
    ipc_set_completion_handler([](std::uint32_t copy) { calls().complete(copy); });
    rpc_start_server();
}

int cwrpc_call(int number, std::span<std::byte> request) {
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
