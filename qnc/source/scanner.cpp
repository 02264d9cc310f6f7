// From preprocessed text to token code, in one pass.
#include "qnc/errors/errors.h"
#include "qnc/source/internal.h"
#include "qnc/source/source.h"
#include "qnc/source/tokens.h"

#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <bit>
#include <charconv>
#include <optional>

namespace {

// Turns preprocessed text into flat byte code: one byte for each token, with its operand, if it
// has one, straight behind it. run() takes tokens off the front of the text until none is left;
// take_token() picks a reader by the first character, and the readers append to the program's
// code. On the way, functions, labels and name numbers are entered into the program, which is why
// braces, '?' and "case" are followed as they pass. Line marks in the text become line tokens and
// set the place that faults carry.
constexpr std::string_view line_mark = "\n/*"; // FILE:LINE*/

class scanner {
  public:
    scanner(qnc_program &program, std::string_view text)
        : program_(program), code_(program.code), text_(text) {}

    void run() {
        while (!text_.empty()) {
            take_token();
            // Checked behind each token, while at_ still names the line whose token went over the
            // limit.
            need_room();
        }
        put(TOKEN_END);
        code_.push_back(0);
        need_room();
    }

  private:
    [[noreturn]] void fail(int number) const { throw qnc_fault{number, at_}; }

    void need_room() const {
        if (code_.size() <= qnc_code_size) return;
        log_printf(LOG_DEBUG, "SCANNER: tokenised code overflows buffer\n");
        fail(QNC_CODE_FULL);
    }

    // ------------------------------------------------------------ writing

    void put(std::uint8_t token) {
        code_.push_back(token);
        // Blanks don't count, so that begin_body() still finds the ')' in "f() {".
        if (token != ' ') last_ = token;
    }
    void put_word(std::uint32_t value) {
        code_.resize(code_.size() + 4);
        bytes::store_le32(&code_[code_.size() - 4], value);
    }

    // ------------------------------------------------------------ reading

    void take_token() {
        const char first = text_.front();
        if (first == '\r' || first == '\n') return take_line_break();
        if (first == '"') return take_string();
        if (first == '\'') return take_character();
        if (is_name_start(first)) return take_name();
        // ".5" is a number, but the '.' in "a.b" is left to take_operator().
        if (is_digit(first) || (first == '.' && text_.size() > 1 && is_digit(text_[1])))
            return take_number();
        take_operator(first);
    }

    // At the text's beginning; takes nothing off.
    std::optional<std::size_t> place_length(qnc_place &found) const {
        if (!text_.starts_with(line_mark)) return {};
        const char *const end = text_.data() + text_.size();
        const auto file = std::from_chars(text_.data() + line_mark.size(), end, found.file);
        if (file.ptr == end || *file.ptr != ':') return {};
        const auto line = std::from_chars(file.ptr + 1, end, found.line);
        return static_cast<std::size_t>(line.ptr - text_.data()) + 2; // "*/"
    }

    void take_line_break() {
        qnc_place next;
        const auto length = place_length(next);
        // A break without a mark gives no token and leaves at_ as it is.
        if (!length) return text_.remove_prefix(1);
        text_.remove_prefix(std::min(*length, text_.size()));
        at_ = next;
        // Not by put(): last_ has to keep the ')' of a head whose '{' stands on the next line.
        code_.push_back(TOKEN_LINE);
        code_.push_back(next.file);
        put_word(static_cast<std::uint32_t>(next.line));
    }

    // Passes line marks, too, without writing them or changing at_. A caller that wants them in
    // the code has to set text_ back.
    void skip_blanks() {
        while (!text_.empty() && std::string_view(" \r\n").find(text_.front()) != text_.npos) {
            qnc_place next;
            text_.remove_prefix(std::min(place_length(next).value_or(1), text_.size()));
        }
    }

