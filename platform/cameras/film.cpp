// A camera that sees a picture file, or a video file again and again. A video runs at its own pace
// while somebody looks, and stands still meanwhile.
#include "platform/cameras/cameras.h"
#include "platform/kernel/kernel.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <mutex>
#include <utility>
#include <vector>

#include <sys/stat.h>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libswscale/swscale.h>
}

namespace cameras {

namespace {

// Adapts FFmpeg's release functions to unique_ptr: they take the address of a pointer and set it
// to null, so the deleter passes the address of its own copy.
template <auto release> struct releaser {
    template <typename T> void operator()(T *object) const { release(&object); }
};
using format_holder = std::unique_ptr<AVFormatContext, releaser<avformat_close_input>>;
using codec_holder = std::unique_ptr<AVCodecContext, releaser<avcodec_free_context>>;
using frame_holder = std::unique_ptr<AVFrame, releaser<av_frame_free>>;
using packet_holder = std::unique_ptr<AVPacket, releaser<av_packet_free>>;

// The pictures of a file in their order.
class reader {
  public:
    // The decoder is dropped first and stored last, so that after a failure at any step codec_ is
    // null and next() answers null.
    bool open(const std::string &path) {
        codec_.reset();
        AVFormatContext *opened = nullptr;
        if (avformat_open_input(&opened, path.c_str(), nullptr, nullptr) != 0) return false;
        format_.reset(opened);
        if (avformat_find_stream_info(opened, nullptr) < 0) return false;
        const AVCodec *codec = nullptr;
        stream_ = av_find_best_stream(opened, AVMEDIA_TYPE_VIDEO, -1, -1, &codec, 0);
        if (stream_ < 0) return false;
        codec_holder made(avcodec_alloc_context3(codec));
        if (avcodec_parameters_to_context(made.get(), opened->streams[stream_]->codecpar) < 0 ||
            avcodec_open2(made.get(), codec, nullptr) != 0)
            return false;
        codec_ = std::move(made);
        last_ms_ = 0;
        return true;
    }

    // The next picture, or null when the file has none left.
    const AVFrame *next() {
        // The decoder is asked first and fed only when it has no picture ready, since a packet may
        // give none or several. At the file's end a null packet makes it hand out those it still
        // holds; the second null packet is refused, which ends the loop. The next call overwrites
        // the picture.
        while (codec_ != nullptr) {
            if (avcodec_receive_frame(codec_.get(), frame_.get()) == 0) return frame_.get();
            const int read = av_read_frame(format_.get(), packet_.get());
            if (read == 0 && packet_->stream_index == stream_)
                avcodec_send_packet(codec_.get(), packet_.get());
            else if (read != 0 && avcodec_send_packet(codec_.get(), nullptr) != 0)
                return nullptr; // everything was shown
            av_packet_unref(packet_.get());
        }
        return nullptr;
    }

    // After the null packet of next() a decoder takes no more packets until it is flushed, so
    // seeking alone wouldn't do.
    void rewind() {
        av_seek_frame(format_.get(), stream_, 0, AVSEEK_FLAG_BACKWARD);
        avcodec_flush_buffers(codec_.get());
        last_ms_ = 0;
    }

    // Between the last two pictures.
    std::int64_t pace_ms() {
        // Turns the stream's time units into milliseconds: at a base of 1/90000, a step of 3600 is
        // 40 ms. A step of zero, backwards or over 5 s counts as 40. Call it at most once for each
        // picture, since it moves last_ms_ on.
        const AVRational base = format_->streams[stream_]->time_base;
        const std::int64_t ms = av_rescale_q(frame_->best_effort_timestamp, base, {1, 1000});
        const std::int64_t passed = ms - std::exchange(last_ms_, ms);
        return passed > 0 && passed <= 5000 ? passed : 40;
    }

  private:
    format_holder format_;
    codec_holder codec_;
    frame_holder frame_{av_frame_alloc()};
    packet_holder packet_{av_packet_alloc()};
    int stream_ = -1;
    std::int64_t last_ms_ = 0;
};

// Two threads meet here: whoever looks calls look() and then paint(), while the film's own thread
// decodes what follows in run(). They share the reader and the newest picture under lock_.
class film final : public view {
  public:
    film(std::string path, bool moves) : path_(std::move(path)), moves_(moves) {
        av_log_set_level(AV_LOG_ERROR);
        if (!has_signal())
            std::fprintf(stderr, "karto: %s: no such file, its camera has no signal\n",
                         path_.c_str());
        else if (!open())
            std::fprintf(stderr, "karto: %s: no picture in it, its camera has no signal\n",
                         path_.c_str());
    }
    ~film() override {
        if (thread_ == nullptr) return;
        kernel::thread_cancel(thread_);
        kernel::thread_join(thread_);
    }
    film(const film &) = delete;
    film &operator=(const film &) = delete;

    bool has_signal() override {
        constexpr std::int64_t look_again_ms = 200;
        const std::int64_t now = kernel::now_ms();
        if (now >= next_check_) {
            next_check_ = now + look_again_ms;
            // The size is added so that a file growing within one tick of that clock still gets a
            // new number.
            struct stat file {};
            // Linux's clock for files stands still for some milliseconds while one grows.
            file_state_ = stat(path_.c_str(), &file) == 0 ? file.st_mtim.tv_sec * 1'000'000'000 +
                                                                file.st_mtim.tv_nsec + file.st_size
                                                          : missing;
        }
        // A file that couldn't be opened has no signal until its state changes, so it isn't tried
        // again at each look.
        return file_state_ != missing && !(broken_ && file_state_ == opened_state_);
    }

