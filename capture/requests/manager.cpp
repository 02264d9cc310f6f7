// Units whose pictures come as streams: requesters name the stream they want, and the stream
// manager opens and closes it.
#include "cameras/resolution/resolution.h"
#include "capture/requests/internal.h"
#include "runtime/logger/logger.h"

#include <atomic>
#include <bit>

using namespace imgrequest;

namespace {

// Null until a manager is set. request_stream() calls it without testing, so has_stream_manager()
// has to be true before.
std::atomic<int (*)(const imgrequest_stream &)> manager{nullptr};
constexpr int analytics_stream = 23; // opened by analytics itself

std::atomic<void (*)(mask64)> watch_hook{nullptr};

} // namespace

void imgrequest_set_stream_manager(int (*request)(const imgrequest_stream &stream)) {
    manager = request;
}

void imgrequest_set_watch_hook(void (*hook)(mask64 begin)) {
    watch_hook = hook;
}

// A requester's cameras count only while it has an attachment. Bit 0 stands for camera 1, so masks
// 0b001 and 0b100 together give cameras 1 and 3.
mask64 imgrequest_watched_cameras() {
    mask64 watched = 0;
    const auto all = shared().lock();
    for (const auto &each : all->requesters)
        if (each != nullptr && !each->attachments.empty()) watched |= each->cameras;
    return watched;
}

namespace imgrequest {

void tell_watched(mask64 begin) {
    // Loaded once, so the pointer tested is the one called even if another thread sets a new hook
    // meanwhile.
    if (const auto hook = watch_hook.load()) hook(begin);
}

bool has_stream_manager() {
    return manager != nullptr;
}

void request_stream(const requester_ref &owner, bool open, std::uint32_t options) {
    collection_request wanted;
    {
        // Held for the control alone and free again before the manager is called, so the
        // requester's other callbacks needn't wait for that.
        const os_mutex_guard calls(owner->calls);
        if (owner->control(&wanted, IMGREQUEST_STREAM_INFO, owner->user, 0) < 0) return;
    }
    // The mask goes before the single number, and its lowest bit wins: 0b1100 has two zeros below
    // it, which gives camera 3.
    const int camera = wanted.cameras != 0 ? std::countr_zero(wanted.cameras) + 1 : wanted.camera;
    // A persistent stream can be opened here, but a request to close it is ignored.
    if (camera < 1 || wanted.stream == analytics_stream || (!open && wanted.persistent)) return;
    if (mask64_count_bits(wanted.cameras) > 1)
        log_printf(LOG_DEBUG, "IMGREQUEST: more than one camera selected %llx\n",
                   static_cast<unsigned long long>(wanted.cameras));
    if (!open)
        log_printf(LOG_DEBUG, "IMGREQUEST: closing stream %d for camera %d\n", wanted.stream,
                   camera);
    imgrequest_stream stream{.camera = camera,
                             .stream = wanted.stream,
                             .is_open = open,
                             .resolution = wanted.resolution,
                             .width = wanted.width,
                             .height = wanted.height,
                             .frame_rate = wanted.frame_rate,
                             .interval = wanted.interval,
                             .options = options};
    // A resolution code decides the size; the width and height asked for count only with RES_NONE.
    if (wanted.resolution != RES_NONE)
        compress_res_size(wanted.resolution, &stream.width, &stream.height);
    manager.load()(stream);
}

} // namespace imgrequest
