/*
 * Makes the types and keeps one object for each basic type, array and record form, so that others
 * can hold and compare plain addresses. That requires that `all_` never moves its elements.
 * Records begin without a size and get it once their members are known.
 */
#include "qnc/symbols/types.h"

#include "qnc/symbols/code.h"

#include <algorithm>

namespace qnc {

namespace {

// No variable is larger than the memory for them.
constexpr std::uint64_t largest = 0x20000;

form form_of(qnc_type code, bool is_unsigned) {
    switch (code) {
    case QNC_CHAR: return is_unsigned ? form::uint8 : form::int8;
    case QNC_SHORT: return is_unsigned ? form::uint16 : form::int16;
    case QNC_INT:
    case QNC_LONG: return is_unsigned ? form::uint32 : form::int32;
    case QNC_DOUBLE: return form::real;
    default: return form::nothing;
    }
}

const type *without_arrays(const type *each) {
    while (each->is == form::array) each = each->target;
    return each;
}

} // namespace

const member *record::find(std::uint32_t symbol) const {
    for (const member &each : members)
        if (each.symbol == symbol) return &each;
    return nullptr;
}

// Makes each basic type in its signed, unsigned and constant forms up front. `sizes` is indexed by
// the type's code.
types::types() {
    constexpr std::uint32_t sizes[] = {0, 1, 2, 4, 4, 8};
    for (const qnc_type code : {QNC_VOID, QNC_CHAR, QNC_SHORT, QNC_INT, QNC_LONG, QNC_DOUBLE})
        for (const bool is_unsigned : {false, true})
            for (const bool is_const : {false, true}) {
                type &added = all_.emplace_back();
                added.is = form_of(code, is_unsigned);
                added.code = code;
                added.is_const = is_const;
                added.size = sizes[code];
                base_[code][is_unsigned ? 1 : 0][is_const ? 1 : 0] = &added;
            }
}

const type *types::add_pointer(const type *target) {
    type &added = all_.emplace_back();
    added.is = form::pointer;
    added.code = QNC_INT;
    added.size = 4;
    added.target = target;
    // The pointer type is noted in its target, where it can be found again.
    const_cast<type *>(target)->pointer = &added; // all of them are in `all_`
    return &added;
}

const type *types::array_of(const type *element, std::uint32_t count) {
    const type *&known = arrays_[{element, count}];
    // Null stands for a new entry, or for one left behind when the size was refused.
    if (known != nullptr) return known;
    // Taken in 64 bits, because 8 bytes times 0x20000000 would wrap to 0 in 32 and pass the test.
    const std::uint64_t size = std::uint64_t{element->size} * count;
    if (size > largest) fail(QNC_DATA_FULL);
    type &added = all_.emplace_back();
    added.is = form::array;
    added.code = QNC_INT;
    added.size = static_cast<std::uint32_t>(size);
    added.count = count;
    added.target = element;
    known = &added;
    return known;
}

record *types::add_record(bool is_union) {
    record &added = records_.emplace_back();
    added.is_union = is_union;
    // The constant twin shares the record, so both see the same members.
    for (const type **each : {&added.plain, &added.constant}) {
        type &shape = all_.emplace_back();
        shape.is = form::record;
        shape.code = is_union ? QNC_UNION : QNC_STRUCT;
        shape.is_const = each == &added.constant;
        shape.fields = &added;
        *each = &shape;
    }
    return &added;
}

void types::complete(record &unfinished, std::vector<member> members) {
    std::uint32_t size = 0;
    for (member &each : members) {
        // Each member takes a multiple of 4 bytes. A char, a double and a short lie at 0, 4 and 12
        // and make 16; in a union all lie at 0 and the largest decides, here 8.
        const std::uint32_t taken = (each.type->size + 3) / 4 * 4;
        each.offset = unfinished.is_union ? 0 : size;
        size = unfinished.is_union ? std::max(size, taken) : size + taken;
        // Tested at each step, before the sum could wrap.
        if (size > largest) fail(QNC_DATA_FULL);
    }
    unfinished.members = std::move(members);
    unfinished.is_complete = true;
    for (const type *each : {unfinished.plain, unfinished.constant})
        const_cast<type *>(each)->size = size;
}

// Follows both types through pointers and arrays in step. Signs, constness and array lengths make
// no difference.
bool is_same_object(const type *one, const type *other) {
    for (;;) {
        one = without_arrays(one);
        other = without_arrays(other);
        if (one == other) return true;
        // A pointer has the code of an int, so the forms are compared as well to tell the two
        // apart.
        if (one->is != form::pointer || other->is != form::pointer)
            return one->code == other->code && one->fields == other->fields &&
                   (one->is == form::pointer) == (other->is == form::pointer);
        one = one->target;
        other = other->target;
    }
}

bool is_same_pointer(const type *one, const type *other) {
    // Both have to be pointers, as their targets are read; a void pointer goes with any other.
    return one->is_void_pointer() || other->is_void_pointer() ||
           is_same_object(one->target, other->target);
}

} // namespace qnc
