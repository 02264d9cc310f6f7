// The variables as people read them.
#include "sysvars/registry/internal.h"

#include "runtime/commands/commands.h"
#include "runtime/threads/threads.h"

namespace {

// All kinds of function variables read the same here, whatever they return.
const char *type_name(int type) {
    switch (type) {
    case SV_SIGNED: return "SIGNED INTEGER";
    case SV_UNSIGNED: return "UNSIGNED INTEGER";
    case SV_SHORT: return "SIGNED SHORT";
    case SV_USHORT: return "UNSIGNED SHORT";
    case SV_CHAR:
    case SV_INT8: return "SIGNED CHAR";
    case SV_UCHAR:
    case SV_UINT8: return "UNSIGNED CHAR";
    case SV_STRING: return "SIGNED CHAR PTR";
    case SV_USTRING: return "UNSIGNED CHAR PTR";
    case SV_FUNCTION:
    case SV_F_UINT:
    case SV_F_ARRAY:
    case SV_F_SINT:
    case SV_F_STRING: return "FUNCTION";
    case SV_IP: return "IP ADDRESS";
    case SV_IP_STRING: return "IP ADDRESS STRING";
    case SV_HEX_STRING: return "HEX STRING";
    default: return "UNKNOWN";
    }
}

// Gives an empty text when none of the listed flags is set. SV_NO_STORE with SV_READ_ONLY gives "
// (No Store, Read only)": the first name found opens the bracket, later ones add a comma.
std::string flag_names(int flags) {
    struct name {
        int flag;
        const char *text;
    };
    static constexpr name names[] = {
        {SV_NO_STORE, "No Store"}, {SV_INDEXED | SV_INDEXED_WHOLE, "Indexed"},
        {SV_NO_ECHO, "No echo"},   {SV_READ_ONLY, "Read only"},
        {SV_STICKY, "Sticky"},     {SV_PERIPHERAL, "Peripheral"},
        {SV_VOLATILE, "Volatile"},
    };
    std::string text;
    for (const name &each : names) {
        // One common bit is enough, so either of the two index flags yields "Indexed".
        if ((flags & each.flag) == 0) continue;
        text += text.empty() ? " (" : ", ";
        text += each.text;
    }
    return text.empty() ? text : text + ")";
}

std::string line(const sysvars::record &variable) {
    std::string text = variable.name;
    if (sysvars::is_array(variable)) text += "[" + std::to_string(variable.n_elements) + "]";
    text += std::string(", ") + type_name(sysvars::type_of(variable)) + flag_names(variable.flags) +
            ": ";
    // A sticky variable shows a fixed row of stars, which gives away neither its value nor its
    // length.
    if (sysvars::has(variable, SV_STICKY))
        text += "********";
    else
        sysvars::append_text(text, variable, {.spaced = true, .masked = true, .one_line = true});
    return text + "\r\n";
}

} // namespace

// A negative group lists all variables.
void sv_list(std::FILE *stream, int group) {
    // The lock is let go between lines: whoever reads the stream may be slow.
    std::string text;
    for (std::size_t next = 0;;) {
        text.clear();
        {
            sv_guard guard;
            const std::vector<sysvars::record *> &all = sysvars::by_name();
            while (next < all.size() && group >= 0 && all[next]->group != group) ++next;
            if (next >= all.size()) return;
            text = line(*all[next]);
            // The place is looked up again by key, because an index doesn't survive letting the
            // lock go. If the variable just printed was at 5 and a new one sorts before it, it
            // moves to 6; looking up after the key gives 7 or less, as the next round needs, and
            // nothing is printed twice or skipped.
            next = sysvars::index_after(all[next]->key);
        }
        std::fputs(text.c_str(), stream);
    }
}

int sysvars::list_command(tn_session *session) {
    char group[32] = "";
    // The command word itself is skipped. The width of 31 leaves room for the closing zero in the
    // array of 32.
    const bool named = std::sscanf(session->line, "%*s %31s", group) == 1;
    std::FILE *stream = OS_THREAD_STDOUT_GET();
    // Without a name, -1 makes sv_list show everything; with one, it means that no group matched,
    // hence the test of both below.
    const int index = named ? find_sysvar_group(group) : -1;
    if (named && index < 0) {
        std::fprintf(stream, "No group %s\r\n", group);
        return 0;
    }
    sv_list(stream, index);
    if (!named) sv_list_groups(stream);
    return 0;
}
