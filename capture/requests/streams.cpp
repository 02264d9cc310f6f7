// Pictures and audio that come over the network, from cameras and other units: offered to
// everybody, since nobody here asked for the single picture.
#include "capture/requests/internal.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>

using namespace imgrequest;

namespace {

constexpr int ticks_between_tries = 2;
constexpr int tries_until_told = 500;

using attachment_ref = std::shared_ptr<imgrequest_attachment>;

constexpr std::size_t most_cameras = 65;                             // from 0
std::array<std::atomic<std::uint32_t>, most_cameras> picture_counts; // by camera

std::mutex last_keys_lock; // guards this
std::array<std::optional<pic_struct>, most_cameras> last_keys;

// Texts and sound go on where pictures wait for a key picture.
bool is_picture(const img_struct &img) {
    return img.generic.empty() && vid_format_to_codec_class(img.picture->vid_format) >= 0;
}

int compression_of(const img_struct &img) {
    switch (img.picture->vid_format) {
    case PIC_MODE_JPEG_422:
    case PIC_MODE_JPEG_411: return COMPRESS_JPEG;
    case PIC_MODE_MPEG4_P: return COMPRESS_MPEG4_P;
    case PIC_MODE_MPEG4_I: return COMPRESS_MPEG4_I;
    case PIC_MODE_MPEG4_GOV_P:
    case PIC_MODE_MPEG4_GOV_I: return COMPRESS_MPEG4_GOV;
    case PIC_MODE_H264_I:
    case PIC_MODE_H264_P: return COMPRESS_H264;
    default: return COMPRESS_ANALYTICS;
    }
}

bool is_full(int queue) {
    return buffqueue_entries(queue) >= buffqueue_size(queue);
}

// With the table locked.
int write_to(imgrequest_attachment &attachment, const img_struct *img) {
    const int length = buffqueue_write(attachment.settings.queue, img);
    if (length > 0) {
        if (is_picture(*img)) attachment.flags &= ~(ATTACH_RESTART | ATTACH_DISABLED);
        attachment.flags |= ATTACH_RECEIVED;
        return 0;
    }
    if (length != BUFFQUEUE_FULL)
        log_printf(LOG_DEBUG,
                   "IMGREQUEST: distribute_img_struct: failed to write to buffer, error %d/%s\n",
                   length, buffqueue_error_text(length));
    attachment.flags |= ATTACH_DISABLED | ATTACH_RESTART;
    return 1;
}

// Waits until a user who wants every picture has room for this one. Holds the attachment, and no
// lock. False when it was detached or disabled meanwhile.
bool wait_for_room(const imgrequest_attachment &attachment) {
    const int queue = attachment.settings.queue;
    for (int tries = 1; imgrequest_attachment_flags_set(&attachment, ATTACH_DISABLED) == 0;
         ++tries) {
        if (!is_full(queue)) return true;
        if (tries % tries_until_told == 0)
            log_printf(LOG_DEBUG,
                       "IMGREQUEST: many retries on buffqueue_write handle %d, last bufferqueue "
                       "reader '%s'\n",
                       queue, buffqueue_last_reader(queue).c_str());
        OS_SLEEP(ticks_between_tries);
    }
    return false;
}

class offer {
  public:
    offer(const collection_request &request, int argument, const img_struct *img)
        : request_(request), argument_(argument), img_(img) {}

    void to(const requester_ref &who) {
        std::vector<attachment_ref> waiting;
        img_ref labelled;
        {
            const os_mutex_guard serial(who->calls);
            if (!is_wanted(*who)) return;
            labelled = with_label();
            if (!labelled) return;
            ask_filters(*who, request_, *img_->picture);
            completions calls;
            {
                const auto all = shared().lock();
                for (const auto &each : who->attachments)
                    if (!each->refused && !hand_to(*each, labelled.get(), calls))
                        waiting.push_back(each);
            }
            run(calls, request_);
        }
        const std::uint32_t begin = timer_get_ticks();
        for (const auto &each : waiting) hand_to_when_ready(*who, *each, labelled.get());
        waited_ += timer_ticks_since(begin);
    }
    std::uint32_t waited() const { return waited_; }
    // Somebody goes on with the next key picture.
    bool has_lost() const { return has_lost_; }

  private:
    bool is_wanted(requester &who) {
        {
            const auto all = shared().lock();
            const bool is_its_camera =
                request_.camera > 0
                    ? mask64_test_bit(who.cameras, static_cast<unsigned>(request_.camera - 1))
                    : !img_->generic.empty();
            if (who.destroyed || who.attachments.empty() || !is_its_camera) return false;
        }
        request_.alarm_text = {};
        request_.marks = 0;
        return who.control(&request_, IMGREQUEST_PICTURE_OFFERED, who.user, argument_) == 1;
    }

