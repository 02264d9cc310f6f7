// A clock chip whose battery memory and time the tests set.
#pragma once

#include "board/bootwords/bootwords.h"
#include "board/rtc/rtc.h"

#include <array>
#include <cstring>

struct test_clock {
    static inline std::array<std::uint8_t, 256> memory;
    static inline std::uint32_t seconds;

    // With memory that nobody has written to.
    static void install() {
        memory.fill(0xa5);
        seconds = 1'700'000'000;
        static constexpr rtc_ops chip{
            .init = [] { return 0; },
            .memory_size = memory.size(),
            .reserve = [](std::uint32_t, std::uint32_t) { return 0; },
            .set = [](int, int, int, int, int, int) {},
            .get = [](int *, int *, int *, int *, int *, int *) {},
            .write_memory =
                [](std::uint32_t offset, const void *data, std::uint32_t length) {
                    std::memcpy(&memory.at(offset), data, length);
                    return 0;
                },
            .read_memory =
                [](std::uint32_t offset, void *data, std::uint32_t length) {
                    std::memcpy(data, &memory.at(offset), length);
                    return 0;
                },
            .seconds = [](std::uint32_t *) { return seconds; },
        };
        rtc_install_ops(&chip);
        rtc_var_partition(BOOT_WORDS);
    }
};
