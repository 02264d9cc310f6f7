// Variables in web pages.
#include "sysvars/registry/sysvars.h"

#include <cstring>

std::string ssi_var_text(const char *name) {
    std::string text(32 * 1024, '\0');
    const char *bracket = std::strchr(name, '[');
    // A digit behind the bracket asks for one element; "name" and "name[]" give the whole
    // variable.
    if (bracket != nullptr && bracket[1] >= '0' && bracket[1] <= '9')
        find_sysvar_value(name, text.data(), text.size(), true);
    else
        sv_full_value(name, text.data(), text.size(), false, true, true);
    // Drops the unused rest of the buffer.
    text.resize(std::strlen(text.c_str()));
    return text;
}
