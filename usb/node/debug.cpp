#include "usb/node/debug.h"

#include "runtime/terminal/terminal.h"

#include <cstdio>

int usb_debug_level::choose(const char *line) {
    int wanted = -1;
    const int count = std::sscanf(line, "%*s %d", &wanted);
    if (count != 1 || wanted < 0 || wanted > 2) {
        tn_printf("Usage: %s 0 - disable %s debug messages\r\n", command_, what_);
        for (int level = 1; level <= 2; ++level)
            tn_printf("       %s %d - enable level %d debug messages\r\n", command_, level, level);
        return 0;
    }
    level_ = wanted;
    if (wanted == 0)
        tn_printf("Disabling %s debug messages\r\n", what_);
    else
        tn_printf("Enabling %s debug messages at level %d\r\n", what_, wanted);
    return 0;
}
