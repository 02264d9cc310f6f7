/*
 * Collects pictures of a set of cameras into a queue for its owner to read. connect registers
 * control with a requester; through it imgrequest asks which camera comes next, reports requests
 * that were started or removed, and offers pictures made elsewhere. After each collection
 * collected sets an event and calls the owner's hook. The turns are shared by these callbacks and
 * the owner, so from connect on they are used with the lock held. seqcam_destroy ends a context,
 * even one that connect left half done.
 */
#include "capture/sequence/seqcam.h"

#include "cameras/resolution/resolution.h"
#include "capture/sequence/turns.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <vector>

// Shared by the owner's calls and the callbacks. parameters is const, so it is read without the
// lock.
struct seqcam_context {
    explicit seqcam_context(const seqcam_parameters &given)
        : parameters(given), accept(given.accept), whose_turn(given.dwell) {
        OS_EVENT_FLAG_CREATE(&events, "SEQCAM");
    }
    ~seqcam_context() { os_event_flag_delete(&events); }

    const seqcam_parameters parameters;
    // Atomic because wants reads it without the lock while seqcam_set_params may replace it.
    std::atomic<mask64> accept; // audio channels
    os_event_flags events;

    mutable os_mutex lock{"SEQCAM"};
    seqcam::turns whose_turn; // with the lock held

    // -1 and null mean not made; seqcam_destroy goes by them.
    int requester = -1;
    imgrequest_attachment *attachment = nullptr;
    int queue = -1;

    // The owner's.
    seqcam_picker picker = nullptr;
    // Pointers borrowed from the queue, overwritten by each look_at_queue.
    std::vector<const img_struct *> queued;
};

namespace {

// ---------------------------------------------------------------- what to collect

void call_hook(seqcam_context &context) {
    if (context.parameters.hook != nullptr) context.parameters.hook(&context);
}

// Returns the camera, or -1 when nothing is to be collected now: there is no interval, no camera,
// or the one whose turn it is still waits.
int next_collection(seqcam_context &context, collection_request &request) {
    const seqcam_parameters &parameters = context.parameters;
    int camera = 0;
    if (parameters.interval > 0) {
        // The guard ends with this block, so the hook below runs without the lock and can call
        // seqcam_set_cameras, which takes it.
        const os_mutex_guard hold(context.lock);
        camera = context.whose_turn.next(request.time);
    }
    if (camera == 0) {
        call_hook(context);
        return -1;
    }
    request.camera = camera;
    request.priority = parameters.priority;
    request.stream = parameters.stream;
    request.interval = parameters.interval;
    request.resolution = parameters.resolution;
    request.target = parameters.target;
    request.mode = parameters.mode;
    return camera;
}

// Without a camera only the audio channel counts. A picture needs an interval, the same stream and
// its camera in the set: camera 3 is looked up as bit 2.
bool wants(const seqcam_context &context, const collection_request &offered, int channel) {
    if (offered.camera <= 0)
        return channel >= 0 && mask64_test_bit(context.accept, static_cast<unsigned>(channel));
    // What network cameras made themselves is for those who record it or show it as it is.
    return context.parameters.interval > 0 && offered.stream == context.parameters.stream &&
           mask64_test_bit(seqcam_cameras(&context), static_cast<unsigned>(offered.camera - 1));
}

int control(collection_request *request, int command, void *user, int argument) {
    auto &context = *static_cast<seqcam_context *>(user);
    switch (command) {
    case IMGREQUEST_GET_NEXT_COLLECTION: return next_collection(context, *request);
    // Started or removed, a request waits no longer, so both take it off the camera's count. If
    // one were left out, the camera would stay busy and not get its turn again. 1 says that a turn
    // was missed meanwhile.
    case IMGREQUEST_COLLECTION_STARTED:
    case IMGREQUEST_REMOVE_REQUEST: {
        const os_mutex_guard hold(context.lock);
        return context.whose_turn.started(request->camera) ? 1 : 0;
    }
    case IMGREQUEST_PICTURE_OFFERED: return wants(context, *request, argument) ? 1 : 0;
    default:
        log_printf(LOG_DEBUG, "SEQCAM: collection_control unrecognised command %d\n", command);
        return -1;
    }
}

// Failed collections wake the owner too, so an event is no promise of a picture.
void collected(const collection_request *, void *user, void *, int status) {
    auto &context = *static_cast<seqcam_context *>(user);
    if (status != 0) log_printf(LOG_DEBUG, "SEQCAM: collect_complete, status=%d\n", status);
    seqcam_signal(&context, SEQCAM_COLLECTED);
    call_hook(context);
}

// ---------------------------------------------------------------- reading

// A picture rests for a moment, so that an older one that comes later can still overtake it.
const img_struct *pick_oldest(seqcam_context *, std::span<const img_struct *const> queued) {
    constexpr std::uint32_t rest = 101; // milliseconds
    constexpr std::size_t many = 64;
    // The signed difference keeps the order when the milliseconds wrap: 0xFFFFFFF0 against 0x10
    // gives -32, so the first is older. Of equal times the longest queued wins.
    const auto is_older = [](const img_struct *one, const img_struct *other) {
        return static_cast<std::int32_t>(one->timestamp - other->timestamp) < 0;
    };
    // queued mustn't be empty; seqcam_read sees to that.
    const img_struct *const oldest = *std::ranges::min_element(queued, is_older);
    std::uint32_t seconds = 0;
    std::uint32_t now = 0;
    time_ms(&seconds, &now);
    // An oldest picture of 100 ms is held back, one of 101 ms is read. From 64 queued pictures on
    // none is held back, so a crowded queue can drain.
    if (queued.size() < many && now - oldest->timestamp < rest) return nullptr;
    return oldest;
}

// A negative count is taken as an empty queue. The span is good until the next look.
std::span<const img_struct *const> look_at_queue(seqcam_context &context) {
    const int count = buffqueue_get_entries(context.queue, context.queued);
    return std::span(context.queued).first(static_cast<std::size_t>(std::max(count, 0)));
}

// ---------------------------------------------------------------- making

bool connect(seqcam_context &context) {
    const seqcam_parameters &parameters = context.parameters;
    // whose_turn must have its cameras by now, as their mask goes to the requester. control may be
    // called from here on, before there is a queue or an attachment.
    context.requester =
        imgrequest_create_requester(control, &context, timer_get_ticks(), seqcam_cameras(&context));
    if (context.requester < 0) {
        log_printf(LOG_DEBUG, "SEQCAM: Couldn't create requester\n");
        return false;
    }
    context.queue = buffqueue_create(imgrequest_queue_size(parameters.queue_size));
    if (context.queue < 0) {
        log_printf(LOG_DEBUG, "SEQCAM: Couldn't create buffqueue\n");
        return false;
    }
    attachment_settings settings{
        .queue = context.queue, .complete = collected, .complete_argument1 = &context};
    if (parameters.drop_and_restart) settings.flags |= ATTACH_DROP_AND_RESTART;
    if (parameters.wait_for_space) settings.flags |= ATTACH_WAIT_FOR_SPACE;
    context.attachment = imgrequest_attach_to_requester(context.requester, settings);
    if (context.attachment == nullptr)
        log_printf(LOG_DEBUG, "SEQCAM: Couldn't attach to requester\n");
    return context.attachment != nullptr;
}

} // namespace

