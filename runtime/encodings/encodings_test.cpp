#include "runtime/encodings/encodings.h"

#include <gtest/gtest.h>

namespace {

TEST(Encodings, UrlsGiveBackWhatWentIn) {
    EXPECT_EQ(http_url_decode("a%2Fb+c%u00e4%zz%4%"), "a/b c\xc3\xa4%zz%4%");
    const std::string all = "50% of a+b, c\\d & \"e\" <f>\r\n#\x7f";
    EXPECT_EQ(http_url_decode(http_url_encode(all)), all);
    EXPECT_EQ(http_url_encode("a b+c,d\\e%"), "a+b%2Bc%2Cd%5Ce%25");
}

TEST(Encodings, Base64OfEveryLength) {
    for (const char *text : {"", "a", "ab", "abc", "abcd"})
        EXPECT_EQ(web_base64_decode(web_base64_encode(text)), text);
    EXPECT_EQ(web_base64_encode("abcd"), "YWJjZA==");
    EXPECT_EQ(web_base64_decode("YW\r\nJj%0DZA=="), "abcd");
}

} // namespace
