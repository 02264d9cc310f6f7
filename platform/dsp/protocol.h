// What the unit's processor and the coprocessor's two cores agree on: the shared page, the message
// rings with their mailbox registers, and the header of a remote call. Both sides include this.
//
// All numbers in shared memory are little-endian, all addresses are bus addresses.
#pragma once

#include "platform/chip/chip.h"
#include "platform/chip/map.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace dsp {

enum core : std::uint8_t { core_dsp = 0, core_sap = 1, core_unit = 2 };

inline constexpr std::uint32_t interface_version = 0x10003;

// ---------------------------------------------------------------- control registers

// The start address; reads back as the program counter.
inline constexpr std::uint32_t start_register = chip::dsp_control_base + 0x200;
inline constexpr std::uint32_t run_register =
    chip::dsp_control_base + 0xfe8; // 1 releases both cores
inline constexpr std::uint32_t sap_counter_register = chip::sap_control_base + 0x200;

// ---------------------------------------------------------------- the shared page

// Ring descriptors stand here before the cores are released.
inline constexpr std::uint32_t shared_page = chip::window_base;
inline constexpr std::uint32_t shared_page_size = 4096;
// The firmware and its data.
inline constexpr std::uint32_t program_begin = shared_page + shared_page_size;
inline constexpr std::uint32_t program_end = chip::window_end;

inline constexpr unsigned ring_count = 4;
enum ring : unsigned { ring_to_dsp = 0, ring_to_sap = 1, ring_from_dsp = 2, ring_from_sap = 3 };

// A slot count, then the address of the first slot.
constexpr std::uint32_t ring_descriptor(unsigned ring) {
    return 4 + 8 * ring;
}

// The cores leave text for the unit's log in the page. One writer, one reader, and neither waits:
// what finds no room is dropped.
void write_log(std::string_view text);
std::size_t read_log(char *buffer, std::size_t length);

// ---------------------------------------------------------------- mailbox registers

// A ring's counts run freely in 16 bits; slot number = count modulo the ring's slots.
namespace mailbox {
inline constexpr std::uint32_t base = chip::mailbox_base;
inline constexpr std::uint32_t size = 0x100;
// The two rings of a core lie side by side.
constexpr std::uint32_t block(unsigned ring) {
    return (ring & 1) * 0x80 + (ring >> 1) * 0x40;
}
inline constexpr std::uint32_t post = 0x04;        // 1 hands a written slot over
inline constexpr std::uint32_t write_count = 0x08; // cleared at start
inline constexpr std::uint32_t next_slot = 0x14;   // the slot that the receiver takes next
inline constexpr std::uint32_t acknowledge = 0x18; // 1 frees that slot
inline constexpr std::uint32_t read_count = 0x1c;  // cleared at start
inline constexpr std::uint32_t both_counts = 0x20; // written in bits 0 to 15, read in 16 to 31

inline constexpr unsigned vector_from_dsp = 28;
inline constexpr unsigned vector_from_sap = 27;
} // namespace mailbox

// ---------------------------------------------------------------- messages

inline constexpr std::size_t slot_size = 32;

enum class message_kind : std::uint8_t {
    ping = 0,
    ping_answer = 1,
    notification = 2,
    call = 4,
    completion = 5,
};

struct message {
    message_kind kind = message_kind::ping;
    std::uint8_t target = 0;
    std::uint8_t sender = 0;
    std::uint32_t completed = 0; // completion: address of the request
    std::uint32_t number = 0;    // ping: when it was sent; call: the message's number
    std::uint32_t request = 0;   // call: address of the request
};

void write_slot(void *slot, const message &content);
message read_slot(const void *slot);

// ---------------------------------------------------------------- remote calls

// Arguments and results follow the header.
namespace call_header {
inline constexpr std::size_t number = 0;    // 16 bits: which message
inline constexpr std::size_t subsystem = 2; // 16 bits
inline constexpr std::size_t ones = 4;      // two 16-bit words that are always 1
inline constexpr std::size_t length = 8;    // of the whole request
inline constexpr std::size_t caller = 12;   // 16 bits: the core that waits for the completion
inline constexpr std::size_t state = 20;
inline constexpr std::size_t result = 26; // 16 bits
inline constexpr std::size_t size = 28;
} // namespace call_header

enum class call_state : std::uint32_t { posted = 2, served = 3, completed = 4 };

enum class call_result : std::uint16_t {
    done = 0,
    no_such_subsystem = 1,
    no_such_message = 2,
    not_posted = 3,
};

// The whole request; empty when the address doesn't lead to one.
std::span<std::byte> request_at(std::uint32_t address);

// Serves a posted request: `serve` finds out who does it, and does it. Afterwards the request is
// completed, whatever the result.
using request_server = call_result (*)(std::span<std::byte> request);
void serve_request(std::span<std::byte> request, request_server serve);

// Takes back a posted request: nobody will serve it. False when somebody has begun.
bool withdraw_request(std::span<std::byte> request);

namespace subsystem {
inline constexpr std::int16_t system = 101;
} // namespace subsystem

} // namespace dsp
