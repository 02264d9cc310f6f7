#include "cmd/builtin/commands.h"
#include "cmd/services/services.h"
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
    cmd_calls.basic_prompt(session->socket);
    return 0;
}