    bool look(frame_size size, std::int64_t) override {
        if (!has_signal()) return false;
        std::lock_guard hold(lock_);
        if (file_state_ != opened_state_ && !open()) return false;
        if (size != size_) {
            size_ = size;
            render();
        }
        // Holding the picture here lets paint() copy its lines without the lock, and takes them
        // all from one picture even if the film moves on.
        shown_ = picture_;
        last_look_ = kernel::now_ms();
        if (moves_) play();
        return shown_ != nullptr;
    }

    void paint(unsigned line, std::span<std::byte> pixels) override {
        const std::size_t row = std::size_t{2} * size_.width;
        std::memcpy(pixels.data(), shown_->data() + line * row, std::min(row, pixels.size()));
    }

  private:
    bool open() {
        // Noted before the file is read: if it is written meanwhile, a later check finds another
        // state and look() opens it again.
        opened_state_ = file_state_.load();
        const AVFrame *const first = reader_.open(path_) ? reader_.next() : nullptr;
        broken_ = first == nullptr;
        if (broken_) return false;
        // av_frame_ref wants an empty target. It shares the decoder's buffers, which stay when the
        // reader moves on, so render() can scale this picture again for another size.
        av_frame_unref(frame_.get());
        av_frame_ref(frame_.get(), first);
        render();
        return true;
    }

    void render() {
        if (size_.width == 0 || broken_) return;
        // A new buffer each time, because paint() may still be copying from the last one without
        // the lock.
        auto made =
            std::make_shared<std::vector<std::byte>>(std::size_t{2} * size_.width * size_.height);
        const AVFrame &from = *frame_;
        scaler_ = sws_getCachedContext(
            scaler_, from.width, from.height, static_cast<AVPixelFormat>(from.format),
            static_cast<int>(size_.width), static_cast<int>(size_.height), AV_PIX_FMT_UYVY422,
            SWS_FAST_BILINEAR, nullptr, nullptr, nullptr);
        if (scaler_ == nullptr) return;
        auto *const to = reinterpret_cast<std::uint8_t *>(made->data());
        const int row = static_cast<int>(2 * size_.width);
        sws_scale(scaler_, from.data, from.linesize, 0, from.height, &to, &row);
        picture_ = std::move(made);
    }

    // Called with lock_ held. It posts once for each pause, so that no stale wake-up is left to
    // cut a later one short.
    void play() {
        if (thread_ == nullptr)
            thread_ = kernel::thread_create(
                "film", [](void *self) { static_cast<film *>(self)->run(); }, this, 0, 10);
        if (std::exchange(stands_, false)) looked_at_.post();
    }

    [[noreturn]] void run() {
        constexpr std::int64_t usual_pace = 40; // of the picture that was shown already
        for (std::int64_t due = kernel::now_ms() + usual_pace;;) {
            const std::int64_t now = kernel::now_ms();
            if (now < due) {
                kernel::thread_sleep(due - now);
            } else if (pause(now)) {
                looked_at_.wait();
                due = kernel::now_ms() + usual_pace;
            } else {
                // Counts from the last due time, not from now, so small delays don't add up. At
                // most one second is made up: due at 5000 but awake at 8000, a pace of 40 gives
                // 7000 + 40.
                due = std::max(due, now - 1000) + show_next(due + 100 < now);
            }
        }
    }

    bool pause(std::int64_t now) {
        std::lock_guard hold(lock_);
        // Set under the lock that look() holds: a look before this has renewed last_look_, and one
        // after it sees stands_ and posts, so no wake-up is lost.
        stands_ = broken_ || now > last_look_ + 1000;
        return stands_;
    }

    // Late pictures aren't shown, so that the film keeps up. How long this one stays.
    std::int64_t show_next(bool late) {
        std::lock_guard hold(lock_);
        const AVFrame *next = reader_.next();
        if (next == nullptr) {
            reader_.rewind();
            next = reader_.next();
        }
        if (next == nullptr) return 1000;
        av_frame_unref(frame_.get());
        av_frame_ref(frame_.get(), next);
        // Even a late picture had to be decoded, since later ones may build on it.
        if (!late) render();
        return reader_.pace_ms();
    }

    const std::string path_;
    const bool moves_;
    std::atomic<std::int64_t> next_check_{0};
    std::atomic<bool> broken_{false};
    static constexpr std::int64_t missing = -1;
    std::atomic<std::int64_t> file_state_{missing}; // differs whenever it was written
    std::atomic<std::int64_t> opened_state_{missing};

    std::mutex lock_; // guards the rest, which the film's thread changes
    reader reader_;
    frame_holder frame_{av_frame_alloc()}; // shown now
    SwsContext *scaler_ = nullptr;
    std::shared_ptr<const std::vector<std::byte>> picture_;
    std::int64_t last_look_ = 0;
    // True from the moment run() decides to wait until a look wakes it.
    bool stands_ = false;

    // Of whoever looks.
    frame_size size_;
    std::shared_ptr<const std::vector<std::byte>> shown_;
    kernel::thread *thread_ = nullptr;
    kernel::semaphore looked_at_;
};

} // namespace

std::unique_ptr<view> make_film(const std::string &path, bool moves) {
    return std::make_unique<film>(path, moves);
}

} // namespace cameras
