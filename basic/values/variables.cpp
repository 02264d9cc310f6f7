// The variables: the current process's own ones stand before those of the program.
#include "basic/data/data.h"
#include "basic/errors/errors.h"
#include "basic/functions/functions.h"
#include "basic/lines/scan.h"
#include "basic/values/store.h"

#include <algorithm>
#include <map>
#include <utility>

namespace {

constexpr std::size_t most_memory = 16 << 20;
// The sum of the sizes of all bas_memory objects. It must change together with bytes_, or the
// budget drifts.
std::size_t memory_in_use = 0;

// Both members hold the same variables: the list keeps the order for dumps, the map finds by name.
// Whatever adds or removes a variable must do so in both.
struct {
    std::vector<bas_variable_ref> variables; // in the order in which they were made
    std::map<std::string, bas_variable_ref, std::less<>> by_name;
} globals;

bas_locals console_locals; // until the interpreter names others
bas_locals *current_locals = &console_locals;

// True for N@ as well as N@%, where the '@' stands before the type character. The size check keeps
// a name of one character from being read before its start.
bool is_local(std::string_view name) {
    return name.ends_with('@') || (name.size() > 1 && name[name.size() - 2] == '@');
}

// What a text takes beside its place among the elements: short ones fit into that.
std::size_t memory_of(const std::string &text) {
    // An empty string's capacity is what fits inside the object itself. Anything above that is a
    // separate block, counted with its terminating zero.
    return text.capacity() > std::string().capacity() ? text.capacity() + 1 : 0;
}

void dump(std::FILE *stream, const bas_variable_ref &variable) {
    // Of an array, just element 0 is shown.
    const bas_value value = bas_element{variable, 0}.get();
    std::fprintf(stream, "variable <%s>\t", variable->name.c_str());
    switch (variable->type) {
    case '$': std::fprintf(stream, "STRING\tval: <%s>\r\n", value.text.c_str()); break;
    case '%': std::fprintf(stream, "INTEGER\tval: <%d>\r\n", value.integer); break;
    case '!': std::fprintf(stream, "SINGLE\tval: <%f>\r\n", value.real); break;
    default: std::fprintf(stream, "DOUBLE\tval: <%f>\r\n", value.real); break;
    }
}

// Newest first, as they are looked for.
void dump(std::FILE *stream, const std::vector<bas_variable_ref> &variables) {
    std::for_each(variables.rbegin(), variables.rend(),
                  [&](const bas_variable_ref &each) { dump(stream, each); });
}

} // namespace

// ---------------------------------------------------------------- memory

bas_memory::~bas_memory() {
    memory_in_use -= bytes_;
}

// The other one is left with 0 bytes, so its destructor doesn't give the same memory back twice.
bas_memory::bas_memory(bas_memory &&other) noexcept : bytes_(std::exchange(other.bytes_, 0)) {}

bas_memory &bas_memory::operator=(bas_memory &&other) noexcept {
    memory_in_use -= bytes_;
    bytes_ = std::exchange(other.bytes_, 0);
    return *this;
}

void bas_memory::set(std::size_t bytes) {
    // Compares the growth with what is left rather than adding first, so huge requests can't wrap
    // around. Nothing has changed yet when the error is raised, and shrinking can't fail.
    if (bytes > bytes_ && bytes - bytes_ > most_memory - memory_in_use) bas_error(BAS_NO_MEMORY);
    // When shrinking, the difference wraps as an unsigned number, and the sum wraps back to the
    // right value.
    memory_in_use += bytes - bytes_;
    bytes_ = bytes;
}

// ---------------------------------------------------------------- elements

std::size_t bas_variable::elements() const {
    // One of the four vectors is filled, the one of the variable's type, so the largest size is
    // the count.
    return std::max({integers.size(), singles.size(), doubles.size(), texts.size()});
}

bas_value bas_element::get() const {
    const bas_variable &from = *variable;
    // An element may outlive the shape it was taken from, so its index can lie past the end.
    const bool is_there = index < from.elements();
    switch (from.type) {
    case '$':
        if (const auto field = from.fields.find(index); field != from.fields.end()) {
            const auto &[record, offset, width] = field->second;
            const std::string_view bytes = record->bytes;
            // The record may be shorter than the part's offset, for which substr would throw; the
            // start is held to its end, and the width is cut by substr.
            return bas_value::of_text(bytes.substr(std::min(offset, bytes.size()), width));
        }
        return bas_value::of_text(is_there ? from.texts[index] : "");
    case '%': return bas_value::of_integer(is_there ? from.integers[index] : 0);
    case '!': return bas_value::of_single(is_there ? from.singles[index] : 0);
    default: return bas_value::of_double(is_there ? from.doubles[index] : 0);
    }
}

void bas_element::set(const bas_value &value) const {
    bas_variable &to = *variable;
    // Converted before the bounds check, so a type mismatch is reported even for an element that
    // is gone.
    bas_value converted = bas_convert(value, to.type);
    if (index >= to.elements()) return;
    switch (to.type) {
    case '$':
        // The capacity is what gets counted, so spare room is dropped first.
        converted.text.shrink_to_fit();
        // Old text out, new text in, as one request. If it fails, the element still has its old
        // text and its field.
        to.memory.set(to.memory.size() - memory_of(to.texts[index]) + memory_of(converted.text));
        // Moved into a longer one, a short text would leave that one's memory in use.
        to.texts[index].swap(converted.text);
        // An assigned text ends the binding to a FIELD; otherwise get() would go on reading the
        // record.
        to.fields.erase(index);
        break;
    case '%': to.integers[index] = converted.integer; break;
    case '!': to.singles[index] = static_cast<float>(converted.real); break;
    default: to.doubles[index] = converted.real; break;
    }
}

