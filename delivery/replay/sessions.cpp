#include "delivery/replay/sessions.h"

#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <map>
#include <memory>
#include <string>
#include <vector>

struct replay_seat {
    int id = 0;
    std::string whose;
    os_sem turn;      // held by the request that runs
    int requests = 0; // that run or wait
    std::uint64_t last_used = 0;
    std::atomic<int> waiting{0};

    replay_place place;
    std::map<int, replay_place> stepped; // cameras, from 0, that were moved by themselves since
};

namespace {

struct seat_table {
    std::vector<std::unique_ptr<replay_seat>> seats;
    std::uint64_t uses = 0;

    replay_seat *find(int id, std::string_view whose) const {
        const auto found = std::ranges::find_if(seats, [id, whose](const auto &each) {
            return each->id == id && each->whose == whose;
        });
        return found != seats.end() ? found->get() : nullptr;
    }
    // A new one, or that of the viewer who has been away for the longest time.
    replay_seat *add(int id, std::string_view whose);
};

os_guarded<seat_table> &table() {
    static os_guarded<seat_table> all("udblk");
    return all;
}

replay_seat *seat_table::add(int id, std::string_view whose) {
    if (seats.size() >= most_replay_viewers) {
        log_printf(LOG_DEBUG, "REP_SERV: no free upd blocks available, using oldest\n");
        const auto age = [](const auto &each) {
            return each->requests > 0 ? UINT64_MAX : each->last_used;
        };
        const auto oldest = std::ranges::min_element(seats, {}, age);
        if ((*oldest)->requests > 0) {
            log_printf(LOG_DEBUG, "REP_SERV: *** could not find an unassigned block ***\n");
            return nullptr;
        }
        seats.erase(oldest);
    }
    seats.push_back(std::make_unique<replay_seat>());
    seats.back()->id = id;
    seats.back()->whose = whose;
    OS_SEM_CREATE(&seats.back()->turn, "udblkg", 1);
    return seats.back().get();
}

replay_seat *take_seat(int id, std::string_view whose) {
    if (id == 0) return nullptr;
    const auto all = table().lock();
    replay_seat *seat = all->find(id, whose);
    if (seat == nullptr) seat = all->add(id, whose);
    if (seat == nullptr) return nullptr;
    ++seat->requests;
    seat->last_used = ++all->uses;
    return seat;
}

class wait_mark {
  public:
    explicit wait_mark(replay_seat &seat) : seat_(seat) { ++seat_.waiting; }
    ~wait_mark() { --seat_.waiting; }
    wait_mark(const wait_mark &) = delete;
    wait_mark &operator=(const wait_mark &) = delete;

  private:
    replay_seat &seat_;
};

// The camera, from 0, when there is only one; else -1.
int only_camera(mask64 cameras) {
    return std::has_single_bit(cameras) ? std::countr_zero(cameras) : -1;
}

} // namespace

replay_session::use::use(int id, std::string_view whose) : seat(take_seat(id, whose)) {}

replay_session::use::~use() {
    if (seat == nullptr) return;
    const auto all = table().lock();
    --seat->requests;
}

replay_session::replay_session(int id, std::string_view whose) : mine_(id, whose) {
    constexpr int patience_seconds = 40; // longer than for a viewer who doesn't read
    if (mine_.seat == nullptr) return;
    const wait_mark waits(*mine_.seat);
    is_his_turn_ =
        os_sem_timedwait(&mine_.seat->turn, patience_seconds * os_ticks_per_second()) == 0;
}

replay_session::~replay_session() {
    if (is_his_turn_) os_sem_post(&mine_.seat->turn);
}

bool replay_session::is_superseded() const {
    return mine_.seat->waiting > 0;
}

replay_place replay_session::place(mask64 cameras) const {
    const auto all = table().lock();
    const auto own = mine_.seat->stepped.find(only_camera(cameras));
    return own != mine_.seat->stepped.end() ? own->second : mine_.seat->place;
}

void replay_session::save(const replay_place &place, mask64 cameras, bool is_step) {
    const auto all = table().lock();
    const int camera = only_camera(cameras);
    if (is_step && camera >= 0) {
        mine_.seat->stepped[camera] = place;
        return;
    }
    mine_.seat->place = place;
    mine_.seat->stepped.clear();
}

void replay_session::forget() {
    const auto all = table().lock();
    mine_.seat->place = {};
    mine_.seat->stepped.clear();
}

replay_place rep_get_position(int id) {
    const auto all = table().lock();
    const replay_seat *latest = nullptr;
    for (const auto &each : all->seats)
        if (id != 0 && each->id == id && (latest == nullptr || latest->last_used < each->last_used))
            latest = each.get();
    return latest != nullptr ? latest->place : replay_place();
}
