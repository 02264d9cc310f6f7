// Contexts: the unit's threads send their codec and image calls through one each. A context has a
// thread that does its calls in order, so that calls of different contexts get a core each.
#pragma once

#include "platform/dsp/codecs/sessions.h"
#include "platform/dsp/images/images.h"
#include "platform/kernel/kernel.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <mutex>

namespace dsp {

class context {
  public:
    using job = std::function<void()>;
    void post(job work);

    // The rest is for its jobs. Sessions stand under the addresses of their records.
    std::map<std::uint32_t, encoder_session> encoders;
    std::map<std::uint32_t, decoder_session> decoders;
    scaler pictures;
    deinterlacer fields;

  private:
    friend std::uint32_t create_context();
    [[noreturn]] void run();
    job take();
    std::int64_t rest_idle_sessions();

    std::mutex lock_; // of the jobs
    std::deque<job> jobs_;
    kernel::semaphore posted_;
};

// 0 when there are too many. A context stays until the coprocessor is switched off.
std::uint32_t create_context();
// Null when there is none of that number.
context *find_context(std::uint32_t number);

} // namespace dsp
