// What stands outside of functions is read once, before the script runs.
#include "qnc/run/machine.h"

namespace qnc {

void machine::link() {
    functions_.resize(program_.functions.size());
    // One more than there are names, so that the highest name index fits; 0 stands for no name.
    callees_.resize(std::size_t{program_.names.size()} + 1);
    // Every function gets its index before any declaration is read, so a body may call one that is
    // defined further down. The built-in of the same name serves where the script gives no body.
    for (std::size_t i = 0; i < functions_.size(); ++i) {
        functions_[i].builtin = qnc_builtin_find(program_.names.name(program_.functions[i].symbol));
        callees_[program_.functions[i].symbol].function = static_cast<std::int32_t>(i);
    }
    while (code_.peek() != TOKEN_END) {
        declare(declarations_.read_specifiers());
        evaluate();
    }
    check_links(program_, code_, scopes_, functions_);
}

void machine::declare_function(const specifiers &before, const declarator &named) {
    const std::int32_t index = callees_[named.name].function;
    if (index < 0) fail(QNC_FUNCTION_NAME_EXPECTED);
    function &declared = functions_[static_cast<std::size_t>(index)];
    prototype shape = declarations_.read_parameters(before, named);
    const bool has_body = code_.peek() == '{';
    if (has_body && declared.body != 0) fail(QNC_FUNCTION_REDEFINED);
    // "int f(int);" holds for "int f()", too, and what has a body knows the parameters' names.
    if (declared.body == 0 && (has_body || !declared.shape.is_checked))
        declared.shape = std::move(shape);
    if (!has_body) return;
    // Remembers the '{' itself, where enter goes to take it. The body is only skipped here.
    declared.body = code_.position();
    code_.take();
    code_.skip_pair('{', '}');
}

// True when the declaration has ended without a semicolon, too.
bool machine::declare_global(const specifiers &before, const declarator &named) {
    if (named.is_function) {
        const std::uint32_t here = code_.position();
        declare_function(before, named);
        const std::int32_t index = callees_[named.name].function;
        // A body behind the starting position was read by this very declaration, and such a one
        // needs no semicolon.
        return functions_[static_cast<std::size_t>(index)].body > here && code_.peek() != ',' &&
               code_.peek() != ';';
    }
    symbol *known = scopes_.find(named.name);
    // "extern" with a value defines the variable, so it counts as an ordinary definition.
    const bool has_value = code_.peek() == '=';
    const bool is_external = before.where == specifiers::storage::external && !has_value;
    const type *const shape = named.is_open && !is_external ? measure(named) : named.type;
    if (known == nullptr) {
        scopes_.declare({.name = named.name,
                         .is = symbol::role::external,
                         .is_register = before.where == specifiers::storage::in_register,
                         .type = shape,
                         .place = place()});
        known = scopes_.find(named.name);
        // An external array of open size gets no space yet; its address stays 0 until a definition
        // tells the size.
        if (!named.is_open || !is_external)
            known->value = static_cast<std::int32_t>(take_data(shape->size));
    } else if ((known->is != symbol::role::external && !is_external) ||
               !is_same_object(known->type, shape)) {
        fail(QNC_ALREADY_DECLARED);
    }
    if (is_external) return false;
    known->is = symbol::role::variable;
    // Space from an external declaration is kept when it is large enough, so addresses handed out
    // already stay good. "extern int a[];" followed by "int a[5];" gets its space here.
    if (known->value == 0 || known->type->size < shape->size)
        known->value = static_cast<std::int32_t>(take_data(shape->size));
    known->type = shape;
    const auto address = static_cast<qnc_address>(known->value);
    return code_.take_if('=') && begin_value(before, shape, address);
}

} // namespace qnc
