// Values: between memory and the stack, from one type to another, and what operators make of them.
#include "qnc/run/machine.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace qnc {

namespace {

constexpr int bits = 32;

// Brings a real into the range of `Whole` and then drops its fraction: 2.9 gives 2, 1e12 gives
// 2147483647 as a signed number. For std::uint32_t the result is the same 32 bits seen as signed,
// so 4294967295 comes back as -1. Without the clamp the cast would be undefined for numbers out of
// range.
template <typename Whole> std::int32_t nearest(double value) {
    using limits = std::numeric_limits<Whole>;
    // std::clamp lets a NaN pass, and casting one to a whole number is undefined.
    if (std::isnan(value)) return 0;
    return static_cast<std::int32_t>(
        static_cast<Whole>(std::clamp(value, double{limits::min()}, double{limits::max()})));
}

// Keeps the low bits and extends them again to 32, with the sign or with zeros: 260 as uint8 is 4,
// 200 as int8 is -56. Forms of 32 bits pass unchanged.
std::int32_t narrow(std::int32_t value, form wanted) {
    switch (wanted) {
    case form::int8: return static_cast<std::int8_t>(value);
    case form::uint8: return static_cast<std::uint8_t>(value);
    case form::int16: return static_cast<std::int16_t>(value);
    case form::uint16: return static_cast<std::uint16_t>(value);
    default: return value;
    }
}

bool is_unsigned(form each) {
    return each == form::uint8 || each == form::uint16 || each == form::uint32;
}

// A uint32 is kept in a signed field, so it has to be seen as unsigned first: 0x80000000 is
// 2147483648.0, not its negative. The smaller unsigned forms are positive there already, thanks to
// narrow().
double real_of(const value &each) {
    if (each.type->is == form::real) return each.real;
    if (each.type->is == form::uint32) return static_cast<std::uint32_t>(each.integer);
    return each.integer;
}

bool is_comparison(std::uint8_t operation) {
    switch (operation) {
    case TOKEN_EQUAL:
    case TOKEN_NOT_EQUAL:
    case TOKEN_LESS_EQUAL:
    case TOKEN_GREATER_EQUAL:
    case '<':
    case '>': return true;
    default: return false;
    }
}

// `Number` decides how the bits are compared, so callers choose signed, unsigned or real by the
// type they pass. The default stands for '>', hence is_comparison() has to be asked first.
template <typename Number> bool compares(std::uint8_t operation, Number left, Number right) {
    switch (operation) {
    case TOKEN_EQUAL: return left == right;
    case TOKEN_NOT_EQUAL: return left != right;
    case TOKEN_LESS_EQUAL: return left <= right;
    case TOKEN_GREATER_EQUAL: return left >= right;
    case '<': return left < right;
    default: return left > right;
    }
}

double calculate_real(std::uint8_t operation, double left, double right) {
    switch (operation) {
    case '+': return left + right;
    case '-': return left - right;
    case '*': return left * right;
    case '/': return left / right;
    // Remainder, shifts and bit operators end here, since they have no meaning for reals.
    default: fail(QNC_INTEGER_REQUIRED);
    }
}

} // namespace

// ---------------------------------------------------------------- memory and types

// From a place to the value there. Structs stay where they are, an array becomes a pointer.
void machine::load(value &each) {
    // Loading twice does no harm: what is a value already stays as it is.
    if (!each.is_place) return;
    const form is = each.type->is;
    if (is == form::record) return;
    // From here on `integer` holds the value and no longer the address. For an array the two are
    // the same number, so changing the type is enough to get a pointer to its first element.
    each.is_place = false;
    if (is == form::array) {
        each.type = types_.pointer_to(each.type->target);
        return;
    }
    const qnc_address address = each.address();
    // While a size is being worked out only the type counts. Memory stays untouched, so an operand
    // such as *p may use an address that leads nowhere.
    if (sizing_ > 0) {
        each.integer = 0;
        return;
    }
    switch (is) {
    case form::int8: each.integer = memory_.load<std::int8_t>(address); break;
    case form::uint8: each.integer = memory_.load<std::uint8_t>(address); break;
    case form::int16: each.integer = memory_.load<std::int16_t>(address); break;
    case form::uint16: each.integer = memory_.load<std::uint16_t>(address); break;
    case form::real: each.real = memory_.load<double>(address); break;
    default: each.integer = memory_.load<std::int32_t>(address);
    }
}

