#include "runtime/format/format.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <string_view>

namespace {

constexpr std::size_t longest_string = 10000;
constexpr int widest = 10000;
constexpr int most_decimals = 100;
constexpr std::size_t longest_double = 309 + 1 + most_decimals + 1;
constexpr std::string_view cut_mark = "...\n";

// Where the text goes. Counts it and cuts it at the limit.
class output {
  public:
    using writer = void (*)(std::string_view text, void *data);
    output(writer write, void *data, std::size_t limit)
        : write_(write), data_(data),
          room_(limit == 0 ? ~std::size_t{0} : std::max<std::size_t>(limit, 5) - 5) {}

    void put(std::string_view text) {
        if (cut_) return;
        cut_ = text.size() >= room_;
        if (cut_) text = text.substr(0, room_);
        room_ -= text.size();
        deliver(text);
        if (cut_) deliver(cut_mark);
    }

    void fill(char character, std::size_t count) {
        if (count == 0) return;
        char block[32];
        std::memset(block, character, sizeof block);
        while (count > 0 && !cut_) {
            const std::size_t part = std::min(count, sizeof block);
            put({block, part});
            count -= part;
        }
    }

    bool cut() const { return cut_; }
    std::size_t count() const { return count_; }

  private:
    void deliver(std::string_view text) {
        write_(text, data_);
        count_ += text.size();
    }

    writer write_;
    void *data_;
    std::size_t room_;
    std::size_t count_ = 0;
    bool cut_ = false;
};

enum class length { normal, byte, half, wide, long_double };

struct conversion {
    bool left = false;
    bool zeros = false;
    bool alternate = false;
    char sign = 0;
    int width = 0;
    int precision = -1;
    length size = length::normal;
    char letter = 0;
};

class formatter {
  public:
    formatter(output &out, const char *format, std::va_list arguments) : out_(out), at_(format) {
        va_copy(arguments_, arguments);
    }
    ~formatter() { va_end(arguments_); }
    formatter(const formatter &) = delete;
    formatter &operator=(const formatter &) = delete;

    void run() {
        while (*at_ != 0 && !out_.cut()) {
            const char *const begin = at_;
            while (*at_ != 0 && *at_ != '%') ++at_;
            if (at_ != begin) out_.put({begin, static_cast<std::size_t>(at_ - begin)});
            if (*at_ == 0 || out_.cut()) return;
            if (*++at_ == '%') {
                out_.put("%");
                ++at_;
            } else {
                convert(parse());
            }
        }
    }

  private:
    int number() {
        int value = 0;
        for (; *at_ >= '0' && *at_ <= '9'; ++at_) value = std::min(value * 10 + *at_ - '0', widest);
        return value;
    }

    bool flag(conversion &c) {
        switch (*at_) {
        case '-': c.left = true; break;
        case '0': c.zeros = true; break;
        case '#': c.alternate = true; break;
        case '+': c.sign = '+'; break;
        case ' ': c.sign = c.sign != 0 ? c.sign : ' '; break;
        default: return false;
        }
        ++at_;
        return true;
    }

    int star_or_number() {
        if (*at_ != '*') return number();
        ++at_;
        return std::clamp(va_arg(arguments_, int), -widest, widest);
    }

    length modifier() {
        switch (*at_) {
        case 'h':
            if (*++at_ != 'h') return length::half;
            ++at_;
            return length::byte;
        case 'l':
            if (*++at_ == 'l') ++at_;
            return length::wide;
        case 'z':
        case 'j':
        case 't': ++at_; return length::wide;
        case 'L': ++at_; return length::long_double;
        default: return length::normal;
        }
    }

    conversion parse() {
        conversion c;
        while (flag(c)) {
        }
        c.width = star_or_number();
        if (c.width < 0) {
            c.left = true;
            c.width = -c.width;
        }
        if (*at_ == '.') {
            ++at_;
            c.precision = star_or_number();
        }
        c.size = modifier();
        c.letter = *at_;
        if (*at_ != 0) ++at_;
        return c;
    }

