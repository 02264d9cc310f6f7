#include "net/mdns/message.h"

#include "runtime/bytes/bytes.h"

#include <arpa/nameser.h>
#include <gtest/gtest.h>
#include <resolv.h>

namespace {

const mdns::identity unit{"k123", "Gate K123", 8080, {10, 1, 0, 50}};

std::vector<std::uint8_t> question(const char *name, int type) {
    std::vector<std::uint8_t> bytes(512);
    const int length = res_mkquery(ns_o_query, name, ns_c_in, type, nullptr, 0, nullptr,
                                   bytes.data(), static_cast<int>(bytes.size()));
    bytes.resize(static_cast<std::size_t>(length));
    return bytes;
}

// Each record as "name type data", as another implementation reads it.
std::vector<std::string> records(const std::vector<std::uint8_t> &answer) {
    std::vector<std::string> found;
    ns_msg message;
    if (ns_initparse(answer.data(), static_cast<int>(answer.size()), &message) != 0) return found;
    for (int i = 0; i < ns_msg_count(message, ns_s_an); ++i) {
        ns_rr record;
        if (ns_parserr(&message, ns_s_an, i, &record) != 0) return {"broken"};
        const unsigned char *const data = ns_rr_rdata(record);
        char name[256] = "";
        if (ns_rr_type(record) == ns_t_ptr)
            dn_expand(answer.data(), answer.data() + answer.size(), data, name, sizeof name);
        if (ns_rr_type(record) == ns_t_srv)
            std::snprintf(name, sizeof name, "%d", bytes::load_be16(data + 4));
        if (ns_rr_type(record) == ns_t_a) std::snprintf(name, sizeof name, "%d", data[3]);
        found.push_back(std::string(ns_rr_name(record)) + " " + std::to_string(ns_rr_type(record)) +
                        " " + name);
    }
    return found;
}

TEST(Mdns, AnswersForItsNameAndItsPagesOnly) {
    using list = std::vector<std::string>;
    EXPECT_EQ(records(mdns::answer(question("K123.local", ns_t_a), unit, false)),
              list{"k123.local 1 50"});
    EXPECT_EQ(records(mdns::answer(question("_http._tcp.local", ns_t_ptr), unit, false)),
              (list{R"(_http._tcp.local 12 Gate\032K123._http._tcp.local)",
                    R"(Gate\032K123._http._tcp.local 33 8080)",
                    R"(Gate\032K123._http._tcp.local 16 )", "k123.local 1 50"}));
    EXPECT_TRUE(mdns::answer(question("k124.local", ns_t_a), unit, false).empty());
    EXPECT_TRUE(mdns::answer(question("k123.local", ns_t_aaaa), unit, false).empty());
    EXPECT_TRUE(mdns::answer(mdns::announcement(unit), unit, false).empty()) << "no question";
}

TEST(Mdns, AnOrdinaryResolverFindsItsQuestionInTheAnswer) {
    const auto asked = question("k123.local", ns_t_a);
    const auto answer = mdns::answer(asked, unit, true);
    ASSERT_GT(answer.size(), asked.size());
    EXPECT_TRUE(std::equal(asked.begin() + 12, asked.end(), answer.begin() + 12));
    EXPECT_EQ(asked[0], answer[0]);
    EXPECT_EQ(records(answer), std::vector<std::string>{"k123.local 1 50"});
}

TEST(Mdns, BrokenQuestionsAreNone) {
    auto asked = question("k123.local", ns_t_a);
    for (std::size_t size = 0; size < asked.size(); ++size)
        EXPECT_TRUE(mdns::answer(std::span(asked).first(size), unit, false).empty()) << size;
    asked[12] = 0xc0; // a name that begins with itself
    asked[13] = 12;
    EXPECT_TRUE(mdns::answer(asked, unit, false).empty());
}

} // namespace
