/*
 * Reads input against a scanf-style format and stores what it converts in the script's memory. The
 * format's blanks skip blanks, `%` starts a conversion that is first parsed and then carried out,
 * and other characters must match as they are. Input is looked at with `peek` before it is taken,
 * so the character that ends a field stays in the source for the next reader. Targets are the
 * call's arguments behind the format, used up one by one. The first conversion or literal that
 * fails ends the scan, and the answer is the count stored so far or EOF.
 */
#include "qnc/library/format.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

namespace qnc {

namespace {

// The range check comes first because std::isspace accepts no negative number but EOF. A byte over
// 127 in the format is negative where char is signed, and so counts as a literal, not as a blank.
bool is_blank(int character) {
    return character > 0 && character <= UINT8_MAX && std::isspace(character) != 0;
}

struct conversion {
    bool is_dropped = false; // '*'
    std::size_t width = 0;   // 0: any
    int shorts = 0;
    char kind = '\0';
    std::string_view set; // of '['
};

// Takes one conversion off the front of `format`, whose '%' is gone already, and leaves the text
// behind it. "*5hd" gives a dropped field of width 5, one short, kind 'd'. When the format ends
// too early the kind is '\0', which `convert` refuses.
conversion read(std::string_view &format) {
    conversion how;
    const auto take = [&] {
        const char next = format.empty() ? '\0' : format.front();
        if (!format.empty()) format.remove_prefix(1);
        return next;
    };
    if (format.starts_with('*')) {
        how.is_dropped = true;
        take();
    }
    while (!format.empty() && format.front() >= '0' && format.front() <= '9')
        how.width = std::min<std::size_t>(how.width * 10 + static_cast<std::size_t>(take() - '0'),
                                          INT32_MAX);
    // Of the length letters only 'h' has an effect: "%hd" stores 2 bytes and "%hhd" 1, while "%ld"
    // and "%lld" store 4, as "%d" does.
    while (!format.empty() &&
           std::string_view("hlLqjzt").find(format.front()) != std::string_view::npos)
        if (take() == 'h') ++how.shorts;
    how.kind = take();
    if (how.kind != '[') return how;
    // A ']' that comes first is one of the set.
    const std::size_t first = format.starts_with('^') ? 2 : 1;
    // The search starts behind a '^' and the first character of the set. For "%[]a]" the rest is
    // "]a]", the search starts at 1 and finds 2, so the set is "]a". Without a closing bracket the
    // whole rest of the format is the set.
    const std::size_t end =
        std::min(format.find(']', std::min(first, format.size())), format.size());
    how.set = format.substr(0, end);
    format.remove_prefix(std::min(end + 1, format.size()));
    return how;
}

// "a-z_", or "^,": all others.
class character_set {
  public:
    explicit character_set(std::string_view text) {
        const bool is_reversed = text.starts_with('^');
        if (is_reversed) text.remove_prefix(1);
        for (std::size_t i = 0; i < text.size(); ++i) {
            const auto from = static_cast<std::uint8_t>(text[i]);
            // A '-' with nothing behind it stands for itself, as in "a-".
            const bool is_range = i + 2 < text.size() && text[i + 1] == '-';
            const auto to = is_range ? static_cast<std::uint8_t>(text[i + 2]) : from;
            // The counter is wider than a byte: a std::uint8_t would wrap from 255 to 0, and a
            // range up to 255 would never end. A range that runs backwards, such as "z-a", adds
            // nothing.
            for (unsigned each = from; each <= to; ++each) has_[each] = true;
            if (is_range) i += 2;
        }
        if (is_reversed)
            for (bool &each : has_) each = !each;
    }
    // EOF is in no set, not even a reversed one. `take_text` relies on this to stop at the end of
    // the input.
    bool has(int character) const {
        return character >= 0 && character <= UINT8_MAX &&
               has_[static_cast<std::size_t>(character)];
    }

