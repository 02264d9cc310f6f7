// Characters, and texts as C has them.
#include "qnc/library/families.h"
#include "qnc/library/format.h"
#include "qnc/library/match.h"

#include "runtime/text/text.h"

#include <algorithm>
#include <cctype>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace qnc {

namespace {

qnc_result text_at(qnc_address address) {
    return qnc_result::of_pointer(address, QNC_CHAR);
}

std::size_t size_argument(const qnc_call &call, std::size_t index) {
    return static_cast<std::uint32_t>(call.integer(index));
}

qnc_address end_of(const qnc_memory &memory, qnc_address text) {
    return text + static_cast<qnc_address>(memory.text(text).size());
}

// ---------------------------------------------------------------- characters

// The C library only knows those of a byte; any other is none of them, and stays as it is.
using character_function = int (*)(int);

template <character_function is> qnc_result test(const qnc_call &call) {
    const int character = call.integer(0);
    return character >= 0 && character <= UINT8_MAX && is(character) != 0 ? 1 : 0;
}

template <character_function change> qnc_result convert(const qnc_call &call) {
    const int character = call.integer(0);
    return character >= 0 && character <= UINT8_MAX ? change(character) : character;
}

// ---------------------------------------------------------------- copying

qnc_result copy(const qnc_call &call) {
    call.memory.set_text(call.address(0), call.text(1));
    return text_at(call.address(0));
}

qnc_result copy_part(const qnc_call &call) {
    const std::size_t room = size_argument(call, 2);
    if (room == 0) return text_at(call.address(0));
    const std::string_view text = call.memory.text(call.address(1), room);
    const auto target = call.memory.write(call.address(0), room);
    std::memmove(target.data(), text.data(), text.size());
    std::ranges::fill(target.subspan(text.size()), std::uint8_t{0});
    return text_at(call.address(0));
}

qnc_result append(const qnc_call &call) {
    call.memory.set_text(end_of(call.memory, call.address(0)), call.text(1));
    return text_at(call.address(0));
}

qnc_result append_part(const qnc_call &call) {
    const std::string_view text = call.memory.text(call.address(1), size_argument(call, 2));
    call.memory.set_text(end_of(call.memory, call.address(0)), text);
    return text_at(call.address(0));
}

// ---------------------------------------------------------------- comparing and finding

int sign(int value) {
    return value < 0 ? -1 : value > 0 ? 1 : 0;
}

qnc_result compare(const qnc_call &call) {
    return sign(call.text(0).compare(call.text(1)));
}

qnc_result compare_part(const qnc_call &call) {
    const std::size_t most = size_argument(call, 2);
    return sign(
        call.memory.text(call.address(0), most).compare(call.memory.text(call.address(1), most)));
}

qnc_result length(const qnc_call &call) {
    return static_cast<std::int32_t>(call.text(0).size());
}

// The NUL is one of the text's characters.
qnc_result find_character(const qnc_call &call) {
    const std::string_view text = call.text(0);
    const char character = static_cast<char>(call.integer(1));
    const std::size_t found = character == '\0' ? text.size() : text.find(character);
    return text_at(found != std::string_view::npos ? call.address(0) + found : 0);
}

qnc_result find_last_character(const qnc_call &call) {
    const std::string_view text = call.text(0);
    const char character = static_cast<char>(call.integer(1));
    const std::size_t found = character == '\0' ? text.size() : text.rfind(character);
    return text_at(found != std::string_view::npos ? call.address(0) + found : 0);
}

// The C library's search takes no longer for texts that are made to be slow.
qnc_result find_text(const qnc_call &call) {
    const std::string_view text = call.text(0), word = call.text(1);
    const void *const found = memmem(text.data(), text.size(), word.data(), word.size());
    if (found == nullptr) return text_at(0);
    return text_at(call.address(0) +
                   static_cast<qnc_address>(static_cast<const char *>(found) - text.data()));
}

// ---------------------------------------------------------------- words of a text

// The next word from `next` on, which becomes what follows it; 0 without one.
qnc_address take_word(qnc_memory &memory, std::string_view marks, qnc_address &next) {
    const std::string_view text = memory.text(next);
    const std::size_t begin = std::min(text.find_first_not_of(marks), text.size());
    const std::size_t end = std::min(text.find_first_of(marks, begin), text.size());
    const qnc_address word = next + static_cast<qnc_address>(begin);
    next += static_cast<qnc_address>(end);
    if (begin == text.size()) return 0;
    if (end < text.size()) memory.set_text(next++, "");
    return word;
}

struct words_of_run {
    qnc_address next = 0;
};

qnc_result next_word(const qnc_call &call) {
    qnc_address &next = call.belongings.get<words_of_run>().next;
    if (call.address(0) != 0) next = call.address(0);
    return text_at(take_word(call.memory, std::string(call.text(1)), next));
}

qnc_result next_word_reentrant(const qnc_call &call) {
    const qnc_address place = call.address(2);
    qnc_address next = call.address(0) != 0 ? call.address(0) : call.memory.word(place);
    const qnc_address word = take_word(call.memory, std::string(call.text(1)), next);
    call.memory.set_word(place, next);
    return text_at(word);
}

// ---------------------------------------------------------------- numbers

std::int32_t number_in(const qnc_call &call) {
    constexpr int decimal = 10;
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(
        std::strtoll(call.text(0).data(), nullptr, decimal), INT32_MIN, INT32_MAX));
}

