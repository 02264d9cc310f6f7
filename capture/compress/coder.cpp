/*
 * Turns the raw pictures of a request into coded ones that lie in a ring. For each picture room is
 * reserved, a job gathers what belongs to it, and the compression chooses one of four ways to code
 * it. Each way gets its quality from the stream's state, has prepare find or open a fitting
 * encoder and calls encode; the size of the result then steers the quality of the stream's next
 * picture. Pictures of a stream must therefore come in their order, and from one thread at a time,
 * as nothing here is locked.
 */
#include "capture/compress/coder.h"

#include "capture/collection/img_collection.h"
#include "capture/compress/settings.h"
#include "runtime/logger/logger.h"

#include <algorithm>

namespace {

constexpr int error = -1;
// The codec's own answer when a picture doesn't fit into its room. It is kept apart from other
// errors because only then a coarser quality helps the next picture.
constexpr int no_room = -2;

// Of a JPEG file, what stands before the image data.
constexpr int jpeg_header = 452;

const char *codec_name(codec kind) {
    switch (kind) {
    case codec::jpeg: return "jpeg";
    case codec::h264: return "h264";
    case codec::mpeg4: return "mpeg4";
    }
    return "";
}

} // namespace

void picture_coder::code(PICREQ &request) {
    // One picture that fails marks the whole request, but the others are still coded and keep
    // their data.
    for (int which = 0; which < request.wanted.picture_count; ++which)
        if (!code_picture(request, which)) request.status = PICTURE_NO_MEMORY;
}

bool picture_coder::code_picture(PICREQ &request, int which) {
    const image_descriptor &image = request.image->picture;
    // No coded picture is larger than the raw one.
    const std::size_t room = static_cast<std::size_t>(image.width) * image.height * 2;
    // The size isn't known beforehand, so room for the worst case is taken, 720896 bytes for
    // 704x512, and keep later tells the ring how much of it was used.
    std::byte *const place = ring_.reserve(room);
    if (place == nullptr) {
        log_printf(LOG_DEBUG, "COMPRESS: Out of memory allocating image buffer %zu bytes\n", room);
        return false;
    }
    coded_picture &coded = request.coded.at(which);
    // The first picture of a stream creates its state here, with the starting qualities. The kind
    // belongs to the key, so different kinds of collections don't disturb each other's encoders.
    job work{request,
             image,
             request.wanted.pictures.at(which),
             coded,
             streams_[{request.camera, request.stream, request.kind}],
             place,
             room};
    const int size = code_by_type(work);
    if (size <= 0) return false;
    ring_.keep(place, size);
    // Set only on success; whoever releases the pictures later goes by the pointer.
    coded.data = place;
    coded.size = size;
    coded.width = image.width;
    coded.height = image.height;
    return true;
}

int picture_coder::code_by_type(job &work) {
    switch (work.wanted.compression) {
    case COMPRESS_JPEG: return code_jpeg(work);
    case COMPRESS_H264: return code_h264(work);
    case COMPRESS_MPEG4_GOV: return code_mp4_stream(work);
    case COMPRESS_MPEG4_P:
    case COMPRESS_MPEG4_I: return code_mp4_single(work);
    default: return error;
    }
}

// ---------------------------------------------------------------- encoders

bool picture_coder::prepare(job &work, codec kind, int gov_length) {
    // Gives the stream an encoder for exactly this shape. A different GOV length is enough for a
    // new one, just like another size, and with a new encoder prediction starts over.
    stream_state &state = work.state;
    const encoder_shape shape = {kind, work.request.wanted.resolution, work.image.width,
                                 work.image.height, gov_length};
    if (state.encoder != nullptr && state.shape == shape) return true;
    if (state.encoder != nullptr)
        log_printf(LOG_DEBUG,
                   "COMPRESS: compress_%s, starting new session due to mid-stream resolution "
                   "change (res %d vs %d, w %d vs %d, h %d vs %d)\r\n",
                   codec_name(kind), shape.resolution, state.shape.resolution, shape.width,
                   state.shape.width, shape.height, state.shape.height);
    state.encoder.reset();
    // Noted before the encoder is opened. If that fails, the missing encoder and not the shape
    // makes the next picture try again.
    state.shape = shape;
    // A coprocessor that was too busy to answer is asked again with the next picture.
    if (context_ == 0) context_ = visualContextCreate();
    state.encoder.reset(cw_encoder_open(kind, shape.width, shape.height, context_, gov_length));
    if (state.encoder != nullptr) return true;
    log_printf(LOG_DEBUG, "COMPRESS: compress_%s, failed cw_encoder_init, res=%d, cam=%d\r\n",
               codec_name(kind), shape.resolution, work.request.camera);
    return false;
}

