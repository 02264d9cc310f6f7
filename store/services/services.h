// What the image store and the record tasks need of services above them. Each service sets its
// calls when it starts; until then the defaults do nothing.
#pragma once

#include "runtime/numbers/numbers.h"
#include "store/realms/realms.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

struct store_services {
    // Captured text: a copy of what a domain has, with its index, as far as there is room for it.
    // What was copied is forgotten once it is stored. The size is asked for every record and must
    // not wait.
    std::vector<std::uint8_t> (*text_get_block)(rec_domain domain, std::size_t most) =
        [](rec_domain, std::size_t) { return std::vector<std::uint8_t>(); };
    std::uint32_t (*text_block_size)(rec_domain domain) = [](rec_domain) -> std::uint32_t {
        return 0;
    };
    void (*text_stored)(rec_domain domain, std::size_t length) = [](rec_domain, std::size_t) {};

    // The event database.
    void (*post_event)(const std::string &text, int camera) = [](const std::string &, int) {};
    void (*events_forget_video)() = [] {};

    // An input of the zones that the store itself sets, from 0.
    void (*set_zone_input)(int input, bool on) = [](int, bool) {};
    // The relay that tells of failed drives, and their count.
    void (*drive_failed)(const char *path) = [](const char *) {};
    // A drive that is needed soon leaves standby, and stays awake until nobody needs it any more.
    // Must not call the store.
    void (*drive_access)(const char *drive, bool in_use) = [](const char *, bool) {};
    void (*drive_allocated)(const char *drive) = [](const char *) {};

    // A picture as it is stored, enciphered for the recording: false when there is no cipher, and
    // an empty text when it failed.
    bool (*encipher)(std::span<const std::uint8_t> picture, std::string *enciphered) =
        [](std::span<const std::uint8_t>, std::string *) { return false; };
};
// A service changes its own entries only.
extern store_services store_calls;
