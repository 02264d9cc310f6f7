#include "basic/printing/format.h"

#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "runtime/text/text.h"

namespace {

// A blank before a number, none before a text.
std::string plain(const bas_value &value) {
    switch (value.type) {
    case '$': return value.text;
    case '%': return str_printf(" %d", value.integer);
    default: return str_printf(" %.*f", prn_precision(value), value.real);
    }
}

} // namespace

// Signs, commas and fillings are known, but change nothing.
prn_format::field prn_format::next_field() {
    field found;
    const auto count = [&](char character) {
        int number = 0;
        for (; bas_at(text_, position_) == character; ++position_) ++number;
        return number;
    };
    while (position_ < text_.size() && text_[position_] != ' ') {
        switch (text_[position_]) {
        case '!':
            ++position_;
            found.kind = '$';
            found.width = 1;
            break;
        case '#':
            found.kind = '%';
            found.width = count('#');
            if (bas_at(text_, position_) == '.' && bas_at(text_, position_ + 1) == '#') {
                ++position_;
                found.kind = '!';
                found.decimals = count('#');
            }
            break;
        case '\\':
            ++position_;
            found.kind = '$';
            found.width = count(' ');
            if (bas_at(text_, position_) == '\\') ++position_;
            break;
        case '^':
            count('^');
            found.kind = '^';
            break;
        case '_':
            if (++position_ < text_.size()) found.literal += text_[position_++];
            break;
        default: ++position_; break;
        }
    }
    return found;
}

std::string prn_format::of(const bas_value &value) {
    skip_blanks(text_, position_);
    if (position_ >= text_.size()) return plain(value);
    const field to = next_field();
    if (to.kind == 0) bas_error("in bas_xprint(): get_prnfmt() returns unknown type <%c>", '?');
    if (value.is_text() != (to.kind == '$')) bas_error("Type mismatch in PRINT USING");
    switch (to.kind) {
    case '$': return to.literal + value.text.substr(0, static_cast<std::size_t>(to.width));
    case '%': return to.literal + str_printf("%.*d", to.width, bas_integer(value));
    case '!':
        return to.literal +
               str_printf("%*.*f", to.width + to.decimals + 1, to.decimals, bas_double(value));
    default: return to.literal + str_printf("%e", bas_double(value));
    }
}
