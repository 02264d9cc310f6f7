// Values, variables and expressions of BASIC programs, and the statements that make, clear and
// erase variables.
//
// The interpreter's lock guards them. Variables are counted: a process, an event or a FIELD holds
// what it refers to, whoever erases it meanwhile.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// ---------------------------------------------------------------- values

inline constexpr std::size_t bas_longest_text = 255;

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
bas_value bas_convert(const bas_value &value, char type);

// ---------------------------------------------------------------- variables

// A part of the 16 MiB that a program has for its variables, arrays and processes.
class bas_memory {
  public:
    bas_memory() = default;
    ~bas_memory();
    bas_memory(bas_memory &&other) noexcept;
    bas_memory &operator=(bas_memory &&other) noexcept;

    void set(std::size_t bytes); // "Failed to find memory", and stays as it was
    std::size_t size() const { return bytes_; }

  private:
    std::size_t bytes_ = 0;
};

// What a FIELD binds strings to, and random-access devices read and write.
struct bas_record {
    std::string bytes;
};
struct bas_record_part {
    std::shared_ptr<bas_record> record;
    std::size_t offset = 0, width = 0;
};

struct bas_variable {
    std::string name; // with its type character
    char type = '%';
    std::vector<int> sizes = {1}; // a size a dimension; a scalar has one of size 1
    // Its elements stand in the one of its type.
    std::vector<std::int32_t> integers;
    std::vector<float> singles;
    std::vector<double> doubles;
    std::vector<std::string> texts;
    bas_memory memory;
    std::map<std::size_t, bas_record_part> fields; // in place of the texts of these elements

    bool is_scalar() const { return sizes.size() == 1 && sizes[0] == 1; }
    std::size_t elements() const; // all dimensions
};
using bas_variable_ref = std::shared_ptr<bas_variable>;

// One element, which stays what it was after an ERASE. One that SWAP or DEFINT took away reads as 0
// or empty, and keeps nothing.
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
// With them go the functions of DEF FN, the place of READ and OPTION BASE: a program begins.
void var_free_globals();
void var_set_int(std::string_view name, std::int32_t value);
void var_set_str(std::string_view name, std::string_view text);

// A variable with its subscripts, if any, at the position of a text.
bas_element var_scan_element(std::string_view text, std::size_t &position);

// Parts of VARS.
void var_dump_globals(std::FILE *stream);
void var_dump_locals(std::FILE *stream, const bas_locals &locals);

// ---------------------------------------------------------------- expressions

// Evaluates what stands at the position and moves behind it. With `assigns` the first '=' stores.
bas_value bas_exp(std::string_view text, std::size_t &position, bool assigns = false);

// For requests of others, which must not change anything: an unknown variable is 0 or empty, and
// functions that act or wait are refused with an error.
bas_value bas_exp_for_others(std::string_view text);

// The same for the body of a function: a byte 1 and a second byte stand for one of the arguments,
// counted from 1.
bas_value bas_exp_of_function(std::string_view body, std::span<const bas_value> arguments);

// The number that a text begins with, as VAL, READ and INPUT take it; 0 without one.
double bas_number_in(std::string_view text);
std::int32_t bas_integer_in(std::string_view text);

// The fewest decimals that give the number to within 1e-7: 6 for a single, 12 for a double.
int prn_precision(const bas_value &value);

// ---------------------------------------------------------------- statements

struct bas_statement_run;
enum class bas_flow;

bas_flow bas_dim(bas_statement_run &run);
bas_flow bas_option(bas_statement_run &run);
bas_flow bas_erase(bas_statement_run &run);
bas_flow bas_clear(bas_statement_run &run);
bas_flow bas_common(bas_statement_run &run);
bas_flow bas_defint(bas_statement_run &run);
bas_flow bas_defsng(bas_statement_run &run);
bas_flow bas_defdbl(bas_statement_run &run);
bas_flow bas_defstr(bas_statement_run &run);
bas_flow bas_swap(bas_statement_run &run);
