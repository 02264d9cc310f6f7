/*
 * Serves the codec calls, whose words come from the request and whose results go back into later
 * words of it. A session is filed in its context under the address of its record in shared memory,
 * so the caller must name the record by the same word when it opens, uses and closes the session.
 * A kind is selected into the record first, as opening reads it from there. Contexts are used
 * without a test for null, because the table's rows promise that they exist.
 */
#include "platform/dsp/calls/calls.h"

#include "platform/dsp/contexts.h"
#include "platform/dsp/pictures.h"

namespace dsp {

namespace {

namespace field = session_field;

// A session's record, which the first word of every call leads to.
std::byte *session_record(std::span<const std::byte> request) {
    return shared_record(argument(request, 0), session_size);
}

// The open calls repeat this test after codec_select has made it, since the record lies in shared
// memory and may hold another kind by then.
bool is_codec(std::uint32_t kind) {
    return kind == static_cast<std::uint32_t>(codec::jpeg) ||
           kind == static_cast<std::uint32_t>(codec::h264) ||
           kind == static_cast<std::uint32_t>(codec::mpeg4);
}

// Empty when the data doesn't lie whole in the shared memory, and also for a length of 0, which
// shared_record refuses.
std::span<const std::uint8_t> coded_data(std::uint32_t address, std::uint32_t length) {
    const auto *const begin = shared_record(address, length);
    if (begin == nullptr) return {};
    return {reinterpret_cast<const std::uint8_t *>(begin), length};
}

} // namespace

void codec_create_context(std::span<std::byte> request) {
    set_result(request, 0, create_context());
}

// Nothing is left to do here: the table's row names word 0 as the context, and no result word is
// written.
void codec_bind_context(std::span<std::byte>) {}

void codec_select(std::span<std::byte> request) {
    std::byte *const record = session_record(request);
    const std::uint32_t kind = argument(request, 1);
    const bool known = record != nullptr && is_codec(kind);
    // An unknown kind leaves the one selected before in place.
    if (known) set_word(record, field::kind, kind);
    set_success(request, 2, known);
}

// ---------------------------------------------------------------- encoders

void codec_open_encoder(std::span<std::byte> request) {
    const std::byte *const record = session_record(request);
    const bool usable = record != nullptr && is_codec(word_of(record, field::kind)) &&
                        number_of(record, field::width) > 0 && number_of(record, field::height) > 0;
    // Opening again with the same record replaces the session that was filed under it.
    if (usable)
        find_context(argument(request, 1))
            ->encoders.insert_or_assign(argument(request, 0), encoder_session(record));
    set_success(request, 3, usable);
}

void codec_encode(std::span<std::byte> request) {
    context &here = *find_context(argument(request, 1));
    const auto session = here.encoders.find(argument(request, 0));
    const std::optional<picture> image = picture_argument(request, 2);
    // Stays the answer when no session is open or the picture can't be used, so the caller can't
    // tell these from a failure of the encoder.
    std::int32_t length = encoding_failed;
    if (session != here.encoders.end() && image)
        length = session->second.encode(*image, here.pictures, session_record(request));
    set_result(request, 3, static_cast<std::uint32_t>(length));
}

void codec_close_encoder(std::span<std::byte> request) {
    const bool found = find_context(argument(request, 1))->encoders.erase(argument(request, 0)) > 0;
    set_success(request, 2, found);
}

// ---------------------------------------------------------------- decoders

void codec_open_decoder(std::span<std::byte> request) {
    const std::byte *const record = session_record(request);
    const bool usable = record != nullptr && is_codec(word_of(record, field::kind));
    if (usable)
        find_context(argument(request, 4))
            ->decoders.insert_or_assign(argument(request, 0), decoder_session(static_cast<codec>(
                                                                  word_of(record, field::kind))));
    set_success(request, 6, usable);
}

void codec_decode(std::span<std::byte> request) {
    context &here = *find_context(argument(request, 1));
    const auto session = here.decoders.find(argument(request, 0));
    const std::byte *const record = session_record(request);
    const auto coded = coded_data(argument(request, 2), argument(request, 3));
    // Word 4 is 0 when the picture isn't to be shown. An address that leads to no usable picture
    // is an error instead, and nothing is decoded then.
    const bool is_shown = argument(request, 4) != 0; // else only those that build on it need it
    const std::optional<picture> output = picture_argument(request, 4);
    bool done = false;
    if (session != here.decoders.end() && !coded.empty() && (output || !is_shown)) {
        // The record can't be null here: a session is only filed under a word that led to a
        // record.
        const jpeg_details details = {.width = number_of(record, field::width),
                                      .height = number_of(record, field::height),
                                      .q_factor = number_of(record, field::quality),
                                      .chroma_lines_halved =
                                          number_of(record, field::chroma_lines_halved) != 0};
        const picture *const decoded = session->second.decode(coded, details);
        // Scaling comes before end_picture, while the decoded picture is still in use. A picture
        // that isn't shown counts as done once it is decoded.
        done = decoded != nullptr && (!is_shown || here.pictures.scale(*decoded, *output));
        session->second.end_picture();
    }
    set_success(request, 5, done);
}

void codec_close_decoder(std::span<std::byte> request) {
    const bool found = find_context(argument(request, 1))->decoders.erase(argument(request, 0)) > 0;
    set_success(request, 2, found);
}

} // namespace dsp
