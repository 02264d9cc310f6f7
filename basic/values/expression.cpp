// Expressions. Operands are evaluated from left to right as they are met, then the operators by
// their levels.
#include "basic/errors/errors.h"
#include "basic/functions/functions.h"
#include "basic/lines/scan.h"
#include "basic/values/operators.h"
#include "basic/values/store.h"

#include <cmath>
#include <utility>

namespace {

// Of all expressions that are being evaluated, within each other. This also bounds how far
// brackets, arguments and functions nest, and with it the thread's stack.
constexpr std::size_t most_elements = 63;
// Each element added raises this, and the destructor of its expression lowers it again, so an
// error thrown halfway gives back its share, too.
std::size_t elements_in_use = 0;

// Set by bas_exp_for_others for as long as its expression runs, nested brackets and arguments
// included, and handed to each function call.
bool is_for_others = false;
// The arguments of the function whose body is being evaluated. The span owns nothing: the caller's
// values have to outlive that evaluation.
std::span<const bas_value> function_arguments;

// Puts back what it held at the end of the block.
template <typename Type> class set_within {
  public:
    // The exchange keeps the old value and sets the new one in a single step.
    set_within(Type &place, Type value) : place_(place), before_(std::exchange(place, value)) {}
    // Runs when an error is thrown as well, so that a failed function body leaves no foreign
    // arguments or flag behind.
    ~set_within() { place_ = before_; }
    set_within(const set_within &) = delete;
    set_within &operator=(const set_within &) = delete;

  private:
    Type &place_;
    Type before_;
};

// Either a value, marked by bas_operator::none, or an operator. The level of a value stays -1, so
// the passes of evaluate(), which count from 0, step over it.
struct element {
    bas_operator operation = bas_operator::none;
    bas_value value;
    bas_element variable; // of a plain one, which may be assigned to
    int level = -1;       // of an operator
};

bool is_digit_of(char character, int base) {
    if (base == 16 &&
        ((character >= 'A' && character <= 'F') || (character >= 'a' && character <= 'f')))
        return true;
    // For base 8 the limit is '0' + 8, so 8 and 9 end an octal number.
    return character >= '0' && character < '0' + std::min(base, 10);
}

// "&H1F", "&O17" and "&17".
bas_value scan_based_number(std::string_view text, std::size_t &position) {
    // The position is at the '&'. Without an H the base is 8, and a letter is stepped over only if
    // it is an H or O: in "&17" the 1 is already the first digit, which gives 8 + 7 = 15.
    const char letter = bas_at(text, ++position);
    const int base = letter == 'H' || letter == 'h' ? 16 : 8;
    if (base == 16 || letter == 'O' || letter == 'o') ++position;
    std::string digits;
    while (is_digit_of(bas_at(text, position), base)) digits += text[position++];
    // Too many digits make strtoull return its greatest value. The limit cuts that to 32 set bits,
    // which read as a signed integer are -1, as for &HFFFFFFFFFF.
    const unsigned long long number = std::strtoull(digits.c_str(), nullptr, base);
    return bas_value::of_integer(
        static_cast<std::int32_t>(static_cast<std::uint32_t>(std::min(number, 0xFFFFFFFFULL))));
}

int scan_exponent(std::string_view text, std::size_t &position) {
    std::string digits;
    // The sign goes along with the digits, so 1D-3 is read as 1 times 10 to the power of -3.
    if (bas_at(text, position) == '-' || bas_at(text, position) == '+') digits += text[position++];
    while (is_digit_of(bas_at(text, position), 10)) digits += text[position++];
    return bas_integer_in(digits);
}

bas_value scan_number(std::string_view text, std::size_t &position) {
    std::string mantissa;
    // A number counts as an integer until a point, a type mark or an exponent says otherwise.
    char type = '%';
    if (bas_at(text, position) == '-' || bas_at(text, position) == '+')
        mantissa += text[position++];
    for (char each; is_digit_of(each = bas_at(text, position), 10) || each == '.'; ++position) {
        mantissa += each;
        if (each == '.') type = '!';
    }
    double number = bas_number_in(mantissa);
    switch (const char mark = bas_at(text, position)) {
    case '!':
    case '#':
    case '%':
        type = mark;
        ++position;
        break;
    case 'E':
    case 'e':
    case 'D':
    case 'd':
        // An exponent decides the type even if the result is whole: 1E3 is a single, 1D3 a double.
        type = mark == 'E' || mark == 'e' ? '!' : '#';
        ++position;
        number *= std::pow(10.0, scan_exponent(text, position));
        break;
    default: break;
    }
    if (type == '!') return bas_value::of_single(number);
    const bas_value real = bas_value::of_double(number);
    const std::int32_t integer = bas_integer(real);
    // What does not survive the conversion stays a double. 3000000000 is beyond 32 bits and so
    // differs from its integer, and 7.5% keeps its fraction.
    return type == '%' && integer == number ? bas_value::of_integer(integer) : real;
}

bas_value scan_text(std::string_view text, std::size_t &position) {
    const std::size_t begin = ++position;
    while (bas_at(text, position) != '"') {
        // Without this stop at the end of the line, a text that lacks its closing quote would keep
        // the loop running.
        if (bas_ends_line(bas_at(text, position))) bas_error("Incomplete string constant");
        ++position;
    }
    // The length is taken before the step, which then moves the position behind the closing quote.
    return bas_value::of_text(text.substr(begin, position++ - begin));
}

bas_value call_function(std::string_view name, std::string_view text, std::size_t &position) {
    // Looks ahead for a bracket. If there is none, the position stays right behind the name and
    // the blanks are left to evaluate().
    std::size_t behind = position;
    skip_blanks(text, behind);
    std::vector<bas_value> arguments;
    if (bas_at(text, behind) == '(') {
        // Parts that are blank are dropped, so empty brackets give no arguments. The others are
        // evaluated from left to right before the call, still with the arguments of the function
        // around them.
        for (const std::string_view part : bracket_parts(text, behind))
            if (std::size_t start = 0; is_not_blank(part))
                arguments.push_back(bas_exp(part, start));
        position = behind;
    }
    return fnc_call(name, arguments, is_for_others);
}

// Good for one evaluation. evaluate() first gathers values and operators in elements_, then
// replaces each operator and its operands by the result until one value is left. The caller's
// position is moved along and ends where the expression does.
class expression {
  public:
    expression(std::string_view text, std::size_t &position, bool assigns)
        : text_(text), position_(position), assigns_(assigns) {}
    ~expression() { elements_in_use -= counted_; }
    // A copy would give back the same elements twice.
    expression(const expression &) = delete;
    expression &operator=(const expression &) = delete;