    // Strings that follow each other are one.
    void take_string() {
        put(TOKEN_STRING);
        // An index and no pointer, since code_ may move its bytes while it grows.
        const std::size_t length_at = code_.size();
        put_word(0);
        while (!text_.empty() && text_.front() == '"') {
            text_.remove_prefix(1);
            // An escaped quote is taken together with its backslash, so it doesn't end the string.
            while (!text_.empty() && text_.front() != '"')
                code_.push_back(static_cast<std::uint8_t>(qnc_take_escaped(text_)));
            if (text_.empty()) fail(QNC_UNTERMINATED_STRING);
            text_.remove_prefix(1);
            const std::string_view behind = text_;
            skip_blanks();
            if (text_.empty() || text_.front() != '"') {
                text_ = behind; // the line marks belong into the code
                break;
            }
        }
        code_.push_back(0);
        // The length counts its own four bytes and the zero: 9 for "ab" "cd", 5 for an empty
        // string.
        bytes::store_le32(&code_[length_at], static_cast<std::uint32_t>(code_.size() - length_at));
    }

    void take_character() {
        const qnc_constant found = qnc_take_character(text_);
        if (found.token == 0) fail(QNC_UNTERMINATED_CHARACTER);
        put(TOKEN_CHARACTER);
        code_.push_back(static_cast<std::uint8_t>(found.integer));
    }

    void take_number() {
        const qnc_constant found = qnc_take_number(text_);
        put(found.token);
        // Integers keep their low 32 bits, so 4294967295 reads back as -1.
        if (found.token != TOKEN_DOUBLE_CONSTANT)
            return put_word(static_cast<std::uint32_t>(found.integer));
        code_.resize(code_.size() + 8);
        bytes::store_le64(&code_[code_.size() - 8], std::bit_cast<std::uint64_t>(found.real));
    }

    void take_operator(char first) {
        constexpr std::string_view assigning = "%&*+-/^|";
        constexpr std::string_view alone = " !(),;<>[]~=?:{}.";
        std::uint8_t token = static_cast<std::uint8_t>(first);
        bool may_assign = assigning.find(first) != assigning.npos;
        std::size_t length = 1;
        // Pairs come first, else "<<=" would begin with a single '<'. Here "<<" is taken with
        // length 2, and the '=' behind it then sets the high bit.
        if (const std::uint8_t pair = qnc_operator(text_.substr(0, 2)); pair != 0) {
            token = pair;
            may_assign = pair == TOKEN_SHIFT_LEFT || pair == TOKEN_SHIFT_RIGHT;
            length = 2;
        } else if (text_.starts_with("...")) {
            token = TOKEN_ELLIPSIS;
            length = 3;
        } else if (!may_assign && alone.find(first) == alone.npos) {
            log_printf(LOG_DEBUG, "SCANNER: bad character = '%c' (0x%02X)\n", first, token);
            fail(QNC_LEXICAL);
        }
        text_.remove_prefix(length);
        if (may_assign && text_.starts_with('=')) {
            token |= TOKEN_ASSIGNS;
            text_.remove_prefix(1);
        }
        // Before put(), as begin_body() needs last_ to be the token in front of the '{'.
        note_structure(token);
        put(token);
    }

    // ------------------------------------------------------------ functions, blocks and labels

    void note_structure(std::uint8_t token) {
        // A ':' belongs to an open '?' first, and only then to a "case": in "case a?b:c:" the
        // first one closes the '?' and the second ends the label.
        switch (token) {
        case '?': ++questions_; break;
        case ':':
            if (questions_ > 0)
                --questions_;
            else
                is_case_ = false;
            break;
        case '{':
            if (depth_++ == 0) begin_body();
            // A '?' left without its ':' mustn't hide the labels that follow.
            questions_ = 0;
            break;
        case '}':
            if (depth_ > 0) --depth_;
            questions_ = 0;
            break;
        case ';':
            questions_ = 0;
            // It was a declaration, so no later '{' can belong to it.
            if (depth_ == 0) head_.reset();
            break;
        default: break;
        }
    }

    // Only now it is known that the function isn't just declared here.
    void begin_body() {
        // A '{' behind something else, like '=', opens no function.
        if (!head_ || last_ != ')') return;
        qnc_function &function = program_.functions[head_->function];
        // 0 means that there is no body yet. A head's position is at least 5, behind its token and
        // number, so it can't be mistaken for that.
        if (function.code != 0) fail(QNC_FUNCTION_REDEFINED);
        function.code = head_->code;
        body_of_ = head_->function;
        head_.reset();
    }

