/*
 * Sends a viewer's pictures, masks, texts, XML and sound over an HTTP push connection, as blocks
 * with a header of their own or as parts with a content type, depending on the transfer mode.
 * picture_stream_send() filters a picture, has it framed, then sends in turn what changed, the
 * picture, its text lines and its masks, and stops at the first failure. The stream remembers what
 * the viewer was told last, so info texts carry only changes. STREAM_GONE means that the
 * connection failed, STREAM_LEFT_OUT that nothing was sent on purpose.
 */
#include "delivery/formats/internal.h"

#include "pictures/jfif/jfif.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>

// push is only referred to and must outlive the stream; settings are a copy that stays as it was
// at the start. bytes grows when contents are handed over, before it is known whether they arrive,
// and leaves out the headers given to http_push_part().
struct picture_stream {
    http_push &push;
    const picture_stream_settings settings;
    std::uint64_t bytes = 0;
    int width = 0; // of the picture before, where the stream tells it
    int height = 0;
    std::array<pic_struct, most_cameras> last{}; // of each camera, as it was told

    // For players: nothing but the video, whatever else was asked for.
    bool is_bare() const { return settings.format == picture_format::asf; }
    bool has_blocks() const { return !is_bare() && is_block_mode(settings.mode); }
};

namespace {

int write(picture_stream &stream, std::span<const sock_block> blocks) {
    for (const sock_block &each : blocks) stream.bytes += each.length;
    return http_write_blocks(stream.push, blocks) == 0 ? STREAM_SENT : STREAM_GONE;
}

int push_part(picture_stream &stream, std::string_view header, std::span<const sock_block> blocks) {
    for (const sock_block &each : blocks) stream.bytes += each.length;
    return http_push_part(stream.push, header, blocks) == 0 ? STREAM_SENT : STREAM_GONE;
}

int write_block(picture_stream &stream, stream_block_type type, int channel,
                std::initializer_list<sock_block> content) {
    std::size_t length = 0;
    for (const sock_block &each : content) length += each.length;
    const std::string header = stream_block_header(type, channel, length);
    // The blocks only point at their bytes. The header and the temporaries of the callers live
    // until write() has returned, and that must stay so.
    std::vector<sock_block> blocks{header};
    blocks.insert(blocks.end(), content);
    return write(stream, blocks);
}

sock_block block_of(std::span<const std::uint8_t> bytes) {
    return {bytes.data(), bytes.size()};
}

// ---------------------------------------------------------------- what belongs to a picture

std::string title_change(const pic_struct &before, const pic_struct &now) {
    // A title may fill its array without a closing zero, hence strnlen().
    const std::string_view title(now.title, strnlen(now.title, sizeof now.title));
    if (title == std::string_view(before.title, strnlen(before.title, sizeof before.title)) &&
        before.camera != 0)
        return {};
    const sv_guard texts;
    return "SITE " + std::string(sys_unit_name()) + ";CAM " + std::to_string(now.camera) + ":" +
           std::string(title) + ";";
}

int send_changes(picture_stream &stream, const pic_struct &picture) {
    if (!stream.has_blocks() || picture.camera < 1 || picture.camera > most_cameras)
        return STREAM_SENT;
    pic_struct &last = stream.last.at(static_cast<std::size_t>(picture.camera - 1));
    std::string text;
    if (stream.settings.tells_titles) text = title_change(last, picture);
    text += stream_info_changes(last, picture);
    // Only now, as both comparisons need the former picture.
    last = picture;
    return text.empty() ? STREAM_SENT : picture_stream_send_info(stream, picture.camera, text);
}

int send_masks(picture_stream &stream, const img_struct *img) {
    pic_masks found;
    // Nothing to send counts as sent, so that the picture's own result stands. Parsing comes last,
    // once all the other conditions hold.
    if (!stream.settings.with_masks || stream.is_bare() ||
        stream.settings.mode == tx_mode::minimal || img->masks.empty() ||
        pic_parse_mask_block(img->masks, &found) == 0)
        return STREAM_SENT;
    for (const auto &mask : std::span(found.masks).first(found.count)) {
        const sock_block block = block_of(mask);
        const int status =
            stream.has_blocks()
                ? write_block(stream, BLOCK_PBM, img->picture->camera - 1, {block})
                : push_part(stream, http_part_header("image/pbm", mask.size()), {&block, 1});
        if (status != STREAM_SENT) return status;
    }
    return STREAM_SENT;
}

// Other units read the text lines for what the video's own header doesn't tell.
int send_session_text(picture_stream &stream, const img_struct *img) {
    std::string text(jfif_header_room, '\0');
    const int length = jfif_format_text_header(
        *img->picture, {reinterpret_cast<std::uint8_t *>(text.data()), text.size()});
    text.resize(static_cast<std::size_t>(length));
    text.append(bytes::as_text(img->comment));
    const sock_block block = std::string_view(text);
    return push_part(stream, http_part_header("text/plain", text.size()), {&block, 1});
}

bool tells_new_size(picture_stream &stream, const pic_struct &picture) {
    // The remembered size starts as 0 by 0, so that of the first picture is told. Asking also
    // remembers the size, so a second call for the same picture says false.
    if (picture.width == stream.width && picture.height == stream.height) return false;
    log_printf(LOG_DEBUG, "DISP_PIC: res change %d,%d to %d,%d\n", stream.width, stream.height,
               picture.width, picture.height);
    stream.width = picture.width;
    stream.height = picture.height;
    return true;
}

// ---------------------------------------------------------------- audio

const char *audio_content_type(std::uint32_t coding) {
    switch (coding) {
    case 5: return "audio/adpcm; rate=8000";
    case 6: return "audio/adpcm; rate=16000";
    case 16: return "audio/adpcm; rate=11025";
    case 17: return "audio/adpcm; rate=22050";
    case 96: return "audio/adpcm; rate=32000";
    case 97: return "audio/adpcm; rate=44100";
    case 98: return "audio/adpcm; rate=48000";
    default: return "audio/adpcm";
    }
}

std::string audio_record_header(const aud_header &header) {
    std::string text;
    // Seven big-endian words, 28 bytes; the fourth is always 0.
    for (const std::uint32_t word : {header.version, header.type, header.channel, 0U, header.length,
                                     header.seconds, header.milliseconds}) {
        std::array<char, 4> big_endian;
        bytes::store_be32(big_endian.data(), word);
        text.append(big_endian.data(), big_endian.size());
    }
    return text;
}

std::string minimal_audio_header(const aud_header &header) {
    std::array<char, 8> text;
    bytes::store_be32(text.data(), header.seconds);
    // Eight bytes in all: 4 for the seconds, 2 for the rest of the milliseconds (5258 gives 258),
    // 2 for the type.
    bytes::store_be16(&text[4], static_cast<std::uint16_t>(header.milliseconds % 1000));
    bytes::store_be16(&text[6], static_cast<std::uint16_t>(header.type));
    return {text.data(), text.size()};
}

int send_framed(picture_stream &stream, const picture_frame &frame, bool is_part) {
    const sock_block blocks[] = {frame.part_header, frame.front, block_of(frame.data), frame.back};
    // A part's header goes to push_part() separately, so it is taken out of the blocks; otherwise
    // it would be sent twice.
    return is_part ? push_part(stream, frame.part_header, std::span(blocks).subspan(1))
                   : write(stream, blocks);
}

} // namespace