// ---------------------------------------------------------------- variables

option_base_state option_base;

char var_type_of(std::string_view name) {
    const char last = name.empty() ? '%' : name.back();
    return last == '$' || last == '#' || last == '!' ? last : '%';
}

// Builds the new shape aside and moves it in at the end, so an error on the way leaves the
// variable as it was. Values and field bindings of the old shape are lost.
void var_shape(bas_variable &variable, char type, std::vector<int> sizes) {
    std::size_t elements = 1;
    for (const int size : sizes) {
        // Dividing the limit avoids a product that overflows: 65535 passes, then 65537 fails, as
        // 16777216 / 65537 is 255. Testing for sizes below 1 first also rules out a division by
        // zero.
        if (size < 1 || elements > most_memory / static_cast<std::size_t>(size))
            bas_error(BAS_OUT_OF_RANGE);
        elements *= static_cast<std::size_t>(size);
    }
    const std::size_t element = type == '$'   ? sizeof(std::string)
                                : type == '#' ? sizeof(double)
                                              : sizeof(std::int32_t);
    bas_variable made;
    // Charged before the vectors are allocated. The old shape is still counted at this point, so
    // for a moment the budget must hold both.
    made.memory.set(sizeof(bas_variable) + variable.name.size() + elements * element);
    made.type = type;
    made.sizes = std::move(sizes);
    switch (type) {
    case '$': made.texts.resize(elements); break;
    case '#': made.doubles.resize(elements); break;
    case '!': made.singles.resize(elements); break;
    default: made.integers.resize(elements); break;
    }
    // Moved only now, when nothing that could fail is left; the size above still needed the name.
    made.name = std::move(variable.name);
    variable = std::move(made);
}

void var_make(bas_variable &variable, char type) {
    var_shape(variable, type == '$' || type == '#' || type == '!' ? type : '%', {1});
}

void var_clear(bas_variable &variable) {
    std::fill(variable.integers.begin(), variable.integers.end(), 0);
    std::fill(variable.singles.begin(), variable.singles.end(), 0.0F);
    std::fill(variable.doubles.begin(), variable.doubles.end(), 0.0);
    for (std::string &text : variable.texts) {
        variable.memory.set(variable.memory.size() - memory_of(text));
        // Swapping with a new string releases the block, which clear() would keep although it's no
        // longer counted.
        std::string().swap(text);
    }
    variable.fields.clear();
}

void var_set_locals(bas_locals *locals) {
    // Only the pointer is kept, so the locals must live until another call replaces it. Null goes
    // back to the console's.
    current_locals = locals != nullptr ? locals : &console_locals;
}

bas_variable_ref var_known(std::string_view name) {
    const std::vector<bas_variable_ref> &locals = current_locals->variables;
    // A local name is never looked for among the globals, so one process doesn't see another's N@.
    if (is_local(name)) {
        const auto found =
            std::find_if(locals.begin(), locals.end(),
                         [&](const bas_variable_ref &each) { return each->name == name; });
        return found == locals.end() ? nullptr : *found;
    }
    const auto found = globals.by_name.find(name);
    return found == globals.by_name.end() ? nullptr : found->second;
}

bas_variable_ref var_find(std::string_view name) {
    if (name.empty()) bas_error("in var_find(): NULL variable name received\n");
    if (bas_variable_ref known = var_known(name)) return known;
    const auto made = std::make_shared<bas_variable>();
    made->name = name;
    var_make(*made, var_type_of(name));
    // Entered nowhere, so that evaluating for others leaves no new variable behind; the caller's
    // reference is the only one.
    if (exp_is_for_others()) return made; // and gone after the expression
    if (is_local(name)) {
        current_locals->variables.push_back(made);
    } else {
        globals.variables.push_back(made);
        globals.by_name.emplace(made->name, made);
    }
    return made;
}

// Takes the variable out of the lists only. Its elements and their memory last until the last
// holder lets go.
void var_erase(const bas_variable_ref &variable) {
    std::erase(current_locals->variables, variable);
    // A name that isn't in the map, such as a local one, spares the search through the list.
    if (globals.by_name.erase(variable->name) != 0) std::erase(globals.variables, variable);
}

// A copy of the references, so a caller may erase variables while it walks through them.
std::vector<bas_variable_ref> var_visible() {
    std::vector<bas_variable_ref> all = current_locals->variables;
    all.insert(all.end(), globals.variables.begin(), globals.variables.end());
    return all;
}

// Locals stay untouched, and a global that something still refers to keeps its share of the
// memory.
void var_free_globals() {
    globals.by_name.clear();
    globals.variables.clear();
    option_base = {};
    fnc_forget();
    data_rewind();
}

void var_set_int(std::string_view name, std::int32_t value) {
    bas_element{var_find(str_upper(name)), 0}.set(bas_value::of_integer(value));
}

void var_set_str(std::string_view name, std::string_view text) {
    bas_element{var_find(str_upper(name)), 0}.set(bas_value::of_text(text));
}

void var_dump_globals(std::FILE *stream) {
    dump(stream, globals.variables);
}

void var_dump_locals(std::FILE *stream, const bas_locals &locals) {
    dump(stream, locals.variables);
}
