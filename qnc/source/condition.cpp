/*
 * Evaluates an integer condition straight from its text, without building a tree. qnc_condition()
 * starts an evaluator, whose expression() joins operands by precedence while operand() reads
 * constants, names, signs and brackets, and calls back for what they enclose. All of them share
 * text_ and remove from its front what they have read, so the next one begins where the last has
 * stopped. Whatever can't be read is thrown as a qnc_fault.
 */
#include "qnc/source/condition.h"

#include "qnc/source/internal.h"
#include "qnc/source/macros.h"
#include "qnc/source/tokens.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>

namespace {

[[noreturn]] void fail(int error) {
    throw qnc_fault{error, {}};
}

// All in 64 bits, of which the caller keeps 32: what is too large wraps.
struct binary_operator {
    std::string_view name;
    int precedence; // the higher one binds first
    // The wider type keeps 2147483647 + 1 defined: the sum is exact and becomes -2147483648 when
    // cut to 32 bits. The lowest integer divided by -1 is covered in the same way.
    std::int64_t (*result)(std::int64_t a, std::int64_t b);
};
// For the same reason "||" and "&&" stand before '|' and '&'.
constexpr std::array operators = std::to_array<binary_operator>({
    // "<=" before '<': the first one that fits is meant.
    {"||", 1, [](std::int64_t a, std::int64_t b) -> std::int64_t { return a != 0 || b != 0; }},
    {"&&", 2, [](std::int64_t a, std::int64_t b) -> std::int64_t { return a != 0 && b != 0; }},
    {"|", 3, [](std::int64_t a, std::int64_t b) { return a | b; }},
    {"^", 4, [](std::int64_t a, std::int64_t b) { return a ^ b; }},
    {"&", 5, [](std::int64_t a, std::int64_t b) { return a & b; }},
    {"==", 6, [](std::int64_t a, std::int64_t b) -> std::int64_t { return a == b; }},
    {"!=", 6, [](std::int64_t a, std::int64_t b) -> std::int64_t { return a != b; }},
    {"<=", 7, [](std::int64_t a, std::int64_t b) -> std::int64_t { return a <= b; }},
    {">=", 7, [](std::int64_t a, std::int64_t b) -> std::int64_t { return a >= b; }},
    {"<", 7, [](std::int64_t a, std::int64_t b) -> std::int64_t { return a < b; }},
    {">", 7, [](std::int64_t a, std::int64_t b) -> std::int64_t { return a > b; }},
    {"+", 8, [](std::int64_t a, std::int64_t b) { return a + b; }},
    {"-", 8, [](std::int64_t a, std::int64_t b) { return a - b; }},
    {"*", 9, [](std::int64_t a, std::int64_t b) { return a * b; }},
    {"/", 9,
     [](std::int64_t a, std::int64_t b) { return b != 0 ? a / b : (fail(QNC_DIVIDE_BY_0), 0); }},
    {"%", 9,
     [](std::int64_t a, std::int64_t b) { return b != 0 ? a % b : (fail(QNC_DIVIDE_BY_0), 0); }},
});

class evaluator {
  public:
    explicit evaluator(std::string_view text) : text_(text) {}

    // Takes only operators that bind at least as strongly as precedence. In "1 + 2 * 3" the right
    // side of '+' is read with 9 and takes the '*', which gives 7.
    std::int32_t expression(int precedence = 1) {
        std::int32_t value = operand();
        for (;;) {
            skip_blanks();
            const auto found = std::ranges::find_if(
                operators, [this](const auto &each) { return text_.starts_with(each.name); });
            // The weaker operator stays in text_ for the call further out.
            if (found == operators.end() || found->precedence < precedence) return value;
            text_.remove_prefix(found->name.size());
            // One more than its own precedence makes equal operators group from the left: "10 - 4
            // - 3" is 6 - 3, not 10 - 1.
            const std::int32_t right = expression(found->precedence + 1);
            value = static_cast<std::int32_t>(found->result(value, right));
        }
    }

  private:
    void skip_blanks() {
        // With nothing but blanks left, the search yields npos and the minimum empties the text.
        text_.remove_prefix(std::min(text_.find_first_not_of(" \t\r"), text_.size()));
    }

    std::int32_t operand() {
        constexpr int deepest = 100;
        skip_blanks();
        const char first = text_.empty() ? '\0' : text_.front();
        if (is_digit(first) || first == '\'' || first == '.') return constant();
        if (is_name_start(first)) return qnc_take_name(text_), 0;
        if (std::string_view("!+-~(").find(first) == std::string_view::npos || first == '\0') {
            log_printf(LOG_DEBUG, "PREEXPR: MacroPrimary, bad unary operator %c (0x%X)\n", first,
                       static_cast<unsigned char>(first));
            fail(QNC_IF);
        }
        // Every sign and bracket is one more level of recursion, so this bounds the stack; the
        // 101st nested one fails.
        if (++depth_ > deepest) fail(QNC_NESTED_TOO_DEEP);
        text_.remove_prefix(1);
        // A sign applies to the next operand alone, not to the rest: "-1 + 2" is 1.
        const std::int32_t value = first == '(' ? in_brackets() : changed(first, operand());
        --depth_;
        return value;
    }

    static std::int32_t changed(char by, std::int32_t value) {
        switch (by) {
        case '!': return value == 0;
        case '~': return ~value;
        // Negated in 64 bits, as the lowest integer has no positive partner in 32; it wraps back
        // to itself.
        case '-': return static_cast<std::int32_t>(-static_cast<std::int64_t>(value));
        default: return value;
        }
    }

    std::int32_t in_brackets() {
        // Brackets begin again with the lowest precedence, so any operator may stand in them.
        const std::int32_t value = expression();
        skip_blanks();
        if (!text_.starts_with(')')) {
            log_printf(LOG_DEBUG, "PREEXPR: MacroPrimary, missing )\n");
            fail(QNC_IF);
        }
        text_.remove_prefix(1);
        return value;
    }

    std::int32_t constant() {
        const bool is_number = text_.front() != '\'';
        const qnc_constant found = is_number ? qnc_take_number(text_) : qnc_take_character(text_);
        // Token 0 comes from an empty or unclosed character constant. Numbers with a point or an
        // exponent are read in full and then refused.
        if (found.token == 0 || found.token == TOKEN_DOUBLE_CONSTANT) {
            log_printf(LOG_DEBUG, "PREEXPR: MacroPrimary, bad numerical constant\n");
            fail(QNC_IF);
        }
        return found.integer;
    }

    std::string_view text_;
    int depth_ = 0; // of brackets and signs
};

} // namespace

std::int32_t qnc_condition(std::string_view text) {
    return evaluator(text).expression();
}
