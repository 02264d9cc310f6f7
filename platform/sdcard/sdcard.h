// The machine's card slots and the SD cards in them. A card is an image file of the machine, "sd0"
// in slot 0, and it's in its slot while the file is there: who removes or replaces the file pulls
// the card out or puts another one in.
//
// Any thread. A card answers as the SD bus has it, and stores at once what it's given.
#pragma once

#include "platform/machine/machine.h"
#include "platform/sdcard/protocol.h"

#include <cstddef>
#include <cstdint>
#include <memory>

namespace sdcard {

struct command {
    unsigned index = 0;
    std::uint32_t argument = 0;
    // Data commands have one of these.
    void *in = nullptr;
    const void *out = nullptr;
    std::size_t length = 0;
};

struct answer {
    enum { none, status, value, long_register } kind = none;
    std::uint32_t word = 0;
    card_register bits{};
    std::size_t moved = 0;
};

// A card is as large as its image, in the steps that cards come in: what lies between the image's
// end and the card's reads as zeros.
class card {
  public:
    // `number` is another one for each card of a bus, 0 to 14.
    card(std::unique_ptr<machine::image> image, std::uint32_t serial, unsigned number = 0);
    answer carry_out(const command &asked); // one at a time
    void reset();                           // as power-up does
    bool sync() { return image_->sync(); }

  private:
    answer carry_out_application(const command &asked);
    answer status(std::uint32_t errors = 0) const;
    answer read(const command &asked);
    answer write(const command &asked);
    answer send(const command &asked, const std::uint8_t *data, std::size_t length) const;
    bool is_high_capacity() const;
    std::uint64_t place(std::uint32_t argument) const;

    std::unique_ptr<machine::image> image_;
    card_register cid_;
    card_register csd_{};
    std::uint64_t capacity_ = 0;
    card_state state_ = card_state::idle;
    std::uint16_t address_ = 0;
    std::uint16_t next_address_; // with the card's number in the lowest digit
    bool application_next_ = false;
};

// ---------------------------------------------------------------- the slots

// Puts the machine's cards into their slots; the number of slots. Called again, it changes machines
// (tests).
int attach();

// Whether a card is in the slot. An exchanged card is missing for one look at least, and one that
// is still being written, from outside, isn't in yet.
bool detect(int slot);
void power(int slot, bool on);

// To the card in the slot, or, with -1, to every card on the bus: one of them is heard.
answer send(int slot, const command &asked);

// What the card was given survives a power cut of the machine that the unit runs on.
bool sync(int slot);

} // namespace sdcard