// After a failure the stream goes on with a new encoder.
int picture_coder::encode(job &work, cw_frame &frame) {
    // The frame goes both ways: it carries the wishes in, and the callers read from it afterwards
    // whether a key picture was made and with which quality.
    const int size =
        cw_encode_frame(work.state.encoder.get(), work.image, work.place, work.room, frame);
    if (size > 0) {
        work.coded.is_key = frame.key;
        return size;
    }
    const char *const name = codec_name(work.state.shape.kind);
    if (size == no_room)
        log_printf(LOG_DEBUG, "COMPRESS: compress_%s, out of buffer space\n", name);
    else
        log_printf(LOG_DEBUG, "COMPRESS: compress_%s, Error encoding frame (%d)\n", name, size);
    work.state.encoder.reset();
    // Other codes of the codec become one, so that callers have to tell only two failures apart.
    return size == no_room ? no_room : error;
}

// ---------------------------------------------------------------- JPEG

int picture_coder::code_jpeg(job &work) {
    // A GOV length of 1, since no JPEG picture builds on another.
    if (!prepare(work, codec::jpeg, 1)) return error;
    int &quality = work.state.jpeg_quality;
    const bool follows_target = work.wanted.quality <= 0;
    // Larger is coarser here. A fixed quality is written into the state, so it is also where a
    // later picture with a target size begins.
    if (!follows_target) quality = std::min(work.wanted.quality, 255);
    cw_frame frame{.quality = quality};
    const int size = encode(work, frame);
    // Snow after a dark night, say: the quality that fitted the night never lets it through.
    if (size == no_room) quality = std::min(2 * quality, 255);
    if (size <= 0) return size;
    // Taken before the next step changes it, for the header must tell what this picture was coded
    // with.
    work.coded.quality = quality;
    // The target counts the whole file, the step only the image data: 30000 becomes 29548. A
    // target below the header's size is held at 1.
    if (follows_target && work.wanted.target > 0)
        quality =
            cw_jpeg_quality_step(quality, size, std::max(work.wanted.target - jpeg_header, 1));
    return size;
}

// ---------------------------------------------------------------- H.264

int picture_coder::code_h264(job &work) {
    // The low 16 bits are the length; bit 16 asks for a key picture and is read by key_wanted.
    int gov_length = work.gov_length();
    if (gov_length <= 0) {
        log_printf(LOG_DEBUG, "COMPRESS: Misconfigured: requesting GOV mode with GOV len 0, "
                              "forcing to 2\n");
        gov_length = 2;
    }
    h264_rate &rate = work.state.h264;
    // Has to run before the frame is filled in, which takes its two qualities from the rate.
    rate.before(work.wanted);
    if (!prepare(work, codec::h264, gov_length)) return error;
    cw_frame frame{.quality = rate.first, .second_quality = rate.second, .key = work.key_wanted()};
    int size = encode(work, frame);
    if (size == no_room) {
        // Kept in the stream's state for the next picture; this one is gone, and encode has closed
        // the encoder.
        rate.first = std::min(rate.first + 1, 50);
        log_printf(LOG_DEBUG, "COMPRESS: compress_h264, reducing quality (q=%d)\n", rate.first);
    }
    if (size <= 0) return size;
    // Zeroes behind a picture belong to the stream.
    while (size % 4 != 0 && static_cast<std::size_t>(size) < work.room)
        work.place[size++] = std::byte{0};
    // The size includes the zeroes, 1004 for a picture of 1001 bytes, because they are sent too.
    // The key flag is what came out, not what was asked for.
    rate.after(work.wanted, size, frame.key, gov_length);
    work.coded.quality = frame.quality;
    return size;
}

// ---------------------------------------------------------------- MPEG-4