picture_stream_owner picture_stream_begin(http_push &push,
                                          const picture_stream_settings &settings) {
    return picture_stream_owner(new picture_stream{push, settings});
}

void picture_stream_end::operator()(picture_stream *stream) const {
    // Deleting needs the complete type, which is defined only here.
    delete stream;
}

int picture_stream_send(picture_stream &stream, const img_struct *img) {
    const pic_struct &picture = *img->picture;
    const picture_stream_settings &settings = stream.settings;
    const bool is_video = pic_is_video(picture);
    if (is_video && settings.key_pictures_only && !is_key_picture(picture)) return STREAM_LEFT_OUT;
    if (!is_video && stream.is_bare()) return STREAM_LEFT_OUT;
    const bool is_video_part = is_video && !stream.has_blocks();
    // tells_new_size() is asked only for video sent as parts, thanks to the short cut of &&; other
    // pictures don't touch the remembered size.
    const picture_frame frame =
        frame_picture(img, {.format = settings.format,
                            .mode = settings.mode,
                            .cipher = settings.cipher.get(),
                            .tells_size = is_video_part && tells_new_size(stream, picture)});
    // Nothing came out of framing. Leaving before send_changes() keeps a picture that isn't sent
    // from counting as told.
    if (frame.front.empty() && frame.data.empty()) return STREAM_LEFT_OUT;

    int status = send_changes(stream, picture);
    // In a block mode, or without a part header, the frame is written straight to the connection.
    const bool is_part = !stream.has_blocks() && !frame.part_header.empty();
    if (status == STREAM_SENT) status = send_framed(stream, frame, is_part);
    if (status == STREAM_SENT && is_video_part && is_part) status = send_session_text(stream, img);
    return status == STREAM_SENT ? send_masks(stream, img) : status;
}

