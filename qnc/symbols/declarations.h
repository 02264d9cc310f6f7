// Reads declarations from token code. Values that they need, such as an array's length, come from
// whoever evaluates expressions.
#pragma once

#include "qnc/symbols/code.h"
#include "qnc/symbols/scopes.h"

#include <functional>
#include <unordered_map>

namespace qnc {

// What stands before the names: "static const char".
struct specifiers {
    enum class storage : std::uint8_t { automatic, fixed, external, in_register, type_name };
    storage where = storage::automatic;
    bool has_type = false; // or it is int, which older programs leave out before functions
    const qnc::type *type = nullptr;
};

struct declarator {
    std::uint32_t name = 0; // 0 for none, in a prototype
    const qnc::type *type = nullptr;
    bool is_open = false;     // "[]": `type` is that of an element
    bool is_function = false; // its '(' comes next; `type` is what it returns
    std::uint32_t position = 0;
};

struct parameter {
    std::uint32_t name = 0;
    const qnc::type *type = nullptr;
    bool is_register = false;
};

struct prototype {
    const qnc::type *returns = nullptr;
    bool has_type = false;
    bool is_checked = false;  // "()" tells nothing about the parameters
    bool is_variadic = false; // "..."
    std::vector<parameter> parameters;
};

class declarations {
  public:
    declarations(qnc::code &code, qnc::types &types, qnc::scopes &scopes,
                 std::function<std::int32_t()> constant)
        : code_(code), types_(types), scopes_(scopes), constant_(std::move(constant)) {}

    // Whether a declaration, or the type of a cast, comes next.
    bool is_next();

    specifiers read_specifiers();
    declarator read_declarator(const type *base, bool needs_name = true);
    prototype read_parameters(const specifiers &before, const declarator &function);
    const type *read_type_name(); // "char *", as in casts

  private:
    const type *read_record(bool is_union, bool is_const);
    std::vector<member> read_members();
    void read_enum();
    const type *read_dimensions(declarator &named, const type *element);

    qnc::code &code_;
    qnc::types &types_;
    qnc::scopes &scopes_;
    std::function<std::int32_t()> constant_;

    // Those that were read: a function's own are declared again whenever it runs.
    struct known_record {
        record *fields;
        std::uint32_t end;
    };
    std::unordered_map<std::uint32_t, known_record> records_; // by their place in the code
    int depth_ = 0;                                           // of structs in structs
};

} // namespace qnc