    bas_value evaluate();

  private:
    char next() const { return bas_at(text_, position_); }
    bool ends_here() const;
    bool number_begins() const;
    element &add_element();
    void scan_operator(bas_operator operation, std::size_t length);
    void scan_operand(element &into);
    void complement_at(std::size_t place);
    void apply_at(std::size_t place);
    void assign(element &to, std::size_t place, const bas_value &value) const;

    std::string_view text_;
    std::size_t &position_;
    bool assigns_; // until the first '='
    std::vector<element> elements_;
    // How many were ever added, which elements_.size() cannot tell once operators have been worked
    // out and erased.
    std::size_t counted_ = 0;
};

bool expression::ends_here() const {
    const char first = next();
    if (bas_ends_statement(first) || first == ',' || first == ';') return true;
    const std::string word = first_word(text_.substr(position_));
    // The name of any statement ends an expression as well, not just THEN and ELSE.
    return !word.empty() && (word == "THEN" || word == "ELSE" || stmt_lookup(word) >= 0);
}

// A sign before digits belongs to them, so that -2147483648 is an integer.
bool expression::number_begins() const {
    // evaluate() asks this only where a value is due. So the minus in 3-5 is an operator, while
    // the second one in 3 - -5 belongs to the 5 and the result is 8.
    const char first = next();
    const char second = bas_at(text_, position_ + 1);
    const auto is_part = [](char each) { return is_digit_of(each, 10) || each == '.'; };
    return is_part(first) || ((first == '-' || first == '+') && is_part(second));
}

element &expression::add_element() {
    if (elements_in_use >= most_elements)
        bas_error("in inc_esc(): Maximum expression stack exceeded <%zu>", most_elements + 1);
    // Counted only after the check, so the 64th element fails without being added.
    ++elements_in_use;
    ++counted_;
    // The reference holds until the next element is added here. Brackets and arguments do not
    // disturb it, as they fill the elements of an expression of their own.
    return elements_.emplace_back();
}

void expression::scan_operator(bas_operator operation, std::size_t length) {
    // The flag is used up by the first '=', so in X = A = 3 the second one compares.
    if (operation == bas_operator::equal && std::exchange(assigns_, false))
        operation = bas_operator::assign;
    element &added = add_element();
    added.operation = operation;
    added.level = level_of(operation);
    position_ += length;
}

void expression::scan_operand(element &into) {
    switch (next()) {
    case '"': into.value = scan_text(text_, position_); return;
    case '&': into.value = scan_based_number(text_, position_); return;
    // The inner expression is worked out at once and becomes a plain value. It does not assign: X
    // = (A = 3) stores the result of a comparison.
    case '(': {
        std::size_t start = 0;
        into.value = bas_exp(bracket_parts(text_, position_).front(), start);
        return;
    }
    case '\1': {
        // The byte behind the mark is the number of the argument, counted from 1. Numbers beyond
        // those given are a syntax error.
        const std::size_t argument = static_cast<unsigned char>(bas_at(text_, position_ + 1));
        if (argument == 0 || argument > function_arguments.size()) bas_error(BAS_SYNTAX);
        into.value = function_arguments[argument - 1];
        position_ += 2;
        return;
    }
    default: break;
    }
    if (number_begins()) {
        into.value = scan_number(text_, position_);
        return;
    }
    std::size_t behind = position_;
    const std::string name = var_scan_ident(text_, behind);
    // DAY% is the function until the program gives it a value.
    if (assigns_ && elements_.size() == 1) var_find(name);
    // The position moves behind the name just for a function. For a variable it is still at the
    // name, where var_scan_element begins.
    if (fnc_is_known(name)) {
        position_ = behind;
        into.value = call_function(name, text_, position_);
    } else {
        into.variable = var_scan_element(text_, position_);
        into.value = into.variable.get();
    }
}

// NOT, and another one behind it first.
void expression::complement_at(std::size_t place) {
    // In NOT NOT 1 the inner one has to become a value first, or the check below would find an
    // operator where the operand should be.
    if (place + 1 < elements_.size() && elements_[place + 1].operation == bas_operator::complement)
        complement_at(place + 1);
    if (place + 1 >= elements_.size() || elements_[place + 1].operation != bas_operator::none)
        bas_error("in bas_exp(): incomplete expression.");
    // The result takes the place of the operator, and the operand behind it is erased. As NOT
    // flips all bits, NOT 1 is -2.
    elements_[place] = {
        bas_operator::none, bas_value::of_integer(~bas_integer(elements_[place + 1].value)), {}};
    elements_.erase(elements_.begin() + static_cast<std::ptrdiff_t>(place) + 1);
}

void expression::assign(element &to, std::size_t place, const bas_value &value) const {
    // Constants and results refer to no variable. In A+1 = 5 the sum is worked out first, which
    // leaves a value that cannot be assigned to.
    if (!to.variable.variable)
        bas_error("in op_assign(): Assignment must be to variable: level -1 <%zu> op <%d>", place,
                  static_cast<int>(bas_operator::none));
    to.variable.set(value);
    // Read back, because the variable may have converted it: X = 7.9 is worth 7 if X holds
    // integers.
    to.value = to.variable.get();
}

void expression::apply_at(std::size_t place) {
    if (place + 1 < elements_.size() && elements_[place + 1].operation == bas_operator::complement)
        complement_at(place + 1); // X = NOT X
    // An operator needs a value on both sides. The test for place 0 comes first, since place - 1
    // would wrap around.
    if (place == 0 || place + 1 >= elements_.size() ||
        elements_[place - 1].operation != bas_operator::none ||
        elements_[place + 1].operation != bas_operator::none)
        bas_error("in bas_exp(): incomplete expression.");
    element &left = elements_[place - 1];
    const bas_value &right = elements_[place + 1].value;
    if (elements_[place].operation == bas_operator::assign)
        assign(left, place, right);
    else
        left = {bas_operator::none, calculate(elements_[place].operation, left.value, right), {}};
    // The result is already in the left operand, so the operator and the right one go. `right`
    // refers to the latter and is not valid after this.
    const auto operation = elements_.begin() + static_cast<std::ptrdiff_t>(place);
    elements_.erase(operation, operation + 2);
}

bas_value expression::evaluate() {
    // The rest of a line may begin with the colon before it.
    for (int colons = 0; colons < 2; ++colons, skip_blanks(text_, position_))
        if (next() == ':') ++position_;

    bool is_negative = false;
    for (; !ends_here(); skip_blanks(text_, position_)) {
        const bool wants_value =
            elements_.empty() || elements_.back().operation != bas_operator::none;
        if (wants_value && (next() == '-' || next() == '+') && !number_begins()) {
            // Two minus signs cancel each other out; a plus changes nothing.
            is_negative ^= next() == '-';
            ++position_;
            continue;
        }
        std::size_t length = 0;
        // Asked first, since operator_at would take the sign of -5 for a subtraction.
        const bas_operator operation = wants_value && number_begins()
                                           ? bas_operator::none
                                           : operator_at(text_.substr(position_), length);
        if (operation != bas_operator::none) {
            // A minus waits for its value but an operator follows, as in -NOT 1. The sign stays
            // set and is refused behind the loop.
            if (is_negative) break;
            scan_operator(operation, length);
            continue;
        }
        // Added before it is scanned, so that each bracket or call holds an element while its
        // inside is evaluated. This is what bounds the depth.
        element &operand = add_element();
        scan_operand(operand);
        // The sign applies before any operator: with A = 3, -A^2 is 9. The new element refers to
        // no variable, so -A cannot be assigned to.
        if (std::exchange(is_negative, false))
            operand = {bas_operator::none, negative_of(operand.value), {}};
    }
    if (is_negative) bas_error("in bas_exp(): incomplete expression.");

    // Each level gets a pass from left to right. In 1-2+3 both operators have level 5: the first
    // leaves -1+3 with the plus at the same place, which is why `place` stays after apply_at, and
    // then 2 remains.
    for (int level = 0; level <= highest_level; ++level)
        for (std::size_t place = 0; place < elements_.size();) {
            if (elements_[place].level != level)
                ++place;
            else if (elements_[place].operation == bas_operator::complement)
                complement_at(place++);
            else
                apply_at(place);
        }
    // Nothing at all, as well as two values without an operator between them, ends here.
    if (elements_.size() != 1) bas_error("in bas_exp(): incomplete expression.");
    return std::move(elements_.front().value);
}

} // namespace

bool exp_is_for_others() {
    return is_for_others;
}

bas_value bas_exp(std::string_view text, std::size_t &position, bool assigns) {
    return expression(text, position, assigns).evaluate();
}

bas_value bas_exp_for_others(std::string_view text) {
    // It needs a name: a temporary would put the old value back at the end of this line.
    const set_within others(is_for_others, true);
    std::size_t position = 0;
    return bas_exp(text, position);
}

bas_value bas_exp_of_function(std::string_view body, std::span<const bas_value> arguments) {
    // A function called from this body sets its own arguments, and these are back when it returns.
    const set_within frame(function_arguments, arguments);
    std::size_t position = 0;
    return bas_exp(body, position);
}
