// Variables in web pages.
#include "fs/posix/posix.h"
#include "sysvars/registry/sysvars.h"

#include <cstring>
#include <string>

void echo_ssi_var(int connection, const char *name) {
    constexpr std::size_t size = 32 * 1024;
    std::string text(size, '\0');
    const char *bracket = std::strchr(name, '[');
    if (bracket != nullptr && bracket[1] >= '0' && bracket[1] <= '9')
        find_sysvar_value(name, text.data(), size, true);
    else
        sv_full_value(name, text.data(), size, false, true, true);
    posix::write(connection, text.data(), std::strlen(text.data()));
}