// The value has that type already.
void machine::store(const type *shape, qnc_address address, const value &each) {
    if (sizing_ > 0) return;
    // Signed and unsigned forms of one width share a store, because the bytes written are the
    // same. A record comes as a place, and its address is where the copy reads from.
    switch (shape->is) {
    case form::int8:
    case form::uint8: return memory_.store(address, static_cast<std::uint8_t>(each.integer));
    case form::int16:
    case form::uint16: return memory_.store(address, static_cast<std::uint16_t>(each.integer));
    case form::real: return memory_.store(address, each.real);
    case form::record: return memory_.copy(address, each.address(), shape->size);
    default: return memory_.store(address, each.integer);
    }
}

// Changes `each` to the wanted type in place, or fails. It expects a loaded value; a record may
// still be a place. Between pointers of different types a cast is needed, while whole numbers and
// pointers turn into each other here without one.
void machine::convert(value &each, const type *wanted, bool is_cast) const {
    const type *const given = each.type;
    if (given == wanted) return;
    // A record can be dropped into void or go to a type with the same `fields`. Everything else
    // fails, and the error depends on which side the record is.
    if (given->is == form::record || wanted->is == form::record) {
        if (wanted->is == form::nothing) return;
        if (given->fields == wanted->fields) return;
        fail(wanted->is == form::record ? QNC_INCOMPATIBLE_TYPES : QNC_NOT_NUMERIC);
    }
    if (wanted->is == form::pointer && given->is == form::pointer && !is_cast &&
        !is_same_pointer(given, wanted))
        fail(QNC_INCOMPATIBLE_POINTERS);
    if (wanted->is == form::real) {
        each.real = real_of(each);
    } else {
        // A real is first brought into 32 bits and then narrowed: for unsigned char, 300.0 becomes
        // 300 and then 44, while -1.0 is clamped to 0.
        if (given->is == form::real)
            each.integer = is_unsigned(wanted->is) ? nearest<std::uint32_t>(each.real)
                                                   : nearest<std::int32_t>(each.real);
        each.integer = narrow(each.integer, wanted->is);
    }
    each.type = wanted;
}

bool machine::truth(value each) {
    load(each);
    if (each.type->is == form::record) fail(QNC_NOT_NUMERIC);
    return each.type->is == form::real ? each.real != 0 : each.integer != 0;
}

// Takes a copy, so loading leaves the caller's value as it was. Types that are no integers are
// refused, not rounded.
std::int32_t machine::integer(value each) {
    load(each);
    if (each.type->is == form::record) fail(QNC_NOT_NUMERIC);
    if (!each.type->is_integer()) fail(QNC_INTEGER_REQUIRED);
    return each.integer;
}

// ---------------------------------------------------------------- two operands

// Everything wraps, as on the board, where a shift by 32 and more leaves nothing but the sign.
std::int32_t machine::calculate(std::uint8_t operation, std::int32_t left, std::int32_t right,
                                bool is_unsigned) const {
    // Sums, differences and products are made unsigned, since signed overflow is undefined in C++.
    // The low 32 bits are the same for both signs, so 2147483647 + 1 gives -2147483648.
    const auto a = static_cast<std::uint32_t>(left), b = static_cast<std::uint32_t>(right);
    const auto whole = [](std::uint32_t result) { return static_cast<std::int32_t>(result); };
    switch (operation) {
    case '+': return whole(a + b);
    case '-': return whole(a - b);
    case '*': return whole(a * b);
    case '&': return left & right;
    case '|': return left | right;
    case '^': return left ^ right;
    // C++ leaves shifts by 32 and more undefined, so they are answered here. A negative count is a
    // huge one when unsigned and gives 0 as well.
    case TOKEN_SHIFT_LEFT: return b < bits ? whole(a << b) : 0;
    case TOKEN_SHIFT_RIGHT:
        if (is_unsigned) return b < bits ? whole(a >> b) : 0;
        // At most 31 places: -1 >> 40 stays -1, and 5 >> 40 is 0.
        return left >> std::min(b, std::uint32_t{bits - 1});
    default: break;
    }
    if (right == 0) {
        // load() gives 0 for whatever is read while sizing, so a division inside sizeof must not
        // count as one by zero.
        if (sizing_ > 0) return 0;
        fail(QNC_DIVIDE_BY_0);
    }
    if (is_unsigned) return whole(operation == '/' ? a / b : a % b);
    // -2147483648 / -1 does not fit into 32 bits and would be undefined in C++. Negating without a
    // sign wraps it back to -2147483648, and the remainder by -1 is 0.
    if (right == -1) return operation == '/' ? whole(0 - a) : 0;
    return operation == '/' ? left / right : left % right;
}

