// Remote procedure calls between the unit's processor and the coprocessor.
//
// A caller builds a request (header, arguments, room for results), calls, and finds the results in
// it. Any thread may call, and calls that the coprocessor can do side by side run side by side.
// Needs the message rings.
#pragma once

#include "platform/dsp/protocol.h"
#include "runtime/bytes/bytes.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

// Starts the completions and the thread "rpc_server".
void rpc_init();

// ---------------------------------------------------------------- calling

// A request with `Words` words of arguments and results behind its header.
template <unsigned Words> class rpc_request {
  public:
    explicit rpc_request(int subsystem) {
        namespace field = dsp::call_header;
        bytes::store_le16(&data_[field::subsystem], static_cast<std::uint16_t>(subsystem));
        bytes::store_le16(&data_[field::ones], 1);
        bytes::store_le16(&data_[field::ones + 2], 1);
        bytes::store_le32(&data_[field::length], static_cast<std::uint32_t>(data_.size()));
    }
    void set(unsigned n, std::uint32_t value) { bytes::store_le32(word(n), value); }
    std::uint32_t get(unsigned n) const { return bytes::load_le32(word(n)); }
    std::span<std::byte> raw() { return data_; }

  private:
    std::byte *word(unsigned n) { return &data_.at(dsp::call_header::size + 4 * n); }
    const std::byte *word(unsigned n) const { return &data_.at(dsp::call_header::size + 4 * n); }
    std::array<std::byte, dsp::call_header::size + 4 * Words> data_{};
};

// 0 when the coprocessor did the call; the results stand in the request. -1 when it couldn't be
// sent, wasn't begun within a second or was refused; the words behind the header are then as they
// were, and the coprocessor won't touch what they point at any more.
[[nodiscard]] int cwrpc_call(int message, std::span<std::byte> request);

template <unsigned Words> [[nodiscard]] int cwrpc_call(int message, rpc_request<Words> &request) {
    return cwrpc_call(message, request.raw());
}

// Milliseconds spent in calls since the last look.
std::uint32_t rpc_take_busy_ms();

// ---------------------------------------------------------------- being called

// Handlers by message number; a null one doesn't exist. They run in "rpc_server".
using rpc_handler = void (*)(std::span<std::byte> request);
void rpc_serve(unsigned subsystem, std::span<const rpc_handler> handlers);

// ---------------------------------------------------------------- system calls

// 0 when it can't be had.
std::uint32_t dsp_interface_version();

struct dsp_heap_info {
    std::uint32_t total = 0;
    std::uint32_t used = 0;
};
[[nodiscard]] int dsp_read_heap_info(dsp_heap_info *info);

// Starts "dspheap", which logs the coprocessor's heap now and then, and whenever it runs low.
void dsp_start_heap_thread();
