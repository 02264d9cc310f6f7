// The two threads behind a domain's writer: one stores what was recorded, the other opens the next
// partitions and closes those that were left. Both may be kept by a drive that is slow or dying:
// then they are relieved, so that recording goes on elsewhere.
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
constexpr std::int64_t patience = 5'000;      // milliseconds, with a disk
constexpr std::int64_t long_patience = 8'000; // where only one is left that was slow, too
// After a slow one has woken up. Its cable may just have been out: others come first, until they
// would lose what they have recorded since, and then it is better than one that is slow now. Each
// change takes a partition, so it isn't made at once.
constexpr std::int64_t avoidance = 600'000;
constexpr std::int64_t rest = 60'000;
// A drive may refuse the end of a partition for a while. What waits for it takes memory.
constexpr std::int64_t retry_pause = 60'000;
constexpr int most_tries = 10;
constexpr std::ptrdiff_t most_refused = 4;

fs_write_control &control_of(void *argument) {
    return *static_cast<fs_write_control *>(argument);
}

// Does what needs the disk. False when the worker was relieved meanwhile.
template <typename work>
bool work_on(fs_write_control &wc, const shared_worker &own, const std::string &disk, work do_it) {
    {
        const auto shared = wc.shared.lock();
        own->since = kernel::now_ms();
        own->disk = disk;
    }
    do_it();
    const auto shared = wc.shared.lock();
    if (std::ranges::find(shared->relieved, own) != shared->relieved.end()) return false;
    own->disk.clear();
    return true;
}

// One that was left on the disk, or anywhere but where somebody else has to wait for it. With
// `again` one that was refused before, and whose time has come.
taken find_left(fs_write_control &wc, const std::string *disk, bool again = false) {
    const auto shared = wc.shared.lock();
    const std::int64_t now = kernel::now_ms();
    const auto found = std::ranges::find_if(shared->closing, [&](const taken &each) {
        if ((each->next_try != 0) != again) return false;
        if (each->next_try > now && !wc.is_ending) return false;
        return disk != nullptr ? each->disk == *disk : !shared->keeps_somebody(each->disk);
    });
    return found != shared->closing.end() ? *found : nullptr;
}

void close_and_forget(fs_write_control &wc, const taken &left) {
    const auto others = std::ranges::count_if(wc.shared.lock()->closing, [&](const taken &each) {
        return each != left && each->next_try != 0;
    });
    const bool is_closed = close_left(left, wc.domain, wc.is_ending || others >= most_refused);
    const auto shared = wc.shared.lock();
    left->next_try = kernel::now_ms() + retry_pause;
    if (is_closed) std::erase(shared->closing, left);
}

// Before a thread ends. A relieved one sees to what was left on its disk.
void end_worker(fs_write_control &wc, const shared_worker &own, bool is_on_duty) {
    if (!is_on_duty) {
        while (const taken left = find_left(wc, &own->disk)) close_and_forget(wc, left);
        const auto shared = wc.shared.lock();
        std::erase(shared->relieved, own);
        shared->troubles[own->disk].awake_since = kernel::now_ms();
    }
    os_sem_post(&wc.open_close);
    os_sem_post(&wc.ended);
}

void store_task(std::intptr_t, void *argument) {
    fs_write_control &wc = control_of(argument);
    const shared_worker own = wc.shared.lock()->workers[store_worker::STORES];
    bool is_on_duty = true;
    while (is_on_duty && !wc.is_ending) {
        os_sem_timedwait(&wc.hand_over, store_every_ticks);
        taken current;
        {
            const store_guard hold(wc.lock);
            if (wc.is_entered) current = wc.current;
        }
        if (current != nullptr)
            is_on_duty = work_on(wc, own, current->disk, [&] { store_records(current, false); });
        if (is_on_duty && wc.awaits_store.exchange(false)) os_sem_post(&wc.stored);
    }
    end_worker(wc, own, is_on_duty);
}

bool close_waiting(fs_write_control &wc, const shared_worker &own) {
    while (const taken left = find_left(wc, nullptr))
        if (!work_on(wc, own, left->disk, [&] { close_and_forget(wc, left); })) return false;
    return true;
}

enum class outcome { opened, none_left, relieved };

outcome open_one(fs_write_control &wc, const shared_worker &own) {
    forgive_partitions(wc.domain);
    taken next;
    while (next == nullptr) {
        slow_disks slow = wc.shared.lock()->slow(avoidance);
        const std::uint32_t began = wc.shared.lock()->trouble_began(slow);
        if (!has_next_partition(wc.domain, slow, began)) slow = wc.shared.lock()->slow(rest);
        const auto chosen = choose_next_partition(wc.domain, slow);
        if (!chosen) return outcome::none_left;
        if (work_on(wc, own, chosen->disk, [&] { next = open_partition(*chosen); })) continue;
        if (next != nullptr) give_back(next);
        return outcome::relieved;
    }
    wc.shared.lock()->ahead.push_back(next);
    os_sem_post(&wc.ready);
    return outcome::opened;
}

void open_par_write_task(std::intptr_t, void *argument) {
    fs_write_control &wc = control_of(argument);
    const shared_worker own = wc.shared.lock()->workers[store_worker::OPENS];
    bool is_on_duty = true;
    while (is_on_duty && !wc.is_ending) {
        is_on_duty = close_waiting(wc, own);
        const std::size_t wanted = std::clamp<std::uint32_t>(store_set.write_ahead, 1, 8);
        outcome last = outcome::opened;
        while (is_on_duty && last == outcome::opened && wc.shared.lock()->ahead.size() < wanted) {
            last = open_one(wc, own);
            is_on_duty = last != outcome::relieved;
        }
        if (!is_on_duty) break;
        if (const taken refused = find_left(wc, nullptr, true)) {
            is_on_duty = work_on(wc, own, refused->disk, [&] { close_and_forget(wc, refused); });
            continue;
        }
        const bool is_done = last == outcome::opened && wc.shared.lock()->closing.empty();
        os_sem_timedwait(&wc.open_close, is_done ? -1 : retry_ticks);
    }
    end_worker(wc, own, is_on_duty);
}

} // namespace

