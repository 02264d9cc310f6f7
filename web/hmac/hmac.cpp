#include "web/hmac/hmac.h"

#include "board/auxflash/auxflash.h"
#include "board/hwconfig/hwconfig.h"
#include "fs/posix/descriptor.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/timers/timers.h"
#include "sysvars/forms/forms.h"
#include "web/http/http.h"

#include <algorithm>
#include <array>

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

namespace {

constexpr const char *receiver_file = "/appdrive/etc/r.dat";
constexpr std::size_t longest_key = 64;

struct receiver {
    hmac_key key; // empty: no key
    std::uint32_t not_before = 0;
};

struct key_manager {
    bool is_initialised = false;
    bool receivers_ready = false;
    hmac_key sender;
    std::array<receiver, 256> receivers;
};

os_guarded<key_manager> &state() {
    static os_guarded<key_manager> the_keys("hkm");
    return the_keys;
}

void forget(hmac_key &key) {
    OPENSSL_cleanse(key.data(), key.size());
    key.clear();
}

void read_receivers(key_manager &keys) {
    const posix::descriptor file(receiver_file, posix::RDONLY);
    for (std::size_t slot = 0; file && slot < keys.receivers.size(); ++slot) {
        hmac_key key(longest_key);
        if (posix::read(file.fd(), key.data(), key.size()) != static_cast<int>(key.size())) {
            log_printf(LOG_ERROR, "HKM: Failed to read entry %zu\n", slot);
            break;
        }
        const bool is_set = std::ranges::any_of(key, [](std::uint8_t byte) { return byte != 0; });
        keys.receivers[slot].key = is_set ? std::move(key) : hmac_key();
    }
}

// ---------------------------------------------------------------- a new key for the sender

// Two digits a byte; what is no digit counts as 0, and so does a missing last one.
hmac_key from_hex(const std::string &text) {
    hmac_key key((text.size() + 1) / 2);
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = static_cast<char>(text[i] | 0x20);
        const int digit = c >= '0' && c <= '9' ? c - '0' : c >= 'a' && c <= 'f' ? c - 'a' + 10 : 0;
        key[i / 2] = static_cast<std::uint8_t>(key[i / 2] | digit << (i % 2 == 0 ? 4 : 0));
    }
    return key;
}

// The old key holds until the new one is stored.
http_status set_sender(key_manager &keys, hmac_key key) {
    if (key.size() > longest_key) {
        log_printf(LOG_ERROR, "HKM: Bad parameters for storage (%zu)\n", key.size());
        return HTTP_BAD_REQUEST;
    }
    if (!aux_write(key)) {
        log_printf(LOG_ERROR, "HKM: Error storing sender\n");
        return HTTP_UNAVAILABLE;
    }
    forget(keys.sender);
    keys.sender = std::move(key);
    return HTTP_OK;
}

http_status clear_sender(key_manager &keys) {
    log_printf(LOG_ERROR, "HKM: Clearing sender\n");
    if (!aux_erase()) {
        log_printf(LOG_ERROR, "HKM: Error clearing sender\n");
        return HTTP_UNAVAILABLE;
    }
    forget(keys.sender);
    return HTTP_OK;
}

constexpr cgi_argument arguments[] = {{"key"}, {"uninit2"}};

void hmac_set_page(const http_request &request) {
    const std::string &text = request.value("key");
    const bool clears = text.empty() || request.value("uninit2") == "true";
    http_status status = HTTP_OK;
    {
        const auto keys = state().lock();
        status = clears ? clear_sender(*keys) : set_sender(*keys, from_hex(text));
    }
    if (status != HTTP_OK)
        static_cast<void>(http_send_response_code(request.socket, status));
    else
        static_cast<void>(http_respond(request.socket, "text/html",
                                       clears ? "" : "<html><head></head><body></body></html>"));
}

void restore_factory_settings() {
    const auto keys = state().lock();
    aux_erase();
    forget(keys->sender);
    posix::unlink(receiver_file);
}

} // namespace

void hmac_sha512(std::span<const std::uint8_t> key, std::span<const std::uint8_t> data,
                 std::span<std::uint8_t> mac) {
    std::array<std::uint8_t, 64> whole{};
    unsigned length = 0;
    HMAC(EVP_sha512(), key.data(), static_cast<int>(key.size()), data.data(), data.size(),
         whole.data(), &length);
    std::copy_n(whole.begin(), std::min(mac.size(), whole.size()), mac.begin());
}

void hkm_init() {
    const auto keys = state().lock();
    if (keys->is_initialised) return;
    if (safe_mode == SAFE_MODE_NONE) {
        auto key = aux_read();
        if (!key) log_printf(LOG_ERROR, "HKM: Error reading sender\n");
        keys->sender = std::move(key).value_or(hmac_key());
    }
    read_receivers(*keys);
    factory_restore_hook_add(restore_factory_settings);
    cgi_add("hmac_set.cgi", camera_kind::neither, hmac_set_page, arguments);
    keys->is_initialised = true;
}

hmac_key hkm_get_sender_key() {
    return state().lock()->sender;
}

std::optional<hmac_key> hkm_get_receiver_key(int slot) {
    const auto keys = state().lock();
    const auto place = static_cast<std::size_t>(slot);
    if (place >= keys->receivers.size()) {
        log_printf(LOG_ERROR, "HKM: Bad params for receiver\n");
        return std::nullopt;
    }
    receiver &wanted = keys->receivers[place];
    if (!keys->receivers_ready || timer_wall_seconds() < wanted.not_before) return std::nullopt;
    wanted.not_before = 0;
    if (wanted.key.empty()) return std::nullopt;
    return wanted.key;
}

void hkm_receivers_ready(bool ready) {
    state().lock()->receivers_ready = ready;
}

void hkm_hold_back(int slot, std::uint32_t until) {
    const auto place = static_cast<std::size_t>(slot);
    const auto keys = state().lock();
    if (place < keys->receivers.size()) keys->receivers[place].not_before = until;
}
