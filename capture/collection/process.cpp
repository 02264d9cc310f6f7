/*
 * Turns one raw picture into the sizes that its streams want and hands them out. For each wanted
 * stream, in order of number, a PICREQ is built, the handler looked up and an image taken from
 * picture_sizes, which improves the source once and shares each scaled size. The handler of a
 * coded stream also finishes the request; raw streams and failed ones are finished here. Images
 * are held by counted uses, one for each handler and one for picture_sizes while it lives, so they
 * can outlast the record.
 */
#include "capture/collection/source_picture.h"

#include "cameras/resolution/resolution.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <vector>

namespace collecting {

namespace {

// Whoever shows live pictures on monitors scales them himself.
constexpr int monitor_stream = 29;

template <typename Visit> void for_each_wanted(const pic_info &request, Visit visit) {
    for (int stream = 0; stream < most_streams; ++stream)
        if (request.streams[stream].picture_count > 0) visit(stream);
}

struct picture_size {
    int width = 0;
    int height = 0;
    bool operator==(const picture_size &) const = default;
};

picture_size size_of(const schedule_stream &wanted) {
    // Free sizes are rounded down to a width in steps of 8 and an even height: 645 x 363 becomes
    // 640 x 362.
    if (wanted.resolution == RES_NONE) return {wanted.width & ~7, wanted.height & ~1};
    picture_size size;
    compress_res_size(wanted.resolution, &size.width, &size.height);
    return size;
}

picture_size size_of(const collected_image &image) {
    return {image.picture.width, image.picture.height};
}

// As the code says, but in the picture's own shape and not larger than it came.
picture_size fitted(const schedule_stream &wanted, const collected_image &image) {
    const picture_size source = size_of(image);
    const int lines = std::min(size_of(wanted).height, source.height) & ~1;
    const int full = wanted.resolution == RES_2CIF ? 2 * lines : lines;
    // The width follows the source's shape, to the nearest multiple of 8: 480 lines of a 1920 x
    // 1080 source give 853, then 856. RES_2CIF has half the lines at full width, so it is reckoned
    // from twice its lines: 240 lines also give 856.
    const int width = (source.width * full / source.height + 4) & ~7;
    // Rounding can go past the source, as from 1004 to 1008, so the source's width is the limit.
    return {std::min(width, source.width), lines};
}

// The raw picture in the sizes that are asked for, each made once.
class picture_sizes {
  public:
    // Only a reference to the request is kept, so this object must not outlive the record.
    picture_sizes(visual_context context, const collection &one)
        : context_(context), request_(one.request), source_(improved_source(context, one)) {}
    // Gives back only the uses held here; images that handlers still hold live on.
    ~picture_sizes() {
        release_image(source_.image);
        for (collected_image *each : made_) release_image(each);
    }
    picture_sizes(const picture_sizes &) = delete;
    picture_sizes &operator=(const picture_sizes &) = delete;

    // One use for the caller, or null.
    collected_image *get(int stream) {
        if (source_.image == nullptr) return nullptr;
        collected_image *const image =
            takes_source(stream) ? source_.image : scaled(size_for(stream));
        // The source and the made pictures keep their own use until the destructor runs. This one
        // is the caller's to release.
        if (image != nullptr) use_image(*image);
        return image;
    }

  private:
    picture_size size_for(int stream) const {
        const schedule_stream &wanted = request_.streams[stream];
        const bool is_given = request_.kind == COLLECTION_IN_BUFFER;
        return is_given && compress_res_accepted(stream) ? fitted(wanted, *source_.image)
                                                         : size_of(wanted);
    }

    // The encoders take the grabbed picture as it is; when several want it, it is made ready once
    // for all of them.
    bool takes_source(int stream) const {
        // The filter writes the camera's next picture over a lent source, so even the monitor
        // stream gets a scaled copy then.
        if (source_.is_lent) return false;
        if (stream == monitor_stream) return true;
        const picture_size size = size_for(stream);
        if (!compress_res_accepted(stream) || size != size_of(*source_.image)) return false;
        // The stream counts itself too, and by pictures, not streams: one stream with two pictures
        // gives 2 and gets a made copy, just as two streams with one picture each do.
        int users = 0;
        for_each_wanted(request_, [&](int other) {
            if (size_for(other) == size) users += request_.streams[other].picture_count;
        });
        return users == 1;
    }

    collected_image *scaled(picture_size size) {
        const auto found = std::ranges::find_if(
            made_, [size](const collected_image *each) { return size_of(*each) == size; });
        if (found != made_.end()) return *found;
        if (size.width <= 0 || size.height <= 0) return nullptr;
        collected_image *const made = make_image(size.width, size.height);
        if (made == nullptr) return nullptr;
        // A picture is listed only once it has been scaled. After a failure the next stream of
        // that size tries again.
        if (image_scale(context_, source_.image->picture, made->picture) == 0)
            return made_.emplace_back(made);
        release_image(made);
        return nullptr;
    }

    visual_context context_;
    const pic_info &request_;
    source_picture source_;
    std::vector<collected_image *> made_;
};

PICREQ request_for(const collection &one, int stream) {
    const pic_info &request = one.request;
    // Handlers see a given picture as a live one and needn't tell the two apart.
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
    // The raw picture was good, but there is no image: no handler, too many pictures, or a failed
    // cover or scaling. The source must not take that for success.
    if (request.status == PICTURE_GOOD) request.status = PICTURE_NO_MEMORY;
    shared.source.finished(request);
}

void hand_out(PICREQ &request, stream_handler handler) {
    // This test must stay first: without a handler the image is null too, so a null handler is
    // never called.
    if (request.image == nullptr) return finish_failed(request);
    if (compress_res_accepted(request.stream)) return handler(request);
    // Raw pictures end here: their requests are over, whatever the handler does with its copy.
    PICREQ copy = request;
    handler(copy);
    // The use went to the handler with the copy. Cleared here, it can't be given back a second
    // time through this request.
    request.image = nullptr;
    shared.source.finished(request);
}

void hand_out_all(visual_context context, const collection &one) {
    picture_sizes sizes(context, one);
    for_each_wanted(one.request, [&](int stream) {
        PICREQ request = request_for(one, stream);
        const stream_handler handler = handler_of(one.request.camera, stream);
        if (handler != nullptr) {
            request.image = sizes.get(stream);
            if (request.image == nullptr)
                log_printf(LOG_DEBUG,
                           "IMG_COLLECTION: process_thread, NULL image for stream %d, camera %d\n",
                           stream, one.request.camera);
        }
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
        // With a good status the wrapped image took the buffer over and frees it with its last
        // use. Here nothing wrapped it.
        if (one.buffer != nullptr) dispbuff_free(one.buffer, false);
    }
    // What was given away with the request ends here, for good and failed collections alike, after
    // the streams are handed out.
    if (one.request.buffer != nullptr) dispbuff_free(one.request.buffer, false);
    chip::arena_free(one.request.source);
}

} // namespace collecting