  private:
    std::array<bool, UINT8_MAX + 1> has_{};
};

// One run over one format. It keeps references to the call and the source, so both must outlive
// it.
class scanner {
  public:
    scanner(const qnc_call &call, std::size_t first, character_source &input)
        : call_(call), next_(first), input_(input) {}

    int run(std::string_view format) {
        while (!format.empty()) {
            const char mark = format.front();
            format.remove_prefix(1);
            if (is_blank(mark)) {
                skip_blanks();
                continue;
            }
            const bool goes_on = mark == '%' ? convert(read(format)) : take_literal(mark);
            // EOF needs both: nothing stored, and an end that was seen. "%d" gives EOF for empty
            // input but 0 for "x". Dropped fields don't count as stored, so "%*d %d" on "5" gives
            // EOF too.
            if (!goes_on) return stored_ == 0 && has_ended_ ? EOF : stored_;
        }
        return stored_;
    }

  private:
    int peek() {
        const int next = input_.peek();
        if (next == EOF) has_ended_ = true;
        return next;
    }
    int take() {
        const int next = peek();
        if (next != EOF) {
            input_.skip();
            ++count_;
        }
        return next;
    }
    void skip_blanks() {
        while (is_blank(peek())) take();
    }
    bool take_literal(char character) {
        // `peek` gives bytes as 0 to 255, so a literal over 127 matches only after the cast.
        if (peek() != static_cast<unsigned char>(character)) return false;
        take();
        return true;
    }

    bool convert(const conversion &how) {
        // "%c", "%[" and "%n" see blanks as they are; the others, "%%" included, skip them first.
        if (how.kind != 'c' && how.kind != '[' && how.kind != 'n') skip_blanks();
        switch (how.kind) {
        case 'd':
        case 'u': return take_integer(how, 10);
        case 'i': return take_integer(how, 0);
        case 'o': return take_integer(how, 8);
        case 'x':
        case 'X':
        case 'p': return take_integer(how, 16);
        case 'e':
        case 'E':
        case 'f':
        case 'F':
        case 'g':
        case 'G':
        case 'a': return take_double(how);
        case 's': return take_text(how, [](int next) { return next != EOF && !is_blank(next); });
        case '[': {
            const character_set set(how.set);
            return take_text(how, [&](int next) { return set.has(next); });
        }
        case 'c': return take_characters(how);
        // Uses up a target but isn't counted in `stored_`, and it succeeds even at the end of the
        // input.
        case 'n':
            if (!how.is_dropped) call_.memory.set_word(call_.address(next_++), count_);
            return true;
        case '%': return take_literal('%');
        default: return false;
        }
    }

    // A sign, and then as long as `belongs` says, within the field's width.
    template <typename Belongs> std::string take_field(const conversion &how, Belongs belongs) {
        // Bounds the text held for a number. Of a longer one, the characters from the 401st on
        // stay in the input for the next conversion.
        constexpr std::size_t longest = 400;
        const std::size_t width = how.width == 0 ? longest : std::min(how.width, longest);
        std::string field;
        while (field.size() < width && belongs(field, peek())) field += static_cast<char>(take());
        return field;
    }

    // Collects the characters that can belong to the number, then lets strtoll convert them. The
    // test sees what has been collected before each character, so it can tell where in the number
    // it is.
    bool take_integer(const conversion &how, int base) {
        const std::string field = take_field(how, [base](const std::string &before, int next) {
            const std::size_t sign = before.starts_with('-') || before.starts_with('+') ? 1 : 0;
            if (next == '-' || next == '+') return before.empty();
            // An 'x' is taken only right behind a single leading 0. In "-0x1F" it comes after
            // "-0", which has the size of the sign plus one.
            if ((next == 'x' || next == 'X') && (base == 0 || base == 16))
                return before.size() == sign + 1 && before.back() == '0';
            // With base 0 the letters count as digits only once the 'x' is in, so "%i" on "12ab"
            // stops behind "12". The `| 0x20` makes 'X' an 'x'.
            const bool is_hex = base == 16 || (base == 0 && before.size() > sign + 1 &&
                                               (before[sign + 1] | 0x20) == 'x');
            if (next < 0 || next > UINT8_MAX) return false;
            if (is_hex) return std::isxdigit(next) != 0;
            return next >= '0' && next <= (base == 8 ? '7' : '9');
        });
        char *end = nullptr;
        const long long value = std::strtoll(field.c_str(), &end, base);
        // Nothing was converted: the field is empty or just a sign. A sign has been taken from the
        // input by then.
        if (end == field.c_str()) return false;
        // Keeps the low 32 bits, so 4294967295 fits "%u" and reads as -1 through "%d". The shorter
        // sizes copy from the first byte on, which on a little-endian machine is the lowest:
        // 0x12345 through "%hd" becomes 0x2345.
        const auto bytes = static_cast<std::uint32_t>(value);
        store(how, &bytes, how.shorts == 0 ? 4 : how.shorts == 1 ? 2 : 1);
        return true;
    }

