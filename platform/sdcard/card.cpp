#include "platform/sdcard/sdcard.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

namespace sdcard {

namespace {

constexpr std::uint64_t largest_standard = std::uint64_t{2} << 30;

card_register make_cid(std::uint32_t serial) {
    card_register cid{};
    cid[0] = 27;
    std::string_view("KTCARD0").copy(reinterpret_cast<char *>(&cid[1]), 7);
    cid[8] = 16; // revision 1.0
    for (unsigned i = 0; i < 4; ++i) cid[9 + i] = static_cast<std::uint8_t>(serial >> (24 - 8 * i));
    constexpr unsigned made = (2024 - 2000) << 4 | 6; // June
    cid[13] = made >> 8;
    cid[14] = made & 0xff;
    return cid;
}

// Cards tell their size as a count of steps. Those up to 2 GiB have room for 4096, and longer steps
// the larger they are.
struct card_size {
    bool is_high_capacity = false;
    unsigned multiplier = 0;
    unsigned block_length = 9;
    std::uint64_t step = 0;
    std::uint64_t count = 0;

    explicit card_size(std::uint64_t size) : is_high_capacity(size > largest_standard) {
        const auto set_step = [&](std::uint64_t bytes) {
            step = bytes;
            count = std::max<std::uint64_t>(1, (size + step - 1) / step);
        };
        set_step(is_high_capacity ? 512 * 1024 : 4 * block_size);
        while (!is_high_capacity && count > 4096) {
            ++(multiplier < 7 ? multiplier : block_length);
            set_step(step * 2);
        }
    }
};

card_register make_csd(const card_size &size, bool read_only) {
    card_register csd{};
    const auto last = static_cast<std::uint32_t>(size.count - 1);
    set_field(csd, csd_structure, size.is_high_capacity ? 1 : 0);
    set_field(csd, size.is_high_capacity ? csd_high_capacity_size : csd_size, last);
    if (!size.is_high_capacity) set_field(csd, csd_size_multiplier, size.multiplier);
    set_field(csd, csd_read_block_length, size.block_length);
    set_field(csd, csd_write_block_length, size.block_length);
    set_field(csd, csd_command_classes, 0x5b5); // blocks, erasing, locking, switching
    set_field(csd, csd_write_protection, read_only ? 1 : 0);
    return csd;
}

} // namespace

card::card(std::unique_ptr<machine::image> image, std::uint32_t serial, unsigned number)
    : image_(std::move(image)), cid_(make_cid(serial)),
      next_address_(static_cast<std::uint16_t>(0x10 + number)) {
    const card_size size(image_->size());
    capacity_ = size.count * size.step;
    csd_ = make_csd(size, image_->is_write_protected());
}

void card::reset() {
    state_ = card_state::idle;
    address_ = 0;
    application_next_ = false;
}

bool card::is_high_capacity() const {
    return get_field(csd_, csd_structure) == 1;
}

answer card::status(std::uint32_t errors) const {
    return {.kind = answer::status,
            .word = errors | ready_for_data | static_cast<std::uint32_t>(state_) << 9};
}

// ---------------------------------------------------------------- commands

answer card::carry_out(const command &asked) {
    const bool is_for_me = asked.argument >> 16 == address_;
    if (std::exchange(application_next_, false) && asked.index != application_command)
        return carry_out_application(asked);
    switch (asked.index) {
    case go_idle: reset(); return {};
    case send_if_cond:
        if (state_ != card_state::idle) return {};
        return {.kind = answer::value, .word = asked.argument & 0xfff};
    case all_send_cid:
        if (state_ != card_state::ready) return {};
        state_ = card_state::identification;
        return {.kind = answer::long_register, .bits = cid_};
    case relative_address:
        if (state_ != card_state::identification) return {};
        state_ = card_state::standby;
        address_ = next_address_;
        next_address_ = static_cast<std::uint16_t>(address_ < 0xff00 ? address_ + 0x10
                                                                     : 0x10 | (address_ & 0xf));
        return {.kind = answer::value, .word = std::uint32_t{address_} << 16};
    case select_card:
        if (state_ != card_state::standby && state_ != card_state::transfer) return {};
        state_ = is_for_me ? card_state::transfer : card_state::standby;
        return is_for_me ? status() : answer{};
    case send_csd:
        if (state_ != card_state::standby || !is_for_me) return {};
        return {.kind = answer::long_register, .bits = csd_};
    case send_status: return is_for_me ? status() : answer{};
    case application_command: application_next_ = is_for_me; return is_for_me ? status() : answer{};
    default: break;
    }
    if (state_ != card_state::transfer) return {};
    switch (asked.index) {
    case stop_transmission: return status();
    case set_block_length:
        return status(asked.argument == block_size ? 0 : std::uint32_t{block_length_error});
    case read_single:
    case read_multiple: return read(asked);
    case write_single:
    case write_multiple: return write(asked);
    case switch_function: {
        std::array<std::uint8_t, 64> functions{};
        functions[13] = 3; // standard and high speed
        return send(asked, functions.data(), functions.size());
    }
    default: return status(illegal_command);
    }
}

answer card::carry_out_application(const command &asked) {
    if (asked.index == app_send_op_cond && state_ == card_state::idle) {
        state_ = card_state::ready;
        const std::uint32_t size = is_high_capacity() ? op_cond_high_capacity : 0;
        return {.kind = answer::value, .word = op_cond_ready | size | op_cond_voltages};
    }
    if (state_ != card_state::transfer) return {};
    if (asked.index == app_set_bus_width) return status();
    if (asked.index != app_send_scr) return status(illegal_command);
    constexpr std::array<std::uint8_t, 8> configuration{0x02, 0x05}; // version 2, 1 or 4 bits
    return send(asked, configuration.data(), configuration.size());
}

// ---------------------------------------------------------------- data

answer card::send(const command &asked, const std::uint8_t *data, std::size_t length) const {
    answer result = status();
    result.moved = std::min(length, asked.length);
    std::memcpy(asked.in, data, result.moved);
    return result;
}

std::uint64_t card::place(std::uint32_t argument) const {
    return is_high_capacity() ? std::uint64_t{argument} * block_size : argument;
}

answer card::read(const command &asked) {
    const std::uint64_t from = place(asked.argument);
    if (from > capacity_ || asked.length > capacity_ - from) return status(out_of_range);
    const std::int64_t found = image_->read(from, asked.in, asked.length);
    if (found < 0) return status(ecc_failed);
    const auto count = static_cast<std::size_t>(found);
    std::memset(static_cast<char *>(asked.in) + count, 0, asked.length - count);
    answer result = status();
    result.moved = asked.length;
    return result;
}

answer card::write(const command &asked) {
    const std::uint64_t to = place(asked.argument);
    if (to > capacity_ || asked.length > capacity_ - to) return status(out_of_range);
    if (image_->is_write_protected()) return status(write_protected);
    const std::int64_t written = image_->write(to, asked.out, asked.length);
    if (written < 0) return status(unknown_error);
    answer result = status();
    result.moved = static_cast<std::size_t>(written);
    return result;
}

} // namespace sdcard
