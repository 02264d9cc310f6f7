#include "capture/collection/internal.h"

#include "capture/resolution/resolution.h"
#include "runtime/logger/logger.h"

#include <array>
#include <bit>

namespace collecting {

namespace {

template <typename Visit> void for_each_wanted(const pic_info &request, Visit visit) {
    for (int stream = 0; stream < most_streams; ++stream)
        if (request.streams[stream].picture_count > 0) visit(stream);
}

// The raw picture in the sizes that are asked for, each made once.
class picture_sizes {
  public:
    picture_sizes(visual_context context, const collection &one)
        : context_(context), source_(wrap_buffer(one)) {}
    ~picture_sizes() {
        release_image(source_);
        for (collected_image *each : made_) release_image(each);
    }
    picture_sizes(const picture_sizes &) = delete;
    picture_sizes &operator=(const picture_sizes &) = delete;

    collected_image *source() { return with_use(source_); }

    // One use for the caller, or null.
    collected_image *get(int code) {
        if (code < 0 || code >= RES_CODES) return nullptr;
        collected_image *&made = made_[code];
        if (made == nullptr) made = scale(code);
        return with_use(made);
    }

    bool is_source_size(int code) const {
        int width = 0;
        int height = 0;
        compress_res_size(code, &width, &height);
        return source_->picture.width == width && source_->picture.height == height;
    }

  private:
    static collected_image *with_use(collected_image *image) {
        if (image != nullptr) use_image(*image);
        return image;
    }

    collected_image *scale(int code) {
        int width = 0;
        int height = 0;
        compress_res_size(code, &width, &height);
        if (width <= 0 || height <= 0) return nullptr;
        collected_image *const made = make_image(width, height);
        if (made == nullptr || image_scale(context_, source_->picture, made->picture) == 0)
            return made;
        release_image(made);
        return nullptr;
    }

    visual_context context_;
    collected_image *source_;
    std::array<collected_image *, RES_CODES> made_{};
};

PICREQ request_for(const collection &one, int stream) {
    const pic_info &request = one.request;
    return {.kind = request.kind == COLLECTION_IN_BUFFER ? COLLECTION_LIVE : request.kind,
            .camera = request.camera,
            .stream = stream,
            .collection = request.collection,
            .status = one.status,
            .wanted = request.streams[stream],
            .seconds = one.seconds,
            .milliseconds = one.milliseconds};
}

void finish_failed(PICREQ &request) {
    if (request.status == PICTURE_GOOD) request.status = PICTURE_NO_MEMORY;
    shared.source.finished(request);
}

void hand_out(PICREQ &request, stream_handler handler) {
    if (request.image == nullptr) return finish_failed(request);
    if (compress_res_accepted(request.stream)) return handler(request);
    // Raw pictures end here: their requests are over, whatever the handler does with its copy.
    PICREQ copy = request;
    handler(copy);
    request.image = nullptr;
    shared.source.finished(request);
}

// The encoders take the grabbed picture as it is; when several want it, it is made ready once for
// all of them.
bool takes_source(const collection &one, const picture_sizes &sizes, int stream) {
    const int code = one.request.streams[stream].resolution;
    if (!compress_res_accepted(stream) || !sizes.is_source_size(code)) return false;
    int users = 0;
    for_each_wanted(one.request, [&](int other) {
        const schedule_stream &wanted = one.request.streams[other];
        if (wanted.resolution == code) users += wanted.picture_count;
    });
    return users == 1;
}

void hand_out_all(visual_context context, const collection &one) {
    picture_sizes sizes(context, one);
    for_each_wanted(one.request, [&](int stream) {
        PICREQ request = request_for(one, stream);
        const stream_handler handler = handler_of(one.request.camera, stream);
        if (handler != nullptr)
            request.image = takes_source(one, sizes, stream) ? sizes.source()
                                                             : sizes.get(request.wanted.resolution);
        if (handler != nullptr && request.image == nullptr)
            log_printf(LOG_DEBUG,
                       "IMG_COLLECTION: process_thread, NULL image for stream %d, camera %d\n",
                       stream, one.request.camera);
        hand_out(request, handler);
    });
}

} // namespace

void process(visual_context context, collection &one) {
    if (one.status == PICTURE_GOOD) {
        hand_out_all(context, one);
    } else {
        for_each_wanted(one.request, [&](int stream) {
            PICREQ request = request_for(one, stream);
            finish_failed(request);
        });
        if (one.buffer != nullptr) dispbuff_free(one.buffer, false);
    }
    chip::arena_free(one.request.source);
}

} // namespace collecting
