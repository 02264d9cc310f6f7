// All engines: who serves which camera, and what concerns every camera.
#include "board/hwconfig/hwconfig.h"
#include "cameras/grab/engine.h"
#include "platform/chip/map.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/times/times.h"

#include <span>

namespace grabbing {

namespace {

std::array<engine, chip::video_in_base.size()> engines;
// One event for all engines: posting it makes each engine in use attend, whichever of them had
// news.
os_interrupt events;
std::atomic<void (*)(int, bool)> signal_watcher{nullptr};

// The array has a place for each video input of the chip, but just the first hw_config.decoders of
// them are used. That number must not exceed the array's size.
std::span<engine> all_engines() {
    return std::span(engines).first(static_cast<std::size_t>(hw_config.decoders));
}

// Cameras count from 1 and are dealt out in turn: with 4 decoders, camera 4 goes to engine 3, and
// with one decoder they all share engine 0.
engine &engine_of(int camera) {
    return engine_at((camera - 1) % hw_config.decoders);
}

} // namespace

engine &engine_at(int decoder) {
    return engines.at(static_cast<std::size_t>(decoder));
}

void wake_engines() {
    OS_INTERRUPT_POST_HISR(&events);
}

bool start_engines(int standard) {
    // After a failed start this function is called again, and the event must not be created twice.
    if (events.deferred == nullptr)
        OS_INTERRUPT_CREATE(
            &events, "GRAB_CALLBACKS", os_no_vector, 10, nullptr,
            [](os_interrupt *, std::uint32_t) {
                for (engine &each : all_engines()) each.attend();
            },
            nullptr);
    for (int decoder = 0; decoder < hw_config.decoders; ++decoder)
        if (!engine_at(decoder).start(decoder, standard)) return false;
    log_printf(LOG_DEBUG,
               "IMG_GRAB: Initialised %d grab engines. Accounted for %d decoders (%d per engine "
               "dmsd count %d)\n",
               hw_config.decoders, hw_config.decoders, 1, hw_config.decoders);
    return true;
}

void take_request(img_grab *request) {
    if (request->operation != IMG_GRAB_HALT) return engine_of(request->camera).take(request);
    for (engine &each : all_engines()) each.halt();
    finish(request, IMG_GRAB_DONE);
}

void withdraw_request(img_grab *request) {
    if (request->operation != IMG_GRAB_HALT) engine_of(request->camera).withdraw(request);
}

void finish(img_grab *request, int result) {
    request->result = result;
    request->tries = 0;
    time_ms(&request->seconds, &request->milliseconds);
    {
        // img_grab_request tests and sets in_use under the same mask. Result and times are written
        // before, because from here on another thread may use the request again.
        kernel::interrupt_mask masked;
        request->in_use = false;
    }
    const bool tells_signal = request->operation != IMG_GRAB_HALT &&
                              (result == IMG_GRAB_DONE || result == IMG_GRAB_NO_SIGNAL);
    // Loaded once, so that the pointer tested is the pointer called even if img_grab_watch changes
    // it meanwhile.
    if (const auto watcher = signal_watcher.load(); tells_signal && watcher != nullptr)
        watcher(request->camera, result == IMG_GRAB_DONE);
    // This comes last: the callback may post the same request again, so nothing here may touch it
    // afterwards.
    request->callback(request);
}

} // namespace grabbing

void img_grab_watch(void (*watcher)(int camera, bool has_signal)) {
    grabbing::signal_watcher = watcher;
}
