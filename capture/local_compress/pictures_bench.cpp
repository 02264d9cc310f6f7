// What a picture costs on its way, and whether those who watch get what they asked for. Time moves
// only when the benchmark moves it, so that the machine's other work doesn't count.
#include "tests/support/bench.h"
#include "tests/support/cameras.h"
#include "tests/support/home.h"
#include "tests/support/viewer.h"

#include "cameras/resolution/resolution.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <string_view>
#include <vector>

#include <jpeglib.h>

extern "C" {
#include <libswscale/swscale.h>
}

namespace {

constexpr int frame_ms = 40;

collection_request wish_for(int resolution, int compression, int target) {
    return {.camera = 1,
            .stream = 1,
            .interval = frame_ms,
            .resolution = resolution,
            .compression = {compression},
            .target = target,
            .gov_length = 25};
}

std::vector<double> sizes(const std::vector<img_ref> &pictures) {
    std::vector<double> all;
    for (const img_ref &each : pictures) all.push_back(static_cast<double>(each->data.size()));
    return all;
}

double sum(const std::vector<double> &numbers, std::size_t from) {
    return std::accumulate(numbers.begin() + static_cast<std::ptrdiff_t>(from), numbers.end(), 0.0);
}

// ---------------------------------------------------------------- processor time

// Of the threads between the camera and the queue.
double milliseconds_spent() {
    constexpr std::array<std::string_view, 5> names = {"imgrq", "imgcollr", "imgcollp", "Compress",
                                                       "Hostwrite"};
    double spent = 0;
    for (const kernel::thread_info &each : kernel::thread_list())
        if (each.name.starts_with("dsp context") || each.name == "coprocessor" ||
            std::ranges::find(names, each.name) != names.end())
            spent += static_cast<double>(each.run_ms);
    return spent;
}

// The same pictures, scaled and encoded one after the other with nothing around.
class direct_encoder {
  public:
    direct_encoder() {
        library_.err = jpeg_std_error(&errors_);
        jpeg_create_compress(&library_);
        library_.image_width = width;
        library_.image_height = height;
        library_.input_components = 3;
        library_.in_color_space = JCS_YCbCr;
        jpeg_set_defaults(&library_);
        library_.raw_data_in = TRUE;
        scaler_ = sws_getContext(704, 256, AV_PIX_FMT_UYVY422, width, height, AV_PIX_FMT_YUVJ420P,
                                 SWS_BILINEAR, nullptr, nullptr, nullptr);
    }

    std::size_t encode(const std::uint8_t *raw, int quality) {
        const int stride = 2 * 704;
        const std::array<std::uint8_t *, 3> planes = {luma_.data(), chroma_[0].data(),
                                                      chroma_[1].data()};
        const std::array<int, 3> strides = {width, width / 2, width / 2};
        sws_scale(scaler_, &raw, &stride, 0, 256, planes.data(), strides.data());
        unsigned long length = output_.size();
        std::uint8_t *place = output_.data();
        jpeg_mem_dest(&library_, &place, &length);
        jpeg_set_linear_quality(&library_, 2 * quality, TRUE);
        jpeg_start_compress(&library_, TRUE);
        for (int y = 0; y < height; y += 16) {
            std::array<JSAMPROW, 16> lines;
            std::array<JSAMPROW, 8> blue;
            std::array<JSAMPROW, 8> red;
            for (int n = 0; n < 16; ++n) lines[n] = planes[0] + (y + n) * width;
            for (int n = 0; n < 8; ++n) blue[n] = planes[1] + (y / 2 + n) * width / 2;
            for (int n = 0; n < 8; ++n) red[n] = planes[2] + (y / 2 + n) * width / 2;
            std::array<JSAMPARRAY, 3> strip = {lines.data(), blue.data(), red.data()};
            jpeg_write_raw_data(&library_, strip.data(), 16);
        }
        jpeg_finish_compress(&library_);
        return length;
    }

