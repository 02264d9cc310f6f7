// Inside delivery/ciphers: a chosen cipher with its key, and what it does with pictures.
#pragma once

#include "delivery/ciphers/ciphers.h"

struct picture_cipher {
    const cipher_entry &entry;
    cipher_key key;
    std::uint32_t serial;

    picture_cipher(const cipher_entry &chosen, const cipher_key &with, std::uint32_t number)
        : entry(chosen), key(with), serial(number) {}
    ~picture_cipher();
    picture_cipher(const picture_cipher &) = delete;
    picture_cipher &operator=(const picture_cipher &) = delete;
};

cipher_ref make_cipher(const cipher_entry &entry, const cipher_key &key);

using picture_pieces = std::span<const std::span<const std::uint8_t>>;
enum class cipher_direction : int { decipher = 0, encipher = 1 };

// Behind what `output` holds; false when it fails.
bool append_ciphered(std::string &output, const pic_struct &picture, picture_pieces data,
                     const picture_cipher &with, cipher_direction direction);

// With the key for recording.
cipher_ref recording_cipher(const cipher_entry &entry);
