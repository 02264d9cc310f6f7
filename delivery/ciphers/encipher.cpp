/*
 * Enciphers and deciphers picture data with OpenSSL. make_cipher() binds a table entry to a key;
 * copy_image_data() builds a whole picture for sending around append_ciphered(), which recordings
 * use in both directions. Each picture is ciphered on its own, from a starting value made of its
 * header, so one can be read without those before it.
 */
#include "delivery/ciphers/internal.h"

#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/release/release.h"

#include <atomic>

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/provider.h>

namespace {

// Most of these ciphers are too old for TLS, which must not get to see them.
OSSL_LIB_CTX *library() {
    static OSSL_LIB_CTX *const own = [] {
        OSSL_LIB_CTX *const context = OSSL_LIB_CTX_new();
        // Once a provider is loaded by hand, OpenSSL no longer adds the default one by itself, so
        // both are named. If one is missing, fetching its ciphers fails and append_ciphered()
        // returns false.
        if (OSSL_PROVIDER_load(context, "legacy") == nullptr ||
            OSSL_PROVIDER_load(context, "default") == nullptr)
            log_printf(LOG_ERROR, "REP_SERV: this machine has no ciphers for video\n");
        return context;
    }();
    return own;
}

// Names the picture: no two of them begin alike under the same key.
std::array<std::uint8_t, 8> starting_value(const pic_struct &picture) {
    std::array<std::uint8_t, 8> value;
    bytes::store_be32(value.data(), picture.time);
    // The remainder is below 1000 and fills only the last two bytes, which leaves value[4] free
    // for the camera: time 9, camera 3 and 5258 ms give 0 0 0 9 3 0 1 2.
    bytes::store_be32(&value[4], picture.milliseconds % 1000);
    value[4] = static_cast<std::uint8_t>(picture.camera);
    return value;
}

std::uint8_t *address(std::string &text, std::size_t at) {
    return reinterpret_cast<std::uint8_t *>(text.data()) + at;
}

} // namespace

bool append_ciphered(std::string &output, const pic_struct &picture, picture_pieces data,
                     const picture_cipher &with, cipher_direction direction) {
    const std::unique_ptr<EVP_CIPHER, released_by<EVP_CIPHER_free>> cipher(
        EVP_CIPHER_fetch(library(), with.entry.algorithm, nullptr));
    const std::unique_ptr<EVP_CIPHER_CTX, released_by<EVP_CIPHER_CTX_free>> context(
        EVP_CIPHER_CTX_new());
    const auto value = starting_value(picture);
    if (cipher == nullptr || context == nullptr ||
        EVP_CipherInit_ex2(context.get(), cipher.get(), with.key.data(), value.data(),
                           static_cast<int>(direction), nullptr) != 1)
        return false;
    std::size_t end = output.size();
    int length = 0;
    for (const auto &piece : data) {
        // An update can write more than it reads, from bytes held back earlier, but less than a
        // block more. The resize may move the text, so the address is taken anew each time.
        output.resize(end + piece.size() + EVP_MAX_BLOCK_LENGTH);
        if (EVP_CipherUpdate(context.get(), address(output, end), &length, piece.data(),
                             static_cast<int>(piece.size())) != 1)
            return false;
        end += static_cast<std::size_t>(length);
    }
    // The final step adds the padding of ECB and CBC, 18 bytes becoming 24, or checks and removes
    // it; the last resize cuts off the room not used.
    output.resize(end + EVP_MAX_BLOCK_LENGTH);
    if (EVP_CipherFinal_ex(context.get(), address(output, end), &length) != 1) return false;
    output.resize(end + static_cast<std::size_t>(length));
    return true;
}

picture_cipher::~picture_cipher() {
    // A plain fill just before the end of the object's life could be optimised away.
    OPENSSL_cleanse(key.data(), key.size());
}

cipher_ref make_cipher(const cipher_entry &entry, const cipher_key &key) {
    static std::atomic<std::uint32_t> last{0};
    log_printf(LOG_DEBUG, "REP_SERV: selected %s cipher\n", entry.name);
    return std::make_shared<const picture_cipher>(entry, key, ++last);
}

std::uint32_t cipher_serial(const picture_cipher &cipher) {
    return cipher.serial;
}

std::string copy_image_data(const pic_struct &picture, std::span<const std::uint8_t> comment,
                            std::span<const std::span<const std::uint8_t>> data,
                            const picture_cipher &cipher) {
    std::string output(pic_header_size, '\0');
    output.append(bytes::as_text(comment));
    pic_struct header = picture;
    if ((picture.flags & PIC_CIPHER) != 0) {
        for (const auto &piece : data) output.append(bytes::as_text(piece));
    } else {
        const std::size_t begin = output.size();
        if (!append_ciphered(output, picture, data, cipher, cipher_direction::encipher)) {
            log_printf(LOG_ERROR, "REP_SERV: a picture of camera %d can't be enciphered\n",
                       picture.camera);
            return {};
        }
        header.size = static_cast<std::int32_t>(output.size() - begin);
        // The top byte is still zero here, so or-ing sets the code: 93 gives 0x5D000000. The cast
        // comes first because 166 << 24 doesn't fit an int.
        header.flags |= static_cast<std::uint32_t>(cipher.entry.code) << 24;
    }
    pic_header_store(std::span<std::uint8_t, pic_header_size>(address(output, 0), pic_header_size),
                     header);
    return output;
}
