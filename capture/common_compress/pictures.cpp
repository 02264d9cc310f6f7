// Headers and comment texts of the cameras' pictures.
#include "capture/common_compress/internal.h"

#include "cameras/resolution/resolution.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>

namespace common_compress {

namespace {

// By stream. Coded pictures come from one thread, and only they are counted.
std::array<std::array<std::uint32_t, most_streams>, most_collected_cameras> frame_counts;

// A JPEG picture stands for itself; the others count on from the last one.
std::uint32_t next_frame_number(const PICREQ &request) {
    // Cameras count from 1 and the table from 0. The access is checked and throws outside the
    // table; finish_stream comes here only when at least one picture of the request has data.
    std::uint32_t &count = frame_counts.at(request.camera - 1).at(request.stream);
    // Repeats the last number and leaves the count alone, so the counted pictures keep a row
    // without gaps: after 7 an uncounted picture gets 7 too, and the next counted one 8.
    if (request.wanted.uncounted) return count;
    const bool single = request.wanted.picture_count == 1 &&
                        request.wanted.pictures[0].compression == COMPRESS_JPEG;
    return count = single ? 1 : count + 1;
}

// Zeroes at the end go first, or they would stand between the text and the new line. The result is
// filled up with zeroes to a multiple of four: 5 characters and the 20 of the line make 25, which
// becomes 28.
std::string numbered(std::string comment, std::uint32_t frame) {
    while (!comment.empty() && comment.back() == '\0') comment.pop_back();
    comment += str_printf("FrameNum: %08u\r\n", frame);
    comment.resize((comment.size() + 3) / 4 * 4);
    return comment;
}

// What the encoder made decides between key and predicted, not what was asked for:
// COMPRESS_MPEG4_P gives PIC_MODE_MPEG4_I when the picture came out as a key picture.
pic_format format_of(int compression, bool is_key) {
    switch (compression) {
    case COMPRESS_MPEG4_P:
    case COMPRESS_MPEG4_I: return is_key ? PIC_MODE_MPEG4_I : PIC_MODE_MPEG4_P;
    case COMPRESS_MPEG4_GOV: return is_key ? PIC_MODE_MPEG4_GOV_I : PIC_MODE_MPEG4_GOV_P;
    case COMPRESS_H264: return is_key ? PIC_MODE_H264_I : PIC_MODE_H264_P;
    default: return PIC_MODE_JPEG_411;
    }
}

void describe_camera(const gathering &collection, const PICREQ &request, pic_struct *picture) {
    picture->version = PIC_VERSION;
    picture->camera = request.camera;
    strncpy_term(picture->title, vidfncs_get_camera_title(request.camera));
    pic_header_stamp(picture, picture->size);
    picture->flags |= collection.flags;
    // Only a good picture has a time of its own to write; for others the header keeps what it
    // holds by now.
    if (request.status != PICTURE_GOOD) return;
    picture->time = request.seconds;
    picture->milliseconds = request.milliseconds;
}

// Streams of raw pictures have no coded ones: their users got them already.
bool is_failure(const PICREQ &request) {
    return request.status != PICTURE_GOOD || compress_res_accepted(request.stream);
}

} // namespace

void describe_size(int resolution, pic_struct *picture) {
    const char *const name = compress_res_name(resolution);
    // A resolution without a name still gets a text.
    strncpy_term(picture->quality, name != nullptr ? name : "BAD");
    int width = 0;
    int height = 0;
    compress_res_size(resolution, &width, &height);
    picture->width = static_cast<std::uint16_t>(width);
    picture->height = static_cast<std::uint16_t>(height);
    const res_window window = compress_res_window(resolution);
    picture->source_width = static_cast<std::uint16_t>(window.width);
    picture->source_height = static_cast<std::uint16_t>(window.total_lines);
    picture->geometry[0] = static_cast<std::uint16_t>(window.first_line);
    picture->geometry[1] = static_cast<std::uint16_t>(window.vertical_offset);
}

// Must follow describe_size, whose width and height are those of the resolution; here the real
// ones of the coded picture replace them. The source's size and place stay.
void describe_coded(const schedule_picture &wanted, const coded_picture &coded,
                    pic_struct *picture) {
    picture->type = wanted.compression == COMPRESS_JPEG ? std::uint32_t{PIC_BARE_JPEG} : 0;
    picture->vid_format = format_of(wanted.compression, coded.is_key);
    picture->q_factor = coded.quality;
    picture->width = static_cast<std::uint16_t>(coded.width);
    picture->height = static_cast<std::uint16_t>(coded.height);
}

void finish_stream(gathering &collection, const PICREQ &request) {
    // One number is drawn for the whole stream, however many pictures it has, so a key picture and
    // the predicted one beside it share it. A stream without any data draws none.
    const bool is_coded =
        std::ranges::any_of(request.coded, [](const auto &each) { return each.size > 0; });
    const std::string comment =
        is_coded ? numbered(collection.comment, next_frame_number(request)) : "";
    for (int n = 0; n < request.wanted.picture_count; ++n) {
        const schedule_picture &wanted = request.wanted.pictures.at(n);
        const coded_picture &coded = request.coded.at(n);
        const bool has_data = copy_picture(collection.channel, coded, comment, {}, wanted.img);
        if (!has_data && is_failure(request)) {
            // With a good status it was the copying that gave nothing, and that is told as lack of
            // memory.
            const int reason = request.status != PICTURE_GOOD ? request.status : PICTURE_NO_MEMORY;
            img_fail(wanted.img, IMG_CAMERA_FAIL, reason & IMG_FAIL_REASON);
            collection.has_failed = true;
        }
        // Failed pictures get a header too, so this comes after img_fail and before the loop goes
        // on.
        pic_struct *const picture = img_header(wanted.img);
        describe_camera(collection, request, picture);
        describe_size(request.wanted.resolution, picture);
        if (!has_data) continue;
        describe_coded(wanted, coded, picture);
        if (!request.wanted.pretrigger) continue;
        // The list holds a reference of its own, because img_ref takes over the one it is given.
        img_retain(wanted.img);
        std::lock_guard hold(collection.lock);
        collection.for_pretrigger.emplace_back(wanted.img);
    }
}

} // namespace common_compress
