#include "platform/videoout/videoout.h"

#include "platform/chip/chip.h"
#include "platform/dma/dma.h"
#include "platform/kernel/kernel.h"

#include <algorithm>
#include <mutex>
#include <utility>

namespace videoout {

namespace {

constexpr std::uint32_t black_pair = 0x10801080;

picture blank_picture(unsigned width, unsigned height, bool rgb) {
    picture made = {width, height, rgb, {}};
    made.words.assign(made.line_words() * height, rgb ? 0 : black_pair);
    return made;
}

constexpr std::uint32_t offset_of(std::uint32_t address) {
    return address - chip::video_out_base;
}

// The port reads as it goes, and doesn't wait for whoever draws text in that memory.
__attribute__((no_sanitize("thread"))) void copy_words(const std::byte *from, std::uint32_t *to,
                                                       std::size_t count) {
    const auto *const words = reinterpret_cast<const std::uint32_t *>(from);
    for (std::size_t n = 0; n < count; ++n) to[n] = words[n];
}
__attribute__((no_sanitize("thread"))) void cover_words(const std::byte *from, std::uint32_t *to,
                                                        std::size_t count) {
    const auto *const words = reinterpret_cast<const std::uint32_t *>(from);
    for (std::size_t n = 0; n < count; ++n)
        if (const std::uint32_t word = words[n]; word != 0) to[n] = word;
}
using word_mover = void (*)(const std::byte *from, std::uint32_t *to, std::size_t count);

// ---------------------------------------------------------------- the monitor

class monitor {
  public:
    void add(viewer &who) {
        std::lock_guard hold(lock_);
        viewers_.push_back(&who);
    }
    void remove(viewer &who) {
        std::lock_guard hold(lock_);
        std::erase(viewers_, &who);
        if (viewers_.empty()) latest_.reset();
    }
    bool is_watched() {
        std::lock_guard hold(lock_);
        return !viewers_.empty();
    }

    void set_signal(bool there) {
        std::lock_guard hold(lock_);
        has_signal_ = there;
        latest_.reset();
        tell();
    }
    void show(std::shared_ptr<const picture> next) {
        std::lock_guard hold(lock_);
        if (viewers_.empty() || !has_signal_) return;
        latest_ = std::move(next);
        tell();
    }
    std::shared_ptr<const picture> latest() {
        std::lock_guard hold(lock_);
        if (latest_ == nullptr && !has_signal_)
            latest_ = std::make_shared<picture>(blank_picture(720, 576, false));
        return latest_;
    }

  private:
    void tell() {
        for (const viewer *each : viewers_)
            if (each->changed) each->changed();
    }

    std::mutex lock_;
    std::vector<viewer *> viewers_;
    bool has_signal_ = false;
    std::shared_ptr<const picture> latest_;
};

monitor &the_monitor() {
    static monitor &only = *new monitor; // somebody may look until the process is gone
    return only;
}

// ---------------------------------------------------------------- the port

class port : public chip::device {
  public:
    std::uint32_t read(std::uint32_t offset, unsigned) override {
        if (offset == offset_of(watched_register)) return the_monitor().is_watched() ? 1 : 0;
        std::lock_guard hold(lock_);
        return registers_.at(offset / 4);
    }

    void write(std::uint32_t offset, std::uint32_t value, unsigned) override {
        std::lock_guard hold(lock_);
        const bool ran = runs();
        std::uint32_t &word = registers_.at(offset / 4);
        switch (offset) {
        case offset_of(underflow_register): word &= ~value; break;
        case offset_of(interrupt_register): word = value & enable; break;
        default: word = value; break;
        }
        if (ran == runs()) return;
        if (runs()) start();
        the_monitor().set_signal(runs());
        changed_.post();
    }

    // Somebody looks from now on.
    void wake() { changed_.post(); }

    // While nobody looks, a thread that wakes for each field would cost more than the field.
    void serve_unwatched() {
        std::unique_lock hold(lock_);
        if (runs() && !is_sending_ && due_ <= kernel::now_ns() && !the_monitor().is_watched())
            next_field(hold);
    }

  private:
    std::uint32_t &at(std::uint32_t address) { return registers_.at(offset_of(address) / 4); }
    bool runs() { return (at(control_register) & run) != 0; }
    bool is(format wanted) { return (at(format_register) & wanted) != 0; }

    void start() {
        begun_ = second_ = false;
        at(field_register) = 0;
        due_ = kernel::now_ns();
        if (thread_ == nullptr)
            thread_ = kernel::thread_create(
                "video out", [](void *self) { static_cast<port *>(self)->send_fields(); }, this, 0,
                25);
    }