  private:
    static constexpr int width = 352;
    static constexpr int height = 256;
    jpeg_compress_struct library_{};
    jpeg_error_mgr errors_{};
    SwsContext *scaler_ = nullptr;
    std::vector<std::uint8_t> luma_ = std::vector<std::uint8_t>(width * height);
    std::array<std::vector<std::uint8_t>, 2> chroma_ = {
        std::vector<std::uint8_t>(width * height / 4),
        std::vector<std::uint8_t>(width *height / 4)};
    std::vector<std::uint8_t> output_ = std::vector<std::uint8_t>(200'000);
};

// As the collection gets it.
const std::uint8_t *grab_field() {
    constexpr int line_bytes = 2 * 704;
    auto *const raw = static_cast<std::byte *>(chip::arena_allocate(line_bytes * 256));
    static img_grab grab{.fields = IMG_GRAB_FIRST_FIELD,
                         .start_line = 16,
                         .start_pixel = 8,
                         .lines = 256,
                         .pixels = 704,
                         .buffers = {raw, nullptr},
                         .line_bytes = line_bytes,
                         .callback = [](img_grab *) {}};
    if (img_grab_request(&grab, 1) != 0) std::puts("the grab failed");
    kernel::advance(200);
    return reinterpret_cast<const std::uint8_t *>(raw);
}

void measure_processor_time() {
    constexpr int seconds = 40;
    constexpr int target = 12'000;
    const watched_stream stream(wish_for(RES_CIF, COMPRESS_JPEG, target));
    viewer watching(stream, 100);
    kernel::advance(2000);
    const std::uint8_t *const raw = grab_field();
    direct_encoder direct;
    std::size_t pictures = 0;
    const double before = milliseconds_spent();
    double direct_seconds = 0;
    std::size_t direct_bytes = 0;
    std::size_t bytes = 0;
    for (int n = 0; n < seconds; ++n) {
        kernel::advance(1000);
        for (const img_ref &each : watching.read()) {
            ++pictures;
            bytes += each->data.size();
            const int quality = each->picture->q_factor;
            direct_seconds += bench::seconds([&] { direct_bytes += direct.encode(raw, quality); });
        }
    }
    const double each = (milliseconds_spent() - before) / pictures;
    const double direct_each = direct_seconds * 1000 / pictures;
    std::printf("%zu pictures, %.3f ms each for %zu bytes, directly %.3f ms for %zu\n", pictures,
                each, bytes / pictures, direct_each, direct_bytes / pictures);
    bench::at_most("picture_time_against_direct", each / direct_each, 1.3);
}

// ---------------------------------------------------------------- pictures a second

void measure_rate() {
    constexpr int seconds = 40;
    const watched_stream stream(wish_for(RES_CIF, COMPRESS_JPEG, 12'000));
    viewer watching(stream, 1100);
    const auto count = [&] {
        kernel::advance(1000);
        watching.read();
        kernel::advance(seconds * 1000);
        return static_cast<double>(watching.read().size()) / seconds;
    };
    const double alone = count();
    bench::at_least("pictures_against_signal", alone / 25, 0.98);
    const viewer stalled(stream, 5, ATTACH_DROP_AND_RESTART);
    bench::at_least("pictures_beside_stalled_viewer", count() / alone, 0.95);
}

// ---------------------------------------------------------------- sizes

void between(const char *name, double measured, double least, double most) {
    bench::at_least((std::string(name) + "_least").c_str(), measured, least);
    bench::at_most((std::string(name) + "_most").c_str(), measured, most);
}

void measure_sizes() {
    constexpr int rate = 1'000'000;
    const watched_stream video(wish_for(RES_4CIF, COMPRESS_H264, rate));
    viewer watching(video, 2000);
    kernel::advance(60'000);
    const std::vector<double> frames = sizes(watching.read());
    constexpr std::size_t settled = 30 * 25;
    between("h264_bytes_against_target",
            sum(frames, settled) / ((frames.size() - settled) * 0.040 * rate / 8), 0.85, 1.15);

    constexpr int target = 30'000;
    collection_request wish = wish_for(RES_4CIF, COMPRESS_JPEG, target);
    wish.stream = 2;
    const watched_stream jpeg(wish);
    viewer looking(jpeg, 100);
    kernel::advance(3000);
    const std::vector<double> pictures = sizes(looking.read());
    between("jpeg_size_against_target", sum(pictures, 20) / (pictures.size() - 20) / target, 0.9,
            1.1);
}

} // namespace

int main() {
    bench::use_one_core();
    kernel::start(true);
    kernel::thread_adopt("bench", 21);
    const test_home home;
    start_cameras();
    measure_processor_time();
    measure_rate();
    measure_sizes();
    std::fflush(nullptr);
    std::_Exit(0);
}
