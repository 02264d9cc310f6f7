// What the coprocessor's files share among themselves.
#pragma once

#include "platform/chip/chip.h"
#include "platform/dsp/dsp.h"

#include <atomic>
#include <optional>

namespace dsp {

// The interface version in the image, when it is whole.
std::optional<std::uint32_t> check_firmware(std::uint32_t address);
// Of the running firmware.
std::uint32_t running_version();

// The four rings' counts. Each count has one writer at a time; a count that moved on hands the
// slots before it over.
class mailboxes : public chip::device {
  public:
    std::uint32_t read(std::uint32_t offset, unsigned width) override;
    void write(std::uint32_t offset, std::uint32_t value, unsigned width) override;

    std::uint16_t written(unsigned ring) const { return rings_[ring].written; }
    std::uint16_t taken(unsigned ring) const { return rings_[ring].taken; }
    void post(unsigned ring);
    void acknowledge(unsigned ring);

  private:
    struct counts {
        std::atomic<std::uint16_t> written{0};
        std::atomic<std::uint16_t> taken{0};
    };
    std::array<counts, ring_count> rings_;
};
mailboxes &the_mailboxes();

// Work for the cores.
void wake_cores();
// A message for them was posted.
void take_messages();

// Does what the request asks for, if a row of the table serves it.
call_result serve_from_table(std::span<std::byte> request);
// The context that such a call is to run in; nothing for calls that need none.
std::optional<std::uint32_t> context_of_call(std::span<const std::byte> request);

} // namespace dsp