    void convert(conversion c) {
        switch (c.letter) {
        case 'd':
        case 'i': return signed_number(c);
        case 'u':
        case 'o':
        case 'x':
        case 'X': return whole(c, unsigned_argument(c.size));
        case 'p': return whole(c, reinterpret_cast<std::uintptr_t>(va_arg(arguments_, void *)));
        case 'c': {
            const char character = static_cast<char>(va_arg(arguments_, int));
            return padded(c, {}, 0, {&character, 1});
        }
        case 's': return string(c, va_arg(arguments_, const char *));
        case 'n': return store_count(c.size);
        case 'e':
        case 'E':
        case 'f':
        case 'F':
        case 'g':
        case 'G': return floating(c);
        default: out_.put("???");
        }
    }

    void padded(const conversion &c, std::string_view prefix, std::size_t zeros,
                std::string_view text) {
        const std::size_t used = (c.sign != 0 ? 1 : 0) + prefix.size() + zeros + text.size();
        const std::size_t width = static_cast<std::size_t>(c.width);
        const std::size_t blanks = width > used ? width - used : 0;
        if (!c.left) out_.fill(' ', blanks);
        if (c.sign != 0) out_.put({&c.sign, 1});
        if (!prefix.empty()) out_.put(prefix);
        out_.fill('0', zeros);
        if (!text.empty()) out_.put(text);
        if (c.left) out_.fill(' ', blanks);
    }

    std::uint64_t unsigned_argument(length size) {
        if (size == length::wide || size == length::long_double)
            return va_arg(arguments_, std::uint64_t);
        const unsigned value = va_arg(arguments_, unsigned);
        if (size == length::half) return static_cast<std::uint16_t>(value);
        if (size == length::byte) return static_cast<std::uint8_t>(value);
        return value;
    }

    void signed_number(conversion c) {
        std::int64_t value = static_cast<std::int64_t>(unsigned_argument(c.size));
        if (c.size == length::normal) value = static_cast<std::int32_t>(value);
        if (c.size == length::half) value = static_cast<std::int16_t>(value);
        if (c.size == length::byte) value = static_cast<std::int8_t>(value);
        if (value < 0) c.sign = '-';
        whole(c, value < 0 ? 0 - static_cast<std::uint64_t>(value)
                           : static_cast<std::uint64_t>(value));
    }

    static int base(char letter) {
        if (letter == 'o') return 8;
        return letter == 'x' || letter == 'X' || letter == 'p' ? 16 : 10;
    }

    void whole(const conversion &c, std::uint64_t value) {
        char digits[24];
        char *const end = std::to_chars(digits, digits + sizeof digits, value, base(c.letter)).ptr;
        if (c.letter == 'X' || c.letter == 'p')
            std::transform(digits, end, digits,
                           [](char d) { return d >= 'a' ? static_cast<char>(d - 'a' + 'A') : d; });
        const std::size_t count = static_cast<std::size_t>(end - digits);

        std::string_view prefix;
        if (c.alternate && value != 0) {
            if (c.letter == 'x') prefix = "0x";
            if (c.letter == 'X') prefix = "0X";
        }
        std::size_t least = static_cast<std::size_t>(std::max(c.precision, 0));
        if (c.precision < 0 && c.zeros) {
            const std::size_t before = (c.sign != 0 ? 1 : 0) + prefix.size();
            least = static_cast<std::size_t>(c.width) > before
                        ? static_cast<std::size_t>(c.width) - before
                        : 0;
        }
        std::size_t zeros = least > count ? least - count : 0;
        if (c.alternate && c.letter == 'o' && value != 0) zeros = std::max<std::size_t>(zeros, 1);
        padded(c, prefix, zeros, {digits, count});
    }

    void string(const conversion &c, const char *text) {
        if (text == nullptr) text = "(null pointer)";
        const std::size_t most =
            c.precision < 0 ? longest_string : static_cast<std::size_t>(c.precision);
        padded(c, {}, 0, {text, strnlen(text, most)});
    }

