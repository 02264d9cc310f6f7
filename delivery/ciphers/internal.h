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
