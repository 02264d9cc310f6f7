#include "board/dma/dma.h"

#include "platform/chip/chip.h"
#include "platform/dma/dma.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"

#include <utility>

namespace {

namespace field = dma::descriptor;
static_assert(dma_copy_channel == dma::copy_channel);

struct channel_queue {
    std::byte *descriptors = nullptr;
    dma_request *first = nullptr; // runs
    dma_request *last = nullptr;
};
std::array<channel_queue, dma::channels> queues; // changed with interrupts masked
os_interrupt interrupt;

void set(unsigned channel, std::uint32_t offset, std::uint32_t value) {
    chip::write32(dma::channel_base(channel) + offset, value);
}

void describe(std::byte *words, const dma_run &run, std::uint32_t flags) {
    bytes::store_le32(words + field::next, 0);
    bytes::store_le32(words + field::memory, chip::bus_address(run.memory));
    bytes::store_le32(words + field::row_bytes, run.row_bytes);
    bytes::store_le32(words + field::rows, run.rows);
    bytes::store_le32(words + field::skip, run.skip);
    bytes::store_le32(words + field::flags, flags);
    bytes::store_le32(words + field::target, 0);
    bytes::store_le32(words + field::target_skip, 0);
}

void start(unsigned channel) {
    const channel_queue &queue = queues[channel];
    const dma_request &request = *queue.first;
    const auto &[first, second] = request.runs;
    const std::uint32_t flags = request.row_per_line ? field::row_per_line : 0;
    describe(queue.descriptors, first, flags);
    if (request.copies) {
        bytes::store_le32(queue.descriptors + field::target, chip::bus_address(second.memory));
        bytes::store_le32(queue.descriptors + field::target_skip, second.skip);
    } else if (second.rows > 0) {
        std::byte *const next = queue.descriptors + field::size;
        describe(next, second, flags);
        bytes::store_le32(queue.descriptors + field::next, chip::bus_address(next));
    }
    set(channel, dma::descriptor_register, chip::bus_address(queue.descriptors));
    set(channel, dma::control_register, 1);
}

void complete_first(unsigned channel, dma_status status) {
    channel_queue &queue = queues[channel];
    dma_request *const request = queue.first;
    queue.first = std::exchange(request->next, nullptr);
    if (queue.first != nullptr) start(channel);
    request->done(request, status);
}

void service(os_interrupt *) {
    for (unsigned channel = 0; channel < dma::channels; ++channel) {
        const std::uint32_t status =
            chip::read32(dma::channel_base(channel) + dma::status_register);
        if (status == 0) continue;
        set(channel, dma::status_register, status);
        if (queues[channel].first != nullptr)
            complete_first(channel, (status & dma::failed) != 0 ? DMA_FAILED : DMA_DONE);
    }
}

bool is_reachable(const dma_run &run) {
    return run.rows == 0 ||
           (run.row_bytes > 0 && chip::bus_address(run.memory) != 0 &&
            chip::bus_address(run.memory + std::size_t{run.rows - 1} * (run.row_bytes + run.skip) +
                              run.row_bytes - 1) != 0);
}

bool fits(const dma_request &request) {
    const auto &[first, second] = request.runs;
    if (request.channel >= queues.size() || first.rows == 0 || !is_reachable(first) ||
        !is_reachable(second))
        return false;
    return request.copies == (request.channel == dma_copy_channel) &&
           (!request.copies || (first.rows == second.rows && first.row_bytes == second.row_bytes));
}

} // namespace

int dma_exec_init() {
    if (interrupt.service != nullptr) return 0;
    for (channel_queue &queue : queues) {
        queue.descriptors = static_cast<std::byte *>(
            chip::arena_allocate(field::size * std::tuple_size_v<decltype(dma_request::runs)>));
        if (queue.descriptors == nullptr) return -1;
    }
    OS_INTERRUPT_CREATE(&interrupt, "DMA", chip::dma_vector, 10, service, nullptr, nullptr);
    os_interrupt_attach(&interrupt);
    os_interrupt_unmask(chip::dma_vector);
    return 0;
}

int dma_exec_request(dma_request *request) {
    if (!fits(*request)) return -1;
    kernel::interrupt_mask masked;
    channel_queue &queue = queues[request->channel];
    if (queue.descriptors == nullptr) return -1;
    request->next = nullptr;
    if (queue.first != nullptr) {
        queue.last = queue.last->next = request;
        return 0;
    }
    queue.first = queue.last = request;
    start(request->channel);
    return 0;
}

int dma_exec_copy(const dma_run &from, const dma_run &to) {
    struct {
        kernel::semaphore over;
        dma_status status = DMA_DONE;
    } outcome;
    dma_request request = {.channel = dma_copy_channel,
                           .runs = {from, to},
                           .copies = true,
                           .done =
                               [](dma_request *finished, dma_status status) {
                                   auto &told =
                                       *static_cast<decltype(outcome) *>(finished->context);
                                   told.status = status;
                                   told.over.post();
                               },
                           .context = &outcome};
    if (dma_exec_request(&request) != 0) return -1;
    outcome.over.wait_uncancelled();
    return outcome.status == DMA_DONE ? 0 : -1;
}

int dma_exec_abort(unsigned channel) {
    kernel::interrupt_mask masked;
    set(channel, dma::control_register, 0);
    set(channel, dma::status_register, ~0U);
    int count = 0;
    // Taken out first: a completion routine may queue anew.
    dma_request *request = std::exchange(queues[channel].first, nullptr);
    for (; request != nullptr; ++count) {
        dma_request *const aborted = std::exchange(request, request->next);
        aborted->next = nullptr;
        aborted->done(aborted, DMA_ABORTED);
    }
    return count;
}
