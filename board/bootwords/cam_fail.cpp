#include "board/bootwords/bootwords.h"
#include "runtime/sync/sync.h"
#include "sysvars/registry/sysvars.h"

#include <cstdio>
#include <cstring>

std::uint64_t boot_sticky_cam_fail() {
    return boot_word_read(BOOT_WORD_STICKY_CAM_FAIL) |
           std::uint64_t{boot_word_read(BOOT_WORD_STICKY_CAM_FAIL + 1)} << 32;
}

namespace {

os_mutex changing;

void store(std::uint64_t mask) {
    boot_word_write(BOOT_WORD_STICKY_CAM_FAIL, static_cast<std::uint32_t>(mask));
    boot_word_write(BOOT_WORD_STICKY_CAM_FAIL + 1, static_cast<std::uint32_t>(mask >> 32));
}

void give_words(std::uint32_t *words, int) {
    const std::uint64_t mask = boot_sticky_cam_fail();
    words[0] = static_cast<std::uint32_t>(mask);
    words[1] = static_cast<std::uint32_t>(mask >> 32);
}

// Whoever has seen to the failures clears them.
void take_words(const sv_change &change) {
    std::uint32_t words[2];
    std::memcpy(words, change.data, sizeof words);
    const os_mutex_guard guard(changing);
    store(words[0] | std::uint64_t{words[1]} << 32);
}

const char *give_text() {
    static thread_local char text[17];
    std::snprintf(text, sizeof text, "%016llX",
                  static_cast<unsigned long long>(boot_sticky_cam_fail()));
    return text;
}

} // namespace

void boot_merge_sticky_cam_fail(std::uint64_t mask) {
    const os_mutex_guard guard(changing);
    const std::uint64_t old = boot_sticky_cam_fail();
    if ((old | mask) != old) store(old | mask);
}

void boot_clear_sticky_cam_fail() {
    const os_mutex_guard guard(changing);
    store(0);
}

void boot_sticky_vars_create() {
    static const sv_definition table[] = {
        {"sticky_cam_fail_mask", SV_F_ARRAY | SV_NO_STORE | SV_INDEXED, sv_function(give_words), 4,
         2, take_words,
         "Cameras that have failed, also before a restart, until this is set to 0,0"},
        {"sticky_cam_fail_string", SV_F_STRING | SV_NO_STORE | SV_READ_ONLY, sv_function(give_text),
         17, 1, nullptr, "The same as 16 hexadecimal digits"},
    };
    sv_register(SV_ALARMS, table);
}
