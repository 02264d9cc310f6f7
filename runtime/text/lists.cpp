#include "runtime/text/text.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <limits>
#include <vector>

namespace {

struct range {
    int first;
    int last;
};

// Takes a number off the text; one that is too large counts as the largest.
bool take_number(std::string_view &text, int &number) {
    text = str_trim_left(text);
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error == std::errc::invalid_argument || number < 0) return false;
    if (error == std::errc::result_out_of_range) number = std::numeric_limits<int>::max();
    text.remove_prefix(static_cast<std::size_t>(end - text.data()));
    return true;
}

std::vector<range> ranges(std::string_view list) {
    std::vector<range> found;
    for (std::string_view item : str_split(list, ',')) {
        range each{};
        if (!take_number(item, each.first)) continue;
        each.last = each.first;
        item = str_trim_left(item);
        if (item.starts_with('-')) {
            item.remove_prefix(1);
            take_number(item, each.last);
        }
        found.push_back(each);
    }
    return found;
}

// `count` bits from bit `first` on.
constexpr std::uint64_t run_of_bits(int first, int count) {
    return (count < 64 ? (std::uint64_t{1} << count) - 1 : ~std::uint64_t{0}) << first;
}

} // namespace

int list_string_max(std::string_view list) {
    int largest = 0;
    for (const range &each : ranges(list)) largest = std::max(largest, each.last);
    return largest;
}

bool list_string_contains(std::string_view list, int number) {
    const auto all = ranges(list);
    return std::any_of(all.begin(), all.end(), [&](const range &each) {
        return each.first <= number && number <= each.last;
    });
}

std::uint64_t list_string_to_mask64(std::string_view list) {
    std::uint64_t set = 0;
    for (const range &each : ranges(list)) {
        const int last = std::min(each.last, 64);
        if (each.first >= 1 && each.first <= last)
            set |= run_of_bits(each.first - 1, last - each.first + 1);
    }
    return set;
}

std::uint64_t list_string_and_mask64(std::string_view list, std::uint64_t set) {
    return list_string_to_mask64(list) & set;
}

std::string mask64_to_list_string(std::uint64_t set) {
    std::string list;
    while (set != 0) {
        const int first = std::countr_zero(set);
        const int count = std::countr_one(set >> first);
        set &= ~run_of_bits(first, count);
        if (!list.empty()) list += ',';
        list += std::to_string(first + 1);
        if (count > 1) list += '-' + std::to_string(first + count);
    }
    return list;
}

void mask64_to_list_string_n(char *list, std::uint64_t set, std::size_t size) {
    std::string text = mask64_to_list_string(set);
    if (text.size() >= size) {
        const std::size_t comma = text.find_last_of(',', size - 1);
        text.resize(comma != text.npos ? comma : 0);
    }
    strncpy_term({list, size}, text);
}
