// What sixteen video streams on a monitor cost, and how many of their pictures are shown. Time
// moves only when the benchmark moves it, so that the machine's other work doesn't count.
#include "vout/framestore/framestore_driver.h"

#include "tests/support/bench.h"
#include "tests/support/cameras.h"
#include "tests/support/home.h"
#include "tests/support/viewer.h"

#include "board/dma/dma.h"
#include "cameras/resolution/resolution.h"
#include "platform/videoout/videoout.h"
#include "vout/display/internal.h"

#include <algorithm>
#include <array>
#include <ctime>
#include <memory>
#include <string_view>
#include <vector>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libswscale/swscale.h>
}

namespace {

// Feeds the same recorded camera pictures to sixteen segments of framestore 0 and to sixteen bare
// pairs of decoder and scaler, then compares the processor time that both took. `main` brings up
// kernel, cameras, display and driver before `measure` runs, since requests need a started
// channel. The driver's side is read from the run times of its threads, the direct side from the
// CPU clock of the benchmark's own thread. Both results leave as limits: at most 1.3 times the
// direct cost, and at least 0.99 of the pictures collected for display.
constexpr int streams = 16;
constexpr int frame_ms = 40;
constexpr int seconds = 20;
constexpr int segment_width = 176;
constexpr int segment_height = 128;

// Two seconds of a camera.
std::vector<img_ref> record() {
    const watched_stream camera({.camera = 1,
                                 .stream = 1,
                                 .interval = frame_ms,
                                 .resolution = RES_4CIF,
                                 .compression = {COMPRESS_H264},
                                 .target = 1'000'000,
                                 .gov_length = 25});
    viewer watching(camera, 100);
    // At 40 ms a picture this gives about 62, enough for the 50 that are kept; were there fewer,
    // `resize` would fill up with default references.
    kernel::advance(2500);
    std::vector<img_ref> pictures = watching.read();
    pictures.resize(50);
    return pictures;
}

// The run times only add up, so callers need the difference of two calls. Thread names beginning
// with "dsp context" are matched by prefix, the others in full.
double milliseconds_spent() {
    constexpr std::array<std::string_view, 4> names = {"DECOMP", "FSTO_VECS", "Display",
                                                       "coprocessor"};
    double spent = 0;
    for (const kernel::thread_info &each : kernel::thread_list())
        if (each.name.starts_with("dsp context") ||
            std::ranges::find(names, each.name) != names.end())
            spent += static_cast<double>(each.run_ms);
    return spent;
}

// Of this thread.
double seconds_spent() {
    timespec spent{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &spent);
    return static_cast<double>(spent.tv_sec) + static_cast<double>(spent.tv_nsec) / 1e9;
}

// The libraries with nothing around.
class direct_player {
  public:
    direct_player() {
        // With one thread the decoder works in the caller's thread, the only one that
        // `seconds_spent` measures.
        context_->thread_count = 1;
        avcodec_open2(context_, avcodec_find_decoder(AV_CODEC_ID_H264), nullptr);
    }

    void show(const img_struct &picture) {
        av_new_packet(packet_, static_cast<int>(picture.data.size()));
        std::ranges::copy(picture.data, packet_->data);
        avcodec_send_packet(context_, packet_);
        av_packet_unref(packet_);
        // A packet can give no picture or several, so frames are fetched until the decoder has
        // none left.
        while (avcodec_receive_frame(context_, frame_) == 0) {
            // Reused as long as the sizes stay the same; the first call gets null and makes a new
            // one.
            scaler_ = sws_getCachedContext(
                scaler_, frame_->width, frame_->height, AV_PIX_FMT_YUV420P, segment_width,
                segment_height, AV_PIX_FMT_UYVY422, SWS_BILINEAR, nullptr, nullptr, nullptr);
            std::uint8_t *const place = segment_.data();
            const int stride = 2 * segment_width;
            sws_scale(scaler_, frame_->data, frame_->linesize, 0, frame_->height, &place, &stride);
        }
    }

  private:
    AVCodecContext *context_ = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_H264));
    AVPacket *packet_ = av_packet_alloc();
    AVFrame *frame_ = av_frame_alloc();
    SwsContext *scaler_ = nullptr;
    std::vector<std::uint8_t> segment_ =
        std::vector<std::uint8_t>(2 * segment_width * segment_height);
};

// The driver keeps pointers to the request and its data until the request is over, so both live
// here and not in `show`.
struct source {
    fsto_request request;
    std::unique_ptr<std::byte, void (*)(void *)> data{
        static_cast<std::byte *>(chip::arena_allocate(200'000)), chip::arena_free};

    void show(int segment, const img_struct &picture) {
        std::ranges::copy(std::as_bytes(picture.data), data.get());
        // Assigning the whole request also resets what isn't named: timestamp 0 means shown at
        // once. Segment 5 lands at x 176, y 128.
        request = {.display = {.operation = FSTO_DECOMPRESS,
                               .camera = 1,
                               .segment = segment,
                               .x = segment % 4 * segment_width,
                               .y = segment / 4 * segment_height,
                               .width = segment_width,
                               .height = segment_height},
                   .data = data.get(),
                   .length = static_cast<int>(picture.data.size()),
                   .picture = picture.picture};
        if (fsto_submit_request(0, &request, 1) != 0) std::puts("the picture was refused");
    }
};

void measure() {
    const std::vector<img_ref> pictures = record();
    std::array<source, streams> sources;
    std::array<direct_player, streams> players;
    double direct = 0;
    int received = 0;
    // The result is dropped: counting starts here, after whatever the display did during start-up.
    displaying::take_statistics();
    const double before = milliseconds_spent();
    // 20 * 1000 / 40 gives 500 rounds of sixteen pictures, 8000 in all.
    for (int n = 0; n < seconds * 1000 / frame_ms; ++n) {
        const img_struct &picture = *pictures[n % pictures.size()];
        for (int segment = 0; segment < streams; ++segment) {
            sources[segment].show(segment, picture);
            ++received;
        }
        // The driver's tasks get their time here, before the clock of the direct players is read.
        kernel::advance(frame_ms);
        const double begin = seconds_spent();
        for (direct_player &each : players) each.show(picture);
        direct += seconds_spent() - begin;
    }
    const double spent = (milliseconds_spent() - before) / received;
    std::printf("%.3f ms a picture, directly %.3f ms\n", spent, direct * 1000 / received);
    // `spent` is for one picture, so it is multiplied back to the total; the direct seconds become
    // milliseconds.
    bench::at_most("monitor_time_against_direct", spent * received / (direct * 1000), 1.3);
    bench::at_least("monitor_pictures_shown",
                    static_cast<double>(displaying::take_statistics().collected) / received, 0.99);
}

} // namespace

int main() {
    bench::use_one_core();
    kernel::start(true);
    kernel::thread_adopt("bench", 21);
    const test_home home;
    start_cameras();
    videoout::attach();
    in_task([] {
        const vout_mode_geometry pal;
        if (dma_exec_init() != 0 || display_init(0, pal) != 0)
            std::puts("the display doesn't start");
    });
    kernel::advance(1000);
    // Must come before the start, which gives -3 for a channel without a driver.
    fsto_channel_register(0, &fsto_cw_ops);
    if (fsto_channel_start(0, false, nullptr) != 0) std::puts("the framestore doesn't start");
    measure();
    // `_Exit` runs no destructors while the tasks still exist, and it needn't write out buffered
    // text, hence the flush.
    std::fflush(nullptr);
    std::_Exit(0);
}
