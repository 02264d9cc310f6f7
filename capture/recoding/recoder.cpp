// A thread for each camera in the network whose pictures are analysed: it takes them from the
// recoded stream and offers them to everybody who analyses.
#include "board/systemstate/systemstate.h"
#include "capture/recoding/internal.h"
#include "capture/sequence/seqcam.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/release/release.h"
#include "runtime/threads/threads.h"

#include <memory>

namespace recoding {

namespace {

constexpr int recoded_stream = 30;
constexpr int queue_size = 20;
constexpr int patience = 10; // seconds

class recoder {
  public:
    explicit recoder(const task &what) : what_(what) {}
    ~recoder() {
        if (attachment_ != nullptr) imgrequest_detach_from_requester(requester_, attachment_);
        if (requester_ >= 0) imgrequest_destroy_requester(requester_);
    }
    recoder(const recoder &) = delete;
    recoder &operator=(const recoder &) = delete;

    bool begin() {
        // Collects nothing itself: the pictures are offered to the second requester.
        pictures_.reset(seqcam_init({.priority = 2, .queue_size = queue_size}));
        if (pictures_ == nullptr) return false;
        requester_ = imgrequest_create_requester(control, this, 0, mask64{1} << (what_.camera - 1));
        if (requester_ < 0) {
            log_printf(LOG_DEBUG, "FEATURE: ERROR creating imgrequest for camera %d\n",
                       what_.camera);
            return false;
        }
        attachment_ =
            imgrequest_attach_to_requester(requester_, {.queue = seqcam_queue(pictures_.get()),
                                                        .flags = ATTACH_DROP_AND_RESTART,
                                                        .complete = collected,
                                                        .complete_argument1 = pictures_.get()});
        if (attachment_ == nullptr)
            log_printf(LOG_DEBUG, "FEATURE: ERROR attaching to imgrequest for camera %d\n",
                       what_.camera);
        return attachment_ != nullptr;
    }

    void pass_on() {
        std::uint32_t events = 0;
        seqcam_wait(pictures_.get(), SEQCAM_COLLECTED, &events, patience * os_ticks_per_second());
        img_ref img;
        while (seqcam_read(pictures_.get(), &img, nullptr) == 0)
            if (!img->stored.empty())
                imgrequest_distribute_img_struct(what_.camera, -1, what_.resolution, img.get());
    }

  private:
    static int control(collection_request *request, int command, void *self, int) {
        const task &what = static_cast<recoder *>(self)->what_;
        switch (command) {
        case IMGREQUEST_PICTURE_OFFERED:
            return request->stream == recoded_stream && request->camera == what.camera ? 1 : 0;
        default: return -1; // nothing is collected
        }
    }
    static void collected(const collection_request *, void *pictures, void *, int) {
        seqcam_signal(static_cast<seqcam_context *>(pictures), SEQCAM_COLLECTED);
    }

    const task what_;
    std::unique_ptr<seqcam_context, released_by<seqcam_destroy>> pictures_;
    int requester_ = -1;
    imgrequest_attachment *attachment_ = nullptr;
};

void run(std::intptr_t, void *argument) {
    const std::unique_ptr<const task> what(static_cast<const task *>(argument));
    log_printf(LOG_DEBUG, "FEATURE: launching recoder thread for cam %d\n", what->camera);
    while (system_up_state() != SYSTEM_UP) OS_SLEEP(os_ticks_per_second());
    recoder pictures(*what);
    if (pictures.begin())
        while (is_needed(*what)) pictures.pass_on();
    else
        ended(*what);
    log_printf(LOG_DEBUG, "FEATURE: closing recoder thread for camera %d\n", what->camera);
}

} // namespace

bool start(const task &what) {
    auto argument = std::make_unique<const task>(what);
    const std::string name = "analytics_recode_" + std::to_string(what.camera);
    if (create_task(name.c_str(), run, 0, const_cast<task *>(argument.get()), 0x4000, 10) ==
        nullptr)
        return false;
    static_cast<void>(argument.release());
    return true;
}

} // namespace recoding
