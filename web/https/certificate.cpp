#include "web/https/certificate.h"

#include "runtime/timers/timers.h"
#include "web/https/openssl.h"

#include <array>
#include <ctime>
#include <memory>

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <netinet/in.h>
#include <unistd.h>

#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>
#include <openssl/x509v3.h>

namespace {

using extension_owner = std::unique_ptr<X509_EXTENSION, released_by<X509_EXTENSION_free>>;

constexpr int key_bits = 2048;
constexpr long a_day = 24 * 3600;
constexpr long lifetime = 10 * 365 * a_day;
constexpr long lead = a_day; // the clocks of unit and browser differ

std::string host_name() {
    std::array<char, 65> name{};
    gethostname(name.data(), name.size() - 1);
    return name[0] != '\0' ? name.data() : "localhost";
}

// "DNS:localhost,IP:192.168.0.9,..."
std::string alternative_names() {
    std::string names = "DNS:localhost";
    if (host_name() != "localhost") names += ",DNS:" + host_name();
    ifaddrs *interfaces = nullptr;
    if (getifaddrs(&interfaces) != 0) return names + ",IP:127.0.0.1";
    for (const ifaddrs *each = interfaces; each != nullptr; each = each->ifa_next) {
        if (each->ifa_addr == nullptr || each->ifa_addr->sa_family != AF_INET) continue;
        const auto *address = reinterpret_cast<const sockaddr_in *>(each->ifa_addr);
        std::array<char, INET_ADDRSTRLEN> text{};
        inet_ntop(AF_INET, &address->sin_addr, text.data(), text.size());
        names += std::string(",IP:") + text.data();
    }
    freeifaddrs(interfaces);
    return names;
}

bool add_extension(X509 *certificate, int kind, const std::string &value) {
    X509V3_CTX context;
    X509V3_set_ctx(&context, certificate, certificate, nullptr, nullptr, 0);
    const extension_owner extension(X509V3_EXT_conf_nid(nullptr, &context, kind, value.c_str()));
    return extension != nullptr && X509_add_ext(certificate, extension.get(), -1) == 1;
}

// A serial number that no other unit has: browsers refuse two certificates of one number.
bool set_serial(X509 *certificate) {
    std::uint64_t number = 0;
    return RAND_bytes(reinterpret_cast<unsigned char *>(&number), sizeof number) == 1 &&
           ASN1_INTEGER_set_uint64(X509_get_serialNumber(certificate), number >> 1) == 1;
}

bool name_certificate(X509 *certificate) {
    const std::string host = host_name();
    X509_NAME *name = X509_get_subject_name(certificate);
    return X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_UTF8,
                                      reinterpret_cast<const unsigned char *>(host.c_str()), -1, -1,
                                      0) == 1 &&
           X509_set_issuer_name(certificate, name) == 1;
}

certificate_owner sign(EVP_PKEY *key) {
    certificate_owner certificate(X509_new());
    if (certificate == nullptr) return nullptr;
    X509 *made = certificate.get();
    constexpr long version_3 = 2;
    const std::time_t now = timer_wall_seconds();
    const bool is_complete = X509_set_version(made, version_3) == 1 && set_serial(made) &&
                             name_certificate(made) &&
                             ASN1_TIME_set(X509_getm_notBefore(made), now - lead) != nullptr &&
                             ASN1_TIME_set(X509_getm_notAfter(made), now + lifetime) != nullptr &&
                             X509_set_pubkey(made, key) == 1 &&
                             add_extension(made, NID_subject_alt_name, alternative_names()) &&
                             add_extension(made, NID_ext_key_usage, "serverAuth") &&
                             X509_sign(made, key, EVP_sha256()) != 0;
    return is_complete ? std::move(certificate) : nullptr;
}

std::int64_t seconds_of(const ASN1_TIME *time) {
    std::tm parts{};
    return ASN1_TIME_to_tm(time, &parts) == 1 ? timegm(&parts) : 0;
}

bio_owner reader_of(const std::string &text) {
    return bio_owner(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
}

} // namespace

std::string make_certificate(const std::string &before) {
    key_owner key(
        PEM_read_bio_PrivateKey(reader_of(before).get(), nullptr, nullptr, no_pass_phrase));
    if (key == nullptr) key.reset(EVP_RSA_gen(key_bits));
    const certificate_owner certificate = key != nullptr ? sign(key.get()) : nullptr;
    const bio_owner text(BIO_new(BIO_s_mem()));
    if (certificate == nullptr || text == nullptr ||
        PEM_write_bio_X509(text.get(), certificate.get()) != 1 ||
        PEM_write_bio_PrivateKey(text.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr) != 1)
        return {};
    char *data = nullptr;
    const long length = BIO_get_mem_data(text.get(), &data);
    return {data, static_cast<std::size_t>(length)};
}

bool certificate_is_due(const std::string &text, std::int64_t now) {
    const certificate_owner found(
        PEM_read_bio_X509(reader_of(text).get(), nullptr, nullptr, nullptr));
    if (found == nullptr) return false;
    const std::int64_t first = seconds_of(X509_get0_notBefore(found.get()));
    const std::int64_t last = seconds_of(X509_get0_notAfter(found.get()));
    // Nobody else's lasts as many days.
    const bool is_own = last - first == lead + lifetime && X509_self_signed(found.get(), 0) == 1;
    return is_own && (now < first || now > last - 365 * a_day);
}
