/*
 * Cuts the bytes of an input into pictures and sounds, and picks up site names, titles and sizes
 * on the way. The loop in next() reads one part or, once a part has announced them, one block into
 * content_, and a take_ method then interprets it in place. An empty result means that reading
 * goes on, an event goes to the caller. Pictures of whatever origin end in give(), which settles
 * their size. The boundary, the site, video waiting for its text, and each camera's title and size
 * outlive the single part or block.
 */
#include "vout/connections/stream.h"

#include "delivery/formats/formats.h"
#include "pictures/jfif/jfif.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <charconv>
#include <utility>

namespace {

// The whole text has to be the number: " 5 " gives 5, while "5x", an empty text and, for an
// unsigned type, "-3" are refused. After "5x" the number holds 5 all the same, so go by the
// result.
template <typename Number> bool read_number(std::string_view text, Number &number) {
    text = str_trim(text);
    const char *const end = text.data() + text.size();
    const auto found = std::from_chars(text.data(), end, number);
    return found.ec == std::errc() && found.ptr == end;
}

// What stands behind a word, up to one of the marks or the end.
std::string_view behind(std::string_view text, std::string_view word, std::string_view marks) {
    // From "audio/adpcm; rate=8000; x", the word "rate=" and the mark ";" make "8000". A missing
    // word gives the same empty text as one with nothing behind it.
    const std::size_t at = text.find(word);
    if (at == text.npos) return {};
    text.remove_prefix(at + word.size());
    return text.substr(0, text.find_first_of(marks));
}

int parameter(std::string_view parameters, std::string_view name) {
    // 0 stands for missing and malformed alike; take_part ignores such a size, and coding_of falls
    // to its default.
    int value = 0;
    return read_number(behind(parameters, name, ";"), value) ? value : 0;
}

std::uint32_t coding_of(int sound_rate) {
    switch (sound_rate) {
    case 8000: return 5;
    case 16000: return 6;
    case 11025: return 16;
    case 22050: return 17;
    case 32000: return 96;
    case 44100: return 97;
    case 48000: return 98;
    default: return 2;
    }
}

// ---------------------------------------------------------------- what video says about itself

std::int32_t format_of(std::span<const std::uint8_t> data) {
    // H.264 is asked first. Whatever it doesn't recognise is taken for MPEG-4, and for a P picture
    // unless a key frame is found.
    switch (h264_get_frame_type(data)) {
    case H264_KEY_PICTURE: return PIC_MODE_H264_I;
    case H264_OTHER_PICTURE: return PIC_MODE_H264_P;
    default: return mp4_is_key_frame(data) ? PIC_MODE_MPEG4_I : PIC_MODE_MPEG4_P;
    }
}

// Only key pictures tell it.
std::optional<frame_size> size_of(std::span<const std::uint8_t> data) {
    if (const auto size = h264_get_size(data)) return size;
    return mp4_is_vos_start(data) ? mp4_parse_vol_size(data) : std::nullopt;
}

// No decoder can begin with a picture that is only called a key.
std::int32_t checked_format(std::int32_t told, std::span<const std::uint8_t> data) {
    // The codec is believed, the kind of picture is not: H264_I without a key frame in its data
    // becomes H264_P, and H264_P with one becomes H264_I. Other formats pass unchanged.
    switch (told) {
    case PIC_MODE_MPEG4_P:
    case PIC_MODE_MPEG4_I: return mp4_is_key_frame(data) ? PIC_MODE_MPEG4_I : PIC_MODE_MPEG4_P;
    case PIC_MODE_MPEG4_GOV_P:
    case PIC_MODE_MPEG4_GOV_I:
        return mp4_is_key_frame(data) ? PIC_MODE_MPEG4_GOV_I : PIC_MODE_MPEG4_GOV_P;
    case PIC_MODE_H264_P:
    case PIC_MODE_H264_I: return h264_is_key_frame(data) ? PIC_MODE_H264_I : PIC_MODE_H264_P;
    default: return told;
    }
}

} // namespace

stream_event stream_reader::next() {
    for (;;) {
        // Asked only between parts or blocks, so an end here is a proper one. The readers report
        // an end inside a block or a body as lost.
        if (!input_.has_more()) return stream_event::closed;
        const result found = has_blocks_ ? read_block() : read_part();
        // Asks whether there is an event, not which: stream_event::picture has the value 0 and
        // still counts.
        if (found) return *found;
    }
}

bool stream_reader::read(std::size_t length, const std::string &what) {
    // From here on what the last event gave out is gone, coded_sound_ included, as it points into
    // content_.
    content_.clear();
    if (input_.append(content_, length)) return true;
    log_printf(LOG_DEBUG, "VOUTPUT2: url_read, (%.85s) short of data => read %zu, wanted %zu\n",
               what.c_str(), content_.size(), length);
    return false;
}

