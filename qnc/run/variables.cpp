// Variables of functions, and the values that new variables begin with.
#include "qnc/run/machine.h"

#include <algorithm>

namespace qnc {

namespace {

constexpr std::uint32_t open_end = UINT32_MAX; // of a list whose length is being counted

// Such an array may be filled from a string.
bool is_text(const type *shape) {
    return shape->is == form::array && shape->target->size == 1;
}

// Rounds up to a multiple of 4: 5 becomes 8, 4 stays 4 and 0 stays 0.
std::uint32_t whole_words(std::uint32_t size) {
    return (size + 3) / 4 * 4;
}

} // namespace

// ---------------------------------------------------------------- declarations

// What stands between the type and the semicolon.
void machine::declare(const specifiers &before) {
    // Returning early means that an expression has been begun; finish_expression() comes back
    // through declare_next(). A ';' right behind the type declares no variable.
    if (code_.peek() != ';' && declare_one(before)) return;
    declare_next(before);
}

void machine::declare_next(const specifiers &before) {
    // Each name after a comma begins from the same specifiers, so they travel with a pending value
    // until the semicolon.
    while (code_.take_if(','))
        if (declare_one(before)) return;
    code_.expect(';', QNC_MISSING_SEMICOLON);
    mode_ = mode::statement;
}

bool machine::declare_one(const specifiers &before) {
    const declarator named = declarations_.read_declarator(before.type);
    const bool is_name = before.where == specifiers::storage::type_name;
    if (is_name) {
        // A type name gets no memory and no value, hence neither an open array, which is measured
        // by its values, nor a function.
        if (named.is_open || named.is_function) fail(QNC_TYPEDEF);
        scopes_.declare({.name = named.name, .is = symbol::role::type_name, .type = named.type});
        return false;
    }
    // Neither void nor a record without its members has a size to reserve.
    if (!named.is_function &&
        (named.type->is == form::nothing ||
         (named.type->is == form::record && !named.type->fields->is_complete)))
        fail(QNC_DECLARATION);
    return frames_.empty() ? declare_global(before, named) : declare_local(before, named);
}

bool machine::declare_local(const specifiers &before, const declarator &named) {
    if (named.is_function) { // it is declared outside, too, or one of the unit's
        code_.expect('(', QNC_MISSING_PARENTHESIS);
        code_.skip_pair('(', ')');
        return false;
    }
    if (before.where == specifiers::storage::fixed) return declare_static(before, named);
    if (before.where == specifiers::storage::external) {
        declare_external(named);
        return false;
    }
    // An open array must be measured before memory is taken for it; measure() leaves the reading
    // place at the '='.
    const type *const shape = named.is_open ? measure(named) : named.type;
    const qnc_address address = take_data(shape->size);
    // Declared before its value is evaluated, so the name is already visible in its own initial
    // value.
    scopes_.declare({.name = named.name,
                     .is_register = before.where == specifiers::storage::in_register,
                     .type = shape,
                     .value = static_cast<std::int32_t>(address)});
    return code_.take_if('=') && begin_value(before, shape, address);
}

// It gets its memory and value when the script comes by for the first time.
bool machine::declare_static(const specifiers &before, const declarator &named) {
    // The place of the declarator in the code is the key: every later pass, in whatever call,
    // finds the same type and address.
    const auto [place, is_new] = statics_.try_emplace(named.position);
    if (is_new) {
        const type *const shape = named.is_open ? measure(named) : named.type;
        place->second = {shape, take_static(shape->size)};
    }
    const auto [shape, address] = place->second;
    scopes_.declare(
        {.name = named.name, .type = shape, .value = static_cast<std::int32_t>(address)});
    if (!code_.take_if('=')) return false;
    if (is_new) return begin_value(before, shape, address);
    // The value was given on the first pass; now it is only stepped over, to reach the ',' or ';'.
    code_.skip_element();
    return false;
}

void machine::declare_external(const declarator &named) {
    for (const symbol &each : scopes_.globals())
        if (each.name == named.name && each.is == symbol::role::variable)
            return scopes_.declare({.name = each.name, .type = each.type, .value = each.value});
    fail(QNC_UNRESOLVED_EXTERN);
}

// Locals grow up from data_ and statics down from data_end_, and both draw on the gap between
// them. Size 5 at data_ 100 gives 100 and moves data_ to 108.
qnc_address machine::take_data(std::uint32_t size) {
    if (whole_words(size) > data_end_ - data_) fail(QNC_DATA_FULL);
    return std::exchange(data_, data_ + whole_words(size));
}

qnc_address machine::take_static(std::uint32_t size) {
    if (whole_words(size) > data_end_ - data_) fail(QNC_DATA_FULL);
    data_end_ -= whole_words(size);
    // A static without a value begins as 0; take_data() does no such clearing.
    memory_.clear(data_end_, whole_words(size));
    return data_end_;
}

// ---------------------------------------------------------------- first values

// The type of "int a[] = {...}": its values are counted, then read again.
const type *machine::measure(const declarator &named) {
    const std::uint32_t here = code_.position();
    code_.expect('=', QNC_DECLARATION);
    std::uint32_t count = 0;
    if (named.type->size == 1 && code_.peek() == TOKEN_STRING) {
        code_.take();
        const std::uint32_t first = code_.text();
        // The NUL counts too: "abc" makes an array of 4.
        count = code_.position() - first;
    } else {
        code_.expect('{', QNC_INITIALIZATION);
        // With this count only the '}' can end the list. Nothing is stored while counting, so no
        // address is needed.
        lists_.push_back(
            {.element = named.type, .count = open_end, .has_braces = true, .is_outermost = true});
        // The same walk as when filling, so values without inner braces are counted rightly: for
        // records of two integers, {1, 2, 3, 4} gives 2.
        while (next_element()) {
            code_.skip_element();
            finish_element();
        }
        count = lists_.back().next;
        lists_.pop_back();
    }
    code_.go(here);
    return types_.array_of(named.type, count);
}

// Behind the '='.
bool machine::begin_value(const specifiers &before, const type *shape, qnc_address address) {
    // A record without '{' takes the value of an expression; an array needs braces or a string.
    const bool is_list = shape->is == form::array || code_.peek() == '{';
    if (!is_list) {
        begin({.then = step::variable, .type = shape, .target = address, .declaration = before});
        return true;
    }
    // Elements that the list leaves out stay 0.
    memory_.clear(address, shape->size);
    if (is_text(shape) && code_.peek() == TOKEN_STRING) {
        copy_text({shape, address});
        return false;
    }
    code_.expect('{', QNC_INITIALIZATION);
    if (shape->is != form::array && shape->is != form::record) fail(QNC_INITIALIZATION);
    lists_.push_back(list_of(shape, address, true));
    // next_element() stops at this mark. The declaration is kept here because a list may wait for
    // many expressions before the next name is due.
    lists_.back().is_outermost = true;
    lists_.back().declaration = before;
    if (fill_list()) return true;
    lists_.pop_back();
    return false;
}

machine::list machine::list_of(const type *shape, qnc_address address, bool has_braces) {
    list made{.address = address, .has_braces = has_braces};
    if (shape->is == form::array) {
        made.element = shape->target;
        made.count = shape->count;
    } else {
        made.fields = shape->fields;
        const std::size_t members = shape->fields->members.size();
        // Of a union only the first member can be given a value.
        made.count = static_cast<std::uint32_t>(
            shape->fields->is_union ? std::min(members, std::size_t{1}) : members);
    }
    return made;
}

// The next single value of the innermost list; none when the outermost one has ended. Lists within
// it may go without braces of their own.
std::optional<machine::element> machine::next_element() {
    for (;;) {
        list &inner = lists_.back();
        const bool is_end = code_.peek() == '}';
        // A list without braces ends when it is full, or at a '}' that it leaves to the list
        // around it. With braces, a full list must meet its own '}'. So "int a[2][2] = {1, 2, 3}"
        // fills the first row, puts 3 into the second and leaves a[1][1] at 0.
        if (is_end || inner.next == inner.count) {
            const bool has_braces = inner.has_braces;
            if (has_braces) code_.expect('}', QNC_TOO_MANY_INITIALIZERS);
            if (inner.is_outermost) return {};
            lists_.pop_back();
            // A comma may follow the inner '}'. Without braces it has already been taken behind
            // the last value.
            if (has_braces) finish_element();
            continue;
        }
        element next{inner.element, inner.address};
        if (inner.fields != nullptr) {
            const member &field = inner.fields->members[inner.next];
            next = {field.type, inner.address + field.offset};
        } else {
            next.address += inner.next * next.type->size;
        }
        // Counted before descending, so that the walk goes on with the following element once a
        // nested list has ended.
        ++inner.next;
        if (is_text(next.type) && code_.peek() == TOKEN_STRING) return next;
        const bool has_braces = code_.take_if('{');
        if (next.type->is == form::array || next.type->is == form::record)
            lists_.push_back(list_of(next.type, next.address, has_braces));
        else if (has_braces)
            fail(QNC_INITIALIZATION);
        else
            return next;
    }
}

void machine::finish_element() {
    // The comma is taken if there is one, so one before the closing '}' does no harm.
    if (!code_.take_if(',') && code_.peek() != '}') fail(QNC_MISSING_BRACE);
}

// True while an expression has to be evaluated for the next value.
bool machine::fill_list() {
    while (const std::optional<element> next = next_element()) {
        // next_element() gives back an array only for a string, which is copied at once and needs
        // no expression.
        if (next->type->is != form::array) {
            begin({.then = step::element, .type = next->type, .target = next->address});
            return true;
        }
        copy_text(*next);
        finish_element();
    }
    return false;
}

void machine::copy_text(const element &target) {
    code_.take();
    const std::uint32_t first = code_.text();
    const std::uint32_t size = code_.position() - first; // with its NUL, which may be left out
    // Only the NUL may be cut off: "abc" has size 4 and fits an array of 3, but fails for one of
    // 2.
    if (size - 1 > target.type->size) fail(QNC_TOO_MANY_INITIALIZERS);
    memory_.copy(target.address, literals_begin + first, std::min(size, target.type->size));
}

} // namespace qnc
