#include "alarms/rstext/filter.h"

#include <algorithm>
#include <string_view>

namespace rstext {

namespace {

constexpr std::uint8_t dle = 0x10;
constexpr std::uint8_t esc = 0x1b;
constexpr std::uint8_t fs = 0x1c;
constexpr std::uint8_t gs = 0x1d;
constexpr std::uint8_t del = 0x7f;

// A command that was damaged on its way must not swallow the text of hours.
constexpr std::uint32_t longest_picture = 256 * 1024;
constexpr std::uint32_t longest_list = 256;

// What follows the parameters of a command.
enum class data {
    none,
    to_zero, // tab stops and the like, until a zero
    counted, // the last two parameters are its length
    columns, // a picture: mode and width
    pairs,   // the same with two bytes a column
    blocks,  // a picture: width and height in blocks of eight dots
    raster,  // a picture: bytes a line, and lines
    barcode, // the older kinds end in a zero, the others begin with their length
    feed,    // of a cut: one more where the parameter is a letter
    inches,  // of a page: one more where the parameter is 0, else it's in lines
};

} // namespace

// Several commands that are alike.
struct printer_command {
    std::uint8_t introducer;
    std::uint8_t parameters;
    std::string_view letters;
    data follows = data::none;
    int leaves = drop_character; // in the text: a column is parted from the last one by a blank
};

namespace {

constexpr printer_command receipt_printer[] = {
    {esc, 1, " !%-3=?EGMRTUVartu{"},
    {esc, 2, "$\\", data::none, ' '},
    {esc, 1, "JKde", data::none, end_line},
    {esc, 0, "im", data::none, end_line},
    {esc, 2, "c"},
    {esc, 3, "p"},
    {esc, 8, "W"},
    {esc, 0, "D", data::to_zero},
    {esc, 3, "*", data::columns},
    {esc, 3, "(", data::counted},
    {gs, 1, "!/BEHITabfhrw"},
    {gs, 2, "LPW"},
    {gs, 2, "$\\", data::none, ' '},
    {gs, 2, "*", data::blocks},
    {gs, 6, "v", data::raster},
    {gs, 1, "k", data::barcode},
    {gs, 1, "V", data::feed, end_line},
    {gs, 3, "(", data::counted},
    {fs, 1, "!-CW"},
    {fs, 2, "Sp"},
    {fs, 3, "(", data::counted},
    {dle, 1, "\x04\x05"},
    {dle, 3, "\x14"},
};

constexpr printer_command matrix_printer[] = {
    {esc, 1, " !%+-/3AINQRSUVWaijklpqrstwx"},
    {esc, 2, "$\\", data::none, ' '},
    {esc, 1, "J", data::none, end_line},
    {esc, 2, "c"},
    {esc, 3, "X"},
    {esc, 1, "C", data::inches},
    {esc, 0, "BD", data::to_zero},
    {esc, 2, "KLYZ", data::counted},
    {esc, 3, "*", data::columns},
    {esc, 3, "^", data::pairs},
    {esc, 3, "(", data::counted},
};

bool ends_line(std::uint8_t byte) {
    return byte == '\r' || byte == '\n';
}

int printable(std::uint8_t byte) {
    constexpr std::uint8_t vertical_tab = 0x0b;
    constexpr std::uint8_t form_feed = 0x0c;
    if (ends_line(byte) || byte == vertical_tab || byte == form_feed) return end_line;
    if (byte == '\t') return ' ';
    return byte < ' ' || byte == del ? drop_character : byte;
}

} // namespace

text_filter::text_filter(std::uint32_t number) : kind_(kind::printer), commands_(receipt_printer) {
    switch (number) {
    case 1: kind_ = kind::everything; break;
    case 4:
    case 7: kind_ = kind::text; break;
    case 5:
    case 8: kind_ = kind::nothing; break;
    case 9: kind_ = kind::printable; break;
    default:
        if (number >= 20 && number <= 27) commands_ = matrix_printer;
    }
}

int text_filter::take(std::uint8_t byte) {
    switch (kind_) {
    case kind::everything: return byte == '\n' ? end_line : byte;
    case kind::text: return ends_line(byte) ? end_line : byte;
    case kind::nothing: return ends_line(byte) ? end_line : drop_character;
    case kind::printable: return printable(byte);
    case kind::printer: break;
    }
    return strip(byte);
}

int text_filter::strip(std::uint8_t byte) {
    switch (state_) {
    case state::text:
        if (!introduces_command(byte)) return printable(byte);
        introducer_ = byte;
        state_ = state::letter;
        return drop_character;
    case state::letter: return begin_command(byte);
    case state::parameters:
        parameters_[taken_++] = byte;
        return taken_ == command_->parameters ? end_parameters() : drop_character;
    case state::count:
        left_ = byte;
        state_ = left_ > 0 ? state::data : state::text;
        return drop_character;
    case state::data:
        if (--left_ == 0) state_ = state::text;
        return drop_character;
    case state::data_to_zero:
        if (--left_ == 0 || byte == 0) state_ = state::text;
        return drop_character;
    }
    return drop_character;
}

bool text_filter::introduces_command(std::uint8_t byte) const {
    return byte < ' ' &&
           std::ranges::find(commands_, byte, &printer_command::introducer) != commands_.end();
}

// What can't be a command is text again: a line end is never lost.
int text_filter::begin_command(std::uint8_t letter) {
    const auto found = std::ranges::find_if(commands_, [&](const printer_command &each) {
        return each.introducer == introducer_ &&
               each.letters.find(static_cast<char>(letter)) != std::string_view::npos;
    });
    state_ = state::text;
    if (found == commands_.end())
        return letter < ' ' || introducer_ == dle ? strip(letter) : drop_character;
    command_ = &*found;
    taken_ = 0;
    if (command_->parameters == 0) return end_parameters();
    state_ = state::parameters;
    return drop_character;
}

int text_filter::end_parameters() {
    const auto pair = [this](std::uint32_t first) {
        return parameters_[first] + 256U * parameters_[first + 1];
    };
    const std::uint8_t mode = parameters_[0];
    std::uint32_t length = 0;
    state_ = state::text;
    left_ = longest_list;
    switch (command_->follows) {
    case data::none: break;
    case data::to_zero: state_ = state::data_to_zero; break;
    case data::counted: length = pair(command_->parameters - 2U); break;
    case data::columns: length = pair(1) * (mode >= 32 ? 3 : 1); break;
    case data::pairs: length = pair(1) * 2; break;
    case data::blocks: length = parameters_[0] * parameters_[1] * 8U; break;
    case data::raster: length = pair(2) * pair(4); break;
    case data::barcode: state_ = mode >= 'A' ? state::count : state::data_to_zero; break;
    case data::feed: length = mode >= 'A' ? 1 : 0; break;
    case data::inches: length = mode == 0 ? 1 : 0; break;
    }
    if (length > 0) {
        left_ = std::min(length, longest_picture);
        state_ = state::data;
    }
    return command_->leaves;
}

} // namespace rstext
