// The two threads behind a domain's writer: one stores what was recorded, the other opens the next
// partitions and closes those that were left.
#include "store/writer/control.h"

#include "runtime/interrupts/interrupts.h"
#include "store/realms/settings.h"
#include "store/services/services.h"

#include <algorithm>
#include <array>
#include <cstdio>

namespace {

constexpr std::int64_t store_every_ticks = 40;
constexpr std::int64_t retry_ticks = 100;

fs_write_control &control_of(void *argument) {
    return *static_cast<fs_write_control *>(argument);
}

void store_task(std::intptr_t, void *argument) {
    fs_write_control &wc = control_of(argument);
    while (!wc.is_ending) {
        os_sem_timedwait(&wc.hand_over, store_every_ticks);
        taken current;
        {
            const store_guard hold(wc.lock);
            if (wc.is_entered) current = wc.current;
        }
        if (current != nullptr) store_records(current, false);
    }
    os_sem_post(&wc.ended);
}

void open_par_write_task(std::intptr_t, void *argument) {
    fs_write_control &wc = control_of(argument);
    while (!wc.is_ending) {
        wc.close_waiting();
        const std::size_t wanted = std::clamp<std::uint32_t>(store_set.write_ahead, 1, 8);
        bool is_short = false;
        while (!is_short && wc.partitions.lock()->ahead.size() < wanted) is_short = !wc.open_one();
        os_sem_timedwait(&wc.open_close, is_short ? retry_ticks : -1);
    }
    os_sem_post(&wc.ended);
}

} // namespace

bool fs_write_control::open_one() {
    const taken next = take_next_partition(domain);
    if (next == nullptr) return false;
    partitions.lock()->ahead.push_back(next);
    os_sem_post(&ready);
    return true;
}

void fs_write_control::close_waiting() {
    const os_mutex_guard hold(closer);
    for (;;) {
        taken left;
        {
            const auto waiting = partitions.lock();
            if (waiting->closing.empty()) return;
            left = std::move(waiting->closing.front());
            waiting->closing.pop_front();
        }
        // Text for which there is no room waits for the next partition.
        const std::size_t room = left->writer->free_space() / par_sector * par_sector;
        const auto text = store_calls.text_get_block(domain, room);
        if (close_partition(left, text) == 0 && !text.empty())
            store_calls.text_stored(domain, text.size());
    }
}

void fs_write_control::start_threads() {
    std::array<char, os_name_size> name{};
    const int number = rec_domain_number(domain);
    std::snprintf(name.data(), name.size(), "OPEN_PAR%d", number);
    create_task(name.data(), open_par_write_task, 0, this, 0x4000, 10);
    std::snprintf(name.data(), name.size(), "STORE_PAR%d", number);
    create_task(name.data(), store_task, 0, this, 0x4000, 9);
}

void fs_write_control::end_threads() {
    is_ending = true;
    os_sem_post(&open_close);
    os_sem_post(&hand_over);
    for (int thread = 0; thread < 2; ++thread) OS_SEM_WAIT(&ended);
    close_waiting();
    const auto waiting = partitions.lock();
    for (const taken &each : waiting->ahead) give_back(each);
    waiting->ahead.clear();
}
