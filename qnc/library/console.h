// Inside qnc/library: the standard streams of the thread that runs the script.
#pragma once

#include "qnc/library/format.h"
#include "qnc/run/builtins.h"

#include <string_view>

namespace qnc {

// Where scripts give a stream, these numbers stand for the thread's own.
enum console_stream : std::int32_t { CONSOLE_IN = 0, CONSOLE_OUT = 1, CONSOLE_ERROR = 2 };

// On a console the operator types a line, sees it and may correct it, and Enter hands it on. EOF
// when nobody types any more.
int console_get(const qnc_call &call);
int console_unget(const qnc_call &call, int character); // EOF when too many were given back
// The whole text, or false.
bool console_put(const qnc_call &call, std::string_view text, std::int32_t stream = CONSOLE_OUT);
void console_show(); // whatever has no line's end yet, too, where an operator looks
bool console_has_ended(const qnc_call &call);
void console_begin_anew(const qnc_call &call); // forgets that it has

// For waits without end: somebody on the other side may stop the script, or leave it. To be asked
// once a second, and ends the script then.
bool console_is_served();
void console_watch(const qnc_call &call);

class console_source final : public character_source {
  public:
    explicit console_source(const qnc_call &call) : call_(call) {}
    int peek() override;
    void skip() override { console_get(call_); }

  private:
    const qnc_call &call_;
};

} // namespace qnc