bool fs_write_control::shared_work::keeps_somebody(const std::string &disk) const {
    return std::ranges::any_of(relieved, [&](const auto &each) { return each->disk == disk; });
}

slow_disks fs_write_control::shared_work::slow(std::int64_t time_awake) const {
    slow_disks found;
    for (const shared_worker &each : relieved) found.push_back(each->disk);
    for (const auto &[disk, last] : troubles)
        if (kernel::now_ms() - last.awake_since < time_awake) found.push_back(disk);
    return found;
}

std::uint32_t fs_write_control::shared_work::trouble_began(const slow_disks &disks) const {
    std::uint32_t first = ~std::uint32_t{0};
    for (const std::string &disk : disks) first = std::min(first, troubles.at(disk).began);
    return first;
}

bool close_left(const taken &left, rec_domain domain, bool is_last_try) {
    // Text is stored once: while it is on its way to a slow drive, others go without.
    static std::array<std::atomic<bool>, rec_domains> has_text_on_way;
    std::atomic<bool> &is_on_way = has_text_on_way[static_cast<std::size_t>(domain)];
    const os_mutex_guard hold(left->closing);
    if (left->is_left) return true;
    if (left->writer->entries() == 0) {
        give_back(left);
        return left->is_left = true;
    }
    // Later text belongs to later partitions.
    const bool takes_text = left->tries == 0 && is_changed(*left) && !is_on_way.exchange(true);
    // Text for which there is no room waits for the next partition.
    const std::size_t room = left->writer->free_space() / par_sector * par_sector;
    const auto text =
        takes_text ? store_calls.text_get_block(domain, room) : std::vector<std::uint8_t>();
    is_last_try |= left->tries + 1 >= most_tries;
    if (close_partition(left, text, is_last_try) == 0 && !text.empty())
        store_calls.text_stored(domain, text.size());
    if (takes_text) is_on_way = false;
    return left->is_left;
}

std::string fs_write_control::relieve_worker(bool awaits_close) {
    for (const store_worker::role role : {store_worker::STORES, store_worker::OPENS}) {
        std::string disk;
        slow_disks slow;
        std::int64_t since = 0;
        bool has_other = false;
        {
            const auto work = shared.lock();
            store_worker &own = *work->workers[role];
            const std::int64_t now = kernel::now_ms();
            const std::int64_t kept = now - own.since;
            if (own.disk.empty() || kept < patience) continue;
            // A disk that wakes up has its time as long as others are open.
            if (role == store_worker::OPENS && !awaits_close && !work->ahead.empty()) continue;
            if (now - own.looked < 1000) continue; // a large store isn't searched for each picture
            own.looked = now;
            since = own.since;
            disk = own.disk;
            slow = work->slow(kept < long_patience ? avoidance : rest);
            slow.push_back(disk);
            has_other = std::ranges::any_of(work->ahead, [&](const taken &each) {
                return std::ranges::find(slow, each->disk) == slow.end();
            });
        }
        if (!has_other && !has_next_partition(domain, slow)) continue;
        const std::uint32_t generation = store_state()->generations;
        {
            const auto work = shared.lock();
            const store_worker &own = *work->workers[role];
            if (own.since != since || own.disk != disk) continue; // it has gone on, or is done
            // One trouble lasts until the disk was quiet for long enough.
            const slow_disks in_trouble = work->slow(avoidance);
            if (std::ranges::find(in_trouble, disk) == in_trouble.end())
                work->troubles[disk] = {generation, kernel::now_ms()};
            work->relieved.push_back(work->workers[role]);
            // What was opened there isn't needed.
            const auto unneeded = std::ranges::stable_partition(
                work->ahead, [&](const taken &each) { return each->disk != disk; });
            work->closing.insert(work->closing.end(), unneeded.begin(), unneeded.end());
            work->ahead.erase(unneeded.begin(), unneeded.end());
        }
        start_worker(role);
        os_sem_post(&open_close);
        return disk;
    }
    return {};
}

void fs_write_control::start_worker(store_worker::role role) {
    {
        const auto work = shared.lock();
        work->workers[role] = std::make_shared<store_worker>();
        ++work->threads;
    }
    const bool stores = role == store_worker::STORES;
    std::array<char, os_name_size> name{};
    std::snprintf(name.data(), name.size(), stores ? "STORE_PAR%d" : "OPEN_PAR%d",
                  rec_domain_number(domain));
    create_task(name.data(), stores ? store_task : open_par_write_task, 0, this, 0x4000,
                stores ? 9 : 10);
}

void fs_write_control::start_threads() {
    for (const store_worker::role role : {store_worker::OPENS, store_worker::STORES})
        start_worker(role);
}

void fs_write_control::end_threads() {
    is_ending = true;
    os_sem_post(&open_close);
    os_sem_post(&hand_over);
    // Before anybody is waited for whom a dying disk keeps, and behind each: he may have looked for
    // the last time before something was left to him.
    for (int threads_left = shared.lock()->threads;; --threads_left) {
        for (const bool again : {false, true})
            while (const taken left = find_left(*this, nullptr, again))
                close_and_forget(*this, left);
        if (threads_left == 0) break;
        OS_SEM_WAIT(&ended);
    }
    const auto work = shared.lock();
    for (const taken &each : work->ahead) give_back(each);
    work->ahead.clear();
}
