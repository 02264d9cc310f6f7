// Pictures that are coded again for viewers who want them smaller.
#include "capture/common_compress/internal.h"

#include "cameras/resolution/resolution.h"
#include "capture/collection/img_collection.h"
#include "platform/chip/chip.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <algorithm>

namespace common_compress {

namespace {

// Used for two waits in a row, for the channel and for the picture, so a caller may be held for
// twice as long.
constexpr int patience_seconds = 5;
constexpr int profiles = 6;

// Each channel codes one picture again at a time.
struct channel_gate {
    // Starts at 1. A requester holds it from before it sets the waiting job until it has withdrawn
    // it, so no second requester can overwrite that job.
    os_sem free;
    std::mutex lock;
    // Guarded by the lock. Shared, as the requester may give up while the one who took the job
    // still works on it.
    std::shared_ptr<transcoding> waiting;
    channel_gate() { OS_SEM_CREATE(&free, "rcsem", 1); }
};
// By pointer, because a gate with its mutex can't be moved when the vector grows.
std::vector<std::unique_ptr<channel_gate>> gates;

// False when a picture of that size would become larger.
bool is_smaller(const pic_struct &source, const schedule_stream &wanted) {
    int width = 0;
    int height = 0;
    compress_res_size(wanted.resolution, &width, &height);
    // Both sides must fit, and the same size passes. From 704x240 to 352x288 is refused, since 288
    // lines are more than 240. A resolution without a size leaves the width at 0 and is refused as
    // well.
    if (width > 0 && width <= source.width && height <= source.height) return true;
    log_printf(LOG_DEBUG, "COMMON_COMPRESS: No transcode allowed from curr %dx%d to new %dx%d\n",
               source.width, source.height, width, height);
    return false;
}

// To where the coprocessor reads it.
bool copy_source(const img_struct &source, pic_info &request) {
    // The memory hangs on the request from here on, and the destructor of transcoding gives it
    // back.
    request.source = static_cast<std::byte *>(chip::arena_allocate(source.data.size()));
    if (request.source == nullptr) return false;
    std::ranges::copy(std::as_bytes(source.data), request.source);
    request.source_length = static_cast<int>(source.data.size());
    request.source_format = source.picture->vid_format;
    request.source_quality = source.picture->q_factor;
    return true;
}

// Everything that can refuse the job is asked before anything is allocated. The order of the
// conditions matters: the profile is checked before it serves as an index, and transmission fills
// in what is_smaller reads.
std::shared_ptr<transcoding> prepare(const img_struct *source, int profile, bool key) {
    schedule_stream wanted;
    const pic_struct &picture = *source->picture;
    if (!pic_is_jpeg(picture) || profile < 0 || profile >= profiles ||
        !picture_calls.transmission(picture.camera, profile, &wanted) ||
        !is_smaller(picture, wanted))
        return nullptr;
    auto made = std::make_shared<transcoding>();
    img_struct *const result = imgrequest_alloc_image_structure();
    if (result == nullptr) {
        log_printf(LOG_DEBUG, "COMMON_COMPRESS: Error getting img_struct for transcode\n");
        return nullptr;
    }
    OS_SEM_CREATE(&made->finished, "ehost", 0);
    made->result = img_ref(result);
    // The new image already comes with a reference for its img_ref; the caller's source needs an
    // additional one.
    img_retain(source);
    made->source = img_ref(source);
    *img_header(result) = picture;
    wanted.picture_count = 1;
    // Adds to what the profile asks for, so a new stream that is wanted anyway isn't lost when key
    // is false.
    wanted.new_stream |= key;
    wanted.pictures[0].img = result;
    made->request.camera = picture.camera;
    made->request.width = picture.width;
    made->request.height = picture.height;
    made->request.streams[profile] = wanted;
    // When the copy fails, the job goes out of scope and lets go of both images.
    return copy_source(*source, made->request) ? made : nullptr;
}

} // namespace

transcoding::~transcoding() {
    chip::arena_free(request.source);
}

void create_transcoding(int channels) {
    for (int n = 0; n < channels; ++n) gates.push_back(std::make_unique<channel_gate>());
}

std::shared_ptr<transcoding> take_transcoding(int channel) {
    if (channel < 0 || channel >= std::ssize(gates)) return nullptr;
    std::lock_guard hold(gates[channel]->lock);
    // Taking and clearing are one step under the lock, so a job goes to one taker only.
    return std::exchange(gates[channel]->waiting, nullptr);
}

void finish_transcoding(const gathering &collection, const PICREQ &request) {
    transcoding &job = *collection.again;
    const schedule_picture &wanted = request.wanted.pictures[0];
    const img_struct &source = *job.source;
    const std::string_view comment(reinterpret_cast<const char *>(source.comment.data()),
                                   source.comment.size());
    if (copy_picture(collection.channel, request.coded[0], comment, source.masks, wanted.img)) {
        describe_size(request.wanted.resolution, img_header(wanted.img));
        describe_coded(wanted, request.coded[0], img_header(wanted.img));
    } else {
        img_fail(wanted.img, IMG_COMPRESSION_FAIL, request.status & IMG_FAIL_REASON);
    }
    // Comes last and after failures too: the requester reads the result as soon as it wakes, and
    // would otherwise wait until its time is up.
    os_sem_post(&job.finished);
}

} // namespace common_compress

using namespace common_compress;

img_ref set_recompress_request(const img_struct *source, int profile, bool key) {
    const int codec = imgrequest_default_codec_for_camera(source->picture->camera);
    if (gates.empty()) return {};
    channel_gate &gate = *gates[codec >= 0 && codec < std::ssize(gates) ? codec : 0];
    // Done before the wait for the channel, so a refusal comes at once and the copying keeps
    // nobody else out.
    const std::shared_ptr<transcoding> job = prepare(source, profile, key);
    if (job == nullptr) return {};
    if (os_sem_timedwait(&gate.free, patience_seconds * os_ticks_per_second()) != 0) {
        log_printf(LOG_DEBUG, "COMMON_COMPRESS: Timed out waiting for transcode availability\n");
        return {};
    }
    {
        std::lock_guard hold(gate.lock);
        gate.waiting = job;
    }
    // Only after the job is in its place, or the woken side might look too early and find nothing.
    img_collection_wake();
    const int status = os_sem_timedwait(&job->finished, patience_seconds * os_ticks_per_second());
    {
        std::lock_guard hold(gate.lock);
        // Still there means that nobody took it in time; it is withdrawn so that it isn't coded
        // for no one. A job that was taken goes on, and its last owner frees it.
        if (gate.waiting == job) gate.waiting = nullptr;
    }
    os_sem_post(&gate.free);
    // The semaphore is posted after a failure as well, so the data has to tell whether there is a
    // picture.
    return status == 0 && !job->result->data.empty() ? job->result : img_ref();
}
