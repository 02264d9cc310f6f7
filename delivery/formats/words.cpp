// The words in which streams are asked for and describe themselves.
#include "delivery/formats/formats.h"

#include "runtime/bytes/bytes.h"
#include "runtime/text/text.h"
#include "sysvars/core/core.h"

#include <array>

namespace {

// Names that users choose stand in an HTTP header.
std::string for_header(std::string_view name) {
    std::string text(name);
    std::erase_if(text, [](unsigned char c) { return c < ' ' || c == 0x7F || c == '"'; });
    return text;
}

} // namespace

picture_format picture_format_from(std::string_view keyword) {
    if (strnicmp(keyword, "mp4", 3) == 0) return picture_format::mp4;
    if (stricmp(keyword, "jpeg") == 0) return picture_format::jpeg;
    if (stricmp(keyword, "asf") == 0) return picture_format::asf;
    if (stricmp(keyword, "qv") == 0) return picture_format::qv;
    return picture_format::jfif;
}

tx_mode tx_mode_from(std::string_view keyword) {
    if (stricmp(keyword, "minimal") == 0) return tx_mode::minimal;
    if (stricmp(keyword, "binary") == 0) return tx_mode::binary;
    if (stricmp(keyword, "mimenv") == 0) return tx_mode::mimenv;
    return tx_mode::mime;
}

bool suppresses_boundaries(picture_format format, tx_mode mode) {
    switch (format) {
    case picture_format::jfif: return is_block_mode(mode);
    case picture_format::mp4: return mode != tx_mode::mime;
    default: return true;
    }
}

std::string stream_block_header(stream_block_type type, int channel, std::size_t length) {
    std::array<char, stream_block_header_size> header{static_cast<char>(type),
                                                      static_cast<char>(channel)};
    bytes::store_be32(&header[2], static_cast<std::uint32_t>(length));
    return {header.data(), header.size()};
}

std::string stream_content_type(const stream_announcement &stream) {
    const std::string site = [] {
        const sv_guard texts;
        return for_header(sys_unit_name());
    }();
    const std::string pps =
        stream.pps >= 0 ? "pps=" + std::to_string(stream.pps) + " per camera; " : "";
    return "video/zrkbinary ; resolution=" + std::string(stream.resolution) + " (" +
           std::to_string(stream.width) + "x" + std::to_string(stream.height) +
           "); compression=" + (stream.is_jpeg ? "JPEG" : "MPEG4") +
           ";rate=" + std::to_string(stream.kbps) + " kbps per camera; " + pps +
           "utc_offset=" + std::to_string(sys_utc_offset() / 60) + "; " +
           (stream.locale.empty() ? "" : "locale=" + for_header(stream.locale) + "; ") +
           "site_id=" + site + " ";
}

std::string stream_info_changes(const pic_struct &before, const pic_struct &now) {
    const auto mode = [](const pic_struct &picture) {
        return (picture.flags & PIC_REQUEST_BITS) >> 5;
    };
    const auto kind = [&](const pic_struct &picture) {
        return pic_is_jpeg(picture) ? "(JPEG)TARGSIZE" : "(MPEG)BITRATE";
    };
    std::string changes;
    if (mode(before) != mode(now)) {
        changes += str_printf("RECMODE %u:%u;", mode(before), mode(now));
    }
    if (pic_is_jpeg(before) != pic_is_jpeg(now) || before.q_factor != now.q_factor) {
        changes +=
            str_printf("%s %d:%s %d;", kind(before), before.q_factor, kind(now), now.q_factor);
    }
    if (before.width != now.width || before.height != now.height) {
        changes += str_printf("IMAGESIZE %d,%d:%d,%d;", before.width, before.height, now.width,
                              now.height);
    }
    return changes;
}
