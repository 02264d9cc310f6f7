// Expressions come from programs, from what somebody types, and from browsers.
//
// An input is several of them, a line each, which share their variables.
#include "basic/functions/functions.h"
#include "basic/processes/interpreter.h"
#include "basic/testing/evaluated.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"

#include <string>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    static const bool is_started = [] {
        kernel::start();
        kernel::thread_adopt("fuzz", 21);
        log_set_direct_output([](const char *, std::size_t) {});
        return true;
    }();
    (void)is_started;
    const std::string text(reinterpret_cast<const char *>(data), size);
    var_free_globals();
    for (std::size_t begin = 0; begin < text.size();) {
        const std::size_t end = std::min(text.find('\n', begin), text.size());
        const std::string line = text.substr(begin, end - begin);
        begin = end + 1;
        if (line.starts_with("DEF")) {
            after(bas_def, line.c_str() + 3);
        } else if (line.starts_with("DIM")) {
            after(bas_dim, line.c_str() + 3);
        } else {
            // What acts on the unit is left out here, too.
            try {
                bas_exp_for_others(line);
            } catch (const bas_fault &) {
            }
            if (line.find('(') == std::string::npos) evaluated(line, true);
        }
    }
    return 0;
}