    // "float" and "double" are the same to scripts.
    bool take_double(const conversion &how) {
        // One point, before any exponent; an exponent only after a digit; a sign only at the start
        // or right behind the 'e'. "1.2.3" stops before the second point. Letters such as those of
        // "inf" or "nan" don't match.
        const std::string field = take_field(how, [](const std::string &before, int next) {
            const bool has_exponent = before.find_first_of("eE") != std::string::npos;
            if (next == '-' || next == '+')
                return before.empty() || before.back() == 'e' || before.back() == 'E';
            if (next == '.') return !has_exponent && before.find('.') == std::string::npos;
            if (next == 'e' || next == 'E')
                return !has_exponent && before.find_first_of("0123456789") != std::string::npos;
            return next >= '0' && next <= '9';
        });
        char *end = nullptr;
        const double value = std::strtod(field.c_str(), &end);
        if (end == field.c_str()) return false;
        store(how, &value, sizeof value);
        return true;
    }

    // A dropped field neither uses up a target nor counts, so the arguments stay in step with the
    // conversions that store.
    void store(const conversion &how, const void *value, std::size_t size) {
        if (how.is_dropped) return;
        std::memcpy(call_.memory.write(call_.address(next_++), size).data(), value, size);
        ++stored_;
    }

    template <typename Belongs> bool take_text(const conversion &how, Belongs belongs) {
        // A field must have at least one character. Otherwise it fails before a target is used up
        // or written.
        if (!belongs(peek())) return false;
        qnc_address target = how.is_dropped ? 0 : call_.address(next_++);
        for (std::size_t size = 0; (how.width == 0 || size < how.width) && belongs(peek());
             ++size) {
            const int next = take();
            if (!how.is_dropped)
                call_.memory.write(target++, 1)[0] = static_cast<std::uint8_t>(next);
        }
        if (how.is_dropped) return true;
        // The NUL comes on top of the width: "%3s" on "abcd" writes 4 bytes and leaves the "d".
        call_.memory.write(target, 1)[0] = 0;
        ++stored_;
        return true;
    }

    // Without a NUL.
    bool take_characters(const conversion &how) {
        qnc_address target = how.is_dropped ? 0 : call_.address(next_++);
        // Without a width it's one character. If the input ends within the field, the conversion
        // fails, but what was written before stays.
        for (std::size_t left = std::max<std::size_t>(how.width, 1); left > 0; --left) {
            const int next = take();
            if (next == EOF) return false;
            if (!how.is_dropped)
                call_.memory.write(target++, 1)[0] = static_cast<std::uint8_t>(next);
        }
        if (!how.is_dropped) ++stored_;
        return true;
    }

    const qnc_call &call_;
    std::size_t next_;
    character_source &input_;
    int stored_ = 0;
    std::uint32_t count_ = 0;
    bool has_ended_ = false;
};

} // namespace

int scan(const qnc_call &call, std::size_t format, character_source &input) {
    // The targets begin right behind the format, wherever that is in the call.
    return scanner(call, format + 1, input).run(call.text(format));
}

} // namespace qnc
