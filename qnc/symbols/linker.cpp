/*
 * Finds what a program refers to but never defines, and throws a fault for the first such thing.
 * Extern variables left without a definition come first, then functions with neither a body nor a
 * builtin, then the names used in each body. For the last, a body's tokens are walked once from
 * its '{' to the matching '}', with a few flags that tell whether a statement begins and whether
 * the next name is being declared or used. Locals are kept in a stack that shrinks when their
 * block closes.
 */
#include "qnc/symbols/linker.h"

#include "runtime/logger/logger.h"

#include <algorithm>

namespace qnc {

namespace {

// Looks through one function's body for names that nothing stands behind. It knows declarations
// only as far as this takes: what else is wrong in them shows when they are reached.
class name_check {
  public:
    name_check(const qnc_program &program, code &code, scopes &globals, const function &checked)
        : program_(program), code_(code), globals_(globals) {
        // Parameters lie below the first block's mark, so they stay known until the body ends.
        for (const parameter &each : checked.shape.parameters)
            locals_.push_back({each.name, false});
        code_.go(checked.body);
    }

    // The first token is the body's '{', which puts a block on the stack; the walk ends when the
    // last block is closed.
    void run(const std::string &name) {
        do {
            const std::uint8_t token = code_.take();
            if (token == TOKEN_END) fail(QNC_MISSING_BRACE);
            if (code::is_name(token))
                take_name(code_.symbol(token), token, name);
            else
                take_other(token);
        } while (!blocks_.empty());
    }

  private:
    struct local {
        std::uint32_t name;
        bool is_type;
    };

    const local *find(std::uint32_t name) const {
        // Searched from the back, so that the innermost declaration of a name wins.
        const auto found = std::find_if(locals_.rbegin(), locals_.rend(),
                                        [&](const local &each) { return each.name == name; });
        return found == locals_.rend() ? nullptr : &*found;
    }

    bool is_type(std::uint32_t name) const {
        // A local decides alone: a variable that is named like a global typedef hides it.
        if (const local *const found = find(name)) return found->is_type;
        const symbol *const global = globals_.find(name);
        return global != nullptr && global->is == symbol::role::type_name;
    }

    bool is_function(std::uint32_t name) const {
        return std::ranges::find(program_.functions, name, &qnc_function::symbol) !=
                   program_.functions.end() ||
               (code_.peek() == '(' && qnc_builtin_find(program_.names.name(name)) != nullptr);
    }

    // Sorts a name into one of three cases: the type of a declaration, the name it declares, or a
    // use, which must be known. The order matters, since the same typedef name can be any of them.
    void take_name(std::uint32_t name, std::uint8_t token, const std::string &function) {
        const bool is_first = std::exchange(begins_statement_, false);
        // After "static" a typedef's name is still the type. Once a type was seen, the next name
        // is the declared one, even if a typedef has it too.
        if (awaits_name_ && !has_type_ && is_type(name)) {
            has_type_ = true;
            return;
        }
        if (std::exchange(awaits_name_, false)) {
            // Known from here on, so its own initializer may refer to it.
            locals_.push_back({name, is_typedef_});
            if (code_.take_if('(')) code_.skip_pair('(', ')'); // a function's parameters
            return;
        }
        // A typedef's name opens a declaration only at the start of a statement; elsewhere, as in
        // a cast, it is a mere use.
        if (is_first && is_type(name)) {
            begin_declaration(false);
            has_type_ = true;
            return;
        }
        if (find(name) != nullptr || globals_.find(name) != nullptr) return;
        if (is_function(name)) return;
        log_printf(LOG_DEBUG, "LINKER: error function %s, token %c\n", function.c_str(), token);
        throw qnc_fault{code_.peek() == '(' ? QNC_UNKNOWN_FUNCTION : QNC_UNKNOWN_IDENTIFIER,
                        {},
                        program_.names.name(name)};
    }

    void begin_declaration(bool is_typedef) {
        is_declaration_ = awaits_name_ = true;
        is_typedef_ = is_typedef;
        has_type_ = false;
        // Counted from the declaration on, so that 0 means outside of its brackets.
        nesting_ = 0;
    }

