// Reading a variable by its name among three thousand, against the standard library's hash map.
#include "platform/kernel/kernel.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/bench.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <random>
#include <string>
#include <unordered_map>
#include <vector>

int main() {
    kernel::start();
    kernel::thread_adopt("bench", 21);
    constexpr int variables = 3000;
    constexpr int rounds = 200;

    // Static, because the registry is given these addresses and the variables stay registered
    // until the program ends.
    static std::array<std::int32_t, variables> storage;
    std::unordered_map<std::string, std::int32_t> map;
    std::vector<std::string> names;
    constexpr std::array stems = {"camera_title", "sys_hres", "alm_enable", "zone_mode", "tx_rate"};
    for (int i = 0; i < variables; ++i) {
        names.push_back(std::string(stems[static_cast<std::size_t>(i) % stems.size()]) + "_" +
                        std::to_string(i));
        storage[static_cast<std::size_t>(i)] = i;
        map.emplace(names.back(), i);
        sv_create_sysvar(names.back().c_str(), SV_SIGNED, &storage[static_cast<std::size_t>(i)], 4,
                         1, nullptr, nullptr);
    }
    // Reads then don't follow the order of registration, and the fixed seed gives the same order
    // in each run.
    std::shuffle(names.begin(), names.end(), std::mt19937(1));

    std::int64_t sum = 0;
    const double by_map = bench::best_seconds(20, [&] {
        for (int round = 0; round < rounds; ++round)
            for (const std::string &name : names) sum += map.find(name)->second;
    });
    const double by_registry = bench::best_seconds(20, [&] {
        char text[20];
        for (int round = 0; round < rounds; ++round)
            for (const std::string &name : names) {
                sv_sysvar_value(name.c_str(), text, sizeof text);
                // The sum is printed below, so the compiler can't drop the reads as unused.
                sum += text[0];
            }
    });
    // One timed call makes 3000 * 200 = 600000 reads; seconds times 1e9 over that number gives
    // nanoseconds a read.
    std::printf("%.1f ns by map, %.1f ns by registry (%lld)\n", by_map * 1e9 / (variables * rounds),
                by_registry * 1e9 / (variables * rounds), static_cast<long long>(sum));
    // The limit is on the ratio of the two times, which depends less on the machine's speed than a
    // time would.
    bench::at_most("sysvar_read_by_name", by_registry / by_map, 3);
    // _Exit runs no destructors and need not flush streams, so what was printed has to go out
    // first.
    std::fflush(nullptr);
    std::_Exit(0);
}
