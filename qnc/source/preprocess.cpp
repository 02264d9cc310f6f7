/*
 * Turns a script into text without comments and directives, with macros replaced and only the
 * chosen branches left. take_file() reads line by line; take_line() sends a line to its directive,
 * or through without_comments() and the macros to out_. An #include runs take_file() again on the
 * same object: macros, levels and output carry over, while rest_, at_ and outer_levels_ are put
 * back afterwards. Faults are thrown without a place and run() adds at_, so at_ has to follow
 * every line read.
 */
#include "qnc/source/condition.h"
#include "qnc/source/includes.h"
#include "qnc/source/internal.h"
#include "qnc/source/macros.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/turn/turn.h"

#include <algorithm>
#include <utility>

namespace {

class preprocessor {
  public:
    explicit preprocessor(std::vector<std::string> &files) : files_(files) {}

    // Good for one run, as the output is moved out.
    std::string run(std::string_view text) {
        try {
            take_file(text);
        } catch (qnc_fault &fault) {
            // A fault in an include file leaves at_ there, so the place names that file and not
            // the #include.
            fault.place = at_;
            throw;
        }
        return std::move(out_);
    }

  private:
    void take_file(std::string_view text) {
        // Counted at each inclusion, so a file that is included again and again meets the limit
        // too.
        macros_.spend(text.size());
        rest_ = text;
        outer_levels_ = levels_.size();
        while (!rest_.empty()) {
            take_line(next_line());
            turn_share();
        }
        // An #if has to end in the file that opened it.
        if (levels_.size() != outer_levels_) throw qnc_fault{QNC_IF_WITHOUT_ENDIF, {}};
    }

    std::string_view next_line() {
        const std::size_t length = rest_.find('\n');
        ++at_.line;
        if (length == std::string_view::npos) {
            log_printf(LOG_DEBUG, "PREPROC: len = %zu, lastchar = 0x%02x, line = \"%s\" \n",
                       rest_.size(), static_cast<unsigned char>(rest_.back()),
                       std::string(rest_).c_str());
            throw qnc_fault{QNC_LINE_TOO_LONG, {}, "Press Enter behind the last line"};
        }
        const std::string_view line = rest_.substr(0, length);
        rest_.remove_prefix(length + 1);
        return line;
    }

    void take_line(std::string_view line) {
        const std::string_view text = str_trim_left(line);
        // Comes before the test for skipping, because #else and #endif have to be seen among
        // skipped lines. Other skipped lines aren't searched for literals or comments, so a lone
        // quote there is no fault.
        if (text.starts_with('#')) return take_directive(text.substr(1));
        if (is_skipping()) return;
        int begins_in = at_.line;
        // Lines are expanded one by one, so the arguments of a macro can't go on in the next line
        // unless a comment joins the two.
        const std::string expanded = macros_.expand(without_comments(line, begins_in));
        if (expanded.empty()) return;
        out_ += str_printf("\n/*%d:%d*/", at_.file, begins_in) + expanded;
        if (out_.size() > qnc_source_size) {
            log_printf(LOG_DEBUG, "PREPROC: pre-processed source overflows buffer\n");
            throw qnc_fault{QNC_SOURCE_TOO_LONG, {}};
        }
    }

    // Reads on where a comment does. `begins_in` becomes the line where the text begins.
    std::string without_comments(std::string_view line, int &begins_in) {
        std::string text;
        char quote = '\0';
        while (!line.empty()) {
            const char next = line.front();
            if (quote == '\0' && line.starts_with("//")) break;
            if (quote == '\0' && line.starts_with("/*")) {
                line = behind_comment(line.substr(2));
                if (str_trim(text).empty()) begins_in = at_.line;
                text += ' ';
                continue;
            }
            if (next == quote)
                quote = '\0';
            else if (quote == '\0' && (next == '"' || next == '\''))
                quote = next;
            // A backslash in a literal takes the next character along, or \" would end it.
            const std::size_t length = quote != '\0' && next == '\\' && line.size() > 1 ? 2 : 1;
            text += line.substr(0, length);
            line.remove_prefix(length);
        }
        return text;
    }

