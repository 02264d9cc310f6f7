// Those who watch a camera, as live pages and recording do.
#pragma once

#include "capture/requests/imgrequest.h"
#include "runtime/timers/timers.h"

#include <utility>
#include <vector>

// Asks for one picture after the other, for everybody who watches it.
class watched_stream {
  public:
    // `wish` says camera, size, format and interval.
    explicit watched_stream(const collection_request &wish)
        : wish_(wish), handle_(imgrequest_create_requester(control, this, timer_get_ticks(),
                                                           mask64{1} << (wish.camera - 1))) {}
    ~watched_stream() { imgrequest_destroy_requester(handle_); }
    watched_stream(const watched_stream &) = delete;
    watched_stream &operator=(const watched_stream &) = delete;

    int handle() const { return handle_; }

  private:
    // One picture after the other; whoever is new begins with a key picture.
    static int control(collection_request *request, int command, void *self, int) {
        watched_stream &me = *static_cast<watched_stream *>(self);
        if (command == IMGREQUEST_COLLECTION_STARTED || command == IMGREQUEST_REMOVE_REQUEST) {
            me.is_waiting_ = false;
            return std::exchange(me.wants_more_, false) ? 1 : 0;
        }
        if (command != IMGREQUEST_GET_NEXT_COLLECTION) return 0;
        if (me.is_waiting_) {
            me.wants_more_ = true;
            return -1;
        }
        const bool begins = request->restart;
        *request = me.wish_;
        request->new_stream = begins;
        me.is_waiting_ = true;
        return request->camera;
    }

    collection_request wish_;
    bool is_waiting_ = false; // for a codec
    bool wants_more_ = false;
    int handle_;
};

class viewer {
  public:
    explicit viewer(const watched_stream &stream, int queue_size = 20, std::uint32_t flags = 0)
        : handle_(stream.handle()), queue_(buffqueue_create(queue_size)),
          attachment_(imgrequest_attach_to_requester(handle_, {.queue = queue_, .flags = flags})) {}
    ~viewer() {
        imgrequest_detach_from_requester(handle_, attachment_);
        buffqueue_delete(queue_);
    }
    viewer(const viewer &) = delete;
    viewer &operator=(const viewer &) = delete;

    // What has come since the last call.
    std::vector<img_ref> read() {
        std::vector<img_ref> all;
        for (img_ref img; buffqueue_read(queue_, &img, nullptr) >= 0;) all.push_back(img);
        return all;
    }

  private:
    int handle_;
    int queue_;
    imgrequest_attachment *attachment_;
};
