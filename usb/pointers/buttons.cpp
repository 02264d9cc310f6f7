#include "usb/pointers/internal.h"

#include <utility>

void pointer_button::tell_to(telling tell) {
    constexpr std::int32_t patience_ms = 1000;
    tell_ = std::move(tell);
    timer_ = {.ticks = patience_ms,
              .callback = [](void *self) { static_cast<pointer_button *>(self)->time_is_up(); },
              .argument = this};
}

void pointer_button::press(bool down) {
    std::unique_lock hold(lock_);
    const state before = now_;
    if (before == state::idle && down) {
        now_ = state::pressed;
        if (timer_start(&timer_) == 0) return;
        now_ = state::held; // no timer is free: then it isn't told from a click
        tell_(1);
    } else if (before == state::pressed && !down) {
        now_ = state::clicked;
    } else if (before == state::clicked && down) {
        now_ = state::held;
        tell_(2);
        hold.unlock(); // the timer's call may be waiting for it
        timer_cancel(&timer_);
    } else if (before == state::held && !down) {
        now_ = state::idle;
        tell_(0);
    }
}

void pointer_button::time_is_up() {
    const std::lock_guard hold(lock_);
    if (now_ == state::pressed) {
        now_ = state::held;
        tell_(1);
    } else if (now_ == state::clicked) {
        now_ = state::idle;
        tell_(1);
        tell_(0);
    }
}

void pointer_button::forget() {
    {
        const std::lock_guard hold(lock_);
        now_ = state::idle;
    }
    timer_cancel(&timer_);
}