// Applies an operator to two loaded values and finds the type of the result. The order of the
// tests matters: records are refused first, and pointers come before reals, so that a pointer plus
// 1.5 is reported as pointer arithmetic.
value machine::binary(std::uint8_t operation, const value &left, const value &right) const {
    if (left.type == int_ && right.type == int_) [[likely]]
        return number(is_comparison(operation)
                          ? compares(operation, left.integer, right.integer)
                          : calculate(operation, left.integer, right.integer, false));
    const form one = left.type->is, other = right.type->is;
    if (one == form::record || other == form::record) fail(QNC_NOT_NUMERIC);
    if (one == form::pointer || other == form::pointer) return move_pointer(operation, left, right);
    if (one == form::real || other == form::real) {
        const double a = real_of(left), b = real_of(right);
        if (is_comparison(operation)) return number(compares(operation, a, b));
        return {.type = types_.of(QNC_DOUBLE), .real = calculate_real(operation, a, b)};
    }
    const bool is_shift = operation == TOKEN_SHIFT_LEFT || operation == TOKEN_SHIFT_RIGHT;
    // The smaller unsigned forms count as int: (unsigned char)1 > -1 is true, but 1U > -1 is
    // false. The count of a shift has no say, so -8 >> 1U is still -4.
    const bool without_sign = one == form::uint32 || (other == form::uint32 && !is_shift);
    if (is_comparison(operation))
        return number(without_sign ? compares(operation, static_cast<std::uint32_t>(left.integer),
                                              static_cast<std::uint32_t>(right.integer))
                                   : compares(operation, left.integer, right.integer));
    // A long is calculated in the same 32 bits as an int; it differs in the type of the result.
    const bool is_long = left.type->code == QNC_LONG || right.type->code == QNC_LONG;
    return {.type = types_.of(is_long ? QNC_LONG : QNC_INT, without_sign),
            .integer = calculate(operation, left.integer, right.integer, without_sign)};
}

// Compares or moves pointers; at least one operand must be one. Addresses are compared unsigned,
// and a pointer may be compared with a number, as in argv == 0.
value machine::move_pointer(std::uint8_t operation, const value &left, const value &right) const {
    const bool both = left.type->is == form::pointer && right.type->is == form::pointer;
    if (is_comparison(operation)) {
        if (both && !is_same_pointer(left.type, right.type)) fail(QNC_POINTER_COMPARISON);
        return number(compares(operation, left.address(), right.address()));
    }
    if (operation != '+' && operation != '-')
        fail(operation == '*' || operation == '/' ? QNC_POINTER_ARITHMETIC : QNC_INTEGER_REQUIRED);
    const value &pointer = left.type->is == form::pointer ? left : right;
    // Tells the sides apart by identity, because the pointer may stand on the right, as in 1 + p.
    const value &other = &pointer == &left ? right : left;
    const auto size = static_cast<std::int32_t>(pointer.type->target->size);
    // Comes before the difference below, which divides by this size.
    if (size == 0) fail(QNC_VOID_POINTER);
    if (both) {
        if (operation == '+' || !is_same_object(left.type->target, right.type->target))
            fail(QNC_POINTER_ARITHMETIC);
        // Counts in elements: int pointers 8 bytes apart give 2.
        return number(static_cast<std::int32_t>(left.address() - right.address()) / size);
    }
    // A number minus a pointer is refused, though a number plus a pointer is not.
    if (!other.type->is_integer() || (operation == '-' && &pointer == &right))
        fail(QNC_POINTER_ARITHMETIC);
    const std::int32_t distance = calculate('*', other.integer, size, false);
    return {.type = pointer.type,
            .integer = calculate(operation, pointer.integer, distance, false)};
}