    void store_count(length size) {
        void *const target = va_arg(arguments_, void *);
        const std::size_t count = out_.count();
        switch (size) {
        case length::byte:
            *static_cast<std::int8_t *>(target) = static_cast<std::int8_t>(count);
            break;
        case length::half:
            *static_cast<std::int16_t *>(target) = static_cast<std::int16_t>(count);
            break;
        case length::normal:
            *static_cast<std::int32_t *>(target) = static_cast<std::int32_t>(count);
            break;
        default: *static_cast<std::int64_t *>(target) = static_cast<std::int64_t>(count);
        }
    }

    // Whether the value lies in the middle between two numbers with so many decimals. A double with
    // n binary places has exactly n decimals, of which the last is a 5.
    static bool is_half(double value, int decimals) {
        if (decimals >= 0) return std::fmod(std::ldexp(value, decimals + 1), 2) == 1;
        const double unit = std::pow(10, -decimals);
        return std::fmod(value, unit) * 2 == unit;
    }

    static int decimals_shown(const conversion &c, int precision, double value) {
        if (c.letter == 'f' || c.letter == 'F') return precision;
        const int exponent = value > 0 ? static_cast<int>(std::floor(std::log10(value))) : 0;
        const bool significant = c.letter == 'g' || c.letter == 'G';
        return (significant ? std::max(precision, 1) - 1 : precision) - exponent;
    }

    void floating(conversion c) {
        double value = c.size == length::long_double
                           ? static_cast<double>(va_arg(arguments_, long double))
                           : va_arg(arguments_, double);
        if (value < 0) c.sign = '-';
        value = std::fabs(value);
        const int precision = c.precision < 0 ? 6 : std::min(c.precision, most_decimals);
        // The C library rounds a half to the even digit; the next larger double goes up.
        if (std::isfinite(value) && is_half(value, decimals_shown(c, precision, value)))
            value = std::nextafter(value, HUGE_VAL);

        const char plain[] = {'%', '.', '*', c.letter, 0};
        const char alternate[] = {'%', '#', '.', '*', c.letter, 0};
        char text[longest_double];
        const int size =
            std::snprintf(text, sizeof text, c.alternate ? alternate : plain, precision, value);
        const int zeros = c.zeros && std::isfinite(value)
                              ? std::max(c.width - (c.sign != 0 ? 1 : 0) - size, 0)
                              : 0;
        padded(c, {}, static_cast<std::size_t>(zeros), {text, static_cast<std::size_t>(size)});
    }

    output &out_;
    const char *at_;
    std::va_list arguments_;
};

struct character_writer {
    void (*put)(int character, void *data);
    void *data;
};

struct buffer_writer {
    char *next;
    std::size_t room;
};

} // namespace

int xformat(const char *format, void (*put)(int character, void *data), void *data,
            std::va_list arguments, std::size_t limit) {
    character_writer target{put, data};
    output out(
        [](std::string_view text, void *to) {
            const auto &writer = *static_cast<character_writer *>(to);
            for (const char each : text) writer.put(static_cast<unsigned char>(each), writer.data);
        },
        &target, limit);
    formatter(out, format, arguments).run();
    return static_cast<int>(out.count());
}

int xvsprintf(std::span<char> buffer, const char *format, std::va_list arguments,
              std::size_t limit) {
    if (buffer.empty()) return 0;
    buffer_writer target{buffer.data(), buffer.size() - 1};
    output out(
        [](std::string_view text, void *to) {
            auto &writer = *static_cast<buffer_writer *>(to);
            const std::size_t size = std::min(text.size(), writer.room);
            std::memcpy(writer.next, text.data(), size);
            writer.next += size;
            writer.room -= size;
        },
        &target, limit);
    formatter(out, format, arguments).run();
    *target.next = 0;
    return static_cast<int>(target.next - buffer.data());
}

int xsprintf(std::span<char> buffer, const char *format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const int size = xvsprintf(buffer, format, arguments);
    va_end(arguments);
    return size;
}