stream_reader::camera_state &stream_reader::state_of(int camera) {
    // The number may come from the peer. Below 0 it shares entry 0, above 64 entry 64, so the 65
    // entries are not left.
    return cameras_.at(static_cast<std::size_t>(std::clamp(camera, 0, most_stream_cameras)));
}

void stream_reader::note_site(std::string_view text) {
    constexpr std::size_t longest = 31;
    // The cut comes before the trimming, so leading blanks count among the 31. An empty text keeps
    // the former site, for pictures that don't name one.
    text = str_trim(text.substr(0, longest));
    if (!text.empty()) site_ = text;
}

// ---------------------------------------------------------------- parts

stream_reader::result stream_reader::read_header(part &found) {
    constexpr std::size_t longest_line = 1023;
    // Tells a header cut off from a stream that is over. Only the two known fields set it, so a
    // last "--cut--" line before the end still gives closed.
    bool has_fields = false;
    while (input_.has_more()) {
        const auto line = input_.line(longest_line);
        if (!line) {
            log_printf(LOG_DEBUG, "VOUTPUT2: parse_mime_header, No terminator within 1Kbyte \n");
            return stream_event::lost;
        }
        // Ends the header only once a type is known. Empty lines before that are passed over, as
        // are boundary lines, which have no colon or no known name.
        if (line->empty() && !found.type.empty()) return {};
        const std::size_t colon = line->find(':');
        if (colon == line->npos) continue;
        const std::string_view name = str_trim(std::string_view(*line).substr(0, colon));
        const std::string_view value = std::string_view(*line).substr(colon + 1);
        if (stricmp(name, "Content-type") == 0) {
            has_fields = true;
            // " Image/JPEG; a=B" gives the type "image/jpeg". The parameters keep the whole value
            // in its own case, since a boundary has to match exactly.
            found.type = str_lower_copy(str_trim(value.substr(0, value.find(';'))));
            found.parameters = value;
        } else if (stricmp(name, "Content-length") == 0) {
            has_fields = true;
            found.length = 0;
            // Checked before anything is read by it: "-3", "12x" or more than 16 MiB ends the
            // stream.
            if (read_number(value, *found.length) && *found.length <= most_stream_record) continue;
            log_printf(LOG_DEBUG, "VOUTPUT2: parse_mime_header, badly formed mime header\n");
            return stream_event::lost;
        }
    }
    return has_fields ? stream_event::lost : stream_event::closed;
}

bool stream_reader::read_body(const part &what) {
    // A told length goes before the boundary. With neither, only a JPEG file can still be read, up
    // to its end mark FF D9; other types don't show where they end.
    if (what.length) return read(*what.length, what.type);
    constexpr std::string_view end_of_jpeg = "\xFF\xD9";
    const bool is_jpeg = what.type == "image/jpeg";
    if (boundary_.empty() && !is_jpeg) return false;
    content_.clear();
    if (boundary_.empty()) return input_.append_until(content_, end_of_jpeg, most_stream_record);
    if (!input_.append_until(content_, boundary_, most_stream_record)) return false;
    // Only the boundary itself is taken off. With "cut" as boundary the "\r\n--" in front of it
    // stays at the end of the content.
    content_.resize(content_.size() - boundary_.size());
    return true;
}

stream_reader::result stream_reader::read_part() {
    part found;
    if (const result end = read_header(found)) return end;
    if (found.type == "multipart/x-mixed-replace") {
        // Nothing more is read here, as the body of this answer is its parts: the next round of
        // next() finds the first one. Quotes go, so "cut" in quotation marks matches the bare word
        // in the stream.
        boundary_ = str_strip_chars(behind(found.parameters, "boundary=", ";"), " \"");
        return {};
    }
    if (found.type == "video/zrkbinary") {
        // Nothing sets this back: the rest of the stream is read as blocks.
        has_blocks_ = true;
        return {};
    }
    return read_body(found) ? take_part(found) : stream_event::lost;
}

stream_reader::result stream_reader::take_part(const part &what) {
    if (what.type == "image/jpeg") return take_jfif();
    if (what.type == "text/plain") return take_text();
    if (what.type == "text/xml") return take_xml();
    if (what.type == "image/zrmp4" || what.type == "image/zrh264") {
        const int width = parameter(what.parameters, "xres=");
        const int height = parameter(what.parameters, "yres=");
        if (width > 0 && height > 0) part_size_ = {width, height};
        // No event yet, as the camera is still unknown: the video waits for the text/plain part
        // that follows. Other video coming before that text takes its place.
        std::swap(video_, content_);
        return {};
    }
    if (what.type == "audio/adpcm") {
        sound_ = {.type = coding_of(parameter(what.parameters, "rate="))};
        coded_sound_ = content_;
        return stream_event::sound;
    }
    // The exchange lets only the first unknown type into the log; data/layout is ignored without
    // using that up.
    if (what.type != "data/layout" && !std::exchange(has_told_type_, true))
        log_printf(LOG_DEBUG, "VOUTPUT2: unknown content type '%.85s'\n", what.type.c_str());
    return {};
}