// `target` is a place. '=' for a plain assignment.
value machine::assign(std::uint8_t operation, const value &target, value right) {
    // The right side is loaded before the old value of the target. A compound assignment
    // calculates in the wider type and converts afterwards: an unsigned char of 250 plus 10 is 260
    // and is stored as 4. What comes back is the converted value, so in a = b = c the next target
    // gets what b can hold.
    load(right);
    if (operation != '=') {
        value before = target;
        load(before);
        right = binary(operation, before, right);
    }
    convert(right, target.type);
    store(target.type, target.address(), right);
    return right;
}

value machine::step_by_one(const value &target, std::uint8_t operation, bool is_before) {
    if (!target.is_place || target.type->is == form::array) fail(QNC_NEED_LVALUE);
    value before = target;
    load(before);
    // Adding goes through binary(), so a pointer moves by one element and a small type wraps when
    // converted back: an unsigned short of 65535 becomes 0.
    value after = binary(operation == TOKEN_INCREMENT ? '+' : '-', before, number(1));
    convert(after, target.type);
    store(target.type, target.address(), after);
    return is_before ? after : before;
}

// ---------------------------------------------------------------- one operand

value machine::unary(std::uint8_t operation, value right) {
    // This and '&' need the place itself, so both come before load(), which would replace it by
    // the value and an array by a pointer.
    if (operation == TOKEN_INCREMENT || operation == TOKEN_DECREMENT)
        return step_by_one(right, operation, true);
    if (operation == '&') {
        if (!right.is_place) fail(QNC_NEED_LVALUE);
        if (right.is_register) fail(QNC_REGISTER_ADDRESS);
        return {.type = types_.pointer_to(right.type), .integer = right.integer};
    }
    load(right);
    if (operation == '!') return number(truth(right) ? 0 : 1);
    if (operation == '*') {
        if (right.type->is != form::pointer) fail(QNC_NOT_A_POINTER);
        if (right.type->is_void_pointer()) fail(QNC_VOID_POINTER);
        // Nothing is read yet. The pointer's value becomes the address of a place, and memory is
        // touched when that is loaded or stored to.
        return {.type = right.type->target, .is_place = true, .integer = right.integer};
    }
    if (operation == '~') {
        if (!right.type->is_integer()) fail(QNC_INTEGER_REQUIRED);
        // Flipping all bits is the same as '^' with -1, and binary() finds the type of the result:
        // an unsigned operand stays unsigned.
        return binary('^', right, number(-1));
    }
    if (!right.type->is_numeric()) fail(QNC_NOT_NUMERIC);
    if (right.type->is == form::real) {
        // Changes the sign directly, since 0.0 - 0.0 would give 0.0 instead of -0.0.
        if (operation == '-') right.real = -right.real;
        return right;
    }
    // "-2147483648" is the smallest int, though the number behind its sign is none.
    if (operation == '-' && right.integer == std::numeric_limits<std::int32_t>::min())
        return number(right.integer);
    // A plus takes this way too, so that a char or short becomes an int.
    return binary(operation, number(0), right);
}

// `array` must be loaded already, for its `integer` is taken as the address of the first element.
// The result is a place again: with int a[2][3], a[1] lies 12 bytes on, and [2] adds 8 once that
// row has become a pointer.
value machine::subscript(value array, value index) {
    if (array.type->is != form::pointer) fail(QNC_NOT_AN_ARRAY);
    if (array.type->is_void_pointer()) fail(QNC_VOID_POINTER);
    const type *const target = array.type->target;
    const std::int32_t distance =
        calculate('*', integer(index), static_cast<std::int32_t>(target->size), false);
    return {.type = target,
            .is_place = true,
            .integer = calculate('+', array.integer, distance, false)};
}

value machine::field(value of, std::uint32_t name, bool is_arrow) {
    const type *whole = of.type;
    if (is_arrow) {
        // An array of structs becomes a pointer here, so t->x reaches the first element.
        load(of);
        if (of.type->is != form::pointer || of.type->target->is != form::record)
            fail(QNC_NOT_A_STRUCT_POINTER);
        whole = of.type->target;
    }
    if (whole->is != form::record) fail(QNC_NOT_A_STRUCT);
    const member *const found = whole->fields->find(name);
    if (found == nullptr) fail(QNC_NOT_A_MEMBER);
    // For '.' the struct was not loaded and `integer` is its address; after '->' it is the
    // pointer's value. Either way the member lies `offset` bytes on.
    return {.type = found->type,
            .is_place = true,
            .integer = calculate('+', of.integer, static_cast<std::int32_t>(found->offset), false)};
}

} // namespace qnc
