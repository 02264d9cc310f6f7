// Hands the most urgent requests of a codec over to it, as one collection.
#include "capture/requests/internal.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <atomic>
#include <tuple>

using namespace imgrequest;

namespace {

constexpr int told_every = 60'000;

// The smallest is served first: by class, then by the time that is left, to which the interval is
// added so that quick requesters come before slow ones.
std::tuple<int, std::int64_t> urgency(const collection_request &request, std::uint32_t now) {
    const int priority = request.priority >= 0 && request.priority <= 2 ? request.priority : 0;
    const auto age = static_cast<std::int32_t>(now - request.time);
    return {priority, 2 * std::int64_t{request.interval} - age};
}

const entry *most_urgent(const codec_queue &queue, std::uint32_t now, collection_ready is_ready) {
    const entry *chosen = nullptr;
    for (const entry &each : queue.entries) {
        if (each.state != entry::state::pending) continue;
        if (is_ready != nullptr && !is_ready(each.request)) continue;
        if (chosen == nullptr || urgency(each.request, now) < urgency(chosen->request, now))
            chosen = &each;
    }
    return chosen;
}

// Two requesters want pictures of one stream: the second one's come with the next collection. With
// the table locked.
void tell_duplicate(const collection_request &request) {
    static std::uint32_t told = timer_get_ticks() - told_every;
    if (timer_ticks_since(told) < told_every) return;
    told = timer_get_ticks();
    log_printf(LOG_DEBUG, "IMGREQUEST: Duplicate requesters for cam %d, stream %d, user %llu\n",
               request.camera, request.stream, static_cast<unsigned long long>(request.sequence));
}

void fill_stream(schedule_stream &stream, const collection_request &request) {
    stream.resolution = request.resolution;
    stream.width = request.width;
    stream.height = request.height;
    stream.gov_length = request.gov_length;
    stream.pretrigger = request.mode == COLLECT_PRETRIGGER;
    stream.uncounted = request.mode == COLLECT_UNCOUNTED;
    stream.new_stream = request.new_stream;
}

// A collection on its way to a codec, and the streams that belong to it so far.
class collection {
  public:
    // Of several requesters of the same stream, the most urgent one has it.
    collection(imgrequest_schedule &schedule, const collection_request &most_urgent)
        : schedule_(schedule) {
        schedule_.camera = most_urgent.camera;
        sequences_.at(static_cast<std::size_t>(most_urgent.stream)) = most_urgent.sequence;
    }

    bool takes(const entry &each) const {
        return each.state == entry::state::pending && each.request.camera == schedule_.camera;
    }

    // False when it has to wait for the next collection.
    bool add(entry &added) {
        const collection_request &request = added.request;
        schedule_stream &stream = schedule_.streams.at(static_cast<std::size_t>(request.stream));
        std::uint64_t &sequence = sequences_.at(static_cast<std::size_t>(request.stream));
        if (sequence != 0 && sequence != request.sequence) {
            tell_duplicate(request);
            return false;
        }
        img_struct *const img = imgrequest_alloc_image_structure();
        if (img == nullptr) {
            log_printf(LOG_DEBUG, "IMGREQUEST: imgrequest_get_next_schedule, failed to get buffer "
                                  "from buffer pool\n");
            return false;
        }
        if (stream.picture_count == 0) fill_stream(stream, request);
        sequence = request.sequence;
        const auto type = static_cast<std::size_t>(added.index);
        stream.pictures.at(static_cast<std::size_t>(stream.picture_count++)) = {
            .compression = request.compression.at(type),
            .target = request.target,
            .quality = request.quality,
            .interval = request.interval,
            .img = img};
        added.img = img;
        added.number = schedule_.number;
        added.state = entry::state::at_codec;
        return true;
    }

  private:
    imgrequest_schedule &schedule_;
    std::array<std::uint64_t, most_streams> sequences_{};
};

struct started {
    requester_ref owner;
    collection_request request;
};

// Fills in the schedule with the requests that a codec gets now.
std::vector<started> take_collection(codec_queue &queue, imgrequest_schedule &schedule,
                                     std::uint32_t now, collection_ready is_ready) {
    std::vector<started> taken;
    if (queue.in_flight >= most_collections) return taken;
    const entry *const first = most_urgent(queue, now, is_ready);
    if (first == nullptr) return taken;

    schedule.number = queue.next_number;
    collection made(schedule, first->request);
    for (int index = 0; index < most_types; ++index) // pictures of a stream in their order
        for (entry &each : queue.entries)
            if (each.index == index && made.takes(each) && made.add(each))
                taken.push_back({each.owner, each.request});
    if (taken.empty()) return taken;
    if (++queue.next_number == 0) queue.next_number = 1;
    ++queue.in_flight;
    return taken;
}

void tell_started(started &picture) {
    requester &owner = *picture.owner;
    const os_mutex_guard calls(owner.calls);
    const auto is_destroyed = [&] {
        const auto all = shared().lock();
        return owner.destroyed;
    };
    if (is_destroyed()) return;
    const int answer =
        owner.control(&picture.request, IMGREQUEST_COLLECTION_STARTED, owner.user, 0);
    if (answer < 0)
        log_printf(LOG_DEBUG, "IMGREQUEST: imgrequest_get_next_schedule, collection_control "
                              "(IMGREQUEST_COLLECTION_STARTED) failed\n");
    if (answer != 1) return;
    {
        const auto all = shared().lock();
        owner.asked_at_once = true;
    }
    wake_generator();
}

std::atomic<void (*)()> work_hook{nullptr};

} // namespace

void imgrequest_set_work_hook(void (*hook)()) {
    work_hook = hook;
}

void imgrequest::wake_codecs() {
    if (const auto hook = work_hook.load()) hook();
}

int imgrequest_get_next_schedule(int codec, imgrequest_schedule *schedule, std::uint32_t now,
                                 collection_ready is_ready) {
    *schedule = {};
    if (codec < 0 || codec >= most_codecs) {
        log_printf(LOG_DEBUG, "IMGREQUEST: Bad codec number for get_next_schedule (%d)\n", codec);
        return -1;
    }
    schedule->codec = codec;
    std::vector<started> taken;
    {
        const auto all = shared().lock();
        taken =
            take_collection(all->codecs[static_cast<std::size_t>(codec)], *schedule, now, is_ready);
    }
    if (taken.empty()) return -1;
    for (started &each : taken) tell_started(each);
    return schedule->camera;
}
