// The keys with which the unit signs the video that it sends, and checks what it receives: one of
// its own, set over the web, and 256 of others. Any thread may call; callers get copies.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

using hmac_key = std::vector<std::uint8_t>;

// The first bytes of HMAC-SHA-512, up to 64.
void hmac_sha512(std::span<const std::uint8_t> key, std::span<const std::uint8_t> data,
                 std::span<std::uint8_t> mac);

// Reads the keys and adds "hmac_set.cgi".
void hkm_init();

// Empty when there is none.
hmac_key hkm_get_sender_key();
// `slot` is 0 to 255.
std::optional<hmac_key> hkm_get_receiver_key(int slot);

// The receivers' keys are given out from the moment on when somebody calls them ready; a single one
// may be held back until a time, in seconds since 1970.
void hkm_receivers_ready(bool ready);
void hkm_hold_back(int slot, std::uint32_t until);
