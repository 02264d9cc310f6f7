// Types of a script's variables and values. Each exists once in a run, so comparing pointers to
// them tells whether they are the same.
#pragma once

#include "qnc/run/builtins.h"

#include <cstdint>
#include <deque>
#include <map>
#include <utility>
#include <vector>

namespace qnc {

// How a value lies in memory.
enum class form : std::uint8_t {
    nothing,
    int8,
    uint8,
    int16,
    uint16,
    int32,
    uint32,
    real,
    pointer,
    record, // a struct or union
    array,
};

struct record;

struct type {
    form is = form::nothing;
    qnc_type code = QNC_VOID; // of a pointer or array QNC_INT
    bool is_const = false;
    std::uint32_t size = 0;
    std::uint32_t count = 0;       // of an array
    const type *target = nullptr;  // what a pointer points to or an array consists of
    qnc::record *fields = nullptr; // of a struct or union
    const type *pointer = nullptr; // to this one, once somebody has asked for it

    bool is_integer() const { return is >= form::int8 && is <= form::uint32; }
    bool is_numeric() const { return is >= form::int8 && is <= form::real; }
    bool is_void_pointer() const { return is == form::pointer && target->is == form::nothing; }
};

struct member {
    std::uint32_t symbol = 0;
    const qnc::type *type = nullptr;
    std::uint32_t offset = 0;
};

struct record {
    bool is_union = false;
    bool is_complete = false;
    std::vector<member> members;
    const type *plain = nullptr;
    const type *constant = nullptr; // the same with "const"

    const member *find(std::uint32_t symbol) const;
};

class types {
  public:
    types();

    const type *of(qnc_type code, bool is_unsigned = false, bool is_const = false) const {
        return base_[code][is_unsigned ? 1 : 0][is_const ? 1 : 0];
    }
    const type *pointer_to(const type *target) {
        return target->pointer != nullptr ? target->pointer : add_pointer(target);
    }
    const type *array_of(const type *element, std::uint32_t count);
    record *add_record(bool is_union);
    // Lays its members out; each takes a multiple of 4 bytes.
    void complete(record &unfinished, std::vector<member> members);

  private:
    const type *add_pointer(const type *target);

    std::deque<type> all_;
    std::deque<record> records_;
    std::map<std::pair<const type *, std::uint32_t>, const type *> arrays_;
    const type *base_[QNC_DOUBLE + 1][2][2] = {};
};

// Whether a pointer to one may be used as a pointer to the other. "const" and "unsigned" don't
// count here, and an array is as good as its elements.
bool is_same_object(const type *one, const type *other);
bool is_same_pointer(const type *one, const type *other); // "void *" fits every other

} // namespace qnc