    [[noreturn]] void send_fields() {
        for (;;) {
            std::unique_lock hold(lock_);
            const std::int64_t left = due_ - kernel::now_ns();
            const bool is_mine = runs() && the_monitor().is_watched();
            if (is_mine && !is_sending_ && left <= 0) {
                next_field(hold);
                continue;
            }
            const std::int64_t wait_ms =
                is_mine ? std::max<std::int64_t>((left + 999'999) / 1'000'000, 1) : kernel::forever;
            hold.unlock();
            changed_.wait(wait_ms);
        }
    }

    // One field is over, and the next one begins.
    void next_field(std::unique_lock<std::mutex> &hold) {
        const std::int64_t field_ns = is(sixty_hertz) ? 16'683'333 : 20'000'000;
        due_ += field_ns;
        // A machine that was held up leaves out whole frames.
        if (const std::int64_t late = kernel::now_ns() - due_; late > 0)
            due_ += late / (2 * field_ns) * (2 * field_ns);

        is_sending_ = true;
        kernel::interrupt_hold until_both_planes_are_free;
        if (begun_) {
            if (!send(hold)) at(underflow_register) = 1;
            second_ = !second_;
            at(field_register) = is(interlaced) && second_ ? 1 : 0;
        }
        begun_ = true;
        is_sending_ = false;
        const bool tells = (at(interrupt_register) & enable) != 0;
        hold.unlock();
        if (tells) kernel::interrupt_raise(chip::video_out_vector);
    }

    // False when there was nothing to send.
    bool send(std::unique_lock<std::mutex> &hold) {
        const unsigned step = is(interlaced) ? 2 : 1;
        // Of whole pictures, every second one is enough to look at.
        if (!second_) building_ = the_monitor().is_watched() ? begin_picture(step) : nullptr;
        const bool looks = building_ != nullptr && (step == 2 || !second_);
        const bool has_plane = (at(plane_register) & shown) != 0;
        const std::uint32_t origin = at(plane_origin_register);
        const unsigned first = step == 2 && second_ ? 1 : 0;
        hold.unlock();

        const auto mover = [&](word_mover move, std::uint32_t x,
                               std::uint32_t y) -> dma::row_taker {
            if (!looks || building_ == nullptr) return {};
            return [=, this](unsigned row, std::span<const std::byte> bytes) {
                const std::size_t width = building_->line_words();
                const std::size_t begin = building_->rgb ? x : x / 2;
                const std::size_t line = std::size_t{row + y} * step + first;
                if (line >= building_->height || begin >= width) return;
                move(bytes.data(), &building_->words[line * width + begin],
                     std::min(bytes.size() / 4, width - begin));
            };
        };
        const bool sent = dma::drain(chip::video_out_dma_channel, mover(copy_words, 0, 0));
        if (!sent) building_.reset(); // the monitor keeps what it has
        if (has_plane)
            dma::drain(chip::text_plane_dma_channel,
                       mover(cover_words, origin & 0xffff, origin >> 16));
        if (building_ != nullptr && (step == 1 || second_))
            the_monitor().show(std::move(building_));
        hold.lock();
        return sent;
    }

    std::unique_ptr<picture> begin_picture(unsigned step) {
        const std::uint32_t size = at(size_register);
        return std::make_unique<picture>(
            blank_picture((size & 0xffff) + 1, ((size >> 16) + 1) * step, is(wide_pixels)));
    }

    std::mutex lock_;
    std::array<std::uint32_t, 16> registers_{};
    kernel::thread *thread_ = nullptr;
    kernel::semaphore changed_;
    std::int64_t due_ = 0; // when the next field begins
    bool begun_ = false;   // a field is on its way
    bool is_sending_ = false;
    bool second_ = false;               // of two; counted for whole pictures, too
    std::unique_ptr<picture> building_; // of whoever sends
};

port &the_port() {
    static port &model = *new port; // its thread runs until the process is gone
    return model;
}

} // namespace

std::array<std::uint8_t, 3> picture::pixel(unsigned x, unsigned y) const {
    const std::uint32_t word = words.at(y * line_words() + (rgb ? x : x / 2));
    const auto byte = [word](unsigned n) { return static_cast<std::uint8_t>(word >> 8 * n); };
    if (rgb) return {byte(0), byte(1), byte(2)};
    return {byte(x % 2 == 0 ? 1 : 3), byte(0), byte(2)};
}

void attach() {
    [[maybe_unused]] static const bool once = [] {
        chip::attach_device(chip::video_out_base, 0x40, the_port());
        kernel::set_clock_device([] { the_port().serve_unwatched(); });
        return true;
    }();
}

viewer::viewer(std::function<void()> on_change) : changed(std::move(on_change)) {
    the_monitor().add(*this);
    the_port().wake();
}
viewer::~viewer() {
    the_monitor().remove(*this);
}
std::shared_ptr<const picture> viewer::latest() const {
    return the_monitor().latest();
}

} // namespace videoout