    // A requester's own text and marks go into a picture of its own: the others have theirs
    // already.
    img_ref with_label() const {
        if ((request_.alarm_text[0] == 0 && request_.marks == 0) || !img_->generic.empty()) {
            img_retain(img_);
            return img_ref(img_);
        }
        img_struct *const copy = img_copy(img_);
        if (copy == nullptr) return {};
        set_alarm_text(copy, request_);
        img_header(copy)->flags |= request_.marks << 5 & PIC_REQUEST_BITS;
        return img_ref(copy);
    }

    // False when the attachment wants to be waited for.
    bool hand_to(imgrequest_attachment &attachment, const img_struct *img, completions &calls) {
        const bool begins = (attachment.flags & ATTACH_RESTART) != 0;
        if (!begins && (attachment.flags & ATTACH_DISABLED) != 0) return true;
        if (begins && is_picture(*img) && !is_key_picture(*img->picture)) return true;
        // Who doesn't read is told once, not for each piece of sound.
        if (!is_picture(*img) && (attachment.flags & ATTACH_DISABLED) != 0 &&
            is_full(attachment.settings.queue))
            return true;
        const bool waits = (attachment.flags & ATTACH_WAIT_FOR_SPACE) != 0;
        if (waits && is_full(attachment.settings.queue)) return false;
        const int status = write_to(attachment, img);
        has_lost_ |= status != 0;
        note_completion(calls, attachment, status);
        return true;
    }

    void hand_to_when_ready(requester &who, imgrequest_attachment &attachment,
                            const img_struct *img) {
        // Another stream may take the room first.
        for (bool is_done = false; !is_done && wait_for_room(attachment);) {
            const os_mutex_guard serial(who.calls);
            completions calls;
            {
                const auto all = shared().lock();
                is_done = hand_to(attachment, img, calls);
            }
            run(calls, request_);
        }
    }

    collection_request request_;
    int argument_;
    const img_struct *img_;
    std::uint32_t waited_ = 0; // milliseconds
    bool has_lost_ = false;
};

} // namespace

std::uint32_t imgrequest_distribute_img_struct(int camera, int stream, int argument,
                                               const img_struct *img) {
    const collection_request request{.camera = camera,
                                     .stream = stream,
                                     .compression = {compression_of(*img)},
                                     .new_stream = is_key_picture(*img->picture),
                                     .time = timer_get_ticks()};
    if (camera > 0 && stream < 0 && is_picture(*img)) {
        const std::size_t index = static_cast<std::size_t>(camera) % most_cameras;
        ++picture_counts.at(index);
        if (request.new_stream) {
            const std::lock_guard hold(last_keys_lock);
            last_keys.at(index) = *img->picture;
        }
    }
    std::vector<requester_ref> requesters;
    {
        const auto all = shared().lock();
        for (const auto &each : all->requesters)
            if (each != nullptr && !each->attachments.empty()) requesters.push_back(each);
    }
    offer made(request, argument, img);
    for (const auto &each : requesters) made.to(each);
    if (made.has_lost() && camera > 0) tell_watched(mask64{1} << static_cast<unsigned>(camera - 1));
    return made.waited();
}

std::uint32_t imgrequest_network_pictures(int camera) {
    return picture_counts.at(static_cast<std::size_t>(camera) % most_cameras);
}

std::optional<pic_struct> imgrequest_last_network_key(int camera) {
    const std::lock_guard hold(last_keys_lock);
    return last_keys.at(static_cast<std::size_t>(camera) % most_cameras);
}

int ip_distribute_images(int camera, const pic_struct *picture,
                         std::span<const std::uint8_t> behind, int argument) {
    const auto parts = pic_find_parts(*picture, behind);
    if (!parts) return -1;
    img_struct *const img = imgrequest_alloc_image_structure();
    if (img == nullptr) return -1;
    const img_ref held(img);
    *img_header(img) = *picture;
    const std::string_view comment(reinterpret_cast<const char *>(parts->comment.data()),
                                   parts->comment.size());
    const auto room = img_make_room(img, comment, parts->data.size(), parts->masks);
    if (room.empty()) return -1;
    std::ranges::copy(parts->data, room.begin());
    img->timestamp = picture->milliseconds;
    imgrequest_distribute_img_struct(camera, -1, argument, img);
    return 0;
}