    std::string_view behind_comment(std::string_view line) {
        const int begun = at_.line;
        for (;;) {
            const std::size_t end = line.find("*/");
            if (end != std::string_view::npos) return line.substr(end + 2);
            if (rest_.empty()) {
                at_.line = begun; // the end of the file tells nobody where it is missing
                throw qnc_fault{QNC_UNTERMINATED_COMMENT, {}};
            }
            line = next_line();
        }
    }

    // ------------------------------------------------------------ directives

    struct directive {
        std::string_view name;
        void (preprocessor::*take)(std::string_view text);
        bool always = false; // also where lines are skipped
    };

    void take_directive(std::string_view text) {
        // Those marked true run among skipped lines too: a nested #if has to open a level there,
        // or its #endif would close the wrong one.
        static constexpr directive directives[] = {
            {"define", &preprocessor::take_define},
            {"elif", &preprocessor::take_elif, true},
            {"else", &preprocessor::take_else, true},
            {"endif", &preprocessor::take_endif, true},
            {"error", &preprocessor::take_error},
            {"if", &preprocessor::take_if, true},
            {"ifdef", &preprocessor::take_ifdef, true},
            {"ifndef", &preprocessor::take_ifndef, true},
            {"include", &preprocessor::take_include},
            {"undef", &preprocessor::take_undef},
        };
        text = str_trim_left(text);
        const std::string_view name = qnc_take_name(text);
        const auto found = std::ranges::find(directives, name, &directive::name);
        if (found != std::end(directives)) {
            if (found->always || !is_skipping()) (this->*found->take)(text);
        } else if (!name.empty() && !is_skipping())
            throw qnc_fault{QNC_DIRECTIVE, {}};
    }

    // All that belongs to a directive: a backslash at the end of a line joins the next one.
    std::string whole(std::string_view text) {
        int begins_in = 0;
        // Comments go first, so a backslash inside one joins nothing, while one with only a
        // comment behind it still does.
        std::string all(str_trim(without_comments(text, begins_in)));
        while (all.ends_with('\\') && !rest_.empty()) {
            all.pop_back();
            all += std::string(str_trim_right(without_comments(next_line(), begins_in)));
        }
        return all;
    }

    void take_define(std::string_view text) { macros_.define(whole(text)); }
    void take_undef(std::string_view text) { macros_.remove(name_in(text)); }

    void take_error(std::string_view text) {
        constexpr std::size_t longest = 160;
        throw qnc_fault{QNC_ERROR_DIRECTIVE, {}, std::string(utf8_cut(str_trim(text), longest))};
    }

    static std::string_view name_in(std::string_view text) {
        text = str_trim_left(text);
        return qnc_take_name(text);
    }

    // ------------------------------------------------------------ conditions

    struct level {
        bool skips;
        bool is_taken; // one of its branches was, or none may be
    };

    // Asking the innermost level is enough, because a level opened among skipped lines skips in
    // all its branches.
    bool is_skipping() const { return !levels_.empty() && levels_.back().skips; }

    // Among skipped lines is_taken begins as true, so no #elif or #else of this #if can open.
    // Levels of all the files that are open count together towards the limit.
    void open_level(bool is_true) {
        constexpr std::size_t deepest = 25;
        if (levels_.size() == deepest) throw qnc_fault{QNC_IFS_TOO_DEEP, {}};
        levels_.push_back({!is_true, is_true || is_skipping()});
    }
    // A level from an outer file isn't own, so an include file can't end or turn the #if around
    // it.
    level &own_level(int error) {
        if (levels_.size() == outer_levels_) throw qnc_fault{error, {}};
        return levels_.back();
    }

