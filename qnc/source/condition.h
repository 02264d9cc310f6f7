// The expression of "#if" and "#elif", with its macros replaced already: integers of 32 bits, and
// names that are 0. Throws without a place.
#pragma once

#include <cstdint>
#include <string_view>

std::int32_t qnc_condition(std::string_view text);
