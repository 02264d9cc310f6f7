// The unit's own functions, as scripts call them. One table row is one function; one place takes
// the arguments from the value stack and checks them, and behind it stand plain functions that
// never see the stack.
#pragma once

#include "qnc/errors/errors.h"
#include "qnc/run/memory.h"

#include <cstdint>
#include <cstdio>
#include <memory>
#include <span>
#include <string_view>
#include <typeindex>
#include <unordered_map>

// What a script sees of a value's type.
enum qnc_type : std::uint8_t {
    QNC_VOID,
    QNC_CHAR,
    QNC_SHORT,
    QNC_INT,
    QNC_LONG,
    QNC_DOUBLE,
    QNC_STRUCT,
    QNC_UNION,
};

struct qnc_argument {
    qnc_type type = QNC_INT;
    bool is_pointer = false;
    bool is_unsigned = false;
    std::int32_t integer = 0; // also an address; of a double the integer part
    double real = 0;          // also of an integer
};

struct qnc_result {
    qnc_type type = QNC_INT;
    int pointer_level = 0;
    std::int32_t integer = 0;
    double real = 0;
    const char *tag = nullptr; // "tm": of the script's own struct, when it declares one

    qnc_result() = default;
    qnc_result(std::int32_t value) : integer(value) {}
    static qnc_result of_double(double value);
    static qnc_result of_long(std::int32_t value);
    static qnc_result of_pointer(qnc_address address, qnc_type to = QNC_VOID); // fits every pointer
    static qnc_result of_struct(qnc_address address, const char *tag_name) {
        qnc_result result = of_pointer(address);
        result.tag = tag_name;
        return result;
    }
};

// What a run holds for its functions: open files, its random numbers, its "strtok". Each family of
// functions has a record of its own type, made when it is first asked for and destroyed when the
// script ends, however it ends.
class qnc_belongings {
  public:
    template <typename Record> Record &get() {
        std::shared_ptr<void> &place = records_[std::type_index(typeid(Record))];
        if (place == nullptr) place = std::make_shared<Record>();
        return *static_cast<Record *>(place.get());
    }

  private:
    std::unordered_map<std::type_index, std::shared_ptr<void>> records_;
};

// One call of such a function.
struct qnc_call {
    qnc_memory &memory;
    qnc_belongings &belongings;
    std::span<const qnc_argument> arguments;
    qnc_place place; // where the script stands
    std::string_view file;

    // A missing argument is 0.
    std::int32_t integer(std::size_t index) const;
    double real(std::size_t index) const;
    qnc_address address(std::size_t index) const;
    // The text that the argument points to; throws when it points nowhere.
    std::string_view text(std::size_t index) const;
};

struct qnc_builtin {
    const char *name;
    int number;
    // One letter an argument: 'i' a number, 'd' a double, 'p' an address, '*' any number of any
    // kind from here on. Missing ones and those beyond are left to the function.
    const char *arguments;
    // Null for those that the interpreter does itself: "exit", "setjmp", "longjmp".
    qnc_result (*run)(const qnc_call &call);
    // Whether it may wait or take long: others run their programs meanwhile.
    bool may_wait = false;
};

// Thrown by "exit" and by whatever else ends a script without an error.
struct qnc_exit {
    int result = 0;
};

const qnc_builtin *qnc_builtin_find(std::string_view name); // null for an unknown one
const qnc_builtin *qnc_builtin_at(int number);
