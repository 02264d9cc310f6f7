// Values, variables and expressions of BASIC programs.
//
// The interpreter's lock guards them. Variables are counted: a process, an event or a FIELD holds
// what it refers to, whoever erases it meanwhile. All of them together have 16 MiB; beyond that
// "Failed to find memory".
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

// ---------------------------------------------------------------- values

// '%' integer, '!' single, '#' double, '$' string of up to 255 bytes of any kind.
struct bas_value {
    char type = '%';
    std::int32_t integer = 0;
    double real = 0; // of a single, rounded to one
    std::string text;

    static bas_value of_integer(std::int32_t value);
    static bas_value of_single(double value);
    static bas_value of_double(double value);
    static bas_value of_text(std::string_view value); // cut to 255 bytes

    bool is_text() const { return type == '$'; }
};

// Conversions. A string where a number is wanted is "Type mismatch"; a real beyond the integers
// gives the nearest one, and its fraction is cut off.
std::int32_t bas_integer(const bas_value &value);
double bas_single(const bas_value &value);
double bas_double(const bas_value &value);
// Numbers as "%d " and "%f ", with their trailing blank.
std::string bas_text(const bas_value &value);

// ---------------------------------------------------------------- variables

// What a FIELD binds a string variable to, and random-access devices read and write.
struct bas_record {
    std::string bytes;
};

struct bas_variable {
    std::string name; // with its type character
    char type = '%';
    int base = 0;                 // OPTION BASE when it was made
    std::vector<int> sizes = {1}; // a size a dimension; a scalar has one of size 1
    std::vector<std::int32_t> integers;
    std::vector<float> singles;
    std::vector<double> doubles;
    std::vector<std::string> texts;
    // A FIELD's place in the record of its device.
    std::shared_ptr<bas_record> field;
    std::size_t field_offset = 0, field_width = 0;

    bool is_scalar() const { return sizes.size() == 1 && sizes[0] == 1; }
    std::size_t elements() const;
};
using bas_variable_ref = std::shared_ptr<bas_variable>;

// One element, which stays what it was after an ERASE.
struct bas_element {
    bas_variable_ref variable;
    std::size_t index = 0; // in storage order: the first subscript runs fastest

    bas_value get() const;
    void set(const bas_value &value) const; // converted to the variable's type
    bool operator==(const bas_element &) const = default;
};

// The names that one process sees first: those with '@' at or before their end.
struct bas_locals {
    std::vector<bas_variable_ref> variables;
};
// Whose locals count until the next call. The interpreter sets it whenever another process runs.
void var_set_locals(bas_locals *locals);

bas_variable_ref var_find(std::string_view name);  // makes a scalar of an unknown name
bas_variable_ref var_known(std::string_view name); // null for an unknown one
void var_make(bas_variable &variable, char type);  // a scalar of this type, empty
void var_clear(bas_variable &variable);            // all elements 0 or empty
void var_free_globals();                           // and OPTION BASE may be used again
void var_set_int(std::string_view name, std::int32_t value);
void var_set_str(std::string_view name, std::string_view text);

// A variable with its subscripts, if any, at the position of a text.
bas_element var_scan_element(std::string_view text, std::size_t &position);

// ---------------------------------------------------------------- expressions

// Evaluates what stands at the position and moves behind it. With `assigns` the first '=' stores.
bas_value bas_exp(std::string_view text, std::size_t &position, bool assigns = false);

// For requests of others, which must not change anything: an unknown variable is 0 or empty, and
// functions that act or wait are refused with an error.
bas_value bas_exp_for_others(std::string_view text);

// The fewest decimals that give the number to within 1e-7: 6 for a single, 12 for a double.
int prn_precision(const bas_value &value);