// Tells of which camera the video before it is. It becomes its comment, in which private areas
// stand, too.
stream_reader::result stream_reader::take_text() {
    if (video_.empty()) return {};
    picture_ = {.comment_length = static_cast<std::int32_t>(content_.size())};
    std::string site;
    parse_jfif_text_header(bytes::as_text(content_), &picture_, &site);
    note_site(site);
    // Only possible now that the text has told the camera. It comes before take_video, so that a
    // size found in the video itself wins.
    if (part_size_.width > 0) state_of(picture_.camera).size = part_size_;
    content_.insert(content_.end(), video_.begin(), video_.end());
    video_.clear();
    return take_video();
}

// ---------------------------------------------------------------- blocks

stream_reader::result stream_reader::read_block() {
    constexpr std::uint8_t uncoded_sound = 5; // of older units
    if (!read(stream_block_header_size, "separator")) return stream_event::lost;
    // All three values are taken out before the next read clears content_. The camera byte counts
    // from 0, so 2 means camera 3; the length bytes 0, 0, 1, 4 make 260.
    const std::uint8_t type = content_[0];
    const int camera = content_[1] + 1;
    const std::size_t length = bytes::load_be32(&content_[2]);
    // Refused before reading, since 32 bits could otherwise ask for nearly 4 GiB.
    if (length > most_stream_record) {
        log_printf(LOG_DEBUG, "VOUTPUT2: a record of %zu bytes is no picture\n", length);
        return stream_event::lost;
    }
    if (!read(length, "record of type " + std::to_string(type))) return stream_event::lost;
    switch (type) {
    case BLOCK_JFIF: return take_jfif();
    case BLOCK_PICTURE:
    case BLOCK_MP4_KEY:
    case BLOCK_MP4_OTHER:
    case BLOCK_H264_KEY:
    case BLOCK_H264_OTHER: return take_record();
    case BLOCK_MINIMAL_PICTURE: return take_minimal_picture(camera);
    case BLOCK_AUDIO:
    case uncoded_sound: return take_sound();
    case BLOCK_MINIMAL_AUDIO: return take_minimal_sound();
    case BLOCK_INFO: return take_info();
    case BLOCK_XML: return take_xml();
    // Its content has been read already, so an unknown type is skipped whole and the next block
    // begins at the right place.
    default: return {};
    }
}

// "SITE Depot;CAM 3:Gate;": either may be missing.
stream_reader::result stream_reader::take_info() {
    constexpr std::size_t longest_title = 30;
    // The mark put in front lets the first entry be found like the others. Searching with the mark
    // also keeps a site called "WEBCAM 3:x" from passing for a camera's entry.
    std::string text = ";" + std::string(bytes::as_text(content_));
    std::ranges::replace(text, '\0', ';'); // older units begin with one
    note_site(behind(text, ";SITE ", ";"));
    const std::string_view entry = behind(text, ";CAM ", ";");
    const std::size_t colon = entry.find(':');
    int camera = 0;
    // "3:Gate" gives camera 3 the title "Gate". Only the first colon divides, so a title may have
    // colons of its own. Entry 0, for pictures without a camera, can't be given a title here.
    if (colon != entry.npos && read_number(entry.substr(0, colon), camera) && camera > 0)
        state_of(camera).title = entry.substr(colon + 1, longest_title);
    return {};
}

stream_reader::result stream_reader::take_minimal_picture(int camera) {
    constexpr std::size_t time_size = 6;
    if (content_.size() < time_size) return stream_event::lost;
    picture_ = {.camera = camera,
                .time = bytes::load_be32(content_.data()),
                .milliseconds = bytes::load_be16(&content_[4])};
    // This block carries no title, so the one that the last info block told for the camera is
    // used.
    strncpy_term(picture_.title, state_of(camera).title);
    content_.erase(content_.begin(), content_.begin() + time_size);
    return take_video();
}

stream_reader::result stream_reader::take_sound() {
    if (content_.size() < aud_header_size) return stream_event::lost;
    // Turns the header round word by word, in place, for aud_header_load: 00 00 00 05 becomes 05
    // 00 00 00. The version can be compared only after that.
    for (std::size_t at = 0; at < aud_header_size; at += 4)
        bytes::store_le32(&content_[at], bytes::load_be32(&content_[at]));
    sound_ = aud_header_load(content_.data());
    if (sound_.version != aud_version) return stream_event::lost;
    coded_sound_ = std::span(content_).subspan(aud_header_size);
    return stream_event::sound;
}

