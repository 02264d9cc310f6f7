// Inside net/sockets: which sockets speak TLS, and their sessions.
#pragma once

#include <cstddef>
#include <optional>

struct ssl_st;
struct bio_st;

namespace tls {

// Borrowed from whoever bound it.
struct session {
    ssl_st *ssl = nullptr;
    bio_st *chain = nullptr;

    // A count, or what OpenSSL returned: 0 and less is an end, an error or a wish to be called
    // again.
    int read(void *buffer, std::size_t length) const;
    int write(const void *data, std::size_t length) const;
    int flush() const;
    bool wants_retry() const;
    short wanted_events() const; // for poll
};

std::optional<session> find(int socket);

} // namespace tls
