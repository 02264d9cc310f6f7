// Brackets: subscripts and arguments.
#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/values/store.h"

namespace {

// The first subscript runs fastest, so step grows by each size that was passed. For DIM A(2,3)
// under OPTION BASE 1, A(2,3) has the places 1 and 2 and gives 1 + 2 * 2 = 5, the last of six
// elements.
std::size_t element_index(const bas_variable &variable, const std::vector<int> &subscripts) {
    const char *const name = variable.name.c_str();
    if (subscripts.size() != variable.sizes.size())
        bas_error("in dim_check(): var <%s> dimensions <%zu>", name, variable.sizes.size());
    std::size_t index = 0;
    std::size_t step = 1;
    for (std::size_t each = 0; each < subscripts.size(); ++each) {
        const int size = variable.sizes[each];
        // Taken in 64 bits, since a subscript near the lowest int minus the base would overflow an
        // int.
        const std::int64_t place = std::int64_t{subscripts[each]} - option_base.lowest;
        if (place < 0 || place >= size)
            bas_error("in dim_check(): array subscript var <%s> pos <%zu> val <%d> out of range "
                      "<%d>-<%d>.",
                      name, each, subscripts[each], option_base.lowest, size);
        index += static_cast<std::size_t>(place) * step;
        step *= static_cast<std::size_t>(size);
    }
    return index;
}

} // namespace

// Expects the position on the opening bracket and leaves it behind the matching closing one. The
// parts are views into the text, so they live no longer than it does. Empty brackets give one
// empty part, not none.
std::vector<std::string_view> bracket_parts(std::string_view text, std::size_t &position) {
    std::vector<std::string_view> parts;
    std::size_t begin = ++position;
    bool is_quoted = false;
    for (int depth = 1;; ++position) {
        const char character = bas_at(text, position);
        if (bas_ends_line(character)) bas_error(BAS_SYNTAX);
        if (character == '"') is_quoted = !is_quoted;
        // Commas and brackets within a string separate nothing.
        if (is_quoted) continue;
        if (character == '(') ++depth;
        if (character == ')') --depth;
        // Only commas of the outermost level split: (B(1,2),3) gives B(1,2) and 3.
        if (depth == 0 || (depth == 1 && character == ',')) {
            parts.push_back(text.substr(begin, position - begin));
            begin = position + 1;
        }
        if (depth == 0) break;
    }
    ++position;
    return parts;
}

std::vector<int> scan_subscripts(std::string_view text, std::size_t &position) {
    const char first = bas_at(text, position);
    // A blank behind the name means that no subscripts follow, which is no error: the caller then
    // takes element 0.
    if (first == ' ' || first == '\t') return {};
    if (bas_ends_line(first)) bas_error("Unexpected end of line in dimensioned variable.");
    if (first != '(')
        bas_error("in dim_getparams(): illegal char <%c = 0x%x> in dimensioned variable.", first,
                  static_cast<unsigned char>(first));
    std::vector<int> subscripts;
    for (const std::string_view part : bracket_parts(text, position)) {
        std::size_t start = 0;
        // DIM A() is an old way to have eleven.
        subscripts.push_back(is_not_blank(part) ? bas_integer(bas_exp(part, start)) : 11);
    }
    return subscripts;
}

bas_element var_scan_element(std::string_view text, std::size_t &position) {
    skip_blanks(text, position);
    const bas_variable_ref variable = var_find(var_scan_ident(text, position));
    // A scalar followed by a bracket goes on to the check below, where its one dimension of size 1
    // admits just the lowest subscript.
    if (variable->is_scalar() && bas_at(text, position) != '(') return {variable, 0};
    const std::vector<int> subscripts = scan_subscripts(text, position);
    return {variable, subscripts.empty() ? 0 : element_index(*variable, subscripts)};
}
