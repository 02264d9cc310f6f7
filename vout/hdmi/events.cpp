/*
 * Follows the monitor's hotplug state in a task that sleeps on a semaphore. The pin's interrupt
 * and a two-second clock both wake it through the same deferred handler, and a flag tells it which
 * of them it was. The semaphore must exist before start, as the task and the handlers use it at
 * once.
 */
#include "vout/hdmi/internal.h"

#include "board/gpio/gpio.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

namespace hdmi {

namespace {

constexpr int event_pin = 39;
constexpr int priority = 10;
constexpr std::size_t stack_size = 8192;

} // namespace

bool event_task::create() {
    if (OS_SEM_CREATE(&wake_, "HDMI Event", 0) == 0) return true;
    log_printf(LOG_DEBUG, "%s: SEM create fail\n", rules_.name);
    return false;
}

void event_task::start() {
    if (create_task(
            "HDMI Event handler",
            [](std::intptr_t, void *self) { static_cast<event_task *>(self)->loop(); }, 0, this,
            stack_size, priority) == nullptr) {
        log_printf(LOG_DEBUG, "%s: Thread create fail\n", rules_.name);
        return;
    }
    vector_ = static_cast<unsigned>(gpio_irq_vector(event_pin));
    OS_INTERRUPT_CREATE(
        &interrupt_, "HDMI", vector_, priority,
        [](os_interrupt *interrupt) {
            auto &self = *static_cast<event_task *>(interrupt->data);
            // Masked until the task has dealt with the chip; a pin that stays low would otherwise
            // interrupt again without end.
            os_interrupt_mask(self.vector_);
            self.interrupted_ = true;
            OS_INTERRUPT_POST_HISR(interrupt);
        },
        [](os_interrupt *interrupt, std::uint32_t) {
            os_sem_post(&static_cast<event_task *>(interrupt->data)->wake_);
        },
        this);
    os_interrupt_attach(&interrupt_);
    if (rules_.low_level)
        gpio_irq_low_level(event_pin);
    else
        gpio_irq_edges(event_pin, GPIO_RISING);
    os_interrupt_unmask(vector_);
    timer_add_second_isr_callback(
        [](std::uint32_t seconds, void *argument) {
            if (seconds % 2 == 0)
                OS_INTERRUPT_POST_HISR(&static_cast<event_task *>(argument)->interrupt_);
        },
        this);
    // Such a monitor may never raise an edge, so the first round is started by hand.
    os_sem_post(&wake_); // a monitor that was there before
}

void event_task::loop() {
    bool is_masked = false;
    hotplug_ = read_hotplug();
    log_printf(LOG_DEBUG, "%s: initial state %d\n", rules_.name, hotplug_.load());
    for (;;) {
        OS_SEM_WAIT(&wake_);
        const bool interrupted = interrupted_.exchange(false);
        is_masked |= interrupted;
        const bool is_served = rules_.woken(interrupted);
        hotplug_ = read_hotplug();
        // After an interrupt that the chip can't explain, the vector stays masked. The next wake
        // by the clock has interrupted false but is_masked still true, so it gets past this line
        // and unmasks.
        if (!is_masked || (interrupted && !is_served)) continue;
        is_masked = false;
        if (rules_.low_level) gpio_irq_low_level(event_pin);
        os_interrupt_unmask(vector_);
    }
}

} // namespace hdmi