int picture_stream_send_xml(picture_stream &stream, int camera, std::string_view xml) {
    constexpr std::string_view padding("\0\0\0", 3);
    if (stream.is_bare()) return STREAM_LEFT_OUT;
    // Zeros round the length up to a multiple of 4: for 5 bytes, -5 % 4 is 3 in unsigned
    // arithmetic, for 8 it is 0. A camera below 1 goes to channel 0. Parts aren't padded.
    if (stream.has_blocks())
        return write_block(stream, BLOCK_XML, std::max(camera - 1, 0),
                           {xml, padding.substr(0, -xml.size() % 4)});
    const sock_block block = xml;
    return push_part(stream, http_part_header("text/xml", xml.size()), {&block, 1});
}

int picture_stream_send_audio(picture_stream &stream, const aud_header &header,
                              std::span<const std::uint8_t> coded) {
    if (stream.is_bare()) return STREAM_LEFT_OUT;
    // Blocks number channels from 0; the record header of the binary mode still carries the number
    // as it came.
    const int channel = static_cast<int>(header.channel) - 1;
    const sock_block sound = block_of(coded);
    switch (stream.settings.mode) {
    case tx_mode::binary:
        return write_block(stream, BLOCK_AUDIO, channel, {audio_record_header(header), sound});
    case tx_mode::minimal:
        return write_block(stream, BLOCK_MINIMAL_AUDIO, channel,
                           {minimal_audio_header(header), sound});
    default:
        return push_part(stream, http_part_header(audio_content_type(header.type), coded.size()),
                         {&sound, 1});
    }
}

int picture_stream_send_info(picture_stream &stream, int camera, std::string_view text) {
    if (!stream.has_blocks()) return STREAM_SENT;
    // A view need not end with a zero, which %s relies on, so the text is copied.
    log_printf(LOG_DEBUG, "DISP_PIC: info for cam %d: %s\n", camera, std::string(text).c_str());
    // The text is closed with a zero byte. Its view needs the length spelled out, since one made
    // from "\0" alone would be empty.
    return write_block(stream, BLOCK_INFO, camera - 1, {text, std::string_view("\0", 1)});
}

int picture_stream_send_svars(picture_stream &stream, std::span<const std::uint8_t> data) {
    if (!stream.has_blocks()) return STREAM_SENT;
    return write_block(stream, BLOCK_SVARS, 0, {std::string_view("\1", 1), block_of(data)});
}

std::uint64_t picture_stream_bytes(const picture_stream &stream) {
    return stream.bytes;
}
