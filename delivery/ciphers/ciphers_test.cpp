/*
 * Checks that enciphered pictures can be read back with the key and that the settings pick the
 * cipher. The first test compares sent pictures with what OpenSSL itself makes of them, the second
 * follows how settings and the KEY command lead to a cipher, the third takes a stored picture
 * there and back. Settings and keys live as long as the process, so what one test sets is still
 * set in the next.
 */
#include "delivery/ciphers/ciphers.h"

#include "runtime/commands/commands.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/converse.h"

#include <gtest/gtest.h>

#include <cstring>

#include <openssl/evp.h>
#include <openssl/objects.h>
#include <openssl/provider.h>

namespace {

constexpr std::string_view comment = "Name: Gate\r\n";
constexpr std::string_view data = "the picture's data";

std::span<const std::uint8_t> bytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t *>(text.data()), text.size()};
}

// The cut after 5 of the 18 bytes falls inside an 8-byte cipher block, so the cipher has to carry
// its state from one piece to the next.
std::string copy(const pic_struct &picture, const picture_cipher &cipher) {
    const std::span<const std::uint8_t> pieces[] = {bytes(data.substr(0, 5)),
                                                    bytes(data.substr(5))};
    return copy_image_data(picture, bytes(comment), pieces, cipher);
}

// Works without the code under test: an OpenSSL context of its own, the key that "KEY 11 22"
// leaves (two bytes, then 22 zeros) and a starting value written out by hand. That value fits only
// pictures with time 9 and 0x102 milliseconds past the second; just the camera is taken from the
// picture.
std::string decipher(const char *algorithm, std::string_view text, const pic_struct &picture) {
    static OSSL_LIB_CTX *const library = [] {
        OSSL_LIB_CTX *const context = OSSL_LIB_CTX_new();
        OSSL_PROVIDER_load(context, "legacy");
        OSSL_PROVIDER_load(context, "default");
        return context;
    }();
    const std::array<std::uint8_t, 24> key{0x11, 0x22};
    const std::uint8_t first[8] = {0, 0, 0, 9, static_cast<std::uint8_t>(picture.camera), 0, 1, 2};
    EVP_CIPHER *const cipher = EVP_CIPHER_fetch(library, algorithm, nullptr);
    EVP_CIPHER_CTX *const context = EVP_CIPHER_CTX_new();
    EVP_DecryptInit_ex2(context, cipher, key.data(), first, nullptr);
    std::string plain(text.size() + 16, '\0');
    auto *const output = reinterpret_cast<std::uint8_t *>(plain.data());
    int length = 0;
    int rest = 0;
    EVP_DecryptUpdate(context, output, &length, bytes(text).data(), static_cast<int>(text.size()));
    const int done = EVP_DecryptFinal_ex(context, output + length, &rest);
    EVP_CIPHER_CTX_free(context);
    EVP_CIPHER_free(cipher);
    plain.resize(static_cast<std::size_t>(length + rest));
    return done == 1 ? plain : "not padded as agreed";
}

class Ciphers : public testing::Test {
  protected:
    static void SetUpTestSuite() { rep_cipher_vars_init(); }
    static std::string type(const char *line, const char *keys) {
        return converse(keys, [line] { tn_cmd_run_line(line); });
    }
};

TEST_F(Ciphers, EveryCipherGivesThePictureBackToWhoHasTheKey) {
    type("KEY 11 22", "y\r");
    pic_struct picture;
    picture.camera = 3;
    picture.time = 9;
    // This is 5258: the starting value keeps 5258 % 1000 = 258 = 0x102, the bytes 1 and 2 in
    // decipher().
    picture.milliseconds = 5000 + 0x102;
    picture.flags = 0x25;
    for (const cipher_entry &each : cipher_table()) {
        SCOPED_TRACE(each.name);
        // Where name and algorithm differ, as for ON or DES-EDE, OpenSSL need not know the name,
        // so the code is compared for the others only.
        const bool is_alias = std::strcmp(each.name, each.algorithm) != 0;
        EXPECT_TRUE(is_alias || OBJ_sn2nid(each.name) == each.code);
        const std::string copied = copy(picture, *rep_cipher_select(each));
        ASSERT_GT(copied.size(), pic_header_size + comment.size());
        const pic_struct header = pic_header_load(bytes(copied).first<pic_header_size>());
        EXPECT_EQ(header.flags, 0x25U | static_cast<unsigned>(each.code) << 24);
        const std::string_view sent = std::string_view(copied).substr(pic_header_size);
        EXPECT_TRUE(sent.starts_with(comment));
        EXPECT_EQ(header.size, static_cast<int>(sent.size() - comment.size()));
        EXPECT_EQ(sent.find(data), sent.npos);
        EXPECT_EQ(decipher(each.algorithm, sent.substr(comment.size()), picture), data);
    }
    // A code among the flags marks the data as enciphered already, so it must come out as it went
    // in, although another cipher is asked for.
    picture.flags |= 93 << 24;
    EXPECT_TRUE(copy(picture, *rep_cipher_select(cipher_table()[0])).ends_with(data));
}

