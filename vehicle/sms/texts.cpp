#include "vehicle/sms/internal.h"

#include "runtime/text/text.h"

#include <algorithm>
#include <cctype>

namespace sms {

std::string one_line(std::string_view text) {
    std::string line(text);
    std::ranges::replace_if(
        line, [](unsigned char each) { return each < ' ' || each == 0x7f; }, ' ');
    return std::string(str_trim(line));
}

std::string phone_number(std::string_view text) {
    constexpr std::size_t longest = 20;
    std::string number(str_strip_chars(text, "\" "));
    std::erase(number, ' ');
    const std::string_view digits =
        std::string_view(number).substr(number.starts_with('+') ? 1 : 0);
    return !digits.empty() && digits.size() <= longest && str_is_digits(digits) ? number : "";
}

bool is_host(std::string_view text) {
    const auto is_letter = [](unsigned char each) { return std::isalnum(each) != 0; };
    return !text.empty() && is_letter(text.front()) && std::ranges::all_of(text, [&](char each) {
        return is_letter(each) || each == '.' || each == '-';
    });
}

// Also of a command that was mistyped.
std::string without_password(const std::string &text, const std::string &password) {
    constexpr const char *hidden = "********";
    std::string shown = text;
    if (const std::size_t mark = shown.find('?'); mark != shown.npos)
        shown.replace(mark + 1, shown.find('&', mark) - mark - 1, hidden);
    if (password.empty()) return shown;
    const std::string wanted = str_lower_copy(password);
    for (std::size_t at = 0; (at = str_lower_copy(shown).find(wanted, at)) != shown.npos;
         at += std::string_view(hidden).size())
        shown.replace(at, wanted.size(), hidden);
    return shown;
}

} // namespace sms
