#include "web/hmac/hmac.h"

#include "board/auxflash/auxflash.h"
#include "fs/testing/memfs.h"
#include "runtime/timers/timers.h"
#include "tests/support/home.h"
#include "tests/support/tcp_pair.h"
#include "web/http/internal.h"

#include <gtest/gtest.h>

namespace {

std::span<const std::uint8_t> bytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t *>(text.data()), text.size()};
}

// The first answer line to a request for the key.
std::string set_key(const std::string &key) {
    const tcp_pair peers;
    const cgi_entry &entry = *cgi_find("hmac_set.cgi");
    entry.function({peers.server, {}, "", entry.arguments, {key, ""}});
    return peers.heard().substr(9, 3);
}

TEST(Hmac, SignsAsOthersDo) { // RFC 4231, case 2
    std::array<std::uint8_t, 4> mac{};
    hmac_sha512(bytes("Jefe"), bytes("what do ya want for nothing?"), mac);
    EXPECT_EQ(mac, (std::array<std::uint8_t, 4>{0x16, 0x4b, 0x7a, 0x7b}));
}

TEST(Hmac, KeysAreKeptAndGivenOut) {
    const test_home home("[flash]\naux = 4K\n");
    memfs::mount("/appdrive");
    std::string file(256 * 64, '\0');
    file[3 * 64] = 'x';
    memfs::the_volume().nodes["/etc/r.dat"] =
        std::make_shared<memfs::node>(memfs::node{file, false, 0});
    hkm_init();

    EXPECT_EQ(hkm_get_sender_key(), hmac_key());
    EXPECT_EQ(set_key("0aFx7"), "200");
    EXPECT_EQ(hkm_get_sender_key(), (hmac_key{0x0a, 0xf0, 0x70}));
    EXPECT_EQ(set_key(std::string(130, '1')), "400");
    EXPECT_EQ(hkm_get_sender_key(), (hmac_key{0x0a, 0xf0, 0x70}));
    EXPECT_EQ(aux_read(), hkm_get_sender_key());
    EXPECT_EQ(set_key(std::string(128, '1')), "200");
    EXPECT_EQ(hkm_get_sender_key(), hmac_key(64, 0x11));
    EXPECT_EQ(set_key(""), "200");
    EXPECT_EQ(hkm_get_sender_key(), hmac_key());

    EXPECT_FALSE(hkm_get_receiver_key(3));
    hkm_receivers_ready(true);
    timer_set_wall_seconds(1000);
    hkm_hold_back(3, 1001);
    EXPECT_FALSE(hkm_get_receiver_key(3));
    timer_set_wall_seconds(1001);
    EXPECT_EQ(hkm_get_receiver_key(3)->size(), 64U);
    EXPECT_FALSE(hkm_get_receiver_key(4));
    EXPECT_FALSE(hkm_get_receiver_key(256));
}

} // namespace
