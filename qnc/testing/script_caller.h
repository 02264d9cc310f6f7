// For tests: calls the unit's functions as a script would.
#pragma once

#include "qnc/run/builtins.h"

#include <algorithm>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

using script_value = std::variant<int, double, const char *, qnc_address>;

// A run that calls functions as a script would.
class script_caller {
  public:
    // Puts a text into the run's memory and returns its address there. The one byte more is for
    // the closing zero: "abc" takes 4 bytes. A larger `size` gives a function that writes into the
    // text room to do so.
    qnc_address place(std::string_view text, std::size_t size = 0) {
        const qnc_address address = memory->allocate(std::max(size, text.size() + 1));
        memory->set_text(address, text);
        return address;
    }

    qnc_result call(const char *name, const std::vector<script_value> &values) {
        std::vector<qnc_argument> arguments;
        for (const script_value &each : values) arguments.push_back(argument(each));
        return call(name, std::span<const qnc_argument>(arguments));
    }
    qnc_result call(const char *name, std::span<const qnc_argument> arguments) {
        const qnc_builtin *const function = qnc_builtin_find(name);
        // A name that isn't there, or has nothing to run, gives this number instead of a crash, so
        // a test's comparison fails visibly.
        if (function == nullptr || function->run == nullptr) return -12345;
        const qnc_result result =
            function->run({*memory, belongings, arguments, {0, 7}, "/hdd0/qnc/a.c"});
        memory->settle();
        return result;
    }
    int number(const char *name, const std::vector<script_value> &values) {
        return call(name, values).integer;
    }
    std::string text(const char *name, const std::vector<script_value> &values) {
        // The function's result is taken as an address in `memory`; 0 is the null pointer and has
        // no text to read.
        const auto address = static_cast<qnc_address>(number(name, values));
        return address == 0 ? "(null)" : std::string(memory->text(address));
    }

    // One memory and one set of belongings serve all calls made through this object.
    std::unique_ptr<qnc_memory> memory = qnc_memory_make();
    qnc_belongings belongings;

  private:
    qnc_argument argument(const script_value &given) {
        qnc_argument made;
        // Both number fields are filled whatever the type given: 2.7 arrives as integer 2 and real
        // 2.7.
        if (const auto *const number = std::get_if<int>(&given)) {
            made.integer = *number;
            made.real = *number;
        } else if (const auto *const real = std::get_if<double>(&given)) {
            made.type = QNC_DOUBLE;
            made.integer = static_cast<int>(*real);
            made.real = *real;
        } else {
            // A C string is first copied into the run's memory, as scripts know only addresses
            // there. It must not be null; a null pointer is given as a qnc_address of 0.
            const auto *const text = std::get_if<const char *>(&given);
            made.type = QNC_CHAR;
            made.is_pointer = true;
            made.integer =
                static_cast<int>(text != nullptr ? place(*text) : std::get<qnc_address>(given));
        }
        return made;
    }
};
