/*
 * Hashes a sample of a file's bytes with MD5. The file is read in full blocks, each block is
 * thinned out to every `step`th byte, and the digest takes these samples in file order. Opening,
 * reading and a bad step can fail with -1, in which case the caller's digest stays untouched.
 */
#include "pictures/watermark/watermark.h"

#include "fs/posix/descriptor.h"
#include "runtime/logger/logger.h"
#include "runtime/release/release.h"
#include "runtime/timers/timers.h"

#include <memory>
#include <string>
#include <vector>

#include <openssl/evp.h>

namespace {

// Part of the result: sampling starts afresh in each block, so another size gives other digests
// wherever `step` doesn't divide both sizes.
constexpr std::size_t block_size = 32768;

// The next block, shorter only at the end of the file. Below 0 for an error.
int read_block(int fd, std::vector<std::uint8_t> &block) {
    std::size_t filled = 0;
    // A read may return less than asked for. Without filling up, the next block would begin early
    // and other bytes would be sampled.
    while (filled < block.size()) {
        const int count = posix::read(fd, block.data() + filled, block.size() - filled);
        if (count < 0) return count;
        if (count == 0) break;
        filled += static_cast<std::size_t>(count);
    }
    return static_cast<int>(filled);
}

std::string hex(const watermark &digest) {
    constexpr char digits[] = "0123456789ABCDEF";
    std::string text;
    for (const std::uint8_t byte : digest) {
        text += digits[byte >> 4];
        text += digits[byte & 15];
    }
    return text;
}

} // namespace

int watermark_hash_file(const char *path, int step, watermark *digest) {
    // A step of 0 would never get past the first byte.
    if (step < 1) return -1;
    const posix::descriptor file(path, posix::RDONLY);
    if (!file) {
        log_printf(LOG_DEBUG, "WATERMARK: failed to open file = %s\n", path);
        return -1;
    }
    log_printf(LOG_DEBUG, "WATERMARK: Starting hashing %s \n", path);
    const std::uint32_t begin = timer_get_ticks();
    const std::unique_ptr<EVP_MD_CTX, released_by<EVP_MD_CTX_free>> context(EVP_MD_CTX_new());
    EVP_DigestInit_ex(context.get(), EVP_md5(), nullptr);
    std::vector<std::uint8_t> block(block_size);
    std::vector<std::uint8_t> sample;
    int size = 0;
    while ((size = read_block(file.fd(), block)) > 0) {
        sample.clear();
        // With step 5 the last sample of a full block is byte 32765, and the next is the file's
        // byte 32768, not 32770.
        for (std::size_t at = 0; at < static_cast<std::size_t>(size);
             at += static_cast<std::size_t>(step))
            sample.push_back(block[at]);
        EVP_DigestUpdate(context.get(), sample.data(), sample.size());
    }
    if (size < 0) return -1;
    EVP_DigestFinal_ex(context.get(), digest->data(), nullptr);
    log_printf(LOG_DEBUG, "WATERMARK: file = %s, watermark = %s\n", path, hex(*digest).c_str());
    log_printf(LOG_DEBUG, "WATERMARK: coding time = %u ms with stepsize = %d\n",
               timer_ticks_since(begin), step);
    return 0;
}