    // Among skipped lines the condition isn't worked out, so 1 / 0 is no fault there.
    void take_if(std::string_view text) { open_level(!is_skipping() && is_true(text)); }
    void take_ifdef(std::string_view text) {
        open_level(!is_skipping() && macros_.has(name_in(text)));
    }
    void take_ifndef(std::string_view text) {
        open_level(!is_skipping() && !macros_.has(name_in(text)));
    }
    void take_elif(std::string_view text) {
        level &own = own_level(QNC_ELIF_WITHOUT_IF);
        // After "#if 0", a first "#elif 1" clears skips and sets is_taken. A second one finds
        // is_taken set and skips without working out its condition.
        own.skips = own.is_taken || !is_true(text);
        own.is_taken = own.is_taken || !own.skips;
    }
    void take_else(std::string_view) {
        level &own = own_level(QNC_ELSE_WITHOUT_IF);
        // Skips if a branch was taken, and sets is_taken so that whatever branch follows before
        // the #endif skips too.
        own.skips = std::exchange(own.is_taken, true);
    }
    void take_endif(std::string_view) {
        own_level(QNC_ENDIF_WITHOUT_IF);
        levels_.pop_back();
    }

    bool is_true(std::string_view text) {
        const std::string condition = whole(text);
        // `defined` has to go first: expanding would turn defined QNC_VERSION into defined "4.1".
        return qnc_condition(macros_.expand(with_defined(condition))) != 0;
    }

    // "defined NAME" and "defined(NAME)" become 1 or 0 before macros are replaced.
    std::string with_defined(std::string_view text) const {
        qnc_joined_text result;
        for (std::string_view token = qnc_take_token(text); !token.empty();
             token = qnc_take_token(text)) {
            if (token != "defined") {
                result.add(token);
                continue;
            }
            std::string_view name = qnc_take_token(text);
            const bool in_brackets = name == "(";
            if (in_brackets) name = qnc_take_token(text);
            if (in_brackets && qnc_take_token(text) != ")") {
                log_printf(LOG_DEBUG, "PREPROC: defined(%s missing right bracket\n",
                           std::string(name).c_str());
                throw qnc_fault{QNC_MISSING_BRACKET, {}};
            }
            result.add(macros_.has(name) ? "1" : "0");
        }
        return result.take();
    }

    // ------------------------------------------------------------ include files

    void take_include(std::string_view text) {
        constexpr int deepest = 10;
        if (includes_ == deepest) throw qnc_fault{QNC_INCLUDES_TOO_DEEP, {}};
        const std::optional<qnc_include> found = qnc_find_include(str_trim(text), files_[at_.file]);
        if (!found) throw qnc_fault{QNC_INCLUDE_NOT_FOUND, {}};

        // `found` has to live until take_file() returns, because rest_ looks into its text.
        const std::string_view rest = rest_;
        const qnc_place place = at_;
        const std::size_t levels = outer_levels_;
        at_ = {number_of(found->path), 0};
        ++includes_;
        take_file(found->text);
        --includes_;
        outer_levels_ = levels;
        at_ = place;
        rest_ = rest;
    }

    // A path keeps its number however often it is included. Numbers have to fit in 8 bits, so 256
    // files are the most, the script among them.
    std::uint8_t number_of(const std::string &file) {
        constexpr std::size_t most = 256;
        const auto known = std::ranges::find(files_, file);
        const auto number = static_cast<std::size_t>(known - files_.begin());
        if (number == most) throw qnc_fault{QNC_INCLUDES_TOO_DEEP, {}};
        if (known == files_.end()) files_.push_back(file);
        return static_cast<std::uint8_t>(number);
    }

    std::vector<std::string> &files_;
    qnc_macros macros_;
    std::string out_;
    std::string_view rest_; // of the file that is read
    qnc_place at_;
    std::vector<level> levels_;
    std::size_t outer_levels_ = 0; // which the files around this one opened
    int includes_ = 0;
};

} // namespace

// `files` has to hold the script's path as its first entry, because its #include lines look beside
// it.
std::string qnc_preprocess(std::vector<std::string> &files, std::string_view text) {
    return preprocessor(files).run(text);
}
