// Hands the pictures of a finished collection to everybody who asked for them.
#include "capture/requests/internal.h"
#include "runtime/logger/logger.h"

#include <algorithm>

namespace imgrequest {

void drop(entry &unsent) {
    for (const auto &each : unsent.owner->attachments) {
        if (unsent.request.sequence <= each->attached_at) continue;
        buffqueue_free_reserved_space(each->settings.queue, 1);
        --each->reserved;
    }
    unsent = {};
}

void note_completion(completions &all, const imgrequest_attachment &attachment, int status) {
    const attachment_settings &settings = attachment.settings;
    if (settings.complete != nullptr)
        all.push_back(
            {settings.complete, settings.complete_argument1, settings.complete_argument2, status});
}

void run(const completions &all, const collection_request &request) {
    for (const completion &each : all)
        each.call(&request, each.argument1, each.argument2, each.status);
}

void ask_filters(const requester &owner, const collection_request &request,
                 const pic_struct &picture) {
    std::vector<imgrequest_attachment *> filtered; // they stay while `calls` is held
    {
        const auto all = shared().lock();
        for (const auto &each : owner.attachments)
            if (each->settings.filter != nullptr) filtered.push_back(each.get());
    }
    for (imgrequest_attachment *each : filtered)
        each->refused = each->settings.filter(&request, each->settings.filter_argument1,
                                              each->settings.filter_argument2, &picture) == 0;
}

void set_alarm_text(img_struct *img, const collection_request &request) {
    char(&text)[31] = img_header(img)->alarm_text;
    if (request.alarm_text[0] != 0) std::copy_n(request.alarm_text.begin(), sizeof text, text);
}

void label(img_struct *img, const collection_request &request) {
    pic_struct *const header = img_header(img);
    header->request_tag = request.tag;
    header->flags = (header->flags & ~PIC_REQUEST_BITS) | (request.marks << 5 & PIC_REQUEST_BITS);
    set_alarm_text(img, request);
    img->timestamp = header->milliseconds;
}

} // namespace imgrequest

using namespace imgrequest;

namespace {

// Whatever became of the collection, its users get an answer.
void complete_picture(entry &done) {
    if (done.img->stored.empty() && done.img->picture->size >= 0) {
        img_fail(done.img, IMG_CAMERA_FAIL, done.img->picture->flags);
        img_header(done.img)->camera = done.request.camera;
        pic_header_stamp(img_header(done.img), IMG_CAMERA_FAIL);
    }
    label(done.img, done.request);
}

bool is_for(const entry &done, const imgrequest_attachment &attachment) {
    if (attachment.refused) return false;
    if (done.at_once) return (attachment.flags & ATTACH_DISABLED) == 0;
    if ((attachment.flags & (ATTACH_DISABLED | ATTACH_RESTART)) != 0) return false;
    if (done.request.sequence < attachment.start_sequence) return false;
    if (!done.request.restart || done.request.picture_count == 1) return true;
    // The first picture goes on with the stream. The second one is a key picture for whoever
    // begins, and nobody else.
    const bool begins = done.request.sequence == attachment.start_sequence;
    return begins == (done.index > 0);
}

void note_delivery(const entry &done, imgrequest_attachment &attachment) {
    if (done.at_once) return;
    const bool began = (attachment.flags & ATTACH_STARTED) != 0;
    attachment.flags &= ~std::uint32_t{ATTACH_STARTED};
    // Without a picture to begin with it begins once more.
    attachment.flags |= began && done.img->stored.empty() ? ATTACH_RESTART : ATTACH_RECEIVED;
}

// True when the attachment took the picture.
bool hand_to(const entry &done, imgrequest_attachment &attachment, completions &calls) {
    const int queue = attachment.settings.queue;
    const bool wanted = is_for(done, attachment);
    const int length = wanted ? buffqueue_write_reserved(queue, done.img) : 0;
    if (length <= 0) buffqueue_free_reserved_space(queue, 1);
    --attachment.reserved;
    if (!wanted) return false;

    if (length > 0) {
        note_delivery(done, attachment);
    } else {
        log_printf(LOG_DEBUG,
                   "IMGREQUEST: imgrequest_distribute_images buffqueue_write_reserved %d\n",
                   length);
        attachment.flags |= ATTACH_DISABLED | ATTACH_RESTART;
    }
    note_completion(calls, attachment, length > 0 ? 0 : 1);
    return length > 0;
}

void hand_out(entry &done) {
    static thread_local completions calls;
    calls.clear();
    complete_picture(done);
    const os_mutex_guard serial(done.owner->calls);
    ask_filters(*done.owner, done.request, *done.img->picture);
    {
        const auto all = shared().lock();
        bool taken = false;
        for (const auto &each : done.owner->attachments)
            if (done.request.sequence > each->attached_at) taken |= hand_to(done, *each, calls);
        if (done.at_once && !taken) --all->async; // nobody else will count it off
    }
    run(calls, done.request);
}

} // namespace

int imgrequest_distribute_images(int codec, std::uint32_t number) {
    if (codec < 0 || codec >= most_codecs || number == 0) return -1;
    std::vector<entry> finished;
    {
        const auto all = shared().lock();
        codec_queue &queue = all->codecs[static_cast<std::size_t>(codec)];
        for (entry &each : queue.entries)
            if (each.state == entry::state::at_codec && each.number == number)
                finished.push_back(std::exchange(each, entry{}));
        if (!finished.empty()) {
            --queue.in_flight;
            wake_codecs();
        }
    }
    if (finished.empty()) {
        log_printf(LOG_DEBUG,
                   "IMGREQUEST: imgrequest_distribute_images, request_no = %u is unknown\n",
                   number);
        return -1;
    }
    std::ranges::sort(finished, {}, &entry::index); // a stream's pictures in their order
    for (entry &each : finished) {
        hand_out(each);
        imgrequest_release_image_structure(each.img);
    }
    return 0;
}
