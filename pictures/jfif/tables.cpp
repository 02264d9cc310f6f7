// Quantisation tables by Q factor: the example tables of the JPEG standard, scaled.
#include "pictures/jfif/jfif.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>

namespace {

constexpr int factors = 256;
constexpr std::size_t unreliable = 23; // a value that some encoders change by themselves

// Line by line.
constexpr jfif_table luminance = {
    16, 11, 10, 16, 24,  40,  51,  61,  12, 12, 14, 19, 26,  58,  60,  55, //
    14, 13, 16, 24, 40,  57,  69,  56,  14, 17, 22, 29, 51,  87,  80,  62, //
    18, 22, 37, 56, 68,  109, 103, 77,  24, 35, 55, 64, 81,  104, 113, 92, //
    49, 64, 78, 87, 103, 121, 120, 101, 72, 92, 95, 98, 112, 100, 103, 99};
constexpr jfif_table chrominance = {
    17, 18, 24, 47, 99, 99, 99, 99, 18, 21, 26, 66, 99, 99, 99, 99, //
    24, 26, 56, 99, 99, 99, 99, 99, 47, 66, 99, 99, 99, 99, 99, 99, //
    99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, //
    99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99};

// From one corner to the other, diagonal by diagonal.
constexpr jfif_table in_zigzag_order(const jfif_table &lines) {
    jfif_table ordered{};
    std::size_t at = 0;
    for (int diagonal = 0; diagonal < 15; ++diagonal)
        for (int step = 0; step <= diagonal; ++step) {
            const int row = diagonal % 2 == 0 ? diagonal - step : step;
            const int column = diagonal - row;
            if (row < 8 && column < 8)
                ordered[at++] =
                    lines[static_cast<std::size_t>(row) * 8 + static_cast<std::size_t>(column)];
        }
    return ordered;
}

constexpr jfif_table scaled(const jfif_table &base, int factor) {
    jfif_table table{};
    if (factor == 0) return table;
    for (std::size_t i = 0; i < table.size(); ++i)
        table[i] = static_cast<std::uint8_t>(std::clamp((factor * base[i] + 25) / 50, 1, 255));
    return table;
}

std::array<jfif_tables, factors> make_tables() {
    std::array<jfif_tables, factors> tables{};
    for (int factor = 0; factor < factors; ++factor)
        tables[static_cast<std::size_t>(factor)] = {scaled(in_zigzag_order(luminance), factor),
                                                    scaled(in_zigzag_order(chrominance), factor)};
    return tables;
}

int difference(const jfif_table &one, std::span<const std::uint8_t, 64> other) {
    int sum = 0;
    for (std::size_t i = 0; i < one.size(); ++i)
        if (i != unreliable) sum += std::abs(one[i] - other[i]);
    return sum;
}

void tell_inexact(int factor, int difference) {
    constexpr std::uint32_t pause = 60'000;
    static std::atomic<std::uint32_t> told{timer_get_ticks() - pause};
    if (timer_ticks_since(told) < pause) return;
    told = timer_get_ticks();
    log_printf(LOG_DEBUG,
               "JFIF_IMG: Unable to match image Q data, closest factor = %d (err_sum %d)\n", factor,
               difference);
}

} // namespace

const jfif_tables &jfif_quality_tables(int q_factor) {
    static const std::array<jfif_tables, factors> tables = make_tables();
    return tables[static_cast<std::size_t>(std::clamp(q_factor, 0, factors - 1))];
}

int jfif_match_q_factor(std::span<const std::uint8_t, 64> table) {
    // The first value narrows the search: it grows with the factor.
    const auto first_value = [](int factor) { return jfif_quality_tables(factor).luminance[0]; };
    int lowest = 1;
    while (lowest < factors - 1 && first_value(lowest + 1) < table[0] - 1) ++lowest;
    int highest = lowest;
    while (highest < factors - 1 && first_value(highest) <= table[0] + 1) ++highest;

    int closest = lowest;
    int smallest = 16384;
    for (int factor = lowest; factor <= highest && smallest > 0; ++factor) {
        const int sum = difference(jfif_quality_tables(factor).luminance, table);
        if (sum >= smallest) continue;
        smallest = sum;
        closest = factor;
    }
    if (smallest > 0) tell_inexact(closest, smallest);
    return closest;
}

jfif_tables jfif_standard_tables(int quality) {
    const int wanted = std::clamp(quality, 1, 99);
    const int scale = wanted < 50 ? 5000 / wanted : 200 - 2 * wanted;
    const auto table = [scale](const jfif_table &base) {
        jfif_table made = in_zigzag_order(base);
        for (std::uint8_t &each : made)
            each = static_cast<std::uint8_t>(std::clamp((each * scale + 50) / 100, 1, 255));
        return made;
    };
    return {table(luminance), table(chrominance)};
}
