#include "board/dma/dma.h"

#include "platform/chip/chip.h"
#include "platform/dma/dma.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"

#include <utility>

namespace {

namespace field = dma::descriptor;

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

void start(unsigned channel) {
    const channel_queue &queue = queues[channel];
    const dma_request &request = *queue.first;
    std::byte *last = nullptr;
    for (const dma_run &run : request.runs) {
        if (run.rows == 0) continue;
        std::byte *const words = last == nullptr ? queue.descriptors : last + field::size;
        if (last != nullptr) bytes::store_le32(last + field::next, chip::bus_address(words));
        bytes::store_le32(words + field::next, 0);
        bytes::store_le32(words + field::memory, chip::bus_address(run.memory));
        bytes::store_le32(words + field::row_bytes, run.row_bytes);
        bytes::store_le32(words + field::rows, run.rows);
        bytes::store_le32(words + field::skip, run.skip);
        bytes::store_le32(words + field::flags, request.row_per_line ? field::row_per_line : 0);
        last = words;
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
    if (request->channel >= queues.size() || request->runs[0].rows == 0 ||
        !is_reachable(request->runs[0]) || !is_reachable(request->runs[1]))
        return -1;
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
