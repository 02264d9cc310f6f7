// Where include files are found. Throws without a place.
#pragma once

#include <optional>
#include <string>
#include <string_view>

struct qnc_include {
    std::string path; // as messages name it
    std::string text;
};

// `name` with its quotes or angle brackets, as the file `from` asks for it.
std::optional<qnc_include> qnc_find_include(std::string_view name, const std::string &from);