stream_reader::result stream_reader::take_minimal_sound() {
    constexpr std::size_t head_size = 8;
    if (content_.size() < head_size) return stream_event::lost;
    // The bytes 0 0 0 1, 0 2, 0 6 mean second 1, millisecond 2 and type 6; the sound follows them.
    sound_ = {.type = bytes::load_be16(&content_[6]),
              .seconds = bytes::load_be32(content_.data()),
              .milliseconds = bytes::load_be16(&content_[4])};
    coded_sound_ = std::span(content_).subspan(head_size);
    return stream_event::sound;
}

// ---------------------------------------------------------------- pictures

stream_reader::result stream_reader::take_jfif() {
    // Peers call a picture with a header of its own by the same type.
    const std::uint32_t version =
        content_.size() >= pic_header_size ? bytes::load_be32(content_.data()) : 0;
    if (version == PIC_VERSION || version == PIC_OLD_VERSION) return take_record();
    jfif_details details;
    const int offset = parse_jfif_header_ext(content_, &picture_, &details, true);
    // An offset equal to the size is refused too: there would be headers and no picture data
    // behind them.
    if (offset <= 0 || static_cast<std::size_t>(offset) >= content_.size()) {
        log_printf(LOG_DEBUG, "VOUTPUT2: bad offset %d (jfif_size = %zu)\n", offset,
                   content_.size());
        return stream_event::lost;
    }
    note_site(details.site_id);
    return give(PIC_WHOLE_JFIF);
}

// A header in network order, comment and data.
stream_reader::result stream_reader::take_record() {
    if (content_.size() < pic_header_size) return stream_event::lost;
    const auto all = std::span<const std::uint8_t>(content_);
    picture_ = pic_header_load(all.first<pic_header_size>());
    pic_header_ntoh(&picture_);
    const auto parts = pic_find_parts(picture_, all.subspan(pic_header_size));
    const bool is_known = picture_.version == PIC_VERSION || picture_.version == PIC_OLD_VERSION;
    // Header, comment and data have to fill the record exactly; one byte too many or too few ends
    // the stream. The test of parts must stand before its use.
    if (!is_known || !parts ||
        pic_header_size + parts->comment.size() + parts->data.size() != all.size()) {
        log_printf(LOG_DEBUG,
                   "VOUTPUT2: pic_size(%zu) != size_of_image(dpic), pic->size = %d, "
                   "pic->start_offset = %d\n",
                   all.size(), picture_.size, picture_.comment_length);
        return stream_event::lost;
    }
    note_site(behind(bytes::as_text(parts->comment), "Site-Id: ", "\r\n"));
    picture_.vid_format = checked_format(picture_.vid_format, parts->data);
    picture_.flags &= ~std::uint32_t{PIC_HAS_MASKS}; // they travel by themselves
    // Has to come after the last use of parts, which points into content_: erasing moves the bytes
    // beneath it.
    content_.erase(content_.begin(), content_.begin() + pic_header_size);
    return give(picture_.type);
}

stream_reader::result stream_reader::take_xml() {
    // XML goes out as a picture event too; the caller knows it by this format. An empty text gives
    // no event.
    picture_ = {.vid_format = PIC_MODE_XML};
    return give(1);
}

// Video whose header tells neither codec nor size.
stream_reader::result stream_reader::take_video() {
    // The caller must have set camera and comment_length and put the video behind the comment.
    const auto data =
        std::span(content_).subspan(static_cast<std::size_t>(picture_.comment_length));
    picture_.vid_format = format_of(data);
    // A reference, so that a size found is remembered: after a key picture of 352 by 256, the
    // camera's next pictures, which tell none, get 352 by 256 as well. Until something is told it
    // is 704 by 256.
    frame_size &size = state_of(picture_.camera).size;
    if (const auto found = size_of(data)) size = *found;
    picture_.width = static_cast<std::uint16_t>(size.width);
    picture_.height = static_cast<std::uint16_t>(size.height);
    return give(0);
}

stream_reader::result stream_reader::give(std::uint32_t type) {
    picture_.type = type;
    // With 1040 bytes of content and a comment of 40, the size is 1000. Without any data no event
    // is given and reading goes on.
    picture_.size = static_cast<std::int32_t>(content_.size()) - picture_.comment_length;
    picture_.capacity = picture_.size;
    // The title may come from the peer and fill the whole field, so its end is set here for all
    // pictures.
    picture_.title[sizeof picture_.title - 1] = '\0';
    return picture_.size > 0 ? result(stream_event::picture) : result();
}
