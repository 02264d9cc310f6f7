#include "vout/framestore/framestore_driver.h"

#include "vout/framestore/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <utility>

namespace framestores {

bool exists(int framestore) {
    return framestore >= 0 && framestore < framestore_count;
}

raw_picture::~raw_picture() {
    img_collection_free_image(collected);
    if (buffer != nullptr) dispbuff_free(buffer, false);
}

namespace {

enum refusal : int {
    bad_parameter = -1,
    not_initialised = -2,
    bad_request = -4,
    overlap = -5,
    no_memory = -6,
    no_answer = -7,
};

// ---------------------------------------------------------------- start

// A picture area that lies safely within the screen.
vout_mode_geometry default_geometry(bool ntsc) {
    return {.width = 704,
            .height = ntsc ? 448 : 512,
            .start_pixel = 8,
            .start_line = ntsc ? 16 : 32,
            .standard = ntsc ? 1 : 0,
            .interlaced = true,
            .display_aspect_x = 4,
            .display_aspect_y = 3,
            .pixel_aspect_x = 15,
            .pixel_aspect_y = 16};
}

int fsto_initialise(int framestore, bool ntsc, const vout_mode_geometry *geometry) {
    static os_mutex one_at_a_time("fsto_init");
    const os_mutex_guard hold(one_at_a_time);
    if (!exists(framestore)) return bad_parameter;
    const bool first = !shared().lock()->initialised;
    if (first) {
        if (dispbuff_init(hw_config.disp_buff_alloc) != 0) {
            log_printf(LOG_DEBUG,
                       "SLAVE:FSTO_DRV_CW: fsto_initialise, display buffer pool init fail\n");
            return no_memory;
        }
        register_mirrors();
        if (start_scaling() != 0 || start_cameras_task() != 0) return no_memory;
    }
    const auto all = shared().lock();
    all->geometry = geometry != nullptr ? *geometry : default_geometry(ntsc);
    all->initialised = true;
    return 0;
}

int set_geometry(int framestore, const vout_mode_geometry *geometry) {
    if (!exists(framestore)) return bad_parameter;
    shared().lock()->geometry = geometry != nullptr ? *geometry : default_geometry(hw_config.ntsc);
    return 0;
}

// ---------------------------------------------------------------- requests

bool is_sound_display(const fsto_display &display) {
    constexpr int most_pixels = 4096;
    const auto is_length = [](int value) { return value > 0 && value <= most_pixels; };
    const auto is_position = [](int value) { return value >= 0 && value <= most_pixels; };
    return display.segment >= 0 && display.segment < fsto_segments && is_position(display.x) &&
           is_position(display.y) && is_length(display.width) && is_length(display.height) &&
           display.scale >= 0 && display.scale <= 4 && display.overlay_plane >= 0 &&
           display.overlay_plane <= 1;
}

bool is_sound_picture(const fsto_request &request) {
    const pic_struct *const header = request.picture;
    const bool is_sound =
        request.data != nullptr && request.length >= 4 && header != nullptr &&
        header->vid_format >= PIC_MODE_JPEG_422 && header->vid_format <= PIC_MODE_H264_P &&
        header->width > 0 && header->height > 0 &&
        header->height <= fsto_most_pixels / header->width && is_sound_display(request.display);
    if (!is_sound)
        log_printf(LOG_DEBUG,
                   "FSTO_DRV_CW: Bad decompression params (len=%d) data_ptr=%p data_ptr2=%p "
                   "overlay_plane=%d callback_ptr=%p, fs_scale=%d\r\n",
                   request.length, static_cast<const void *>(request.data),
                   static_cast<const void *>(header), request.display.overlay_plane,
                   reinterpret_cast<void *>(request.callback), request.display.scale);
    return is_sound;
}

bool is_sound(const fsto_request &request) {
    const fsto_display &display = request.display;
    const bool has_camera = display.camera >= 1 && display.camera <= sys_camera_count();
    switch (display.operation) {
    case FSTO_LIVE:
        return has_camera && is_sound_display(display) && display.fields >= 0 &&
               display.fields <= 4;
    case FSTO_DECOMPRESS: return is_sound_picture(request);
    case FSTO_CLEAR: return is_sound_display(display);
    case FSTO_HALT:
    case FSTO_HALT_CAMERA: return true;
    default:
        log_printf(LOG_DEBUG, "fsto_request_submit: BAD REQ operation = %d\n", display.operation);
        return false;
    }
}

int fsto_request_submit(int framestore, fsto_request *request, int repeat_count) {
    const bool is_endless = repeat_count == fsto_endless && request != nullptr &&
                            request->display.operation == FSTO_LIVE;
    if (!exists(framestore) || request == nullptr || (repeat_count <= 0 && !is_endless)) {
        log_printf(LOG_DEBUG,
                   "FSTO_DRV_CW: fs_num >= framestore_count %d, %d, req_ptr %p, repeat_count %d\n",
                   framestore, framestore_count, static_cast<void *>(request), repeat_count);
        return bad_parameter;
    }
    if (!is_sound(*request)) return bad_request;
    {
        const auto all = shared().lock();
        if (!all->initialised) return not_initialised;
        if (request->status > 0) return overlap;
        request->is_last = false;
        dispatch(*all, {.request = request, .left = repeat_count});
    }
    start_next_decompress();
    return 0;
}

int set_hold(int framestore, fsto_request *request, bool hold) {
    if (!exists(framestore) || request == nullptr) return bad_parameter;
    const auto all = shared().lock();
    request->display.hold = hold;
    if (request->display.operation == FSTO_LIVE && request->status > 0)
        request->status = hold ? FSTO_ON_HOLD : FSTO_QUEUED_FOR_COLLECTION;
    update_cameras();
    return 0;
}

// ---------------------------------------------------------------- segments

// What `use` makes of the segment's state.
template <typename Use> int with_segment(int framestore, int segment, Use use) {
    if (!exists(framestore) || segment < 0 || segment >= fsto_segments) return bad_parameter;
    const auto all = shared().lock();
    return all->initialised ? use(*all, all->segments[segment]) : no_answer;
}

int set_lens(int framestore, int segment, const fsto_lens &lens) {
    return with_segment(framestore, segment, [&](state &, segment_state &one) {
        one.lens = lens;
        return 0;
    });
}

int scale_info(int framestore, int segment, fsto_scale_info *info) {
    if (info == nullptr) return bad_parameter;
    return with_segment(framestore, segment, [&](state &, segment_state &one) {
        *info = one.info;
        return 0;
    });
}

int fsto_scale_reenqueue(int framestore, int segment) {
    constexpr std::uint32_t pause = 33; // milliseconds
    return with_segment(framestore, segment, [&](state &all, segment_state &one) {
        if (one.picture == nullptr) {
            log_printf(LOG_DEBUG,
                       "FSTO_DRV_CW: fsto_scale_reenqueue, saved_curr_disp_buff is NULL\n");
            return static_cast<int>(bad_parameter);
        }
        // What comes anyway shows it, too.
        if (one.scaling > 0 || timer_ticks_since(one.scaled_at) <= pause) return 0;
        job again{.picture = one.picture, .where = one.where};
        again.where.moment = all.moment;
        again.where.timestamp = 0;
        ++one.scaling;
        post(std::move(again));
        return 0;
    });
}

// ---------------------------------------------------------------- cameras

int set_substitute(int framestore, int camera, DISP_BUFF *picture) {
    const bool is_sound = exists(framestore) && camera >= 1 && camera <= most_collected_cameras;
    std::shared_ptr<raw_picture> substitute;
    if (picture != nullptr) {
        substitute = std::make_shared<raw_picture>();
        substitute->image =
            image_over(picture->img_buff, picture->width, picture->lines, picture->stride);
        substitute->camera = camera;
        substitute->buffer = picture;
    }
    if (!is_sound) return bad_parameter;
    shared().lock()->substitutes[camera - 1] = std::move(substitute);
    return 0;
}

} // namespace

} // namespace framestores

const fsto_ops fsto_cw_ops = {
    .initialise = framestores::fsto_initialise,
    .submit = framestores::fsto_request_submit,
    .set_hold = framestores::set_hold,
    .set_geometry = framestores::set_geometry,
    .set_lens = framestores::set_lens,
    .scale_info = framestores::scale_info,
    .set_scale_callback = framestores::set_scale_callback,
    .remove_scale_callback = framestores::remove_scale_callback,
    .scale_again = framestores::fsto_scale_reenqueue,
    .set_substitute = framestores::set_substitute,
};
