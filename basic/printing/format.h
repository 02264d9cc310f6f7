// The format of PRINT USING: "##.##", "!" or "\  \", a field for each value.
#pragma once

#include "basic/values/values.h"

class prn_format {
  public:
    prn_format() = default; // none: values as PRINT writes them
    explicit prn_format(std::string text) : text_(std::move(text)) {}

    std::string of(const bas_value &value); // in the next field, if there is one

  private:
    struct field {
        char kind = 0; // '$' text, '%' integer, '!' with decimals, '^' with an exponent
        int width = 0;
        int decimals = 0;
        std::string literal; // before it
    };
    field next_field();

    std::string text_;
    std::size_t position_ = 0;
};
