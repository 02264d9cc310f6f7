#include "cameras/frontend/register_command.h"

#include "runtime/threads/threads.h"

#include <cstdio>

int register_command(const tn_session &session, const register_texts &texts,
                     int (*read)(unsigned number), void (*write)(unsigned number, unsigned value)) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    unsigned number = 0;
    unsigned value = 0;
    const int fields = std::sscanf(session.line, "%*s %X %X", &number, &value);
    if (fields < 1) {
        std::fputs(texts.usage, out);
        return 0;
    }
    std::fprintf(out, texts.shows, number, read(number));
    if (fields < 2 || write == nullptr) return 0;
    std::fprintf(out, texts.sets, number, value);
    write(number, value);
    return 0;
}