int picture_coder::code_mp4_stream(job &work) {
    // A length of 0 would be no GOV at all, so each picture is then a GOV of its own.
    const int gov_length = std::max(work.gov_length(), 1);
    mp4_rate &rate = work.state.mp4;
    rate.before(work.wanted);
    if (!prepare(work, codec::mpeg4, gov_length)) return error;
    const int coarsest = compress_coarsest_mp4(work.request.wanted.resolution);
    // The limit of the resolution applies to the frame only; the rate keeps its own values.
    cw_frame frame{.quality = std::min(rate.first, coarsest),
                   .second_quality = std::min(rate.second, coarsest),
                   .key = work.key_wanted()};
    const int size = encode(work, frame);
    if (size == no_room) {
        // Both go up, whichever kind of picture didn't fit. 31 is the coarsest quantiser of
        // MPEG-4.
        rate.first = std::min(rate.first + 1, 31);
        rate.second = std::min(rate.second + 1, 31);
        log_printf(LOG_DEBUG, "COMPRESS: compress_mpeg4, reducing quality (i=%d, q=%d)\n",
                   rate.first, rate.second);
    }
    if (size <= 0) return size;
    rate.after(work.wanted, size, frame.key, gov_length);
    // Key and predicted pictures have separate qualities, and the header gets the one that was
    // used.
    work.coded.quality = frame.key ? frame.quality : frame.second_quality;
    return size;
}

bool picture_coder::can_predict(const job &work) {
    const encoder_shape &last = work.state.shape;
    const image_descriptor &image = work.image;
    // Only the size counts; a different resolution number with the same width and height can still
    // be predicted from.
    if (last.width == image.width && last.height == image.height) return true;
    log_printf(LOG_DEBUG,
               "COMPRESS: P-frame requested with a mid-stream resolution change (%d vs %d: %dx%d "
               "vs %dx%d)\r\n",
               work.request.wanted.resolution, last.resolution, image.width, image.height,
               last.width, last.height);
    return false;
}

// Pictures that are asked for one by one. An additional key picture lets a new viewer in; the
// others have seen the predicted one, and so the stream begins anew with the next collection.
int picture_coder::code_mp4_single(job &work) {
    constexpr int gov_length = 2;
    stream_state &state = work.state;
    const bool is_additional = work.request.wanted.picture_count > 1;
    const bool key = work.wanted.compression == COMPRESS_MPEG4_I || work.key_wanted();
    // Asked before prepare, which would quietly open a new encoder for the new size and leave the
    // picture nothing to be predicted from. This picture fails; with the encoder gone, the next
    // one passes the test and begins anew.
    if (!key && state.encoder != nullptr && !can_predict(work)) {
        state.encoder.reset();
        return error;
    }
    if (!prepare(work, codec::mpeg4, gov_length)) return error;

    cw_frame frame{.key = key, .single = true};
    if (work.wanted.quality > 0) {
        // A fixed quality holds for both kinds of pictures and stays in the state as the start for
        // later ones.
        state.single_key_quality = state.single_quality = std::min(work.wanted.quality, 31);
    } else {
        frame.bit_rate = std::max(work.wanted.target - 3616, 1);
        // From milliseconds between pictures to pictures per second: 40 gives 25, 2000 would give
        // 0 and is raised to 1. Without an interval 25 is assumed.
        frame.frame_rate = work.wanted.interval > 0 ? std::max(1000 / work.wanted.interval, 1) : 25;
    }
    const int coarsest = compress_coarsest_mp4(work.request.wanted.resolution);
    frame.quality = std::min(state.single_key_quality, coarsest);
    frame.second_quality = std::min(state.single_quality, coarsest);
    const int size = encode(work, frame);
    if (size == no_room) {
        state.single_key_quality = std::min(state.single_key_quality + 1, 31);
        state.single_quality = std::min(state.single_quality + 1, 31);
    }
    if (size <= 0) return size;
    // The next picture starts from what the frame holds after coding. The limit of the resolution
    // thus enters the state here, unlike in code_mp4_stream.
    state.single_key_quality = frame.quality;
    state.single_quality = frame.second_quality;
    work.coded.quality = frame.second_quality;
    // Without this the next picture would be predicted from the additional one, which only the new
    // viewer has.
    if (is_additional && frame.key) state.encoder.reset();
    return size;
}
