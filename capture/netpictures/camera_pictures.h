// One network camera: who asks for its pictures, and the task that decodes them.
#pragma once

#include "capture/picdecoder/picdecoder.h"
#include "capture/requests/imgrequest.h"
#include "pictures/dispbuff/dispbuff.h"
#include "runtime/sync/sync.h"

#include <cstdint>
#include <mutex>

namespace netpictures {

class camera_pictures {
  public:
    // It lives as long as the unit. `news` as for netpictures_init.
    camera_pictures(int camera, void (*news)());
    camera_pictures(const camera_pictures &) = delete;
    camera_pictures &operator=(const camera_pictures &) = delete;

    // Starts the task, once. False when it can't be had.
    bool start();

    // From any thread, without a wait.
    bool ask(int lines);
    DISP_BUFF *take();

  private:
    static int control(collection_request *request, int command, void *self, int argument);

    void run();
    bool begin();
    void end();
    bool is_asked_for() const;
    bool is_wanted_soon() const;
    void serve();
    void decode(const img_struct &img);
    DISP_BUFF *make_buffer(const img_struct &img);
    void put(DISP_BUFF *buffer);

    const int camera_;
    void (*const news_)();
    os_sem work_;
    bool is_started_ = false;

    mutable std::mutex lock_; // guards these
    DISP_BUFF *picture_ = nullptr;
    int made_for_ = 0;       // lines, that somebody wanted
    bool is_wanted_ = false; // by somebody who waits
    std::uint32_t last_asked_ = 0;
    std::uint32_t last_taken_ = 0;
    bool is_taken_quickly_ = false; // the last two came to the same user, or to several
    int lines_ = 0;                 // the most that were wanted lately
    std::uint32_t lines_asked_ = 0;
    std::uint32_t last_failure_ = 0;

    // The task's.
    int requester_ = -1;
    int queue_ = -1;
    imgrequest_attachment *attachment_ = nullptr;
    picture_decoder decoder_;
    img_ref single_; // the newest one, which waits until somebody wants it
    frame_size size_;
    int making_for_ = 0; // lines
};

} // namespace netpictures
