#include "platform/dma/dma.h"

#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <array>
#include <mutex>

namespace dma {

namespace {

class channel {
  public:
    std::uint32_t read(std::uint32_t offset) {
        std::lock_guard hold(lock_);
        switch (offset) {
        case descriptor_register: return first_;
        case control_register: return running_;
        case status_register: return status_;
        default: return 0;
        }
    }

    void write(std::uint32_t offset, std::uint32_t value) {
        std::lock_guard hold(lock_);
        switch (offset) {
        case descriptor_register: first_ = value; break;
        case control_register:
            running_ = value == 1;
            if (running_) load(first_);
            break;
        case status_register: status_ &= ~value; break;
        default: break;
        }
    }

    bool feed(std::span<const std::byte> line) {
        std::lock_guard hold(lock_);
        while (running_ && !line.empty()) {
            const std::size_t part = std::min<std::size_t>(row_bytes_ - filled_, line.size());
            std::copy_n(line.begin(), part, row_ + filled_);
            line = line.subspan(part);
            filled_ += static_cast<std::uint32_t>(part);
            if (filled_ < row_bytes_ && !row_per_line_) break;
            end_row();
            if (row_per_line_) break;
        }
        return running_;
    }

  private:
    void end_row() {
        filled_ = 0;
        row_ += row_bytes_ + skip_;
        if (--rows_ > 0) return;
        if (next_ != 0)
            load(next_);
        else
            stop(finished);
    }

    void load(std::uint32_t address) {
        const auto *const words = static_cast<const std::byte *>(chip::host_pointer(address));
        if (words == nullptr) return stop(failed);
        next_ = bytes::load_le32(words + descriptor::next);
        row_bytes_ = bytes::load_le32(words + descriptor::row_bytes);
        rows_ = bytes::load_le32(words + descriptor::rows);
        skip_ = bytes::load_le32(words + descriptor::skip);
        row_per_line_ =
            (bytes::load_le32(words + descriptor::flags) & descriptor::row_per_line) != 0;
        filled_ = 0;
        const std::uint32_t begin = bytes::load_le32(words + descriptor::memory);
        const std::uint64_t end = (begin & ~chip::uncached) +
                                  std::uint64_t{rows_} * (std::uint64_t{row_bytes_} + skip_) -
                                  skip_;
        row_ = static_cast<std::byte *>(chip::host_pointer(begin));
        if (row_ == nullptr || row_bytes_ == 0 || rows_ == 0 || end > chip::memory_end)
            stop(failed);
    }

    void stop(status why) {
        running_ = false;
        status_ |= why;
        kernel::interrupt_raise(chip::dma_vector);
    }

    std::mutex lock_;
    std::uint32_t first_ = 0;
    std::uint32_t status_ = 0;
    bool running_ = false;
    // The descriptor at work.
    std::uint32_t next_ = 0, row_bytes_ = 0, rows_ = 0, skip_ = 0;
    bool row_per_line_ = false;
    std::byte *row_ = nullptr;
    std::uint32_t filled_ = 0;
};

class engine : public chip::device {
  public:
    std::uint32_t read(std::uint32_t offset, unsigned) override {
        return channels_[offset / 0x20].read(offset % 0x20);
    }
    void write(std::uint32_t offset, std::uint32_t value, unsigned) override {
        channels_[offset / 0x20].write(offset % 0x20, value);
    }
    std::array<channel, channels> channels_;
};

engine &the_engine() {
    static engine &model = *new engine; // devices deliver until the process is gone
    return model;
}

} // namespace

void attach() {
    [[maybe_unused]] static const bool once = [] {
        chip::attach_device(chip::dma_base, 0x20 * channels, the_engine());
        return true;
    }();
}

bool is_running(unsigned channel) {
    return the_engine().channels_[channel].read(control_register) != 0;
}

bool feed(unsigned channel, std::span<const std::byte> line) {
    kernel::interrupt_hold until_the_channel_has_let_go;
    return the_engine().channels_[channel].feed(line);
}

} // namespace dma
