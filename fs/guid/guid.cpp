/*
 * Converts GUIDs between memory, disk bytes and text, makes new ones, and translates disk driver
 * statuses into error numbers. A new GUID joins a time, a clock sequence and a node:
 * follow_mac_address keeps the node in step with the unit's MAC address, and next_time hands out
 * the time. Both work on the one shared generator, so uuid_generate holds its lock around them.
 */
#include "fs/guid/guid.h"

#include "board/eeprom/eeprom.h"
#include "board/rtc/rtc.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/errors.h"

#include <algorithm>
#include <cstdio>

#include <openssl/rand.h>

// `bytes` needs room for 16. The numbers go out most significant byte first, so 0xA2A0D0EB becomes
// A2 A0 D0 EB; guid_from_disk must mirror this exactly.
void guid_to_disk(std::uint8_t *bytes, const guid_record &guid) {
    bytes::store_be32(bytes, guid.time_low);
    bytes::store_be16(bytes + 4, guid.time_mid);
    bytes::store_be16(bytes + 6, guid.time_hi_and_version);
    bytes[8] = guid.clock_seq_hi_and_reserved;
    bytes[9] = guid.clock_seq_low;
    std::copy(guid.node.begin(), guid.node.end(), bytes + 10);
}

guid_record guid_from_disk(const std::uint8_t *bytes) {
    guid_record guid{bytes::load_be32(bytes),
                     bytes::load_be16(bytes + 4),
                     bytes::load_be16(bytes + 6),
                     bytes[8],
                     bytes[9],
                     {}};
    std::copy_n(bytes + 10, guid.node.size(), guid.node.begin());
    return guid;
}

std::string guid_to_text(const guid_record &guid) {
    // 32 digits, four dashes and the terminator. The fields are printed as they stand in memory,
    // so guid_basic_data reads a2a0d0eb-e5b9-3344-87c0-68b6b72699c7.
    std::array<char, 37> text{};
    std::snprintf(text.data(), text.size(),
                  "%8.8x-%4.4x-%4.4x-%2.2x%2.2x-%2.2x%2.2x%2.2x%2.2x%2.2x%2.2x", guid.time_low,
                  guid.time_mid, guid.time_hi_and_version, guid.clock_seq_hi_and_reserved,
                  guid.clock_seq_low, guid.node[0], guid.node[1], guid.node[2], guid.node[3],
                  guid.node[4], guid.node[5]);
    return text.data();
}

bool guid_is_zero(const guid_record &guid) {
    return guid == guid_record{};
}

// ---------------------------------------------------------------- new ones

namespace {

constexpr std::uint64_t time_base = 0x001B21DD23814000;
// uuid_generate has room for 32 + 16 + 8 = 56 bits of time.
constexpr std::uint64_t time_mask = (std::uint64_t{1} << 56) - 1;
// The clock moves in milliseconds, which are 10000 units of time. At most 9999 may be added, or a
// GUID would get the time of the next millisecond.
constexpr std::uint32_t most_per_time = 9999;

// Everything here is read and changed under `lock` only. `mac` is the address last seen and `node`
// what goes into the GUIDs; they differ when the address is unusable.
struct {
    os_mutex lock;
    std::uint64_t last_time = 0;
    std::uint32_t same_time = 0; // made at the last time
    std::uint16_t clock_sequence = 0;
    std::array<std::uint8_t, 6> mac{};
    std::array<std::uint8_t, 6> node{};
    bool started = false;
} generator;

std::uint64_t time_now() {
    std::uint32_t ms = 0;
    const std::uint64_t seconds = rtc_read_secs_ms(&ms);
    return (seconds * 10'000'000 + std::uint64_t{ms} * 10'000 + time_base) & time_mask;
}

template <typename Value> Value random_value() {
    Value value{};
    RAND_bytes(reinterpret_cast<unsigned char *>(&value), sizeof value);
    return value;
}

// A time that no earlier call got.
std::uint64_t next_time() {
    for (;;) {
        const std::uint64_t now = time_now();
        if (now != generator.last_time) {
            // Times may now come a second time, and the changed sequence is what keeps the GUIDs
            // apart.
            if (now < generator.last_time) ++generator.clock_sequence; // the clock was set back
            generator.last_time = now;
            generator.same_time = 0;
            return now;
        }
        // last_time stays at the plain clock value, so the next call in the same millisecond still
        // compares equal: after T come T + 1, T + 2 and so on up to T + 9999.
        if (generator.same_time < most_per_time) return now + ++generator.same_time;
        // The millisecond is used up. The lock stays held while sleeping, so other callers wait as
        // well.
        kernel::thread_sleep(20);
    }
}

void follow_mac_address() {
    const auto &mac = eeprom_cal.eth0_mac;
    // Compares with the address and not the node, so a random node is kept until the address
    // itself changes.
    if (generator.started && generator.mac == mac) return;
    generator.started = true;
    generator.mac = generator.node = mac;
    generator.clock_sequence = random_value<std::uint16_t>();
    const auto is = [&](std::uint8_t value) {
        return std::all_of(mac.begin(), mac.end(),
                           [=](std::uint8_t each) { return each == value; });
    };
    // All zeros or all ones is no address of a real unit, so a random node takes its place.
    if (!is(0) && !is(0xff)) return;
    generator.node = random_value<std::array<std::uint8_t, 6>>();
    generator.node[0] |= 0x80;
}

} // namespace

guid_record uuid_generate() {
    const os_mutex_guard hold(generator.lock);
    follow_mac_address();
    // Time 0x00123456789ABCDE splits into 789ABCDE, 3456 and 1012, where the leading 1 is the
    // version. Of the clock sequence 14 bits are used, below the two variant bits: 0x7512 gives B5
    // and 12.
    const std::uint64_t time = next_time();
    return {static_cast<std::uint32_t>(time),
            static_cast<std::uint16_t>(time >> 32),
            static_cast<std::uint16_t>(0x1000 | (time >> 48 & 0xff)),
            static_cast<std::uint8_t>(0x80 | (generator.clock_sequence >> 8 & 0x3f)),
            static_cast<std::uint8_t>(generator.clock_sequence),
            generator.node};
}

// ---------------------------------------------------------------- status codes

int disk_status_to_errno(int status) {
    // Several codes share one error number, so the way back is not possible. Whatever isn't
    // listed, positive values included, becomes -OS_EIO; a count of bytes must not be passed here.
    switch (status) {
    case 0: return 0;
    case -27: return -OS_ENOSPC;
    case -25: return -OS_ENOMEM;
    case -24:
    case -9: return -OS_EACCES; // the device was removed
    case -23:
    case -21:
    case -11:
    case -2: return -OS_EAGAIN;
    case -20: return -OS_ENOTREADY;
    case -17: return -OS_EBADFORMAT;
    case -15:
    case -14:
    case -12: return -OS_ENOMEDIUM;
    case -13: return -OS_EMEDIACHANGED;
    case -8: return -OS_EDEVNOSUPP;
    case -6: return -OS_EINVAL;
    case -1: return -OS_ENXIO;
    default: return -OS_EIO;
    }
}
