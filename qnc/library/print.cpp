#include "qnc/library/format.h"

#include "runtime/text/text.h"

#include <algorithm>
#include <cstdint>
#include <string>

namespace qnc {

namespace {

constexpr int widest = 32767;

struct conversion {
    std::string flags;
    int width = 0;
    int precision = -1; // none
    int shorts = 0;     // 'h', and 'hh'
    char kind = '\0';

    bool is_left() const { return flags.find('-') != std::string::npos; }

    // For the C library, which gets `kind` with `size` in front.
    std::string in_c(const char *size) const { return "%" + flags + "*.*" + size + kind; }
};

class printer {
  public:
    printer(const qnc_call &call, std::size_t first, const text_taker &take)
        : call_(call), next_(first), take_(take) {}

    int run(std::string_view format) {
        while (!format.empty()) {
            const std::size_t mark = std::min(format.find('%'), format.size());
            if (mark > 0) put(format.substr(0, mark));
            format.remove_prefix(mark);
            if (!format.empty()) convert(format);
        }
        return static_cast<int>(std::min<std::uint64_t>(count_, INT32_MAX));
    }

  private:
    void put(std::string_view text) {
        if (text.empty()) return;
        take_(text);
        count_ += text.size();
    }

    // A number in the format, or the next value for a '*'.
    int take_number(std::string_view &format) {
        if (format.starts_with('*')) {
            format.remove_prefix(1);
            return std::clamp(call_.integer(next_++), -widest, widest);
        }
        int number = 0;
        for (; !format.empty() && format.front() >= '0' && format.front() <= '9';
             format.remove_prefix(1))
            number = std::min(number * 10 + (format.front() - '0'), widest);
        return number;
    }

    conversion read(std::string_view &format) {
        conversion how;
        const std::size_t flags = std::min(format.find_first_not_of("-+ #0"), format.size());
        for (const char each : format.substr(0, flags))
            if (how.flags.find(each) == std::string::npos) how.flags += each;
        format.remove_prefix(flags);
        how.width = take_number(format);
        if (how.width < 0) {
            how.width = -how.width;
            how.flags += '-';
        }
        if (format.starts_with('.')) {
            format.remove_prefix(1);
            how.precision = take_number(format);
        }
        for (; !format.empty() &&
               std::string_view("hlLqjzt").find(format.front()) != std::string_view::npos;
             format.remove_prefix(1))
            if (format.front() == 'h') ++how.shorts;
        if (!format.empty()) {
            how.kind = format.front();
            format.remove_prefix(1);
        }
        return how;
    }

    void convert(std::string_view &format) {
        format.remove_prefix(1); // '%'
        const conversion how = read(format);
        switch (how.kind) {
        case '\0': break; // the format ends here
        case 'd':
        case 'i': put_number(how, shortened<std::int8_t, std::int16_t>(how)); break;
        case 'u':
        case 'o':
        case 'x':
        case 'X': put_number(how, shortened<std::uint8_t, std::uint16_t>(how) & UINT32_MAX); break;
        case 'p': put(str_printf("0x%08x", call_.address(next_++))); break;
        case 'e':
        case 'E':
        case 'f':
        case 'F':
        case 'g':
        case 'G':
        case 'a':
        case 'A':
            put(str_printf(how.in_c("").c_str(), how.width, how.precision, call_.real(next_++)));
            break;
        case 'c': {
            const char character = static_cast<char>(call_.integer(next_++));
            put_padded(how, {&character, 1});
            break;
        }
        case 's': put_text(how); break;
        case 'n':
            call_.memory.set_word(call_.address(next_++), static_cast<std::uint32_t>(count_));
            break;
        default: put({&how.kind, 1}); // "%%", too
        }
    }

    template <typename Tiny, typename Short> std::int64_t shortened(const conversion &how) {
        const std::int32_t value = call_.integer(next_++);
        return how.shorts == 0   ? value
               : how.shorts == 1 ? static_cast<Short>(value)
                                 : static_cast<Tiny>(value);
    }

    void put_number(const conversion &how, std::int64_t value) {
        put(str_printf(how.in_c("ll").c_str(), how.width, how.precision,
                       static_cast<long long>(value)));
    }

    void put_text(const conversion &how) {
        const std::size_t most =
            how.precision < 0 ? SIZE_MAX : static_cast<std::size_t>(how.precision);
        put_padded(how, call_.memory.text(call_.address(next_++), most));
    }

    void put_padded(const conversion &how, std::string_view text) {
        const auto width = static_cast<std::size_t>(how.width);
        const std::string blanks(width > text.size() ? width - text.size() : 0, ' ');
        if (!how.is_left() && !blanks.empty()) put(blanks);
        put(text);
        if (how.is_left() && !blanks.empty()) put(blanks);
    }

    const qnc_call &call_;
    std::size_t next_;
    const text_taker &take_;
    std::uint64_t count_ = 0;
};

} // namespace

int print(const qnc_call &call, std::size_t format, const text_taker &take) {
    return printer(call, format + 1, take).run(call.text(format));
}

} // namespace qnc
