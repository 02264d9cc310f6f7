#include "qnc/errors/errors.h"
#include "qnc/program/program.h"

#include <algorithm>

std::uint32_t qnc_names::number(std::string_view name) {
    constexpr std::size_t most = 1024;
    const auto place = std::ranges::lower_bound(sorted_, name, {}, [this](std::uint32_t each) {
        return std::string_view(names_[each - 1]);
    });
    if (place != sorted_.end() && names_[*place - 1] == name) return *place;
    if (names_.size() == most) throw qnc_fault{QNC_SYMBOLS_FULL, {}};
    names_.emplace_back(name);
    const std::uint32_t number = size();
    sorted_.insert(place, number);
    return number;
}

std::uint32_t qnc_names::find(std::string_view name) const {
    const auto place = std::ranges::lower_bound(sorted_, name, {}, [this](std::uint32_t each) {
        return std::string_view(names_[each - 1]);
    });
    return place != sorted_.end() && names_[*place - 1] == name ? *place : 0;
}

const std::string &qnc_names::name(std::uint32_t number) const {
    static const std::string unknown;
    return number >= 1 && number <= names_.size() ? names_[number - 1] : unknown;
}
