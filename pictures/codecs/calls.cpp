/*
 * Turns codec, image and map operations into remote calls to the coprocessor. Arguments travel as
 * 32-bit words, pointers among them as bus addresses, and most calls bring their result back in
 * the word behind the arguments. A session is a record in shared memory that stays from call to
 * call and also holds the description of its picture. Image operations describe their pictures in
 * a shared block that lives as long as the call.
 */
#include "pictures/codecs/internal.h"

#include "board/rpc/rpc.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>

namespace {

namespace field = dsp::session_field;

// Sends the words and returns the one that follows them; `failed` when the call failed.
template <unsigned Words>
int call(int subsystem, int message, const std::uint32_t (&words)[Words], int failed = -1) {
    // One word more than the arguments: the coprocessor puts its result there. With three
    // arguments these are words 0 to 2, and the result is word 3.
    rpc_request<Words + 1> request(subsystem);
    for (unsigned n = 0; n < Words; ++n) request.set(n, words[n]);
    // The result word counts only when the call itself succeeded; otherwise the caller gets
    // `failed`.
    return cwrpc_call(message, request) == 0 ? static_cast<int>(request.get(Words)) : failed;
}

template <unsigned Words> int codec_call(int message, const std::uint32_t (&words)[Words]) {
    return call(dsp::subsystem::codecs, message, words);
}

std::uint32_t address_of(const visual_session *session) {
    return chip::bus_address(session->record.get());
}

// The picture's description is a part of the session's record, so it needs no block of its own and
// stays there after the call.
std::uint32_t image_address(const visual_session *session) {
    return address_of(session) + static_cast<std::uint32_t>(field::image);
}

// Descriptions of the pictures that an operation works on, side by side.
class described_images {
  public:
    // Without memory the block stays null and nothing is described. The caller must test the
    // object before it asks for an address, and must keep it until the call has returned, because
    // the block goes with it.
    described_images(std::initializer_list<const image_descriptor *> images)
        : block_(make_shared_block(images.size() * dsp::image_field::size)) {
        if (block_ == nullptr) return;
        std::byte *at = block_.get();
        for (const image_descriptor *image : images) {
            describe_image(*image, at);
            at += dsp::image_field::size;
        }
    }
    explicit operator bool() const { return block_ != nullptr; }
    std::uint32_t operator[](unsigned n) const {
        // The descriptions have a fixed size, so the second one begins dsp::image_field::size
        // bytes behind the first, in the order of the constructor's list.
        return chip::bus_address(block_.get()) + n * std::uint32_t{dsp::image_field::size};
    }

  private:
    shared_block block_;
};

} // namespace

// ---------------------------------------------------------------- contexts

visual_context visualContextCreate() {
    rpc_request<1> request(dsp::subsystem::codecs);
    // No argument goes out, so the new context is word 0 of the answer. 0 stands for a failed
    // call.
    return cwrpc_call(dsp::call_create_context, request) == 0 ? request.get(0) : 0;
}

int visualContextInit(visual_context context) {
    rpc_request<1> request(dsp::subsystem::codecs);
    request.set(0, context);
    // The result is that of the call itself; no word of the answer is read.
    return cwrpc_call(dsp::call_bind_context, request);
}

// ---------------------------------------------------------------- sessions

visual_session *visual_session_create() {
    shared_block record = make_shared_block(dsp::session_size);
    if (record == nullptr) return nullptr;
    // Fields that nobody has set yet must read as 0, so the whole record is cleared before its
    // address goes to the coprocessor.
    std::fill_n(record.get(), dsp::session_size, std::byte{});
    return new visual_session{std::move(record)};
}

// Frees the record without telling the coprocessor. A close passes the record's address, so it has
// to come before this.
void visual_session_free(visual_session *session) {
    delete session;
}

int visualDecoderSelect(visual_session *session, codec kind) {
    return codec_call(dsp::call_select_decoder,
                      {address_of(session), static_cast<std::uint32_t>(kind)});
}

int visualDecoderOpen(visual_session *session, visual_context context) {
    // The context is the fifth word here, while decoding and closing pass it as the second.
    return codec_call(dsp::call_open_decoder, {address_of(session), 0, 0, 0, context, 0});
}

int visualDecoderDecode(visual_session *session, visual_context context, const visual_data &coded,
                        const image_descriptor &output) {
    // The call carries only addresses and a length; size, quality and chroma format go through the
    // record and must be there before it starts. Two decodes at once in one session would
    // overwrite each other's fields.
    std::byte *const record = session->record.get();
    dsp::set_word(record, field::width, coded.width);
    dsp::set_word(record, field::height, coded.height);
    dsp::set_word(record, field::quality, coded.q_factor);
    dsp::set_word(record, field::chroma_lines_halved, coded.chroma_lines_halved ? 1 : 0);
    describe_image(output, record + field::image);
    return codec_call(dsp::call_decode,
                      {address_of(session), context, chip::bus_address(coded.data.data()),
                       static_cast<std::uint32_t>(coded.data.size()),
                       output.width > 0 ? image_address(session) : 0});
}

int visualDecoderClose(visual_session *session, visual_context context) {
    return codec_call(dsp::call_close_decoder, {address_of(session), context});
}

int visualEncoderSelect(visual_session *session, codec kind) {
    constexpr int unanswered = -1;
    const int result = codec_call(dsp::call_select_encoder,
                                  {address_of(session), static_cast<std::uint32_t>(kind)});
    if (result == unanswered) log_printf(LOG_DEBUG, "visualEncoderSelect: RPC call failed\n");
    return result;
}

