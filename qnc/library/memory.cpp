// Bytes, the heap and random numbers.
#include "qnc/library/families.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <random>

namespace qnc {

namespace {

std::size_t size_argument(const qnc_call &call, std::size_t index) {
    return static_cast<std::uint32_t>(call.integer(index));
}

qnc_result compare(const qnc_call &call) {
    const std::size_t size = size_argument(call, 2);
    if (size == 0) return 0;
    return std::memcmp(call.memory.read(call.address(0), size).data(),
                       call.memory.read(call.address(1), size).data(), size);
}

// Also where both overlap.
qnc_result copy(const qnc_call &call) {
    const std::size_t size = size_argument(call, 2);
    if (size > 0)
        std::memmove(call.memory.write(call.address(0), size).data(),
                     call.memory.read(call.address(1), size).data(), size);
    return qnc_result::of_pointer(call.address(0));
}

qnc_result fill(const qnc_call &call) {
    const std::size_t size = size_argument(call, 2);
    if (size > 0)
        std::ranges::fill(call.memory.write(call.address(0), size),
                          static_cast<std::uint8_t>(call.integer(1)));
    return qnc_result::of_pointer(call.address(0));
}

qnc_result find(const qnc_call &call) {
    const std::size_t size = size_argument(call, 2);
    const auto there = call.memory.view(call.address(0), size);
    const auto found = std::ranges::find(there, static_cast<std::uint8_t>(call.integer(1)));
    if (found != there.end())
        return qnc_result::of_pointer(call.address(0) +
                                      static_cast<qnc_address>(found - there.begin()));
    if (size > 0) call.memory.read(call.address(0), size); // all of it was searched
    return qnc_result::of_pointer(0);
}

qnc_result allocate_cleared(const qnc_call &call) {
    const std::uint64_t size = std::uint64_t{size_argument(call, 0)} * size_argument(call, 1);
    const qnc_address block = call.memory.allocate(size);
    if (block != 0 && size > 0) std::ranges::fill(call.memory.write(block, size), std::uint8_t{0});
    return qnc_result::of_pointer(block);
}

std::int32_t absolute(std::int32_t value) {
    return value < 0 ? static_cast<std::int32_t>(0U - static_cast<std::uint32_t>(value)) : value;
}

struct random_of_run {
    std::minstd_rand numbers;
};

constexpr qnc_builtin rows[] = {
    {"memcmp", 94, "ppi", compare},
    {"memcpy", 95, "ppi", copy},
    {"memset", 96, "pii", fill},
    {"memchr", 104, "pii", find},
    {"malloc", 130, "i",
     [](const qnc_call &call) {
         return qnc_result::of_pointer(call.memory.allocate(size_argument(call, 0)));
     }},
    {"calloc", 131, "ii", allocate_cleared},
    {"free", 132, "p",
     [](const qnc_call &call) -> qnc_result {
         call.memory.release(call.address(0));
         return 0;
     }},
    {"abs", 159, "i", pass<absolute>},
    {"rand", 144, "",
     [](const qnc_call &call) -> qnc_result {
         return static_cast<std::int32_t>(call.belongings.get<random_of_run>().numbers());
     }},
    {"srand", 145, "i",
     [](const qnc_call &call) -> qnc_result {
         call.belongings.get<random_of_run>().numbers.seed(
             static_cast<std::uint32_t>(call.integer(0)));
         return 0;
     }},
};

} // namespace

constinit const functions memory_functions = rows;

} // namespace qnc
