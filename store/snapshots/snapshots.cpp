/*
 * Turns a camera's present picture into a JPEG, in memory or in a file, and takes the opposite way
 * for a JPEG that is put into the recordings. A picture is taken through a capture context of its
 * own: it is requested, awaited, read and encoded before the context goes. An empty text stands
 * for no picture on this way, and the capture turns it into -1.
 */
#include "store/snapshots/snapshots.h"

#include "cameras/vidfncs/vidfncs.h"
#include "capture/sequence/seqcam.h"
#include "fs/posix/posix.h"
#include "fs/tree/tree.h"
#include "pictures/jfif/jfif.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "store/record/record.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <vector>

namespace {

// The buffer is made large enough for comment, data and headers, then cut to the length that was
// really made. A negative length becomes 0, so that a failure gives an empty text.
std::string jpeg_of(const img_struct &image) {
    std::string file(image.comment.size() + image.data.size() + jfif_header_room, '\0');
    const std::span room(reinterpret_cast<std::uint8_t *>(file.data()), file.size());
    const int size = jfif_make_image(*image.picture, image.comment, image.data, room, false);
    file.resize(static_cast<std::size_t>(std::max(size, 0)));
    return file;
}

bool is_camera(int camera) {
    return camera >= 1 && camera <= sys_camera_count();
}

} // namespace

std::string record_alarm_pic_take(int camera, const std::string &resolution,
                                  const std::string &text) {
    constexpr int patience = 5; // seconds
    // Cameras count from 1 and the bits of the mask from 0: camera 2 is bit 1. The range is
    // checked first, so that camera 0 never becomes bit -1.
    const bool is_on = is_camera(camera) &&
                       mask64_test_bit(sys_nonlive_cam_mask(), static_cast<unsigned>(camera - 1));
    if (!is_on) return "";
    seqcam_context *const context = seqcam_init({.queue_size = 2});
    if (context == nullptr) return "";
    const std::string size = stricmp(resolution, "TN") == 0 ? "QCF" : resolution;
    img_ref image;
    std::uint32_t events = 0;
    // There is a wait only if the request was accepted. Its outcome isn't looked at, since the
    // read below finds no image after a timeout either.
    if (seqcam_async_request(context, camera, imgrequest_resolution_code(size, false, camera),
                             text) == 0)
        seqcam_wait(context, SEQCAM_COLLECTED, &events, patience * os_ticks_per_second());
    std::string file = seqcam_read(context, &image, nullptr) == 0 ? jpeg_of(*image) : "";
    // The image is let go while its context still exists.
    image = {};
    seqcam_destroy(context);
    return file;
}

int record_alarm_pic_capture(int camera, const std::string &path, const std::string &resolution,
                             const std::string &text) {
    const std::string file = record_alarm_pic_take(camera, resolution, text);
    if (file.empty()) return -1;
    const int status = fs_store_text(path, file);
    if (status != 0)
        log_printf(LOG_ERROR, "RECORD: the picture %s can't be stored, is its drive full?\n",
                   path.c_str());
    return status;
}

int record_stored_pic(int camera, const std::string &path, const std::string &text) {
    std::vector<std::uint8_t> stored;
    posix::stat_record details;
    if (!is_camera(camera) || posix::stat(path.c_str(), &details) != 0 ||
        details.size > pic_max_size() || jfif_load_file(path.c_str(), &stored) != 0 ||
        stored.size() < pic_header_size)
        return -1;
    // The size was checked above, so the header can be cut off the front without running over the
    // end.
    const pic_struct header = pic_header_load(std::span(stored).first<pic_header_size>());
    const auto parts = pic_find_parts(header, std::span(stored).subspan(pic_header_size));
    img_struct *const img = parts ? imgrequest_alloc_image_structure() : nullptr;
    if (img == nullptr) return -1;
    // Holds the structure from here on, also when there is no room for the data below.
    const img_ref made(img);
    pic_struct &picture = *img_header(img);
    // The header of the file is the base, and what belongs to this camera and this call replaces
    // its fields. The old alarm text is wiped first, so that nothing of it stays behind a shorter
    // one.
    picture = header;
    picture.version = PIC_VERSION;
    picture.camera = camera;
    std::ranges::fill(picture.alarm_text, '\0');
    strncpy_term(picture.alarm_text, text);
    strncpy_term(picture.title, vidfncs_get_camera_title(camera));
    // Loaded pictures lack their end, by which recordings know that they are whole.
    constexpr std::array<std::uint8_t, 2> end = {0xFF, 0xD9};
    // Two bytes more than the data: 5000 bytes take 5002, and the header is stamped with that
    // length too.
    const auto room = img_make_room(img, "", parts->data.size() + end.size());
    if (room.empty()) return -1;
    std::ranges::copy(end, std::ranges::copy(parts->data, room.begin()).out);
    pic_header_stamp(img_header(img), static_cast<std::int32_t>(room.size()));
    return record_add(REC_DOMAIN_ALL, img);
}
