// Coded pictures on their way through "DECOMP". They are decoded in their own size, or half of it
// where that is huge, so that a segment can be zoomed while its picture stands still.
#include "vout/framestore/internal.h"

#include "capture/decompress/decompress.h"
#include "capture/picdecoder/picdecoder.h"
#include "runtime/logger/logger.h"

#include <memory>
#include <utility>

namespace framestores {

namespace {

// So many pictures lie between decoder and display: one is scaled while the next is decoded.
constexpr int most_decoding = 2;

struct decompression {
    pending whose;
    place where;
    std::shared_ptr<raw_picture> picture = std::make_shared<raw_picture>();
    decomp_request request;
};

// A decoder for each segment. The cameras' pictures that are coded again have stream 0.
constexpr int stream_of(int segment) {
    return 1 + segment;
}
static_assert(stream_of(fsto_segments - 1) < decomp_streams);

// Room for a planar picture. False when the pool has none.
bool make_room(raw_picture &picture, int width, int height) {
    const int stride = (width + 15) & ~15;
    const int chroma_stride = stride / 2;
    const std::size_t luma = std::size_t{1} * stride * height;
    const std::size_t chroma = std::size_t{1} * chroma_stride * ((height + 1) / 2);
    picture.buffer = dispbuff_allocate_size(luma + 2 * chroma);
    if (picture.buffer == nullptr) return false;
    picture.buffer->camera = picture.camera;
    std::byte *const begin = picture.buffer->img_buff;
    picture.image = {.width = width,
                     .height = height,
                     .stride = stride,
                     .chroma_stride = chroma_stride,
                     .format = image_format::ycc420,
                     .planes = {begin, begin + luma, begin + luma + chroma}};
    return true;
}

void image_decomp_completed(decomp_request *request) {
    constexpr int nothing_but_headers = -2;
    const std::unique_ptr<decompression> done_one(static_cast<decompression *>(request->context));
    const int result = request->result;
    job next{.where = done_one->where, .whose = done_one->whose, .from_decoder = true};
    if (result == 0)
        next.picture = std::move(done_one->picture);
    else
        next.status = result == nothing_but_headers ? FSTO_DONE : FSTO_NOT_DECODED;
    post(std::move(next));
}

// False when there is no memory.
bool setup_decompress_details(decompression &one, bool begins) {
    const fsto_request &request = *one.whose.request;
    const pic_struct &header = *request.picture;
    one.picture->camera = request.display.camera;
    one.picture->is_from_file = (header.flags & PIC_FROM_FILE) != 0;
    const frame_size size = shown_size({header.width, header.height});
    if (!make_room(*one.picture, size.width, size.height)) {
        log_printf(LOG_DEBUG, "FSTO_DRV_CW: setup_decompress_details, no memory for %d x %d\n",
                   header.width, header.height);
        return false;
    }
    one.request = {.data = const_cast<std::byte *>(request.data),
                   .format = header.vid_format,
                   .length = request.length,
                   .pixels = header.width,
                   .lines = header.height,
                   .q_factor = header.q_factor,
                   .output = one.picture->image,
                   .is_kept = false,
                   .camera = request.display.camera,
                   .stream = stream_of(request.display.segment),
                   .begins = begins,
                   .completed = image_decomp_completed,
                   .context = &one};
    return true;
}

} // namespace

void start_next_decompress() {
    for (;;) {
        auto one = std::make_unique<decompression>();
        bool begins = false;
        {
            const auto all = shared().lock();
            if (all->decoding == most_decoding || all->coded.empty()) return;
            ++all->decoding;
            one->whose = all->coded.front();
            all->coded.pop_front();
            one->where = place_of(*all, one->whose);
            fsto_request &request = *one->whose.request;
            request.status = FSTO_DECODING;
            const int camera = request.display.camera;
            int &known = all->segments[one->where.segment].decoded_camera;
            begins = std::exchange(known, camera) != camera;
        }
        if (setup_decompress_details(*one, begins) && jpeg_decompress_image(&one->request) == 0) {
            static_cast<void>(one.release()); // image_decomp_completed has it
            continue;
        }
        shared().lock()->segments[one->where.segment].decoded_camera = 0;
        post({.whose = one->whose, .status = FSTO_NOT_SHOWN, .from_decoder = true});
    }
}

} // namespace framestores
