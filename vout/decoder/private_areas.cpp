// What a decoded picture says about its private area, and whose pictures are shown without one.
#include "vout/decoder/internal.h"

#include "pictures/jfif/jfif.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace decoder {

namespace {

// Whose pictures are shown without private areas, by where they come from.
struct suppression {
    std::array<sv_word, 2> local_live{};
    // By default this names cameras 1 to 32 and leaves out those from 33 on.
    std::array<sv_word, 2> local_replay{~0U, 0};
    sv_word remote_live{0};
    sv_word remote_replay{1};
} suppressed;

bool names(const std::array<sv_word, 2> &cameras, int camera) {
    // Camera 1 is bit 0 of the first word and camera 33 bit 0 of the second. The second word is
    // widened before the shift, which would otherwise push its bits out.
    const mask64 set = cameras[0] | mask64{cameras[1]} << 32;
    // The test for a positive number comes first, so that camera 0 doesn't wrap to a huge bit
    // number.
    return camera > 0 && mask64_test_bit(set, static_cast<unsigned>(camera - 1));
}

// For other units one switch holds for all their cameras. For this unit the camera's number
// decides, by the mask for live or for replay.
bool is_suppressed(const pic_struct &picture) {
    const bool remote = (picture.flags & PIC_FROM_OTHER_UNIT) != 0;
    const bool replay = (picture.flags & PIC_FROM_REPLAY) != 0;
    if (remote) return (replay ? suppressed.remote_replay : suppressed.remote_live) != 0;
    return names(replay ? suppressed.local_replay : suppressed.local_live, picture.camera);
}

// ---------------------------------------------------------------- texts of pictures

constexpr std::string_view key = "PrivZone:";

// The line's values; empty when the text has no such line.
std::string_view find_line(std::string_view text) {
    for (std::size_t at = text.find(key); at != text.npos; at = text.find(key, at + 1)) {
        // The key counts at the start of a line alone. A hit further in is passed over and the
        // search goes on one character later.
        if (at != 0 && text[at - 1] != '\n') continue;
        const std::string_view values = text.substr(at + key.size());
        // The length is given because the set holds a zero byte, at which a plain C string would
        // end. Without any of the three the values run to the end of the text.
        return values.substr(0, values.find_first_of(std::string_view("\r\n\0", 3)));
    }
    return {};
}

std::string_view text_in(const decoder_picture &picture) {
    const pic_struct &header = *picture.header;
    // A negative length counts as no text, as it would turn into an enormous size here.
    const auto size = static_cast<std::size_t>(std::max(header.comment_length, 0));
    const auto *const comment = reinterpret_cast<const char *>(picture.comment);
    const std::string_view beside = comment != nullptr ? std::string_view(comment, size) : "";
    // The comment beside the picture goes first. The picture's own data is searched if that has no
    // values, and then only for a JPEG with data.
    if (const std::string_view found = find_line(beside); !found.empty()) return found;
    if (!pic_is_jpeg(header) || picture.data == nullptr || header.size <= 0) return {};
    // A whole file has its text within.
    for (const std::string_view text :
         jfif_comments({reinterpret_cast<const std::uint8_t *>(picture.data),
                        static_cast<std::size_t>(header.size)}))
        if (const std::string_view found = find_line(text); !found.empty()) return found;
    return {};
}

} // namespace

// A suppressed picture and one without the line both give an empty zone. A line that can't be read
// gives the last zone instead, so that one garbled text doesn't uncover what was covered a picture
// ago.
privacy_zone private_area_in(const decoder_picture &picture, const privacy_zone &last) {
    if (is_suppressed(*picture.header)) return {};
    // A copy, because the view into the picture's text has no terminating zero, which the log's
    // format needs.
    const std::string values(text_in(picture));
    if (values.empty()) return {};
    if (const auto zone = privacy_parse_zone(values)) return *zone;
    log_printf(LOG_DEBUG,
               "DECODER: decode_image_fstore, Found PrivZone but couldn't read coordinates from "
               "%.31s..\n",
               values.c_str());
    return last;
}

void register_private_areas() {
    static const sv_definition table[] = {
        {"priv_suppress_ll", SV_UNSIGNED | SV_INDEXED, suppressed.local_live.data(), 4, 2, nullptr,
         "Mask of the cameras whose coded live pictures are shown without private areas"},
        {"priv_suppress_lr", SV_UNSIGNED | SV_INDEXED, suppressed.local_replay.data(), 4, 2,
         nullptr, "The same for what this unit has recorded"},
        {"priv_suppress_nl", SV_UNSIGNED, &suppressed.remote_live, 4, 1, nullptr,
         "1: live pictures of other units are shown without private areas"},
        {"priv_suppress_nr", SV_UNSIGNED, &suppressed.remote_replay, 4, 1, nullptr,
         "1: recordings of other units are shown without private areas"},
    };
    sv_register(SV_VIDOUT, table);
    // The hook merely posts. The live pictures are asked for anew in the task for events, which
    // may wait.
    privacy_set_change_hook(post_private_areas_changed);
}

} // namespace decoder
