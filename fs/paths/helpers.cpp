/*
 * Builds, splits and matches path text, translates between mode words and attribute bytes, and
 * makes numbers for new names and for random use. Splitting normalises its input first, while
 * joining only turns the directory's backslashes into slashes. Both number makers keep their last
 * value in a static atomic and renew it by compare-and-exchange, so threads that call at once need
 * no lock.
 */
#include "fs/paths/paths.h"

#include "fs/posix/posix.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <atomic>
#include <ctime>

int fs_join_path(char *out, std::string_view directory, std::string_view name) {
    std::string path(directory);
    std::ranges::replace(path, '\\', '/');
    // An empty directory adds no separator. Otherwise one slash at the front of the name goes:
    // "/logs" and "/a" give "/logs/a".
    if (!path.empty()) {
        if (!path.ends_with('/')) path += '/';
        if (name.starts_with('/') || name.starts_with('\\')) name.remove_prefix(1);
    }
    path += name;
    const bool fits = path.size() < fs_path_size;
    out[fits ? path.copy(out, path.size()) : 0] = '\0';
    return fits ? 0 : -OS_ENAMETOOLONG;
}

int fs_split_path(char *directory, char *name, const char *path) {
    char whole[fs_path_size];
    if (const int status = fs_normalise_path(whole, path); status < 0) return status;
    const std::string_view text(whole);
    // A normalised path begins with '/', so one is found. In "/A/B/C" the last is at 4; in "/C" it
    // is at 0, which leaves the directory empty.
    const std::size_t last = text.rfind('/');
    directory[text.copy(directory, last)] = '\0';
    name[text.substr(last + 1).copy(name, 63)] = '\0';
    return 0;
}

bool fs_wildcard_match(std::string_view pattern, std::string_view name) {
    std::size_t p = 0;
    std::size_t n = 0;
    // Where to go on after a mismatch: behind the last star, which then takes one more character.
    std::size_t star = std::string_view::npos;
    std::size_t star_name = 0;
    while (n < name.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            star = ++p;
            star_name = n;
        } else if (p < pattern.size() &&
                   (pattern[p] == '?' ? name[n] != '.'
                                      : stricmp(pattern.substr(p, 1), name.substr(n, 1)) == 0)) {
            ++p;
            ++n;
        } else if (p == pattern.size() && name[n] == ';') {
            return true; // the version of a name on an optical disc
        } else if (star != std::string_view::npos) {
            // For "*A*B" and "xAyAzB" the second star first takes nothing, then 'y', 'A' and 'z'
            // one by one until 'B' fits. Earlier stars needn't be tried again.
            p = star;
            n = ++star_name;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', p) == std::string_view::npos;
}

namespace {

enum : std::uint8_t {
    read_only = 0x01,
    hidden = 0x02,
    system_file = 0x04,
    label = 0x08,
    folder = 0x10
};

constexpr std::uint32_t write_bits = 0x920000;
constexpr std::uint32_t execute_bits = 0x1240000;
// Overlaps write_bits and execute_bits, but leaves 0x20000 and 0x40000 of them. A system file that
// is neither read-only nor hidden keeps those two bits, and so translates back to 0x04 alone.
constexpr std::uint32_t others_bits = 0x1F80000;

} // namespace

std::uint8_t fs_mode_to_attrib(std::uint32_t mode) {
    unsigned attributes = 0;
    if ((mode & write_bits) == 0) attributes |= read_only;
    if ((mode & execute_bits) == 0) attributes |= hidden;
    if ((mode & others_bits) == 0) attributes |= system_file;
    if ((mode & posix::MODE_DIR) != 0) attributes |= folder;
    return static_cast<std::uint8_t>(attributes);
}

std::uint32_t fs_attrib_to_mode(std::uint8_t attributes) {
    std::uint32_t mode = posix::MODE_ALL;
    if ((attributes & read_only) != 0) mode &= ~write_bits;
    if ((attributes & hidden) != 0) mode &= ~execute_bits;
    if ((attributes & system_file) != 0) mode &= ~others_bits;
    if ((attributes & folder) != 0) return mode | posix::MODE_DIR;
    return (attributes & label) != 0 ? mode : mode | posix::MODE_REG;
}

void fs_make_unique_name(const char *directory, const char *prefix, char *out) {
    static std::atomic<std::uint64_t> last{0};
    const std::uint64_t now =
        static_cast<std::uint64_t>(std::time(nullptr)) << 16 | (timer_get_ticks() & 0xFFFF);
    std::uint64_t before = last;
    std::uint64_t number = 0;
    do {
        // Within one tick `now` repeats, so the last number plus one wins. A failed exchange
        // reloads `before`, and the maximum is taken anew.
        number = std::max(now, before + 1);
    } while (!last.compare_exchange_weak(before, number));
    std::snprintf(out, fs_path_size, "%s%s%12.12llX", directory, prefix,
                  static_cast<unsigned long long>(number));
}

namespace {

std::uint32_t random_seed() {
    const auto now = static_cast<std::uint32_t>(std::time(nullptr));
    std::uint32_t seed = 0;
    // The digit of the clock that changes fastest goes to the top: 0x76543210 becomes 0x07162534.
    for (unsigned place = 0; const unsigned nibble : {4, 3, 5, 2, 6, 1, 7, 0})
        seed |= (now >> 4 * nibble & 0xF) << 4 * place++;
    return seed;
}

} // namespace

std::uint32_t fs_random32() {
    static std::atomic<std::uint32_t> state{0};
    std::uint32_t before = state;
    std::uint32_t next = 0;
    do {
        const std::uint32_t x = before != 0 ? before : random_seed();
        // Shifts left and puts the parity of six bits at the bottom. Zero would stay zero, hence
        // the seed; no other state leads there, since 0x80000000 gives 1.
        next = x << 1 | ((x >> 31 ^ x >> 30 ^ x >> 29 ^ x >> 27 ^ x >> 25 ^ x) & 1);
    } while (!state.compare_exchange_weak(before, next));
    return next;
}
