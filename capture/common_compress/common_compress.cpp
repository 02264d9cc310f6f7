/*
 * Feeds a codec's channel with collections and gathers what becomes of their streams.
 * common_compress_next takes waiting transcodings before scheduled pictures and ties a gathering
 * to the request; pic_finished finds it again there, counts the streams down and, after the last
 * one, hands out a scheduled collection. In between, the gathering is a bare pointer that no one
 * else frees, so each wanted stream must come back exactly once. Channels must exist before
 * functions are added to them.
 */
#include "capture/common_compress/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/resolution/resolution.h"
#include "cameras/vidfncs/vidfncs.h"
#include "capture/collection/img_collection.h"
#include "capture/netpictures/netpictures.h"
#include "capture/pretrig/pretrig.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <utility>

using namespace common_compress;

picture_services picture_calls;

namespace {

std::vector<codec_functions> channels;

// The count must be complete before the request leaves, as streams may finish in other threads.
// Streams are counted, not pictures: picture counts of 1, 0 and 2 make 2. Ownership goes into the
// request until pic_finished takes it back.
void pass_on(std::unique_ptr<gathering> collection, int kind, pic_info &request) {
    for (const schedule_stream &each : request.streams)
        if (each.picture_count > 0) ++collection->streams_left;
    request.kind = kind;
    request.collection = collection.release();
}

bool next_transcoding(int channel, pic_info &request) {
    std::shared_ptr<transcoding> waiting = take_transcoding(channel);
    if (waiting == nullptr) return false;
    // The exchange leaves an empty request behind, so the coded picture has one owner from here
    // on.
    request = std::exchange(waiting->request, {});
    auto collection = std::make_unique<gathering>();
    collection->channel = channel;
    // This share keeps the transcoding alive until its stream is finished, even if all other
    // holders let go of it.
    collection->again = std::move(waiting);
    pass_on(std::move(collection), COLLECTION_RE_COMPRESS, request);
    return true;
}

// Nobody is begun with who would keep the others waiting.
bool has_picture(const collection_request &request) {
    if (!vidfncs_is_network_camera(request.camera)) return img_collection_can_grab(request.camera);
    int width = request.width;
    int lines = request.height;
    if (request.resolution != RES_NONE) compress_res_size(request.resolution, &width, &lines);
    // RES_2CIF has half the lines of its full picture, so a network camera is asked for twice as
    // many: 240 become 480.
    return netpictures_ask(request.camera, request.resolution == RES_2CIF ? 2 * lines : lines);
}

} // namespace

int common_compress_init(int count) {
    if (count <= 0) return -1;
    // A further call changes nothing, even with another count: the channels and their functions
    // stay.
    if (!channels.empty()) return 0;
    create_transcoding(count);
    channels.resize(static_cast<std::size_t>(count));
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

bool common_compress_next(int channel, pic_info &request) {
    // Only when no transcoding waits is the schedule asked, so a scheduled picture isn't taken and
    // then left lying.
    if (next_transcoding(channel, request)) return true;
    imgrequest_schedule schedule;
    const int camera =
        imgrequest_get_next_schedule(channel, &schedule, timer_get_ticks(), has_picture);
    if (camera <= 0) return false;
    auto collection = std::make_unique<gathering>();
    collection->channel = channel;
    collection->number = schedule.number;
    collection->comment = vidfncs_build_comment(camera, &collection->flags);
    request.camera = camera;
    request.streams = schedule.streams;
    if (vidfncs_is_network_camera(camera)) {
        // Without a picture the request still goes on, with a size of 0, so that its streams are
        // counted and finished like others.
        request.buffer = netpictures_take(camera);
        request.width = request.buffer != nullptr ? request.buffer->width : 0;
        request.height = request.buffer != nullptr ? request.buffer->lines : 0;
        pass_on(std::move(collection), COLLECTION_IN_BUFFER, request);
    } else {
        compress_res_size(RES_4CIF, &request.width, &request.height);
        pass_on(std::move(collection), COLLECTION_LIVE, request);
    }
    return true;
}

void pic_finished(PICREQ &request) {
    auto &collection = *static_cast<gathering *>(request.collection);
    collection.again != nullptr ? finish_transcoding(collection, request)
                                : finish_stream(collection, request);
    // While streams are left, the gathering must not be touched after this: another thread may
    // finish the last one and delete it.
    if (--collection.streams_left > 0) return;
    // Takes back what pass_on released, so both ways out below free it.
    const std::unique_ptr<gathering> done(&collection);
    // A transcoding didn't come from the schedule, so there is nothing to distribute for it.
    if (done->again != nullptr) return;
    if (!done->has_failed) picture_calls.camera_works(request.camera);
    imgrequest_distribute_images(done->channel, done->number);
    for (const img_ref &each : done->for_pretrigger) pretrig_codec_data_write(each);
}

bool common_compress::copy_picture(int channel, const coded_picture &coded,
                                   std::string_view comment, std::span<const std::uint8_t> masks,
                                   img_struct *image) {
    if (coded.size <= 0) return false;
    const auto read = channels.at(channel).read;
    if (read == nullptr) {
        log_printf(LOG_ERROR, "COMMON_COMPRESS: No codec_rd_func registered\n");
        return false;
    }
    // Room is made only once there is data and a way to read it, so those failures leave the image
    // as it was.
    const std::span<std::uint8_t> room = img_make_room(image, comment, coded.size, masks);
    if (room.empty()) return false;
    read(channel, coded.data, room);
    return true;
}
