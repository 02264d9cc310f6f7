#include "capture/recoding/recoding.h"

#include "board/hwconfig/hwconfig.h"
#include "board/systemstate/systemstate.h"
#include "capture/requests/imgrequest.h"
#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"

#include <gtest/gtest.h>

#include <string>

namespace {

std::string requested; // "camera@rate" for each stream that was asked for
bool fails = false;

int count_recoders() {
    int count = 0;
    for (const auto &each : kernel::thread_list())
        count += each.name.starts_with("analytics_recode_") ? 1 : 0;
    return count;
}

int analyst(collection_request *request, int command, void *, int) {
    return command == IMGREQUEST_PICTURE_OFFERED && request->stream < 0 ? 1 : -1;
}

TEST(Recoding, RunsAsLongAsSomebodyAnalyses) {
    hw_config.cameras = 40;
    timer_init();
    ASSERT_EQ(imgrequest_init(), 0);
    set_system_up_state(SYSTEM_UP);
    recoding_calls.request_stream = [](int camera, int rate, int) {
        if (rate > 0) requested += std::to_string(camera) + "@" + std::to_string(rate) + " ";
        return fails ? -1 : 0;
    };
    recoding_calls.has_source = [](int camera) { return camera == 2; };

    fails = true;
    EXPECT_EQ(gen_analytics_streams_req(2, true), -1);
    fails = false;
    EXPECT_EQ(gen_analytics_streams_req(2, true), 0) << "a failure is no stream";
    EXPECT_EQ(gen_analytics_streams_req(33, true), -1);
    set_analytics_channel(0, ANALYTICS_PLATES, 1);
    set_analytics_channel(1, ANALYTICS_SMOKE, 2); // runs already
    set_analytics_channel(127, ANALYTICS_PLATES, 33);
    set_analytics_streams();
    EXPECT_EQ(requested, "2@5 2@5 1@25 ");
    kernel::settle();
    EXPECT_EQ(count_recoders(), 1) << "only for the camera in the network";

    // What comes as the recoded stream reaches whoever analyses.
    const int requester = imgrequest_create_requester(analyst, nullptr, 0, 0b10);
    const int queue = buffqueue_create(4);
    auto *const attachment = imgrequest_attach_to_requester(requester, {.queue = queue});
    img_struct *const img = imgrequest_alloc_image_structure();
    img_make_room(img, "", 1)[0] = 7;
    const img_ref held(img);
    imgrequest_distribute_img_struct(2, 30, 0, img);
    kernel::settle();
    EXPECT_EQ(buffqueue_entries(queue), 1);
    imgrequest_detach_from_requester(requester, attachment);
    imgrequest_destroy_requester(requester);
    buffqueue_delete(queue);

    EXPECT_EQ(gen_analytics_streams_req(2, false), 0);
    kernel::advance(10'000);
    EXPECT_EQ(count_recoders(), 1) << "the channel still needs it";
    set_analytics_channel(1, ANALYTICS_OFF, 2);
    set_analytics_streams();
    kernel::advance(10'000);
    EXPECT_EQ(count_recoders(), 0);
}

} // namespace