seqcam_context *seqcam_init(const seqcam_parameters &parameters) {
    log_printf(LOG_DEBUG,
               "SEQCAM: seqcam_init seq_mask = 0x%04llX, ileave_mask = 0x%04llx, dwell = %d, "
               "buffqueue_size = %d, ms_to_next=%d \n",
               static_cast<unsigned long long>(parameters.sequence),
               static_cast<unsigned long long>(parameters.interleave), parameters.dwell,
               parameters.queue_size, parameters.interval);
    if (parameters.queue_size <= 0) {
        log_printf(LOG_DEBUG, "SEQCAM: seqcam_init called with zero buffqueue_size, ignoring\n");
        return nullptr;
    }
    auto context = std::make_unique<seqcam_context>(parameters);
    // Picker and cameras are set before connect, because callbacks can begin there.
    if (parameters.oldest_first) context->picker = pick_oldest;
    context->whose_turn.set_cameras(parameters.sequence, parameters.interleave, timer_get_ticks());
    if (!connect(*context)) {
        // seqcam_destroy takes over the context and deletes it with whatever connect had made.
        seqcam_destroy(context.release());
        return nullptr;
    }
    context->queued.resize(static_cast<std::size_t>(buffqueue_size(context->queue)));
    return context.release();
}

void seqcam_disable(seqcam_context *context) {
    imgrequest_disable_attachment(context->attachment);
}

// The attachment, which fills the queue, goes before the queue; the requester goes before the
// context that its callbacks use. gone frees the context last, on return.
void seqcam_destroy(seqcam_context *context) {
    const std::unique_ptr<seqcam_context> gone(context);
    if (gone->attachment != nullptr) {
        seqcam_disable(context);
        imgrequest_detach_from_requester(gone->requester, gone->attachment);
    }
    if (gone->requester >= 0) imgrequest_destroy_requester(gone->requester);
    if (gone->queue >= 0) buffqueue_delete(gone->queue);
}

