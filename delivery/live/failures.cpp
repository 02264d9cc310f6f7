/*
 * Makes the picture that stands for a failed camera, and puts a failure notice into the queues of
 * the viewers concerned. Pictures are cached per camera for one second of the wall clock. A
 * `failure_watch` adds itself to the list `watches`, which `tell_watches` walks when the camera
 * failure service reports a change.
 */
#include "delivery/live/failures.h"

#include "cameras/camfail/camfail.h"
#include "cameras/vidfncs/vidfncs.h"
#include "delivery/live/nopicture.h"
#include "fs/posix/posix.h"
#include "pictures/jfif/jfif.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace {

// ---------------------------------------------------------------- the picture

std::vector<std::uint8_t> load_picture() {
    const std::string path = sys_picture_path("camfail.jpg");
    std::vector<std::uint8_t> stored;
    posix::stat_record details{};
    if (posix::stat(path.c_str(), &details) == 0) {
        if (details.size > pic_max_size())
            log_printf(LOG_DEBUG, "CAMFAIL: required size %d > max allowed size %d\n",
                       static_cast<int>(details.size), static_cast<int>(pic_max_size()));
        else if (jfif_load_file(path.c_str(), &stored) == 0)
            return stored;
    }
    // Reached when the stored file is missing, too big or can't be loaded, so the built-in picture
    // stands in.
    jfif_load(built_in_no_picture(), &stored);
    return stored;
}

img_ref make_picture(int camera) {
    const std::vector<std::uint8_t> stored = load_picture();
    // Shorter data would break the precondition of `first`, which needs a whole header.
    if (stored.size() < pic_header_size) return {};
    const auto header = pic_header_load(std::span(stored).first<pic_header_size>());
    const auto parts = pic_find_parts(header, std::span(stored).subspan(pic_header_size));
    img_struct *const img = parts ? imgrequest_alloc_image_structure() : nullptr;
    if (img == nullptr) return {};
    img_ref made(img);
    pic_struct &picture = *img_header(img);
    // The header comes from the file as it is; the fields set below then make it a picture of this
    // camera.
    picture = header;
    picture.version = PIC_VERSION;
    picture.camera = camera;
    picture.flags = PIC_FROM_FILE;
    std::ranges::fill(picture.alarm_text, '\0');
    strncpy_term(picture.title, camera > 0 ? vidfncs_get_camera_title(camera) : "");
    const auto data = img_make_room(img, "", parts->data.size());
    if (data.empty()) {
        log_printf(LOG_DEBUG, "CAMFAIL: failed to allocate memory for failed cam image\n");
        return {};
    }
    std::ranges::copy(parts->data, data.begin());
    pic_header_stamp(img_header(img), static_cast<std::int32_t>(data.size()));
    return made;
}

struct shared_picture {
    img_ref img;
    std::uint32_t second = 0;
};
os_guarded<std::array<shared_picture, most_cameras + 1>> pictures("CAMFAIL_P");

// ---------------------------------------------------------------- who is told

os_guarded<std::vector<failure_watch *>> watches("disp_cf_sem");

} // namespace

img_ref live_failure_picture(int camera) {
    const auto all = pictures.lock();
    shared_picture &one = all->at(static_cast<std::size_t>(std::clamp(camera, 0, most_cameras)));
    const std::uint32_t now = timer_wall_seconds();
    // Made under the lock, so viewers who ask together wait for one picture. One from second 100
    // is replaced as soon as the clock shows another second, also an earlier one. An empty result
    // isn't kept: the next call tries again.
    if (!one.img || one.second != now) one = {make_picture(camera), now};
    return one.img;
}

failure_watch::failure_watch(live_source &source, mask64 cameras)
    : source_(source), cameras_(cameras) {
    // Joins the list before it looks at the failures so far. In the other order, a failure
    // reported between the two steps would be missed.
    watches.lock()->push_back(this);
    remind();
}

failure_watch::~failure_watch() {
    // Waits for the lock that `tell_watches` holds during its whole round, so no round can reach a
    // watch that is gone.
    std::erase(*watches.lock(), this);
}

void failure_watch::remind() const {
    const mask64 failed = camfail_get_mask() & cameras_;
    for (int camera = 1; camera <= most_cameras; ++camera)
        if (mask64_test_bit(failed, static_cast<unsigned>(camera - 1))) tell(camera);
}

void failure_watch::tell(int camera) const {
    constexpr std::uint32_t by_detection = 5;
    img_struct *const img = imgrequest_alloc_image_structure();
    if (img == nullptr) return;
    const img_ref told(img);
    pic_struct &picture = *img_header(img);
    picture.camera = camera;
    // The notice has a header but no picture data, hence the size 0.
    pic_header_stamp(&picture, 0);
    img_fail(img, IMG_CAMERA_FAIL, by_detection);
    buffqueue_write(source_.queue(), img);
    // Woken after the write, so that the source finds the notice in its queue.
    source_.wake();
}

void tell_watches(int camera, bool failed) {
    // A camera that comes back is no news here; just the failure is passed on.
    if (!failed) return;
    int told = 0;
    const auto all = watches.lock();
    for (const failure_watch *each : *all) {
        if (!mask64_test_bit(each->cameras_, static_cast<unsigned>(camera - 1))) continue;
        each->tell(camera);
        ++told;
    }
    log_printf(LOG_DEBUG, "DISP_PIC: cam %d failed, sent to %d disp_pics\n", camera, told);
}

void live_failures_init() {
    camfail_add_listener(tell_watches);
}