TEST_F(Ciphers, TheSettingsChoose) {
    EXPECT_EQ(cipher_for_sending(), nullptr);
    set_sysvar("enc_cipher", "31");
    const cipher_ref first = cipher_for_sending();
    EXPECT_EQ(cipher_for_sending(), first) << "whose pictures all viewers share";
    type("KEY 1 2 3 4 5 6 7 8", "n\r");
    // A declined question leaves the key alone, and with it the very same cipher object.
    EXPECT_EQ(cipher_for_sending(), first);
    EXPECT_NE(type("KEY 1 2 3 4 5 6 7 8", "y\r").find("a 64 bit key?"), std::string::npos);
    EXPECT_NE(cipher_for_sending(), first);
    EXPECT_NE(type("KEY 1 zz", "y\r").find("Usage"), std::string::npos);

    set_sysvar("enc_cipher", "4711");
    const std::string copied = copy({}, *cipher_for_sending());
    EXPECT_EQ(pic_header_load(bytes(copied).first<pic_header_size>()).flags >> 24, 93U);
    char text[64];
    find_sysvar_value("enc_key", text, sizeof text, true);
    EXPECT_STREQ(text, "********");
}

TEST_F(Ciphers, RecordingsAreReadWithTheirKeyOnly) {
    pic_struct header;
    header.camera = 2;
    header.comment_length = static_cast<std::int32_t>(comment.size());
    header.size = static_cast<std::int32_t>(data.size());
    header.flags = PIC_HAS_MASKS | 0x20;
    std::string stored(pic_header_size, '\0');
    pic_header_store(std::span<std::uint8_t, pic_header_size>(
                         reinterpret_cast<std::uint8_t *>(stored.data()), pic_header_size),
                     header);
    stored += std::string(comment) + std::string(data);
    // Zeros fill the gap up to the masks, as convert() leaves them; otherwise the comparison after
    // deciphering would fail.
    stored.resize(pic_header_size + comment.size() + pic_mask_offset(data.size()));
    stored += "masks";

    std::string enciphered;
    EXPECT_FALSE(record_encrypt(bytes(stored), &enciphered)) << "no cipher is set";
    type("REC_KEY 5 6 7", "y\r");
    for (const char *code : {"92", "93", "31"}) { // the first one of the table, too
        set_sysvar("rec_cipher", code);
        ASSERT_TRUE(record_encrypt(bytes(stored), &enciphered));
        EXPECT_EQ(enciphered.find(data), enciphered.npos);
        // DES-CBC (31) pads the 18 bytes to 24, so the masks have to follow longer data.
        EXPECT_TRUE(enciphered.ends_with("masks"));
        EXPECT_TRUE(record_is_encrypted(pic_header_load(bytes(enciphered).first<168>())));
        EXPECT_EQ(record_decrypt(bytes(enciphered)), stored);
    }
    set_sysvar("rec_cipher", "0");
    // The picture itself names its cipher; of the settings only the key matters for reading.
    EXPECT_EQ(record_decrypt(bytes(enciphered)), stored) << "from when there was a cipher";
    EXPECT_EQ(record_decrypt(bytes(stored)), stored);
    type("REC_KEY 5 6 8", "y\r");
    EXPECT_NE(record_decrypt(bytes(enciphered)), stored);
}

} // namespace