    void take_name() {
        const std::string_view name = qnc_take_name(text_);
        if (const std::uint8_t keyword = qnc_keyword(name); keyword != 0) {
            if (keyword == TOKEN_CASE) is_case_ = true;
            return put(keyword);
        }
        // Looks beyond blanks and lines for a ':' or '('. Unless it was a label, text_ goes back,
        // so that what lies between is still written.
        const std::string_view behind = text_;
        skip_blanks();
        const char next = text_.empty() ? '\0' : text_.front();
        const std::uint32_t symbol = number_of(name);
        if (next == ':' && depth_ > 0 && !is_case_ && questions_ == 0) {
            text_.remove_prefix(1);
            // The label itself leaves nothing in the code; it stands for the position of the token
            // that is written next.
            program_.labels.push_back({symbol, body_of_, static_cast<std::uint32_t>(code_.size())});
            return;
        }
        text_ = behind;
        put_name(symbol, name, next == '(' && depth_ == 0);
    }

    std::uint32_t number_of(std::string_view name) {
        try {
            return program_.names.number(name);
        } catch (qnc_fault &fault) {
            // Set here, where the line is known. As the fault is caught by reference, the same one
            // goes on with its place.
            fault.place = at_;
            throw;
        }
    }

    // A function's first head is written with its symbol, later uses with its index in
    // program_.functions: "int f(); int f()" gives A1, then H0. A use before any head stays a
    // plain name.
    void put_name(std::uint32_t symbol, std::string_view name, bool is_head) {
        std::optional<std::uint32_t> function = find_function(symbol);
        if (function) {
            put(TOKEN_KNOWN_FUNCTION);
            put_word(*function);
        } else {
            put(is_head ? TOKEN_DEFINED_FUNCTION : TOKEN_NAME);
            put_word(symbol);
            if (is_head) function = add_function(symbol, name);
        }
        // Set for a known function, too, as its body may follow an earlier declaration.
        if (is_head) head_ = {*function, static_cast<std::uint32_t>(code_.size())};
    }

    std::optional<std::uint32_t> find_function(std::uint32_t symbol) const {
        for (std::size_t i = 0; i < program_.functions.size(); ++i)
            if (program_.functions[i].symbol == symbol) return static_cast<std::uint32_t>(i);
        return {};
    }

    std::uint32_t add_function(std::uint32_t symbol, std::string_view name) {
        constexpr std::size_t most = 400;
        constexpr std::size_t longest_name = 31;
        const std::string shown(name.substr(0, longest_name));
        // 400 functions fit; the next one fails.
        if (program_.functions.size() == most) {
            log_printf(LOG_DEBUG, "SYMBOL: too many functions (%zu) adding function %s\n", most,
                       shown.c_str());
            fail(QNC_FUNCTIONS_FULL);
        }
        qnc_function added;
        added.symbol = symbol;
        // Compared in full; only the shown name is cut to 31 characters.
        added.is_main = name == "main";
        added.file = at_.file;
        added.line = at_.line;
        added.name = shown;
        program_.functions.push_back(std::move(added));
        return static_cast<std::uint32_t>(program_.functions.size() - 1);
    }

    qnc_program &program_;
    std::vector<std::uint8_t> &code_;
    std::string_view text_;
    // From the last line mark that was written; looking ahead doesn't change it.
    qnc_place at_;

    struct function_head {
        std::uint32_t function;
        std::uint32_t code; // behind its name
    };
    std::optional<function_head> head_; // outside of all braces: whose parameters these may be
    // Index of the function whose body began last; labels are recorded under it.
    std::uint32_t body_of_ = 0;
    int depth_ = 0;        // of braces
    int questions_ = 0;    // '?' that wait for their ':'
    bool is_case_ = false; // the next ':' ends a "case"
    // Last token written by put(), blanks left out.
    std::uint8_t last_ = 0;
};

} // namespace

void qnc_scan_script(qnc_program &program, const std::string &path, std::string_view text) {
    // Makes the script itself file 0 in the line marks.
    program.files = {path};
    const std::string source = qnc_preprocess(program.files, text);
    // The scanner holds only a view of source, which has to outlive run().
    scanner(program, source).run();
}
