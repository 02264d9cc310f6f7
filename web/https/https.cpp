#include "web/https/https.h"

#include "fs/tree/tree.h"
#include "net/netboot/netboot.h"
#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/timers/timers.h"
#include "web/https/certificate.h"
#include "web/https/openssl.h"
#include "web/server/server.h"

#include <array>
#include <string>

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>

namespace {

// What new connections begin with.
struct identity {
    std::string text; // certificate and key
    context_owner context;
};
os_guarded<identity> &served() {
    static os_guarded<identity> only("HTTPS");
    return only;
}

constexpr int patience_ms = 10'000;

const char *last_error() {
    thread_local std::array<char, 256> text;
    ERR_error_string_n(ERR_get_error(), text.data(), text.size());
    return text.data();
}

bio_owner reader_of(const std::string &text) {
    return bio_owner(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
}

// ---------------------------------------------------------------- the certificate

// Before that the clock has lost its time, and no certificate of today would hold.
constexpr std::uint32_t year_2020 = 1'577'836'800;

bool is_due(const std::string &text) {
    const std::uint32_t now = timer_wall_seconds();
    return now >= year_2020 && certificate_is_due(text, now);
}

// The stored one, unless it ends soon. `present` is served until now.
std::string find_certificate(const std::string &present) {
    const std::string path = netboot_identity_path("server.pem");
    const auto stored = fs_read_text(path.c_str());
    const std::string before = stored ? *stored : present;
    if (!before.empty() && !is_due(before)) return before;
    log_printf(LOG_DEBUG, "HTTPS: making a certificate for this unit\n");
    std::string text = make_certificate(before);
    // One that can't be read at this moment stays: people may have installed it.
    if (text.empty() || (!stored && !fs_is_missing(path.c_str()))) return text;
    if (fs_store_text(path, text) != 0)
        log_printf(LOG_ERROR, "HTTPS: %s can't be stored, the next start makes another one\n",
                   path.c_str());
    return text;
}

bool use_certificate(SSL_CTX *made, const std::string &text) {
    const key_owner key(
        PEM_read_bio_PrivateKey(reader_of(text).get(), nullptr, nullptr, no_pass_phrase));
    const bio_owner reader = reader_of(text);
    const certificate_owner own(PEM_read_bio_X509(reader.get(), nullptr, nullptr, nullptr));
    if (key == nullptr || own == nullptr || SSL_CTX_use_certificate(made, own.get()) != 1 ||
        SSL_CTX_use_PrivateKey(made, key.get()) != 1)
        return false;
    while (X509 *issuer = PEM_read_bio_X509(reader.get(), nullptr, nullptr, nullptr))
        SSL_CTX_add0_chain_cert(made, issuer);
    ERR_clear_error(); // the end of the file
    return true;
}

// Groups that OpenSSL finds too weak are left out: clients have better ways today.
void use_dh_group(SSL_CTX *made) {
    SSL_CTX_set_dh_auto(made, 1);
    const auto text = fs_read_text(netboot_identity_path("dh1024.pem").c_str());
    if (!text) return;
    EVP_PKEY *group = PEM_read_bio_Parameters(reader_of(*text).get(), nullptr);
    if (group != nullptr && SSL_CTX_set0_tmp_dh_pkey(made, group) == 1) return;
    EVP_PKEY_free(group);
    log_printf(LOG_DEBUG, "HTTPS: dh1024.pem isn't used (%s)\n", last_error());
}

bool renew(identity &present) {
    std::string text = find_certificate(present.text);
    context_owner made(SSL_CTX_new(TLS_server_method()));
    if (made == nullptr || !use_certificate(made.get(), text)) return false;
    SSL_CTX_set_mode(made.get(), SSL_MODE_ENABLE_PARTIAL_WRITE |
                                     SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER |
                                     SSL_MODE_RELEASE_BUFFERS);
    use_dh_group(made.get());
    present = {std::move(text), std::move(made)};
    return true;
}

// ---------------------------------------------------------------- a connection

// Units run for years, so each one looks whether the certificate still holds.
SSL *begin_session() {
    const auto present = served().lock();
    if (is_due(present->text)) renew(*present);
    return SSL_new(present->context.get());
}

// Repeats a step of the session until the peer has answered. False when it failed.
template <typename Step> bool complete(SSL *session, int socket, int patience, Step step) {
    const std::int64_t until = kernel::now_ms() + patience;
    for (;;) {
        ERR_clear_error();
        const int result = step(session);
        if (result > 0) return true;
        const int error = SSL_get_error(session, result);
        const std::int64_t left = until - kernel::now_ms();
        if ((error != SSL_ERROR_WANT_READ && error != SSL_ERROR_WANT_WRITE) || left <= 0)
            return false;
        const short events = error == SSL_ERROR_WANT_READ ? POLLIN : POLLOUT;
        pollfd wanted{socket, events, 0};
        const kernel::outside_kernel waiting;
        if (poll(&wanted, 1, static_cast<int>(left)) == 0) return false;
    }
}

// Small writes are gathered in front of the session, so that they don't become a record each.
chain_owner make_chain(SSL *session) {
    chain_owner buffer(BIO_new(BIO_f_buffer()));
    BIO *tls = BIO_new(BIO_f_ssl());
    BIO_set_ssl(tls, session, BIO_CLOSE);
    BIO_set_write_buffer_size(buffer.get(), 16 * 1024);
    BIO_push(buffer.get(), tls);
    return buffer;
}

} // namespace

bool https_is_ready() {
    return served().lock()->context != nullptr;
}

bool https_init() {
    const auto present = served().lock();
    if (renew(*present)) return true;
    log_printf(LOG_ERROR, "HTTPS: stays off, %s holds no certificate with its key (%s)\n",
               netboot_identity_path("server.pem").c_str(), last_error());
    return false;
}

void https_server(int socket, const daemon_entry &) {
    fcntl(socket, F_SETFL, fcntl(socket, F_GETFL) | O_NONBLOCK);
    const int yes = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    SSL *session = begin_session();
    if (session == nullptr) return;
    SSL_set_fd(session, socket); // the chain takes up the way to the socket from the session
    const chain_owner chain = make_chain(session);
    if (!complete(session, socket, patience_ms, SSL_accept)) {
        log_printf(LOG_DEBUG, "HTTPS: no session (%s)\n", last_error());
        return;
    }
    {
        const sock_ssl_binding binding(socket, session, chain.get());
        if (binding) W_SERVER(socket);
    }
    SSL_shutdown(session);
    web_finish(socket, false); // the peer says goodbye, too
}
