/*
 * Checks sock_write over real TCP pairs and over TLS bindings that end in memory. The TCP tests
 * hold its patience against a peer that reads, one that doesn't, one that has gone and one that is
 * slow. The TLS tests use numbers from 1000 on merely as keys, with sessions that make no
 * handshake.
 */
#include "net/sockets/sockets.h"

#include "runtime/interrupts/interrupts.h"
#include "tests/support/tcp_pair.h"

#include <array>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>
#include <openssl/bio.h>
#include <openssl/ssl.h>

namespace {

using session_owner = std::unique_ptr<SSL, void (*)(SSL *)>;
session_owner make_session() {
    // SSL_new takes its own hold on the context, so freeing ours on return leaves the session
    // whole.
    const std::unique_ptr<SSL_CTX, void (*)(SSL_CTX *)> context(SSL_CTX_new(TLS_method()),
                                                                SSL_CTX_free);
    return {SSL_new(context.get()), SSL_free};
}

TEST(Sockets, BlocksArriveWholeAndInOrder) {
    const tcp_pair peers;
    std::vector<std::string> texts;
    std::string all;
    for (int i = 0; i < 40; ++i) {
        // Lengths run from 0 to 6, so every seventh block is empty, the first included. Forty
        // blocks need at least three system calls of 16.
        texts.emplace_back(static_cast<std::size_t>(i % 7), static_cast<char>('a' + i % 26));
        all += texts.back();
    }
    // Made only once the vector has stopped growing: the blocks point into the strings, and short
    // ones keep their letters inside themselves and would move.
    const std::vector<sock_block> blocks(texts.begin(), texts.end());
    EXPECT_EQ(sock_write(peers.server, blocks, 1000), 0);
    EXPECT_EQ(peers.heard(), all);
}

TEST(Sockets, WhoStopsReadingOrGoesIsGivenUp) {
    tcp_pair peers;
    const std::string much(64 << 20, 'x');
    const sock_block block = much;
    EXPECT_EQ(sock_write(peers.server, {&block, 1}, 20), -1);
    EXPECT_EQ(OS_SOCK_IS_CONNECTED(peers.server), 1);
    peers.close_client();
    EXPECT_EQ(OS_SOCK_IS_CONNECTED(peers.server), 0);
    EXPECT_EQ(sock_write(peers.server, {&block, 1}, 10'000), -1);
}

// As on a telephone line: it is long until there is room for more.
TEST(Sockets, WhoTakesALittleAtATimeIsKept) {
    const tcp_pair peers;
    const int much = 200'000;
    const int little = 10'000;
    setsockopt(peers.server, SOL_SOCKET, SO_SNDBUF, &much, sizeof much);
    setsockopt(peers.client, SOL_SOCKET, SO_RCVBUF, &little, sizeof little);
    const std::string text(70'000, 'x');
    // A round in which something was taken sets the count back and then counts as the first, so
    // two more rounds without a byte end the loop.
    for (int refused = 0; refused < 3; ++refused) {
        while (send(peers.server, text.data(), text.size(), MSG_DONTWAIT) > 0) refused = 0;
        usleep(20'000); // some of it passes on
    }
    // Declared after the pair, so it is stopped and joined before the sockets go.
    const std::jthread reader([&peers](const std::stop_token &ends) {
        for (std::array<char, little> taken; !ends.stop_requested(); usleep(30'000))
            recv(peers.client, taken.data(), taken.size(), MSG_DONTWAIT);
    });
    const sock_block next = text;
    // Room may take longer than 400 ms to appear, but the queue shrinks meanwhile, and that starts
    // the patience anew.
    EXPECT_EQ(sock_write(peers.server, {&next, 1}, 400), 0);
}

TEST(Sockets, WhatIsWrittenOverTlsLeavesAtOnce) {
    const std::unique_ptr<BIO, void (*)(BIO *)> chain(BIO_new(BIO_f_buffer()), BIO_free_all);
    BIO *const sent = BIO_new(BIO_s_mem());
    BIO_push(chain.get(), sent);
    const session_owner session = make_session();
    const sock_ssl_binding binding(1000, session.get(), chain.get());
    const sock_block blocks[] = {std::string_view("pic"), std::string_view("ture")};
    EXPECT_EQ(sock_write(1000, blocks, 1000), 0);
    // These are 3 and 4 letters; without the flush at the end of write_tls they would still be in
    // the buffer.
    EXPECT_EQ(BIO_pending(sent), 7);
}

// Without a place for its session a connection would go on in the clear.
TEST(Sockets, TheLastSessionThatFitsIsNumber128) {
    const session_owner session = make_session();
    const std::unique_ptr<BIO, int (*)(BIO *)> chain(BIO_new(BIO_s_mem()), BIO_free);
    const auto bind = [&](int socket) {
        return std::make_unique<sock_ssl_binding>(socket, session.get(), chain.get());
    };
    std::vector<std::unique_ptr<sock_ssl_binding>> bindings;
    for (int socket = 1000; socket < 1128; ++socket) {
        bindings.push_back(bind(socket));
        ASSERT_TRUE(*bindings.back());
    }
    EXPECT_FALSE(*bind(1128));
    EXPECT_FALSE(sock_is_ssl(1128));
    // The destructor gives the place of 1000 back, which 1128 can then take.
    bindings.erase(bindings.begin());
    EXPECT_FALSE(sock_is_ssl(1000));
    EXPECT_TRUE(*bind(1128));
    EXPECT_TRUE(sock_is_ssl(1127));
}

} // namespace