void *seqcam_user(const seqcam_context *context) {
    return context->parameters.user;
}

// ---------------------------------------------------------------- events

int seqcam_wait(seqcam_context *context, std::uint32_t events, std::uint32_t *occurred, int ticks) {
    return OS_EVENT_FLAG_TIMEDWAIT(&context->events, events, OS_EVENT_ANY | OS_EVENT_CONSUME,
                                   occurred, ticks);
}

// Events are bits, so several pictures collected before a wait leave one event. After waking, read
// until seqcam_read gives -1.
int seqcam_signal(seqcam_context *context, std::uint32_t events) {
    return os_event_flag_set(&context->events, events, OS_EVENT_OR);
}

// ---------------------------------------------------------------- reading

int seqcam_read(seqcam_context *context, img_ref *img, std::uint32_t *flags) {
    // Emptied first, so that a failed read leaves no earlier picture behind.
    img->reset();
    if (context->picker == nullptr) return buffqueue_read(context->queue, img, flags) > 0 ? 0 : -1;
    const auto queued = look_at_queue(*context);
    const img_struct *const picked = queued.empty() ? nullptr : context->picker(context, queued);
    // The picker may decline, so -1 doesn't mean that the queue is empty.
    if (picked == nullptr) return -1;
    return buffqueue_take(context->queue, picked, img, flags) > 0 ? 0 : -1;
}

// The loop runs over the copied list of pointers, so taking pictures out of the queue doesn't
// disturb it. The picture header is looked at only where generic is empty.
int seqcam_discard_camera(seqcam_context *context, int camera) {
    img_ref dropped;
    for (const img_struct *each : look_at_queue(*context))
        if (each->generic.empty() && each->picture->camera == camera)
            buffqueue_take(context->queue, each, &dropped, nullptr);
    return 0;
}

// ---------------------------------------------------------------- changing

void seqcam_set_cameras(seqcam_context *context, mask64 sequence, mask64 interleave) {
    {
        // The new round begins at its first camera with a full dwell. imgrequest is told after the
        // lock is released, since control takes the same lock.
        const os_mutex_guard hold(context->lock);
        context->whose_turn.set_cameras(sequence, interleave, timer_get_ticks());
    }
    imgrequest_set_camera_mask(context->requester, sequence | interleave);
}

mask64 seqcam_cameras(const seqcam_context *context) {
    const os_mutex_guard hold(context->lock);
    return context->whose_turn.cameras();
}

void seqcam_set_params(seqcam_context *context, mask64 accept) {
    context->accept = accept;
}

// Null brings back reading by arrival. There is no lock here: only the thread that reads may
// change it.
seqcam_picker seqcam_set_picker(seqcam_context *context, seqcam_picker picker) {
    return std::exchange(context->picker, picker);
}

void seqcam_queue_status(const seqcam_context *context, int *entries, int *size) {
    *entries = buffqueue_entries(context->queue);
    *size = buffqueue_size(context->queue);
}

int seqcam_queue(const seqcam_context *context) {
    return context->queue;
}

int seqcam_async_request(seqcam_context *context, int camera, int resolution,
                         std::string_view alarm_text) {
    if (camera < 1 || camera > most_cameras) return -1;
    {
        // Counted before the request is made, since its start may be reported before
        // imgrequest_async_request returns. Counted afterwards, it would leave the camera busy for
        // good.
        const os_mutex_guard hold(context->lock);
        context->whose_turn.add_request(camera);
    }
    const int result = imgrequest_async_request(context->requester, camera, resolution, alarm_text);
    if (result == 0) return 0;
    // The request failed, so its count is taken back.
    const os_mutex_guard hold(context->lock);
    context->whose_turn.started(camera);
    return result;
}

seqcam_stream_info get_stream_info(const seqcam_context *context) {
    const seqcam_parameters &parameters = context->parameters;
    // Whole pictures a second: 40 ms gives 25, 300 ms gives 3, more than 1000 ms gives 0.
    seqcam_stream_info info{
        .resolution = std::string(imgrequest_resolution_name(parameters.resolution)),
        .frames_per_second = parameters.interval > 0 ? 1000 / parameters.interval : 0};
    compress_res_size(parameters.resolution, &info.width, &info.height);
    log_printf(LOG_DEBUG, "SEQCAM: get_stream_info compression_type=%d, res_code=%d (%s)\n",
               COMPRESS_JPEG, parameters.resolution, info.resolution.c_str());
    return info;
}
