// A USB disk: its image behind the commands of a SCSI disk.
#include "platform/scsi/sockets.h"

#include "platform/machine/health.h"
#include "platform/scsi/protocol.h"
#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <mutex>
#include <string_view>
#include <utility>

namespace scsi {

namespace {

constexpr std::uint32_t block_size = 512;

class usb_disk : public stick {
  public:
    usb_disk(std::string location, std::string serial, std::unique_ptr<machine::image> image)
        : location_(std::move(location)), serial_(std::move(serial)), image_(std::move(image)),
          blocks_(image_->size() / block_size) {}

    void execute(request &wanted) override;
    void pull_out() override {
        const std::lock_guard hold(lock_);
        image_.reset();
    }

  private:
    void carry_out(request &wanted);
    void transfer(request &wanted, std::uint64_t block, std::uint64_t count);
    void pass_through(request &wanted);
    void fail(request &wanted, const sense &why) {
        wanted.status = check_condition;
        last_ = why;
    }

    const std::string location_;
    const std::string serial_;
    std::mutex lock_; // of the image, which goes when the disk is pulled out
    std::unique_ptr<machine::image> image_;
    const std::uint64_t blocks_;
    sense last_;
};

void give(request &wanted, std::span<const std::uint8_t> answer) {
    if (wanted.data == nullptr || wanted.length <= 0) return;
    wanted.moved = std::min(wanted.length, static_cast<std::int32_t>(answer.size()));
    std::memcpy(wanted.data, answer.data(), static_cast<std::size_t>(wanted.moved));
}

std::array<std::uint8_t, 36> make_inquiry() {
    std::array<std::uint8_t, 36> answer{0, 0, 4, 2, 31};
    std::string_view("ZRK     USB DISK        1.0 ")
        .copy(reinterpret_cast<char *>(&answer[8]), answer.size() - 8);
    return answer;
}

void usb_disk::execute(request &wanted) {
    const std::lock_guard hold(lock_);
    wanted.moved = 0;
    wanted.status = good;
    if (image_ == nullptr)
        wanted.status = no_device;
    else if (wanted.lun != 0 || wanted.command.empty())
        fail(wanted, invalid_field);
    else if (blocks_ == 0 && wanted.command[0] != inquiry && wanted.command[0] != request_sense)
        fail(wanted, no_medium); // an empty file: a card reader without a card
    else
        carry_out(wanted);
}

void usb_disk::carry_out(request &wanted) {
    std::array<std::uint8_t, 16> c{};
    std::ranges::copy(wanted.command.first(std::min(wanted.command.size(), c.size())), c.begin());
    switch (c[0]) {
    case test_unit_ready:
    case start_stop_unit: return;
    case request_sense: {
        const sense last = std::exchange(last_, {});
        const std::array<std::uint8_t, 18> answer{
            0x70, 0, last.key, 0, 0, 0, 0, 10, 0, 0, 0, 0, last.code, last.qualifier};
        return give(wanted, answer);
    }
    case inquiry: return give(wanted, make_inquiry());
    case mode_sense_6: {
        const std::uint8_t flags = image_->is_write_protected() ? 0x80 : 0;
        return give(wanted, std::array<std::uint8_t, 4>{3, 0, flags, 0});
    }
    case read_capacity_10: {
        constexpr std::uint64_t most = std::numeric_limits<std::uint32_t>::max();
        std::array<std::uint8_t, 8> answer{};
        bytes::store_be32(&answer[0], static_cast<std::uint32_t>(std::min(blocks_ - 1, most)));
        bytes::store_be32(&answer[4], block_size);
        return give(wanted, answer);
    }
    case service_action_in_16: {
        if ((c[1] & 0x1f) != read_capacity_16) return fail(wanted, invalid_field);
        std::array<std::uint8_t, 32> answer{};
        bytes::store(&answer[0], blocks_ - 1, std::endian::big);
        bytes::store_be32(&answer[8], block_size);
        return give(wanted, answer);
    }
    case read_10:
    case write_10: return transfer(wanted, bytes::load_be32(&c[2]), bytes::load_be16(&c[7]));
    case read_16:
    case write_16:
        return transfer(wanted, bytes::load<std::uint64_t>(&c[2], std::endian::big),
                        bytes::load_be32(&c[10]));
    case synchronize_cache_10:
        if (!image_->sync()) fail(wanted, medium_error);
        return;
    case ata_pass_through_12: return pass_through(wanted);
    default: return fail(wanted, invalid_command);
    }
}

// Without data a write stores zeros, and a read only finds out whether it can be done.
void usb_disk::transfer(request &wanted, std::uint64_t block, std::uint64_t count) {
    const bool is_write = wanted.length < 0;
    const std::uint64_t length = count * block_size;
    if (block > blocks_ || count > blocks_ - block) return fail(wanted, out_of_range);
    if (length != static_cast<std::uint64_t>(std::abs(std::int64_t{wanted.length})))
        return fail(wanted, invalid_field);
    if (is_write && image_->is_write_protected()) return fail(wanted, write_protected);
    std::int64_t moved = wanted.length;
    if (is_write)
        moved = image_->write(block * block_size, wanted.data, length);
    else if (wanted.data != nullptr)
        moved = image_->read(block * block_size, wanted.data, length);
    if (moved < 0) return fail(wanted, medium_error);
    wanted.moved = static_cast<std::int32_t>(moved);
}

// A disk that watches itself lets its host ask it as an ATA disk.
void usb_disk::pass_through(request &wanted) {
    const auto data = machine::smart_data(location_);
    const std::uint8_t command = wanted.command[9];
    if (!data) return fail(wanted, invalid_command);
    if (command == ata_smart) return give(wanted, *data);
    if (command != ata_identify) return fail(wanted, invalid_field);
    std::array<std::uint8_t, 512> identity{};
    const auto put = [&](std::size_t at, std::size_t length, std::string_view text) {
        for (std::size_t i = 0; i < length; ++i) // the two characters of a word change places
            identity[at + (i ^ 1)] = static_cast<std::uint8_t>(i < text.size() ? text[i] : ' ');
    };
    put(20, 20, serial_);
    put(46, 8, "1.0");
    put(54, 40, "USB DISK");
    give(wanted, identity);
}

} // namespace

std::shared_ptr<stick> make_stick(const std::string &location, std::uint32_t serial,
                                  std::unique_ptr<machine::image> image) {
    return std::make_shared<usb_disk>(location, "KT" + std::to_string(serial), std::move(image));
}

} // namespace scsi
