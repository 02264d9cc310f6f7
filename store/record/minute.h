// Inside store/record: how many pictures a domain stored in the last sixty seconds.
#pragma once

#include "pictures/picture/picture.h"
#include "store/record/record.h"

#include <array>
#include <mutex>

class minute_count {
  public:
    void add(const pic_struct &picture);
    void next_second(); // called once in each
    record_minute get();

  private:
    std::mutex lock_;
    record_minute all_;                      // since the start
    std::array<record_minute, 60> before_{}; // what that was in each of the last seconds
    std::size_t oldest_ = 0;
};
