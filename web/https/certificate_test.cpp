#include "web/https/certificate.h"

#include "runtime/timers/timers.h"
#include "web/https/openssl.h"

#include <gtest/gtest.h>
#include <openssl/pem.h>

namespace {

constexpr std::int64_t year = 365 * 24 * 3600;

key_owner key_of(const std::string &text) {
    const bio_owner reader(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
    return key_owner(PEM_read_bio_PrivateKey(reader.get(), nullptr, nullptr, nullptr));
}

TEST(Certificate, IsMadeAnewInItsLastYearWithTheSameKey) {
    constexpr std::uint32_t begin = 2'000'000'000;
    timer_set_wall_seconds(begin);
    const std::string first = make_certificate("");
    EXPECT_FALSE(certificate_is_due(first, begin));
    EXPECT_FALSE(certificate_is_due(first, begin + 9 * year));
    EXPECT_TRUE(certificate_is_due(first, begin + 9 * year + 1));
    EXPECT_TRUE(certificate_is_due(first, begin - year)) << "the clock was wrong and is set back";

    timer_set_wall_seconds(begin + 9 * year);
    const std::string second = make_certificate(first);
    EXPECT_FALSE(certificate_is_due(second, begin + 17 * year));
    EXPECT_EQ(EVP_PKEY_eq(key_of(first).get(), key_of(second).get()), 1);
    timer_set_wall_seconds(0);
}

// From `openssl req -x509 -days 3650`.
constexpr char of_a_person[] = "-----BEGIN CERTIFICATE-----\n"
                               "MIIBMjCB5aADAgECAhQ8dVuxfUXnfucY1e5cIKlJd0zTBzAFBgMrZXAwDzENMAsG\n"
                               "A1UEAwwEdW5pdDAeFw0yNzAxMDEwMzUwNDBaFw0zNjEyMjkwMzUwNDBaMA8xDTAL\n"
                               "BgNVBAMMBHVuaXQwKjAFBgMrZXADIQD0Efrpt6oVyqkTqAEKkTwCSM9oytOMIkLa\n"
                               "gZ5VxGiB/KNTMFEwHQYDVR0OBBYEFMXg+Gqo8IiIK9QgNfFnSRSLj1JmMB8GA1Ud\n"
                               "IwQYMBaAFMXg+Gqo8IiIK9QgNfFnSRSLj1JmMA8GA1UdEwEB/wQFMAMBAf8wBQYD\n"
                               "K2VwA0EA7cehJ8xILPtS/gCsTri/qwVaMXDrVriwtOzmuq/ZP4oJ2Gbvya75YWdY\n"
                               "vsgtKs+eKWYQjgF4lGz5ERmfm11HBA==\n"
                               "-----END CERTIFICATE-----\n";

TEST(Certificate, OfAPersonIsHisToReplace) {
    EXPECT_FALSE(certificate_is_due(of_a_person, 4'000'000'000));
    EXPECT_FALSE(certificate_is_due("no certificate", 4'000'000'000));
}

} // namespace
