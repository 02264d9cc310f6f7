/*
 * Turns the tokens of C declarations into types, and enters struct tags and enum constants in the
 * scopes along the way. A caller reads the specifiers once, then a declarator for each name,
 * starting from the type the specifiers gave, and for a function its parameters, whose '(' the
 * declarator leaves unread. Variables and typedefs are only returned, so entering them is left to
 * the caller. Struct bodies lead back into the same methods for their members, and a finished body
 * is remembered by its place in the code, so that meeting it again gives the same type.
 */
#include "qnc/symbols/declarations.h"

#include <algorithm>

namespace qnc {

namespace {

// Bodies of structs within structs are read by recursion, so this bounds the stack: the 33rd level
// fails.
constexpr int deepest = 32;

// The codes of types that are named by one word; QNC_VOID for other tokens and "void" itself.
qnc_type named_type(std::uint8_t token) {
    switch (token) {
    case TOKEN_CHAR: return QNC_CHAR;
    case TOKEN_SHORT: return QNC_SHORT;
    case TOKEN_INT: return QNC_INT;
    case TOKEN_LONG: return QNC_LONG;
    case TOKEN_FLOAT:
    case TOKEN_DOUBLE: return QNC_DOUBLE;
    default: return QNC_VOID;
    }
}

// "short int", "long int", "long double".
qnc_type together(qnc_type first, qnc_type second) {
    // QNC_VOID means that no type word came before. A repeated word changes nothing, so "long
    // long" is a long.
    if (first == QNC_VOID || first == second) return second;
    // Sorting the pair makes "int short" the same as "short int". The tests below rely on the
    // codes rising from short over int and long to double.
    const auto [less, more] = std::minmax(first, second);
    if (more == QNC_INT && less == QNC_SHORT) return QNC_SHORT;
    if (less == QNC_INT && more == QNC_LONG) return QNC_LONG;
    if (less == QNC_LONG && more == QNC_DOUBLE) return QNC_DOUBLE;
    fail(QNC_DECLARATION);
}

} // namespace

bool declarations::is_next() {
    const std::uint8_t token = code_.peek();
    switch (token) {
    case TOKEN_AUTO:
    case TOKEN_CONST:
    case TOKEN_ENUM:
    case TOKEN_EXTERN:
    case TOKEN_REGISTER:
    case TOKEN_STATIC:
    case TOKEN_STRUCT:
    case TOKEN_TYPEDEF:
    case TOKEN_UNION:
    case TOKEN_UNSIGNED:
    case TOKEN_VOID:
    case TOKEN_VOLATILE: return true;
    case TOKEN_NAME:
    case TOKEN_KNOWN_FUNCTION: break;
    default: return named_type(token) != QNC_VOID;
    }
    // A name begins a declaration only if its innermost meaning is a typedef, so a variable that
    // hides the typedef makes this false. The name has to be taken to be looked up, and the
    // position is put back for the caller to read it again.
    const std::uint32_t here = code_.position();
    const symbol *const found = scopes_.find(code_.take_name(QNC_MISSING_IDENTIFIER));
    code_.go(here);
    return found != nullptr && found->is == symbol::role::type_name;
}

specifiers declarations::read_specifiers() {
    specifiers found;
    qnc_type code = QNC_VOID;
    bool is_unsigned = false, is_const = false;
    for (;;) {
        const std::uint8_t token = code_.peek();
        if (code::is_name(token)) {
            // Once there is a type, a further name is the one being declared, even if it is also a
            // typedef's.
            if (found.has_type || !is_next()) break;
            found.type = scopes_.find(code_.take_name(QNC_MISSING_IDENTIFIER))->type;
            found.has_type = true;
            continue;
        }
        if (!is_next()) break;
        code_.take();
        switch (token) {
        case TOKEN_AUTO:
        case TOKEN_VOLATILE: break;
        case TOKEN_CONST: is_const = true; break;
        case TOKEN_EXTERN: found.where = specifiers::storage::external; break;
        case TOKEN_STATIC: found.where = specifiers::storage::fixed; break;
        case TOKEN_REGISTER: found.where = specifiers::storage::in_register; break;
        case TOKEN_TYPEDEF: found.where = specifiers::storage::type_name; break;
        default:
            // Only a struct, union, typedef or void sets the type this early, and none of them
            // combines with another type word.
            if (found.type != nullptr) fail(QNC_DECLARATION);
            found.has_type = true;
            if (token == TOKEN_UNSIGNED) {
                is_unsigned = true;
                // A "char" or "short" that came before "unsigned" is kept.
                if (code == QNC_VOID) code = QNC_INT;
            } else if (token == TOKEN_STRUCT || token == TOKEN_UNION) {
                found.type = read_record(token == TOKEN_UNION, is_const);
            } else if (token == TOKEN_ENUM) {
                read_enum();
                code = QNC_INT;
            } else if (token == TOKEN_VOID) {
                found.type = types_.of(QNC_VOID, false, is_const);
            } else {
                // The int of "unsigned" alone gives way to "char" behind it.
                const bool is_default = is_unsigned && code == QNC_INT;
                code = is_default ? named_type(token) : together(code, named_type(token));
            }
        }
    }
    // Without any type word the result is int, while has_type stays false so that the caller can
    // tell.
    if (found.type == nullptr)
        found.type = types_.of(code == QNC_VOID ? QNC_INT : code, is_unsigned, is_const);
    else if (is_const && found.type->is == form::record)
        found.type = found.type->fields->constant;
    else if (is_const && found.type->is <= form::real)
        found.type = types_.of(found.type->code,
                               found.type->is == form::uint8 || found.type->is == form::uint16 ||
                                   found.type->is == form::uint32,
                               true);
    return found;
}

// ---------------------------------------------------------------- structs, unions and enums

const type *declarations::read_record(bool is_union, bool is_const) {
    const std::uint32_t name =
        code::is_name(code_.peek()) ? code_.take_name(QNC_MISSING_IDENTIFIER) : 0;
    const auto chosen = [&](const record &fields) {
        return is_const ? fields.constant : fields.plain;
    };
    const auto declare = [&](record *fields) {
        symbol tag;
        tag.name = name;
        tag.is = symbol::role::tag;
        tag.type = fields->plain;
        if (name != 0) scopes_.declare(tag);
        return fields;
    };
    const symbol *const known = name == 0 ? nullptr : scopes_.find_tag(name);
    // Without a body this refers to a known tag or announces a new one, whose record stays
    // incomplete until a body follows. Pointers to it can be made meanwhile.
    if (!code_.take_if('{')) {
        if (name == 0) fail(QNC_MISSING_IDENTIFIER);
        return chosen(known != nullptr ? *known->type->fields
                                       : *declare(types_.add_record(is_union)));
    }
    const std::uint32_t here = code_.position();
    // The same body comes by again when its function runs again. The tag is declared anew in the
    // present scope, but the record must be the old one, since types are compared by their
    // record's address. The members are jumped over.
    if (const auto again = records_.find(here); again != records_.end()) {
        declare(again->second.fields);
        code_.go(again->second.end);
        return chosen(*again->second.fields);
    }
    // An announced record is filled in place, so that pointers made to it earlier see the members.
    // A tag that is already complete gets a new record, which hides it from an inner block and
    // fails in the same one.
    const bool is_announced = known != nullptr && !known->type->fields->is_complete;
    // The tag has to be declared before the members are read, or "struct node *next" within struct
    // node would announce another record.
    record *const fields =
        is_announced ? known->type->fields : declare(types_.add_record(is_union));
    fields->is_union = is_union;
    std::vector<member> members = read_members();
    scopes_.count_members(members.size());
    types_.complete(*fields, std::move(members));
    // Noted only after the body was read to its end, as the position is now behind the '}'.
    records_[here] = {fields, code_.position()};
    return chosen(*fields);
}

// Expects the '{' to be taken, and takes the matching '}' itself.
std::vector<member> declarations::read_members() {
    if (++depth_ > deepest) fail(QNC_NESTED_TOO_DEEP);
    std::vector<member> members;
    while (!code_.take_if('}')) {
        if (!is_next()) fail(code_.peek() == TOKEN_END ? QNC_MISSING_BRACE : QNC_TYPE_NEEDED);
        const specifiers before = read_specifiers();
        do {
            const declarator found = read_declarator(before.type);
            // Each member needs a known size. The record being read is still incomplete here, so
            // it can hold a pointer to itself but not itself.
            if (found.is_open || found.is_function || found.type->is == form::nothing ||
                (found.type->is == form::record && !found.type->fields->is_complete))
                fail(QNC_DECLARATION);
            if (std::ranges::find(members, found.name, &member::symbol) != members.end())
                fail(QNC_ALREADY_DECLARED);
            // The offset stays 0 until types::complete lays out the members.
            members.push_back({found.name, found.type, 0});
        } while (code_.take_if(','));
        code_.expect(';', QNC_MISSING_SEMICOLON);
    }
    --depth_;
    return members;
}

// The enum's own name is read and dropped, never declared, so "enum" with any name and no braces
// is accepted as int.
void declarations::read_enum() {
    const bool has_name = code::is_name(code_.peek());
    if (has_name) code_.take_name(QNC_ENUM); // an int by another name
    if (!code_.take_if('{')) {
        if (!has_name) fail(QNC_ENUM);
        return;
    }
    // A constant without a value is one more than the last: "{a, b = 5, c}" gives 0, 5 and 6.
    // Since '}' is tested first, a comma may stand before it.
    for (std::int32_t next = 0; !code_.take_if('}');) {
        symbol constant;
        constant.name = code_.take_name(QNC_ENUM);
        constant.is = symbol::role::constant;
        constant.type = types_.of(QNC_INT);
        constant.value = code_.take_if('=') ? constant_() : next;
        // Added as unsigned, because one more than the largest int32 would be undefined as signed;
        // here it wraps to the smallest.
        next = static_cast<std::int32_t>(static_cast<std::uint32_t>(constant.value) + 1);
        // Declared one by one, so the scopes already know a constant when the next value is read.
        scopes_.declare(constant);
        if (!code_.take_if(',') && code_.peek() != '}') fail(QNC_ENUM);
    }
}

// ---------------------------------------------------------------- what is declared

declarator declarations::read_declarator(const type *base, bool needs_name) {
    declarator found;
    // Each '*' wraps the type so far, so "char **p" is a pointer to a pointer to char. A "const"
    // behind a star is read but not kept.
    while (code_.take_if('*')) {
        base = types_.pointer_to(base);
        while (code_.take_if(TOKEN_CONST) || code_.take_if(TOKEN_VOLATILE)) {
        }
    }
    if (needs_name || code::is_name(code_.peek())) {
        found.name = code_.take_name(QNC_MISSING_IDENTIFIER);
        found.position = code_.position();
    }
    // Where the name is optional, as in parameters and casts, a '(' is never taken for a
    // function's.
    found.is_function = needs_name && code_.peek() == '(';
    found.type = found.is_function ? base : read_dimensions(found, base);
    return found;
}

// Returns the element type itself if no '[' follows. An open first dimension is only flagged: "int
// a[][3]" gives is_open and the type int[3].
const type *declarations::read_dimensions(declarator &named, const type *element) {
    constexpr std::size_t most = 4;
    std::vector<std::int32_t> lengths;
    while (code_.take_if('[')) {
        // The open dimension isn't in `lengths` but counts towards the four.
        if (lengths.size() + (named.is_open ? 1 : 0) == most) fail(QNC_TOO_MANY_DIMENSIONS);
        if (lengths.empty() && !named.is_open && code_.take_if(']')) {
            named.is_open = true;
            continue;
        }
        lengths.push_back(constant_());
        if (lengths.back() < 0) fail(QNC_NEGATIVE_DIMENSION);
        code_.expect(']', QNC_MISSING_BRACKET);
    }
    if ((named.is_open || !lengths.empty()) &&
        (element->is == form::nothing ||
         (element->is == form::record && !element->fields->is_complete)))
        fail(QNC_DECLARATION);
    // The last length belongs to the innermost array, so building starts from the back: "int
    // a[2][3]" makes int[3] of 12 bytes, then two of those, 24 bytes.
    for (; !lengths.empty(); lengths.pop_back())
        element = types_.array_of(element, static_cast<std::uint32_t>(lengths.back()));
    return element;
}

prototype declarations::read_parameters(const specifiers &before, const declarator &function) {
    prototype found;
    found.returns = function.type;
    // A star is enough to name a type: "*f()" has no type word, but its type is no longer the one
    // from the specifiers.
    found.has_type = before.has_type || function.type != before.type;
    code_.expect('(', QNC_MISSING_PARENTHESIS);
    // Returns before is_checked is set, which sets "()" apart from "(void)".
    if (code_.take_if(')')) return found;
    found.is_checked = true;
    do {
        if (code_.take_if(TOKEN_ELLIPSIS)) {
            found.is_variadic = true;
            break;
        }
        if (!is_next()) fail(QNC_TYPE_NEEDED);
        const specifiers each = read_specifiers();
        const declarator named = read_declarator(each.type, false);
        const type *shape = named.type;
        if (shape->is == form::nothing) { // "(void)"
            if (named.name != 0 || !found.parameters.empty()) fail(QNC_DECLARATION);
            break;
        }
        // Arrays are passed as pointers to their first element. An open array's type is already
        // that of its element, so it must be tested first: "int a[][3]" and "int a[2][3]" both
        // become a pointer to int[3].
        if (named.is_open)
            shape = types_.pointer_to(shape);
        else if (shape->is == form::array)
            shape = types_.pointer_to(shape->target);
        found.parameters.push_back(
            {named.name, shape, each.where == specifiers::storage::in_register});
    } while (code_.take_if(','));
    code_.expect(')', QNC_MISSING_BRACKET);
    return found;
}

const type *declarations::read_type_name() {
    const specifiers before = read_specifiers();
    const declarator found = read_declarator(before.type, false);
    // The name was optional above, so one that is there has to be refused here.
    if (found.name != 0 || found.is_open) fail(QNC_DECLARATION);
    return found.type;
}

} // namespace qnc