    void take_other(std::uint8_t token) {
        const bool is_first = std::exchange(begins_statement_, false);
        // Goes first, so that what belongs to the token isn't read as tokens of its own.
        code_.skip_operand(token);
        switch (token) {
        case '{':
            // The braces of an initializer are noted too, so that each '}' finds its own '{'.
            // Within a declaration they begin no statement.
            blocks_.push_back(locals_.size());
            ++nesting_;
            begins_statement_ = !is_declaration_;
            break;
        case '}':
            if (!is_declaration_) locals_.resize(blocks_.back());
            blocks_.pop_back();
            --nesting_;
            begins_statement_ = !is_declaration_;
            break;
        case '(':
        case '[': ++nesting_; break;
        case ')':
        case ']': --nesting_; break;
        case ';':
            is_declaration_ = awaits_name_ = false;
            begins_statement_ = true;
            break;
        // In "int a = f(1, 2), b;" the first comma stands at nesting 1 and separates arguments,
        // the second at 0 and announces the name b.
        case ',': awaits_name_ = is_declaration_ && nesting_ == 0; break;
        case '.':
        case TOKEN_ARROW:
        // Members and labels are not among the scopes' names, so looking them up would report them
        // as unknown.
        case TOKEN_GOTO: skip_name(); break;
        case TOKEN_FOR: // "for (int i = 0;": the unknown "i" is not what is wrong
            // Takes the '(' the usual way, to keep the nesting right and to see what stands behind
            // it.
            if (code_.peek() == '(') take_other(code_.take());
            if (is_one_of(code_.peek(), types, storages)) fail(QNC_MISPLACED_DECLARATION);
            break;
        // The constants become locals of the block around them. An enum is also a type word, so it
        // goes on below.
        case TOKEN_ENUM: read_constants(); [[fallthrough]];
        default:
            // A record's body is skipped whole, or its members would count as names that are used.
            if (token == TOKEN_STRUCT || token == TOKEN_UNION) skip_record();
            if (is_first && is_one_of(token, types, storages))
                begin_declaration(token == TOKEN_TYPEDEF);
            // Must follow begin_declaration, which clears has_type_. "int" sets it at once, while
            // "static" leaves it unset for a typedef's name.
            has_type_ |= is_one_of(token, types);
        }
    }

    static constexpr std::array types{TOKEN_CHAR,  TOKEN_SHORT,  TOKEN_INT,  TOKEN_LONG,
                                      TOKEN_FLOAT, TOKEN_DOUBLE, TOKEN_VOID, TOKEN_UNSIGNED,
                                      TOKEN_ENUM,  TOKEN_STRUCT, TOKEN_UNION};
    static constexpr std::array storages{TOKEN_AUTO,   TOKEN_CONST,   TOKEN_EXTERN,  TOKEN_REGISTER,
                                         TOKEN_STATIC, TOKEN_TYPEDEF, TOKEN_VOLATILE};
    template <typename... Lists> static bool is_one_of(std::uint8_t token, const Lists &...lists) {
        return ((std::ranges::find(lists, token) != lists.end()) || ...);
    }

    void skip_name() {
        if (code::is_name(code_.peek())) code_.take_name(QNC_MISSING_IDENTIFIER);
    }

    void skip_record() {
        skip_name();
        if (code_.take_if('{')) code_.skip_pair('{', '}');
    }

    void read_constants() {
        skip_name();
        if (!code_.take_if('{')) return;
        while (!code_.take_if('}')) {
            if (code::is_name(code_.peek())) locals_.push_back({code_.take_name(QNC_ENUM), false});
            // The value is passed over, so names in it are not checked.
            code_.skip_element();
            if (!code_.take_if(',') && code_.peek() != '}') fail(QNC_ENUM);
        }
    }

    const qnc_program &program_;
    code &code_;
    scopes &globals_;
    std::vector<local> locals_;
    std::vector<std::size_t> blocks_; // how many locals there were before
    bool begins_statement_ = false;
    bool is_declaration_ = false;
    bool is_typedef_ = false;
    bool awaits_name_ = false; // of what is declared
    bool has_type_ = false;
    int nesting_ = 0; // of brackets within the declaration
};

} // namespace

// Expects that no frame is open, so that the scopes answer with globals only. `functions` and the
// program's table run in parallel: the same index means the same function.
void check_links(const qnc_program &program, code &code, scopes &globals,
                 const std::vector<function> &functions) {
    for (const symbol &each : globals.globals())
        if (each.is == symbol::role::external) throw qnc_fault{QNC_UNRESOLVED_EXTERN, each.place};
    for (std::size_t i = 0; i < functions.size(); ++i)
        if (functions[i].body == 0 && functions[i].builtin == nullptr)
            throw qnc_fault{QNC_UNDEFINED_FUNCTION,
                            {program.functions[i].file, program.functions[i].line}};
    // A second loop, so that a function without a body is reported before a wrong name in another
    // one.
    for (std::size_t i = 0; i < functions.size(); ++i)
        if (functions[i].body != 0)
            name_check(program, code, globals, functions[i]).run(program.functions[i].name);
}

} // namespace qnc
