// Work to undo when a cancelled thread leaves through the caller. A guard's destructor must not
// wait, since a cancellation that arrives there has no way out; this one only runs when the thread
// is leaving already, and may.
//
//     os_on_unwind let_go([&] { release(entry); });
#pragma once

#include <exception>
#include <utility>

template <typename undo> class os_on_unwind {
  public:
    explicit os_on_unwind(undo work) : work_(std::move(work)) {}
    ~os_on_unwind() {
        if (std::uncaught_exceptions() > before_) work_();
    }
    os_on_unwind(const os_on_unwind &) = delete;
    os_on_unwind &operator=(const os_on_unwind &) = delete;

  private:
    undo work_;
    int before_ = std::uncaught_exceptions();
};
