// The variables as a page of the documentation.
#include "sysvars/registry/internal.h"

#include <utility>

namespace {

// A string's size includes its closing zero, so 32 bytes read "text, up to 31". For hex strings
// the size counts bytes, not digits.
std::string type_in_words(const sysvar_entry &variable) {
    const int size = variable.element_size;
    switch (sysvars::type_of(variable)) {
    case SV_SIGNED:
    case SV_F_SINT: return "number";
    case SV_UNSIGNED:
    case SV_F_UINT:
    case SV_F_ARRAY: return "number from 0";
    case SV_SHORT: return "-32768 to 32767";
    case SV_USHORT: return "0 to 65535";
    case SV_INT8: return "-128 to 127";
    case SV_UINT8: return "0 to 255";
    case SV_CHAR:
    case SV_UCHAR: return "character";
    case SV_STRING:
    case SV_USTRING: return "text, up to " + std::to_string(size - 1);
    case SV_F_STRING: return "text";
    case SV_FUNCTION: return "command";
    case SV_IP: return "address as a number";
    case SV_IP_STRING: return "address";
    case SV_HEX_STRING: return std::to_string(size) + " bytes in hex";
    default: return "";
    }
}

std::string remarks(const sysvar_entry &variable) {
    std::string all;
    const auto add = [&all](const char *remark) {
        if (!all.empty()) all += ", ";
        all += remark;
    };
    // Read-only variables aren't stored either, as is_stored() has it, so the stronger remark
    // stands alone.
    if (sysvars::has(variable, SV_READ_ONLY))
        add("read only");
    else if (sysvars::has(variable, SV_NO_STORE))
        add("not stored");
    if (sysvars::has(variable, SV_NO_ECHO)) add("never shown");
    if (sysvars::has(variable, SV_NOT_BUILT)) add("without effect");
    return all;
}

// Only what an installer may rely on; measured values would change this page with every run.
std::string default_value(const sysvar_entry &variable) {
    const int type = sysvars::type_of(variable);
    if (!sysvars::is_stored(variable) || sysvars::has(variable, SV_NO_ECHO) || type == SV_F_UINT ||
        type == SV_F_SINT)
        return "";
    sysvars::element_texts elements(variable);
    // Copied, because the text that elements[] returns lasts only until the next element is asked
    // for, and the loop below asks for more.
    const std::string first(elements[0]);
    int equal = 1;
    while (equal < variable.n_elements && elements[equal] == first) ++equal;
    // An array whose elements are all equal shows the value once: eight zeros give "0". A variable
    // with one element ends here as well.
    if (equal == variable.n_elements) return first;
    std::string text;
    constexpr std::size_t longest = 40;
    // This is the first element left out. If it is below the number of elements, the list was cut
    // at 40 characters and gets dots.
    const int shown = sysvars::append_text(text, variable, {.one_line = true}, 0, longest);
    return shown < variable.n_elements ? text + " ..." : text;
}

std::string cell(std::string text) {
    // A bare bar would end the table cell, so "a|b" becomes "a\|b". The step of 2 passes the
    // backslash and the bar; a shorter one would find the same bar again and never end.
    for (std::size_t at = 0; (at = text.find('|', at)) != text.npos; at += 2) text.insert(at, "\\");
    return " " + text + " |";
}

// The five cells must match the columns of the heading that sv_write_reference prints.
std::string row(const sysvar_entry &variable) {
    std::string name = std::string("`") + variable.name + "`";
    if (sysvars::is_array(variable)) name += " [" + std::to_string(variable.n_elements) + "]";
    return "|" + cell(name) + cell(type_in_words(variable)) + cell(default_value(variable)) +
           cell(remarks(variable)) + cell(variable.help) + "\n";
}

} // namespace

void sv_write_reference(std::FILE *stream) {
    std::fputs("# Settings\n\n"
               "Every setting of the unit is a system variable. This page is made by `make docs` "
               "from the tables in which the modules register them; numbers in brackets count "
               "the elements of an array. Where it says \"without effect\", the unit keeps what is "
               "set, and nothing goes by it.\n",
               stream);
    // Held for the whole page, so no variable or group can appear halfway through. The functions
    // called below take it again, which works because the lock is recursive.
    sv_guard guard;
    // Runs until a number has no name, so groups created by modules are covered as well as the
    // built-in ones.
    for (int group = 0; *sysvar_group_name(group) != '\0'; ++group) {
        bool is_first = true;
        for (const sysvars::record *variable : sysvars::by_name()) {
            if (variable->group != group) continue;
            // The heading comes with the first member, so a group without variables leaves no
            // empty table.
            if (std::exchange(is_first, false))
                std::fprintf(stream,
                             "\n## %s\n\n| name | value | default | | meaning |\n"
                             "|---|---|---|---|---|\n",
                             sysvar_group_name(group));
            std::fputs(row(*variable).c_str(), stream);
        }
    }
}
