// The memory of one run. A script's pointers are 32-bit numbers in here, never the program's own
// pointers, and every access is checked: what lies outside throws QNC_NOT_AN_ADDRESS.
//
//   0x00000000  the first page reads as zeros and can't be written: NULL points here
//   0x00001000  data, then the frames of functions
//   ...         literals, writable as they always were, and the heap
//   0x80000000  storage of settings that scripts created, at one address in every run
//
// What counts is what is touched: `view` and `touch` give what is there from an address on, up to
// `length` bytes, and callers go as far as they need and no further.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

using qnc_address = std::uint32_t;

class qnc_memory {
  public:
    virtual ~qnc_memory() = default;

    // All of it is there, or it throws.
    virtual std::span<const std::uint8_t> read(qnc_address address, std::size_t length) const = 0;
    virtual std::span<std::uint8_t> write(qnc_address address, std::size_t length) = 0;

    // As much of it as is there, which may be nothing.
    virtual std::span<const std::uint8_t> view(qnc_address address, std::size_t length) const = 0;
    virtual std::span<std::uint8_t> touch(qnc_address address, std::size_t length) = 0;

    // A text up to its NUL, which must be there, or up to `limit` characters. Valid until memory is
    // allocated or freed.
    std::string_view text(qnc_address address, std::size_t limit = SIZE_MAX) const;
    void set_text(qnc_address address, std::string_view text); // with a NUL behind it
    std::uint32_t word(qnc_address address) const;
    void set_word(qnc_address address, std::uint32_t value);

    // The heap: 0 when there is none left for this run or for all.
    virtual qnc_address allocate(std::size_t size) = 0;
    virtual void release(qnc_address address) = 0; // anything but a block is ignored

    // What was written to storage of settings goes there now; until then the spans above show a
    // copy that nobody changes. Whoever called one of the unit's functions for a script calls it
    // next.
    virtual void settle() = 0;
};

// A run's memory by itself, for tests of the unit's functions.
std::unique_ptr<qnc_memory> qnc_memory_make();

// Gives every run access to the storage of a setting, which stays for ever. The same storage has
// the same address; 0 when there is no room.
qnc_address qnc_memory_share(std::span<std::uint8_t> storage);
