#include "capture/pretrig/pretrig.h"

#include "capture/requests/imgrequest.h"
#include "pictures/buffqueue/buffqueue.h"
#include "runtime/assertions/assertions.h"
#include "runtime/heap/heap.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/pipes/pipes.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <atomic>
#include <deque>
#include <utility>

namespace {

constexpr int cameras = 32;

// What the header of a picture from before an event says, beside the events' own pictures.
enum run_marks : std::uint32_t {
    run_bits = 0x7e0,
    run_picture = 0x40,
    run_first = 0x100,
    run_last = pretrig_last,
};

struct kept_picture {
    img_ref picture;
    std::uint64_t since; // milliseconds since the start
};
using picture_run = std::deque<kept_picture>;

os_guarded<std::array<picture_run, cameras>> &buffers() {
    static os_guarded<std::array<picture_run, cameras>> all("pretrig");
    return all;
}
std::array<std::atomic<int>, 2> queues{-1, -1};

std::array<sv_int, cameras> wanted_pictures;
std::array<std::atomic<int>, cameras> wanted_seconds{};
sv_int save_last_image;

bool has_buffer(int index) {
    return (wanted_pictures[index] > 0 || wanted_seconds[index] > 0) &&
           imgrequest_default_codec_for_camera(index + 1) >= 0;
}

// As many as the setting says, and as many as the alarms need.
bool is_too_long(int index, const picture_run &run) {
    if (run.empty()) return false;
    if (!has_buffer(index)) return true;
    const auto least = static_cast<std::size_t>(std::max(wanted_pictures[index].load(), 0));
    const std::uint64_t age = timer_get_ticks64() - run.front().since;
    return run.size() > least && age >= static_cast<std::uint64_t>(wanted_seconds[index]) * 1000;
}

// Pictures for events leave live ones half of the pictures' memory, however many are wanted.
bool takes_too_much_memory() {
    std::uint32_t size = 0;
    std::uint32_t available = 0;
    heap_img_usage(&size, &available);
    return available < size / 2;
}

// Of all cameras, so that they go back equally far; each keeps its latest one.
bool forget_oldest(std::array<picture_run, cameras> &all) {
    picture_run *oldest = nullptr;
    for (picture_run &each : all)
        if (each.size() > 1 && (oldest == nullptr || each.front().since < oldest->front().since))
            oldest = &each;
    if (oldest != nullptr) oldest->pop_front();
    return oldest != nullptr;
}

void fit_buffers() {
    const auto all = buffers().lock();
    for (int index = 0; index < cameras; ++index) {
        picture_run &run = (*all)[index];
        while (is_too_long(index, run)) run.pop_front();
    }
}

const sv_definition settings[] = {
    {"rec_prof_pretrig_pictures", SV_SIGNED | SV_INDEXED, wanted_pictures.data(), 4, cameras,
     [](const sv_change &) { fit_buffers(); },
     "Pictures of each camera that are kept for events, beside those that zones need"},
    {"rep_save_last_image", SV_SIGNED, &save_last_image, 4, 1, nullptr,
     "Kept for clients; nothing depends on it"},
};

// ---------------------------------------------------------------- "Archiver"

os_queue requests;
std::array<int, cameras> request_places;
std::atomic<mask64> requested{0}; // a camera has one place there, however often it is asked for

mask64 bit_of(int camera) {
    return mask64{1} << static_cast<unsigned>(camera - 1);
}

void send(const img_ref &picture, std::uint32_t marks) {
    img_struct *const copy = img_copy(picture.get());
    if (copy == nullptr) return;
    const img_ref held(copy);
    pic_struct *const header = img_header(copy);
    header->flags = (header->flags & ~std::uint32_t{run_bits}) | marks;
    for (const int queue : queues)
        if (queue >= 0) buffqueue_write(queue, copy);
}

void archive(int camera) {
    log_printf(LOG_DEBUG, "PRETRIG_CODEC: archiver, starting archive for camera %d\n", camera);
    picture_run run;
    {
        const auto all = buffers().lock();
        requested &= ~bit_of(camera);
        run.swap((*all)[camera - 1]);
    }
    if (run.empty()) {
        log_printf(LOG_DEBUG, "PRETRIG_CODEC: archiver, No pretrigger data for camera %d\n",
                   camera);
        return;
    }
    constexpr int pause_after = 100; // the recording has live pictures to store as well
    const std::uint32_t begin = timer_get_ticks();
    int sent = 0;
    for (const kept_picture &each : run) {
        std::uint32_t marks = run_picture;
        if (run.size() > 1 && &each == &run.front()) marks |= run_first;
        if (run.size() > 1 && &each == &run.back()) marks |= run_last;
        send(each.picture, marks);
        if (++sent % pause_after == 0) OS_SLEEP(os_ticks_per_second() / 5);
    }
    log_printf(LOG_DEBUG, "PRETRIG_CODEC: Total pretrig pictures %d sent to host(%u mS)\n", sent,
               timer_ticks_since(begin));
}

void run_archiver(std::intptr_t, void *) {
    for (;;) {
        int camera = 0;
        OS_QUEUE_RECV_WAIT(&requests, &camera, sizeof camera);
        archive(camera);
    }
}

} // namespace

void pretrig_init() {
    sv_register(SV_SYSTEM, settings);
    imgrequest_add_codecs_hook(fit_buffers);
    OS_QUEUE_CREATE(&requests, "pretrig_q", request_places.data(), cameras, sizeof(int));
    OS_ASSERT(create_task("Archiver", run_archiver, 0, nullptr, 0x4000, 10) != nullptr, 0);
}

bool pretrig_has_buffer(int camera) {
    return camera >= 1 && camera <= cameras && has_buffer(camera - 1);
}

int pretrig_codec_data_write(const img_ref &picture) {
    const int index = picture->picture->camera - 1;
    if (index < 0 || index >= cameras || !has_buffer(index)) return -1;
    const auto all = buffers().lock();
    picture_run &run = (*all)[index];
    run.push_back({picture, timer_get_ticks64()});
    while (is_too_long(index, run)) run.pop_front();
    while (takes_too_much_memory() && forget_oldest(*all)) {
    }
    return 0;
}

void pretrig_keep_seconds(int camera, int seconds) {
    if (camera < 1 || camera > cameras) return;
    wanted_seconds[camera - 1] = seconds;
    fit_buffers();
}

std::size_t pretrig_bytes_held(mask64 wanted) {
    std::size_t bytes = 0;
    const auto all = buffers().lock();
    for (int index = 0; index < cameras; ++index)
        if (mask64_test_bit(wanted, index))
            for (const kept_picture &each : (*all)[index])
                bytes += each.picture->comment.size() + each.picture->data.size();
    return bytes;
}

int pretrig_archive(int camera) {
    if (camera < 1 || camera > cameras) return -1;
    if ((requested.fetch_or(bit_of(camera)) & bit_of(camera)) != 0) return 0;
    return OS_QUEUE_SEND_TRYWAIT(&requests, &camera, sizeof camera) >= 0 ? 0 : -1;
}

void pretrig_forget(int camera) {
    const auto all = buffers().lock();
    if ((requested & bit_of(camera)) == 0) (*all)[camera - 1].clear();
}

void pretrig_set_queue(int domain, int queue) {
    queues.at(domain) = queue;
}
