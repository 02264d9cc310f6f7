#include "capture/common_compress/common_compress.h"

#include "board/hwconfig/hwconfig.h"
#include "capture/resolution/resolution.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <vector>

picture_services picture_calls;

namespace {

std::vector<codec_functions> channels;

// A collection whose streams are on their way.
struct gathering {
    int channel = 0;
    std::uint32_t number = 0;
    std::string comment;
    std::uint32_t flags = 0;
    std::atomic<int> streams_left{0};
    std::atomic<bool> has_failed{false};
};

// Of pictures that were coded, which all come from one thread.
std::array<std::array<std::uint32_t, most_streams>, most_cameras> frame_counts;

} // namespace

int common_compress_init(int count) {
    if (channels.empty()) channels.resize(count);
    return 0;
}

int common_compress_add_funcs(int channel, const codec_functions &functions) {
    if (channel < 0 || channel >= std::ssize(channels)) {
        log_printf(LOG_DEBUG, "COMMON_COMPRESS: Bad channel number (%d/%zd)\n", channel,
                   std::ssize(channels));
        return -1;
    }
    channels[channel] = functions;
    return 0;
}

// ---------------------------------------------------------------- requests

bool common_compress_next(int channel, pic_info &request) {
    imgrequest_schedule schedule;
    const int camera =
        imgrequest_get_next_schedule(channel, &schedule, timer_get_ticks(), SOURCE_LOCAL);
    if (camera <= 0) return false;
    auto collection = std::make_unique<gathering>();
    collection->channel = channel;
    collection->number = schedule.number;
    collection->comment = picture_calls.comment(camera, &collection->flags);
    for (const schedule_stream &each : schedule.streams)
        if (each.picture_count > 0) ++collection->streams_left;
    if (collection->streams_left == 0) {
        imgrequest_distribute_images(channel, schedule.number);
        return false;
    }
    request.kind = COLLECTION_LIVE;
    request.camera = camera;
    request.streams = schedule.streams;
    request.width = static_cast<int>(sys_hres(hw_config.ntsc));
    request.height = static_cast<int>(sys_vres(hw_config.ntsc));
    request.collection = collection.release();
    return true;
}

// ---------------------------------------------------------------- pictures

namespace {

pic_format format_of(int compression, bool is_key) {
    switch (compression) {
    case COMPRESS_MPEG4_P:
    case COMPRESS_MPEG4_I: return is_key ? PIC_MODE_MPEG4_I : PIC_MODE_MPEG4_P;
    case COMPRESS_MPEG4_GOV: return is_key ? PIC_MODE_MPEG4_GOV_I : PIC_MODE_MPEG4_GOV_P;
    case COMPRESS_H264: return is_key ? PIC_MODE_H264_I : PIC_MODE_H264_P;
    default: return PIC_MODE_JPEG_411;
    }
}

// A JPEG picture stands for itself; the others count on from the last one.
std::uint32_t next_frame_number(const PICREQ &request) {
    std::uint32_t &count = frame_counts.at(request.camera - 1).at(request.stream);
    if (request.wanted.uncounted) return count;
    const bool single = request.wanted.picture_count == 1 &&
                        request.wanted.pictures[0].compression == COMPRESS_JPEG;
    return count = single ? 1 : count + 1;
}

std::string numbered(std::string comment, std::uint32_t frame) {
    while (!comment.empty() && comment.back() == '\0') comment.pop_back();
    char line[32];
    const int length = std::snprintf(line, sizeof line, "FrameNum: %08u\r\n", frame);
    comment.append(line, length);
    comment.resize((comment.size() + 3) / 4 * 4);
    return comment;
}

// False when there is no memory, or no way to the codec's data.
bool copy_data(const gathering &collection, const std::string &comment, const coded_picture &coded,
               img_struct *image) {
    const auto read = channels.at(collection.channel).read;
    if (read == nullptr) {
        log_printf(LOG_ERROR, "COMMON_COMPRESS: No codec_rd_func registered\n");
        return false;
    }
    const std::span<std::uint8_t> room = img_make_room(image, comment, coded.size);
    if (room.empty()) {
        log_printf(LOG_DEBUG,
                   "COMMON_COMPRESS: Bad image size received for putpic (size=%d, comp_num=0)\n",
                   coded.size);
        return false;
    }
    read(collection.channel, coded.data, room);
    return true;
}

void fill_header(const gathering &collection, const PICREQ &request, const schedule_picture &wanted,
                 const coded_picture &coded, pic_struct *picture) {
    const std::int32_t size = picture->size;
    build_cif_details(request.camera, request.wanted.resolution, wanted.compression, picture);
    pic_header_stamp(picture, size);
    if (request.milliseconds != 0) {
        picture->time = static_cast<std::int32_t>(request.seconds);
        picture->milliseconds = request.milliseconds;
    }
    picture->flags |= collection.flags;
    picture->q_factor = coded.quality;
    if (coded.size <= 0) return;
    picture->vid_format = format_of(wanted.compression, coded.is_key);
    picture->width = static_cast<std::uint16_t>(coded.width);
    picture->height = static_cast<std::uint16_t>(coded.height);
}

void finish_stream(gathering &collection, const PICREQ &request) {
    std::string comment;
    if (std::ranges::any_of(request.coded, [](const auto &each) { return each.size > 0; }))
        comment = numbered(collection.comment, next_frame_number(request));
    for (int n = 0; n < request.wanted.picture_count; ++n) {
        const schedule_picture &wanted = request.wanted.pictures.at(n);
        const coded_picture &coded = request.coded.at(n);
        if (wanted.img == nullptr) {
            log_printf(LOG_DEBUG, "COMMON_COMPRESS: Stream %d has no host_pic_ptr\n",
                       request.stream);
            continue;
        }
        const bool has_data = coded.size > 0 && copy_data(collection, comment, coded, wanted.img);
        if (!has_data) {
            const int reason = request.status != PICTURE_GOOD ? request.status : PICTURE_NO_MEMORY;
            img_fail(wanted.img, IMG_CAMERA_FAIL, reason & IMG_FAIL_REASON);
            collection.has_failed = true;
        }
        fill_header(collection, request, wanted, coded, img_header(wanted.img));
    }
}

} // namespace

void pic_finished(PICREQ &request) {
    auto &collection = *static_cast<gathering *>(request.collection);
    finish_stream(collection, request);
    if (--collection.streams_left > 0) return;
    const std::unique_ptr<gathering> done(&collection);
    if (!done->has_failed) picture_calls.camera_works(request.camera);
    imgrequest_distribute_images(done->channel, done->number);
}

void build_cif_details(int camera, int resolution, int compression, pic_struct *picture) {
    const char *const name = compress_res_name(resolution);
    if (name == nullptr)
        log_printf(LOG_DEBUG, "COMMON_COMPRESS: Bad resolution code in build_cif_details (%d)\n",
                   resolution);
    strncpy_term(picture->quality, name != nullptr ? name : "BAD");
    picture->version = PIC_VERSION;
    picture->type = compression == COMPRESS_JPEG ? std::uint32_t{PIC_BARE_JPEG} : 0;
    picture->camera = camera;
    strncpy_term(picture->title, picture_calls.title(camera).c_str());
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
