// The pictures of a video as JPEG, for those who can't play it. Belongs to one thread.
#pragma once

#include "capture/picdecoder/picdecoder.h"
#include "pictures/images/images.h"

class video_stills {
  public:
    video_stills() = default;
    ~video_stills();
    video_stills(const video_stills &) = delete;
    video_stills &operator=(const video_stills &) = delete;

    // The next picture, in the size in which it is shown and with its text. Empty when it can't be shown, or
    // needn't: then it is only decoded for those behind it.
    img_ref next(const img_struct &video, bool is_shown = true);

  private:
    bool prepare(frame_size size);
    void end();
    img_ref code(const img_struct &video);

    picture_decoder decoder_;
    int camera_ = 0; // whose video it is
    frame_size size_;
    owned_image raw_;
    visual_context context_ = 0;
    cw_encoder *encoder_ = nullptr;
    std::byte *room_ = nullptr; // for coded data
    std::size_t room_size_ = 0;
};
