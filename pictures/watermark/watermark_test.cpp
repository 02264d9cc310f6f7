/*
 * Compares file hashes with plain MD5 digests of the bytes that should count, on a file system in
 * memory, and then goes through the failures.
 */
#include "pictures/watermark/watermark.h"

#include "fs/testing/memfs.h"

#include <gtest/gtest.h>

#include <string>

#include <openssl/evp.h>

namespace {

watermark md5(const std::string &text) {
    watermark digest;
    EVP_Digest(text.data(), text.size(), digest.data(), nullptr, EVP_md5(), nullptr);
    return digest;
}

TEST(Watermark, SamplesEachBlockFromItsBeginning) {
    ASSERT_EQ(memfs::mount("/hdd0"), 0);
    // One byte more than a block, so the last one is the first of a second block.
    std::string text(32769, 'x');
    // Byte 0 holds 0, byte 256 holds 1, and so on up to byte 32768, while the x's between them
    // must not count.
    for (std::size_t i = 0; i < text.size(); i += 256) text[i] = static_cast<char>(i >> 8);
    std::string sampled;
    for (int i = 0; i < 128; ++i) sampled += static_cast<char>(i);
    sampled += text.back();
    const struct {
        std::string contents;
        int step;
        std::string counted;
    } cases[] = {{"", 256, ""}, {text, 1, text}, {text, 256, sampled}};
    for (const auto &each : cases) {
        const int file = posix::open("/hdd0/x", posix::RDWR | posix::CREAT | posix::TRUNC);
        posix::write(file, each.contents.data(), each.contents.size());
        posix::close(file);
        watermark digest{};
        EXPECT_EQ(watermark_hash_file("/hdd0/x", each.step, &digest), 0);
        EXPECT_EQ(digest, md5(each.counted)) << each.contents.size() << ' ' << each.step;
    }
    watermark digest;
    EXPECT_EQ(watermark_hash_file("/hdd0/none", 1, &digest), -1);
    // The file is still there from the last case, so only the step can be at fault.
    EXPECT_EQ(watermark_hash_file("/hdd0/x", 0, &digest), -1);
    EXPECT_EQ(watermark_hash_file("/hdd0", 1, &digest), -1) << "a folder can't be read";
    fs_umount("/hdd0");
}

} // namespace
