// Inside web/https: OpenSSL's objects, released when their owner goes.
#pragma once

#include "runtime/release/release.h"

#include <memory>

#include <openssl/evp.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>

using bio_owner = std::unique_ptr<BIO, released_by<BIO_free>>;
using chain_owner = std::unique_ptr<BIO, released_by<BIO_free_all>>;
using context_owner = std::unique_ptr<SSL_CTX, released_by<SSL_CTX_free>>;
using key_owner = std::unique_ptr<EVP_PKEY, released_by<EVP_PKEY_free>>;
using certificate_owner = std::unique_ptr<X509, released_by<X509_free>>;

// What keys are read with: without a pass phrase OpenSSL asks the terminal for one, and the start
// waits.
inline char no_pass_phrase[] = "";
