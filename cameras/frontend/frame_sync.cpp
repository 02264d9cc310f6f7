#include "cameras/frontend/frame_sync.h"

#include "board/gpio/gpio.h"
#include "platform/chip/map.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"

#include <array>
#include <utility>

namespace {

struct edge_event {
    int number;
    int edge;
    dmsd_handler handler = nullptr;
};

// Of one decoder. Changed with interrupts masked.
struct sync_line {
    int decoder = 0;
    edge_event begins{DMSD_FIELD, GPIO_RISING};
    edge_event ends{DMSD_DATA_END, GPIO_FALLING};
    int enabled_edges = GPIO_NO_EDGE;
    os_interrupt interrupt;
};
std::array<sync_line, chip::frame_sync_pin.size()> lines;

int pin_of(int decoder) {
    return static_cast<int>(chip::frame_sync_pin.at(static_cast<std::size_t>(decoder)));
}

edge_event *find(int decoder, int event) {
    if (decoder < 0 || decoder >= static_cast<int>(lines.size())) return nullptr;
    sync_line &line = lines[static_cast<std::size_t>(decoder)];
    for (edge_event *each : {&line.begins, &line.ends})
        if (each->number == event) return each;
    return nullptr;
}

void service(os_interrupt *interrupt) {
    const sync_line &line = *static_cast<const sync_line *>(interrupt->data);
    const edge_event &happened = gpio_read(pin_of(line.decoder)) != 0 ? line.begins : line.ends;
    if ((line.enabled_edges & happened.edge) != 0 && happened.handler != nullptr)
        happened.handler(line.decoder);
}

} // namespace

void frame_sync_init(int decoder) {
    sync_line &line = lines.at(static_cast<std::size_t>(decoder));
    os_interrupt &interrupt = line.interrupt;
    if (interrupt.service != nullptr) return;
    line.decoder = decoder;
    const auto vector = static_cast<unsigned>(gpio_irq_vector(pin_of(decoder)));
    gpio_irq_edges(pin_of(decoder), GPIO_NO_EDGE);
    OS_INTERRUPT_CREATE(&interrupt, "VSYNC", vector, 10, service, nullptr, &line);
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
    int &edges = lines[static_cast<std::size_t>(decoder)].enabled_edges;
    edges = enable != 0 ? edges | found->edge : edges & ~found->edge;
    gpio_irq_edges(pin_of(decoder), edges);
    return 1;
}