// ---------------------------------------------------------------- formatted

qnc_result print_text(const qnc_call &call) {
    qnc_address target = call.address(0);
    const int count = print(call, 1, [&](std::string_view text) {
        std::memmove(call.memory.write(target, text.size()).data(), text.data(), text.size());
        target += static_cast<qnc_address>(text.size());
    });
    call.memory.write(target, 1)[0] = 0;
    return count;
}

class text_source final : public character_source {
  public:
    explicit text_source(std::string_view text) : text_(text) {}
    int peek() override { return text_.empty() ? EOF : static_cast<unsigned char>(text_.front()); }
    void skip() override { text_.remove_prefix(1); }

  private:
    std::string_view text_;
};

qnc_result scan_text(const qnc_call &call) {
    text_source input(call.text(0));
    return scan(call, 1, input);
}

constexpr qnc_builtin rows[] = {
    {"sprintf", 7, "pp*", print_text},
    {"sscanf", 6, "pp*", scan_text},

    {"isdigit", 85, "i", test<std::isdigit>},
    {"isupper", 86, "i", test<std::isupper>},
    {"islower", 87, "i", test<std::islower>},
    {"isalpha", 88, "i", test<std::isalpha>},
    {"isalnum", 89, "i", test<std::isalnum>},
    {"isprint", 90, "i", test<std::isprint>},
    {"isspace", 91, "i", test<std::isspace>},
    {"toupper", 92, "i", convert<std::toupper>},
    {"tolower", 93, "i", convert<std::tolower>},

    {"strcpy", 98, "pp", copy},
    {"strncpy", 100, "ppi", copy_part},
    {"strcat", 102, "pp", append},
    {"strncat", 103, "ppi", append_part},

    {"strcmp", 97, "pp", compare},
    {"strncmp", 99, "ppi", compare_part},
    {"stricmp", 147, "pp",
     [](const qnc_call &call) -> qnc_result { return stricmp(call.text(0), call.text(1)); }},
    {"strlen", 101, "p", length},
    {"strchr", 105, "pi", find_character},
    {"strrchr", 106, "pi", find_last_character},
    {"strstr", 107, "pp", find_text},
    {"match", 48, "pp",
     [](const qnc_call &call) -> qnc_result { return matches(call.text(0), call.text(1)); }},
    {"submatch", 49, "pp",
     [](const qnc_call &call) -> qnc_result { return contains_match(call.text(0), call.text(1)); }},

    {"strtok", 108, "pp", next_word},
    {"strtok_r", 109, "ppp", next_word_reentrant},

    {"atof", 133, "p",
     [](const qnc_call &call) {
         return qnc_result::of_double(std::strtod(call.text(0).data(), nullptr));
     }},
    {"atoi", 134, "p", [](const qnc_call &call) -> qnc_result { return number_in(call); }},
    {"atol", 135, "p", [](const qnc_call &call) { return qnc_result::of_long(number_in(call)); }},
};

} // namespace

constinit const functions text_functions = rows;

} // namespace qnc
