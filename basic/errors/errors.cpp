#include "basic/errors/errors.h"

#include "runtime/text/text.h"

#include <array>
#include <cstdarg>

namespace {

constexpr std::array<const char *, 23> texts = {
    "Failed to open file %s",
    "Failed to find memory",
    "No line number",
    "No file name",
    "Line number %d not found",
    "Incomplete statement",
    "Value is out of range",
    "Syntax error",
    "Invalid device number",
    "Device error",
    "Error in operating system command",
    "Argument must be a string",
    "Incorrect argument for variable definition",
    "Type mismatch",
    "Argument is not an array name",
    "Out of data",
    "Overflow",
    "NEXT without FOR",
    "Undefined function",
    "Divide by zero",
    "Variable cannot be redimensioned",
    "OPTION BASE must be called prior to DIM",
    "Unknown command",
};

} // namespace

const char *bas_error_text(int number) {
    return number >= 0 && number < static_cast<int>(texts.size())
               ? texts[static_cast<std::size_t>(number)]
               : "";
}

void bas_error(bas_error_number number) {
    throw bas_fault{number, bas_error_text(number)};
}

void bas_error(const char *format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    std::string text = str_vprintf(format, arguments);
    va_end(arguments);
    throw bas_fault{BAS_FORMATTED, std::move(text)};
}
