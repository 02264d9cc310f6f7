// The recorded pictures of one request: which ones, and when each is due. For whoever shows them,
// on the way to a viewer or here.
#pragma once

#include "delivery/replay/reader.h"

#include <cstdint>
#include <functional>

class replay_run {
  public:
    // `from` is the last picture that was shown, if any. The request must outlive this.
    replay_run(const replay_request &wanted, const replay_place &from)
        : wanted_(wanted), reader_(wanted, from) {}

    // The next picture, while `goes_on` says so at each pause. False when there won't be another.
    bool next(replay_picture &picture, const std::function<bool()> &goes_on);

  private:
    bool count(const replay_picture &picture);
    bool may_come() const;

    const replay_request &wanted_;
    replay_reader reader_;
    std::int64_t first_ = 0; // picture's time, in seconds
    std::int64_t begin_ = 0; // of the duration that is wanted
    int pictures_ = 0;
    bool is_complete_ = false; // the last picture was the last one that is wanted
};

// How long to wait before a picture is shown. Times are milliseconds.
class replay_pacer {
  public:
    // `speed` is that of the recorded pace, 0 for none; below 0 the recording runs backwards.
    explicit replay_pacer(int speed) : speed_(speed) {}
    // `recorded` is the picture's time.
    std::int64_t delay(std::int64_t now, std::int64_t recorded);

  private:
    const int speed_;
    bool has_begun_ = false;
    std::int64_t begin_ = 0;
    std::int64_t first_ = 0;
    std::int64_t last_ = 0;
};
