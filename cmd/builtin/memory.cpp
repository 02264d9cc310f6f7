// HEAP and HEX EEPROM.
#include "cmd/builtin/commands.h"

#include "board/eeprom/eeprom.h"
#include "runtime/pools/pools.h"
#include "runtime/sync/guarded.h"
#include "runtime/timers/timers.h"

#include <optional>
#include <span>
#include <utility>

namespace {

struct heap_moment {
    std::uint64_t ms = timer_get_ticks64();
    pool_figures figures = pool_mallinfo();
};

void print_total(std::FILE *output, const char *name, std::size_t bytes) {
    std::fprintf(output, "\t%s= %zuMBytes (0x%08zx)\r\n", name, bytes >> 20, bytes);
}

void print_change(std::FILE *output, const heap_moment &before, const heap_moment &now) {
    const auto change = [](std::size_t then, std::size_t later) {
        return static_cast<std::ptrdiff_t>(later) - static_cast<std::ptrdiff_t>(then);
    };
    const std::ptrdiff_t free = change(before.figures.free, now.figures.free);
    const std::ptrdiff_t largest = change(before.figures.largest_free, now.figures.largest_free);
    const auto seconds = static_cast<std::ptrdiff_t>((now.ms - before.ms) / 1000);
    std::fprintf(output, "\tHeap change in %tds: Free= %td kB, Max= %td kB\r\n", seconds,
                 free / 1024, largest / 1024);
    if (seconds > 0)
        std::fprintf(output, "\tHeap rate of change: Free= %td B/s, Max= %td B/s\r\n",
                     free / seconds, largest / seconds);
}

} // namespace

void print_heap(std::FILE *output) {
    static os_guarded<std::optional<heap_moment>> last("heap report");
    const heap_moment now;
    const std::optional<heap_moment> before = std::exchange(*last.lock(), now);
    std::fprintf(output, "Heap memory:\r\n");
    print_total(output, "Total", now.figures.total);
    print_total(output, "Free", now.figures.free);
    print_total(output, "Max", now.figures.largest_free);
    if (before) print_change(output, *before, now);
}

void print_eeprom(std::FILE *output) {
    constexpr std::size_t line = 16;
    const std::vector<std::uint8_t> contents = eeprom_contents();
    if (contents.empty()) std::fprintf(output, "Failed to read EEPROM contents\r\n");
    for (std::span<const std::uint8_t> rest = contents; !rest.empty();) {
        const auto bytes = rest.first(std::min(line, rest.size()));
        rest = rest.subspan(bytes.size());
        for (const std::uint8_t each : bytes) std::fprintf(output, "%02X ", each);
        for (const std::uint8_t each : bytes)
            std::fputc(each >= ' ' && each <= '~' ? each : '.', output);
        std::fprintf(output, "\r\n");
    }
}
