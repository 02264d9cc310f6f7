#include "basic/processes/interpreter.h"
#include "cmd/builtin/commands.h"
#include "runtime/terminal/terminal.h"

#include <atomic>

// One console at a time: two would type into the same line.
int open_basic_prompt(tn_session *session) {
    static std::atomic<bool> is_open{false};
    if (is_open.exchange(true)) {
        tn_printf("ZUDADU is currently in use, cannot connect\r\n\n");
        return 0;
    }
    struct leave {
        ~leave() { is_open = false; }
    } on_leaving;
    bas_shell(session->socket);
    return 0;
}
