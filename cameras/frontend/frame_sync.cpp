#include "cameras/frontend/frame_sync.h"

#include "board/gpio/gpio.h"
#include "platform/chip/map.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"

#include <utility>

namespace {

struct edge_event {
    int number;
    int edge;
    dmsd_handler handler = nullptr;
};

// Changed with interrupts masked.
edge_event begins{DMSD_FIELD, GPIO_RISING};
edge_event ends{DMSD_DATA_END, GPIO_FALLING};
int enabled_edges = GPIO_NO_EDGE;
os_interrupt interrupt;

edge_event *find(int decoder, int event) {
    if (decoder != 0) return nullptr;
    for (edge_event *each : {&begins, &ends})
        if (each->number == event) return each;
    return nullptr;
}

void service(os_interrupt *) {
    const edge_event &happened = gpio_read(chip::frame_sync_pin) != 0 ? begins : ends;
    if ((enabled_edges & happened.edge) != 0 && happened.handler != nullptr) happened.handler(0);
}

} // namespace

void frame_sync_init() {
    if (interrupt.service != nullptr) return;
    const auto vector = static_cast<unsigned>(gpio_irq_vector(chip::frame_sync_pin));
    gpio_irq_edges(chip::frame_sync_pin, GPIO_NO_EDGE);
    OS_INTERRUPT_CREATE(&interrupt, "VSYNC", vector, 10, service, nullptr, nullptr);
    os_interrupt_attach(&interrupt);
    os_interrupt_unmask(vector);
}

dmsd_handler frame_sync_attach(int decoder, int event, dmsd_handler handler) {
    kernel::interrupt_mask masked;
    edge_event *const found = find(decoder, event);
    return found != nullptr ? std::exchange(found->handler, handler) : nullptr;
}

int frame_sync_control(int decoder, int event, int enable) {
    kernel::interrupt_mask masked;
    const edge_event *const found = find(decoder, event);
    if (found == nullptr) return 0;
    enabled_edges = enable != 0 ? enabled_edges | found->edge : enabled_edges & ~found->edge;
    gpio_irq_edges(chip::frame_sync_pin, enabled_edges);
    return 1;
}
