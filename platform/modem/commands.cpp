#include "platform/modem/commands.h"

#include <algorithm>
#include <cctype>
#include <charconv>

namespace modem {

namespace {

constexpr const char *model = "33600";

int take_number(std::string_view &rest) {
    int number = 0;
    const auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), number);
    rest.remove_prefix(static_cast<std::size_t>(end - rest.data()));
    return error == std::errc{} ? number : 0;
}

// Pauses, tones and what makes numbers readable don't count.
order dial(std::string_view text) {
    std::string digits;
    std::ranges::copy_if(text, std::back_inserter(digits),
                         [](unsigned char each) { return std::isdigit(each) != 0; });
    std::string_view rest = digits;
    const int number = take_number(rest);
    if (!rest.empty() || number < 1 || number > 65535) return {order::refuse};
    return {order::dial, number};
}

} // namespace

order understand(std::string_view line, settings &settings) {
    std::string text;
    for (const unsigned char each : line)
        if (each != ' ') text += static_cast<char>(std::toupper(each));
    const std::size_t begin = text.rfind("AT", text.find('D')); // what stood before is noise
    if (begin == text.npos) return {order::nothing};
    std::string_view rest = std::string_view(text).substr(begin + 2);
    order result{order::done};
    while (!rest.empty()) {
        const char command = rest[0];
        rest.remove_prefix(1);
        if (command == 'D') return dial(rest);
        if (command == 'A') return {order::answer};
        if (command == '+') return {rest.starts_with("FCLASS=") ? order::done : order::refuse};
        const bool has_letter = command == '&' || command == '\\' || command == '$';
        const char letter = has_letter && !rest.empty() ? rest[0] : '\0';
        if (letter != '\0') rest.remove_prefix(1);
        const int number = take_number(rest);
        if (command == 'E') settings.echoes = number != 0;
        if (command == 'H') result = {order::hang_up};
        if (command == 'I') result = {order::tell, 0, model};
        if (command == 'Z' || (command == '&' && letter == 'F')) settings = {};
        if (command != 'S') continue;
        if (rest.starts_with('.')) { // a bit of it
            rest.remove_prefix(1);
            take_number(rest);
        }
        if (!rest.starts_with('=')) continue;
        rest.remove_prefix(1);
        const int value = take_number(rest);
        if (number == 0) settings.answers_after = value;
    }
    return result;
}

} // namespace modem
