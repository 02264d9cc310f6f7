// Inside qnc/library: formatted output and input of scripts. Every value keeps the type that the
// script gave it and is converted to what the format asks for; a missing one is 0. So no format
// reaches anything but the script's own memory.
#pragma once

#include "qnc/run/builtins.h"

#include <functional>
#include <string_view>

namespace qnc {

// Piece by piece: a script may ask for any width, as often as it likes.
using text_taker = std::function<void(std::string_view)>;
// `format` is the index of that argument; the values follow it. How many characters there were.
int print(const qnc_call &call, std::size_t format, const text_taker &take);

class character_source {
  public:
    virtual ~character_source() = default;
    virtual int peek() = 0; // the next character, EOF at the end
    virtual void skip() = 0;
};
// How many values were stored; EOF when the input ended before the first one.
int scan(const qnc_call &call, std::size_t format, character_source &input);

} // namespace qnc