int visualEncoderOpen(visual_session *session, visual_context context) {
    // The record's address goes out twice, as the first and as the third word.
    return codec_call(dsp::call_open_encoder, {address_of(session), context, address_of(session)});
}

int visualEncoderEncode(visual_session *session, visual_context context) {
    // Passes the place of the description in the record and doesn't fill it: the picture must have
    // been described there before this call.
    return codec_call(dsp::call_encode, {address_of(session), context, image_address(session)});
}

int visualEncoderClose(visual_session *session, visual_context context) {
    return codec_call(dsp::call_close_encoder, {address_of(session), context});
}

// ---------------------------------------------------------------- image operations

int image_scale(visual_context context, const image_descriptor &from, const image_descriptor &to) {
    const described_images images = {&from, &to};
    if (!images) return -1;
    return call(dsp::subsystem::images, dsp::call_scale, {images[0], images[1], context});
}

int image_cover(visual_context context, const image_descriptor &image, const void *mask,
                int mask_stride, std::uint32_t colour) {
    const described_images images = {&image};
    if (!images) return -1;
    // The mask is passed by its address and not copied, so it must lie in shared memory and stay
    // unchanged until the call returns.
    return call(dsp::subsystem::images, dsp::call_cover,
                {images[0], chip::bus_address(mask), static_cast<std::uint32_t>(mask_stride),
                 colour, context});
}

int image_filter_3d(visual_context context, const image_descriptor &from,
                    const image_descriptor &kept) {
    const described_images images = {&from, &kept};
    if (!images) return -1;
    return call(dsp::subsystem::images, dsp::call_filter, {images[0], images[1], context});
}

int image_deinterlace_setup(visual_context context, const deinterlace_setup &setup) {
    // The settings are plain numbers, so no shared block is needed. They go to the context, and
    // later deinterlacing calls in it use them.
    return call(dsp::subsystem::blending, dsp::call_set_up_deinterlace,
                {static_cast<std::uint32_t>(setup.method),
                 static_cast<std::uint32_t>(setup.weave_threshold),
                 static_cast<std::uint32_t>(setup.bob_threshold),
                 static_cast<std::uint32_t>(setup.byte_offset), context});
}

int image_deinterlace(visual_context context, const image_descriptor &from,
                      const image_descriptor &to, int field) {
    const described_images images = {&from, &to};
    if (!images) return -1;
    return call(dsp::subsystem::blending, dsp::call_deinterlace,
                {images[0], images[1], static_cast<std::uint32_t>(field), context});
}

int image_overlay(visual_context context, const image_descriptor &below,
                  const image_descriptor &text, const image_descriptor &to) {
    const described_images images = {&below, &text, &to};
    if (!images) return -1;
    return call(dsp::subsystem::blending, dsp::call_overlay,
                {images[0], images[1], images[2], context});
}

int image_mirror(visual_context context, const image_descriptor &image) {
    // One description serves as source and target: the picture is turned in place.
    const described_images images = {&image};
    if (!images) return -1;
    return call(dsp::subsystem::blending, dsp::call_mirror, {images[0], context});
}

// ---------------------------------------------------------------- maps

int image_map_lens(visual_context context, lens_view &view, const image_map &map) {
    // Words 0 to 3 are the map and the context, the lens's words follow from 4, and the last word
    // of the request is for the result.
    constexpr unsigned first = 4;
    rpc_request<first + dsp::lens_words + 1> request(dsp::subsystem::warping);
    const auto set = [&](unsigned word, auto value) {
        request.set(first + word, static_cast<std::uint32_t>(value));
    };
    // Real numbers travel in 16.16 fixed point: 1.5 becomes 98304. The way through a signed number
    // keeps negative ones: -0.5 becomes -32768, which is sent as 0xffff8000.
    const auto set_real = [&](unsigned word, double value) {
        set(word, static_cast<std::int32_t>(std::lround(value * 65536)));
    };
    request.set(0, chip::bus_address(map.points));
    request.set(1, static_cast<std::uint32_t>(map.width));
    request.set(2, static_cast<std::uint32_t>(map.height));
    request.set(3, context);
    set(dsp::lens_counted, view.angles);
    set(dsp::lens_projected, view.projection);
    set(dsp::lens_pitch, view.pitch);
    set_real(dsp::lens_diameter, view.diameter);
    set_real(dsp::lens_centre_x, view.centre_x);
    set_real(dsp::lens_centre_y, view.centre_y);
    set_real(dsp::lens_pixel_aspect, view.pixel_aspect);
    set_real(dsp::lens_zoom_x, view.zoom_x);
    set_real(dsp::lens_zoom_y, view.zoom_y);
    set(dsp::lens_pan, view.pan);
    set(dsp::lens_tilt, view.tilt);
    // Two things can fail, the call and the work itself. In both cases `view` stays as the caller
    // gave it.
    if (cwrpc_call(dsp::call_map_lens, request) != 0 || request.get(first + dsp::lens_words) != 0)
        return -1;
    // The coprocessor writes the direction it used into the same words that brought the wanted
    // one, e.g. a tilt of 900 where 1200 was asked for.
    view.pan = static_cast<std::int32_t>(request.get(first + dsp::lens_pan));
    view.tilt = static_cast<std::int32_t>(request.get(first + dsp::lens_tilt));
    return 0;
}

int image_warp(visual_context context, const image_descriptor &from, const image_map &map,
               const image_descriptor &to) {
    const described_images images = {&from, &to};
    // The map has one point for each pixel of the output, so other sizes are refused before
    // anything is sent.
    if (!images || map.width != to.width || map.height != to.height) return -1;
    return call(dsp::subsystem::warping, dsp::call_warp,
                {images[0], chip::bus_address(map.points), images[1], context});
}
