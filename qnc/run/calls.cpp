// Calls of the script's functions and of the unit's own.
#include "qnc/run/machine.h"

#include "runtime/turn/turn.h"

#include <string_view>

namespace qnc {

// A function of the script wins over a built-in one of the same name, since the built-in table is
// searched only when no function index is known. What it finds stays in callees_, so later calls
// of that name skip the search.
void machine::begin_call(std::uint32_t name) {
    callee &called = callees_[name];
    if (called.function < 0 && called.builtin == nullptr)
        called.builtin = qnc_builtin_find(program_.names.name(name));
    const bool is_known = called.function >= 0 || called.builtin != nullptr;
    if (code_.peek() != '(') fail(is_known ? QNC_INVALID_CALL : QNC_UNKNOWN_IDENTIFIER);
    if (!is_known) fail(QNC_UNKNOWN_FUNCTION);
    code_.take();
    // Inside sizeof nothing may run. The arguments are skipped unread and a 0 stands for the
    // result; for a script's function it takes the declared return type, which is all that sizeof
    // looks at.
    if (sizing_ > 0) {
        code_.skip_pair('(', ')');
        push(number(0));
        if (called.function >= 0)
            top().type = functions_[static_cast<std::size_t>(called.function)].shape.returns;
        mode_ = mode::operation;
        return;
    }
    // Refuses calls while no function is running, as in the initial value of a global, and calls
    // inside constant expressions.
    if (frames_.empty() || constants_ > 0) fail(QNC_CONSTANT_REQUIRED);
    // Here height is the level of the value stack, not of data_ as in begin. With 5 values below
    // and two arguments count_ reaches 7, and finish_call takes values 5 and 6.
    const pending begun{
        .then = step::argument, .target = name, .height = static_cast<std::uint32_t>(count_)};
    if (code_.take_if(')')) return finish_call(begun);
    wait_for_operand(begun);
}

// A body of 0 means that the script only declared the function. Such a declaration still reaches
// the built-in one of that name, after the arguments have passed the script's own prototype.
void machine::finish_call(const pending &begun) {
    const callee &called = callees_[begun.target];
    const std::span arguments(values_.data() + begun.height, count_ - begun.height);
    if (called.function >= 0) {
        const auto index = static_cast<std::uint32_t>(called.function);
        const function &own = functions_[index];
        if (own.shape.is_checked) check_arguments(own.shape, arguments);
        if (own.body != 0) return enter(index, arguments);
        if (own.builtin == nullptr) fail(QNC_UNKNOWN_FUNCTION);
        push(call_unit(*own.builtin, arguments));
    } else {
        // begin_call has refused names with neither a function nor a built-in, so the pointer
        // isn't null here.
        push(call_unit(*called.builtin, arguments));
    }
}

// Numbers are converted to each other. What would be used as something else is refused.
void machine::check_arguments(const prototype &declared, std::span<const value> arguments) const {
    const std::size_t wanted = declared.parameters.size();
    if (arguments.size() < wanted || (arguments.size() > wanted && !declared.is_variadic))
        fail(QNC_ARGUMENT_MISMATCH);
    // Only declared parameters are compared; what a variadic call passes beyond them goes through
    // unchecked.
    for (std::size_t i = 0; i < wanted; ++i) {
        const type &given = *arguments[i].type, &parameter = *declared.parameters[i].type;
        bool fits = given.is_numeric() && parameter.is_numeric();
        if (parameter.is == form::record) fits = given.fields == parameter.fields;
        if (parameter.is == form::pointer && given.is == form::pointer) {
            fits = is_same_pointer(&given, &parameter);
            if (fits && given.target->is_const && !parameter.target->is_const)
                fail(QNC_CONST_ARGUMENT);
        } else if (parameter.is == form::pointer) {
            // An integer passes for a pointer when its value is 0, however it was computed; 5 is a
            // mismatch.
            fits = given.is_integer() && arguments[i].integer == 0;
        }
        if (!fits) fail(QNC_ARGUMENT_MISMATCH);
    }
}

// ---------------------------------------------------------------- the script's functions

// A missing argument is 0.
void machine::enter(std::uint32_t index, std::span<value> arguments) {
    constexpr std::size_t deepest = 1000;
    if (frames_.size() == deepest) fail(QNC_STACK_FULL);
    const function &called = functions_[index];
    // Notes how high each stack stands so that leave can cut it back. The level for values lies
    // below the arguments, which thereby vanish with the call. The serial differs for each call,
    // even of the same function, so jumps can be tied to one call.
    frames_.push_back({.function = index,
                       .serial = ++calls_,
                       .return_to = code_.position(),
                       .data = data_,
                       .scope = scopes_.open_frame(),
                       .values = count_ - arguments.size(),
                       .operators = operators_.size(),
                       .blocks = blocks_.size(),
                       .lists = lists_.size()});
    for (std::size_t i = 0; i < called.shape.parameters.size(); ++i) {
        const parameter &each = called.shape.parameters[i];
        value given = i < arguments.size() ? arguments[i] : number(0);
        convert(given, each.type);
        const qnc_address address = take_data(each.type->size);
        store(each.type, address, given);
        // A parameter without a name still takes its data, but no symbol leads to it.
        if (each.name != 0)
            scopes_.declare({.name = each.name,
                             .is_register = each.is_register,
                             .type = each.type,
                             .value = static_cast<std::int32_t>(address)});
    }
    // The arguments are dropped only now, because the span read in the loop points into these very
    // values.
    count_ = frames_.back().values;
    code_.go(called.body);
    code_.take();
    open_braces(block_kind::braces);
    mode_ = mode::statement;
}

void machine::leave(std::optional<value> result) {
    const frame ended = frames_.back();
    const type *const returns = functions_[ended.function].shape.returns;
    value given = result.value_or(number(0));
    // The result may be a place in the function's own data, so it is read and converted before the
    // scope and the data are given up.
    if (result) {
        load(given);
        convert(given, returns);
    }
    scopes_.close_frame(ended.scope);
    frames_.pop_back();
    // A jump set in this call must not outlive it, as its frame is gone; those of callers stay.
    std::erase_if(jumps_, [&](const jump &each) { return each.frame == ended.serial; });
    blocks_.resize(ended.blocks);
    operators_.resize(ended.operators);
    lists_.resize(ended.lists);
    count_ = ended.values;
    data_ = ended.data;
    if (given.type->is == form::record) { // it moves down into what the caller has
        const qnc_address address = take_data(given.type->size);
        memory_.copy(address, given.address(), given.type->size);
        given.integer = static_cast<std::int32_t>(address);
    }
    push(given);
    code_.go(ended.return_to);
    // With no caller left, statement mode ends the loop in evaluate. Otherwise the pushed result
    // counts as a finished operand and the caller's expression goes on behind it.
    mode_ = frames_.empty() ? mode::statement : mode::operation;
}

// ---------------------------------------------------------------- the unit's functions

namespace {

// ' ' for one that the function doesn't expect.
char kind_at(std::string_view kinds, std::size_t index) {
    return index < kinds.size() ? kinds[index] : ' ';
}

} // namespace

// Copies the arguments out of the value stack in the form that plain functions take, runs the
// function and turns its result back into a value. finish_call pushes that value where the first
// argument stood.
value machine::call_unit(const qnc_builtin &called, std::span<const value> arguments) {
    arguments_.clear();
    for (const value &each : arguments) {
        const type &given = *each.type;
        if (given.is == form::record) fail(QNC_NOT_NUMERIC);
        const bool is_pointer = given.is == form::pointer;
        // For an address a 0 of an integer type will do, but a double is refused even when it is
        // 0.0.
        if (kind_at(called.arguments, arguments_.size()) == 'p' && !is_pointer &&
            (given.is == form::real || each.integer != 0))
            fail(QNC_NOT_AN_ADDRESS);
        // Both readings are filled in, whatever the type: 2.5 arrives as integer 2 and real 2.5.
        value whole = each, real = each;
        convert(whole, int_, true);
        convert(real, types_.of(QNC_DOUBLE), true);
        arguments_.push_back({.type = is_pointer ? given.target->code : given.code,
                              .is_pointer = is_pointer,
                              .is_unsigned = given.is == form::uint8 || given.is == form::uint16 ||
                                             given.is == form::uint32,
                              .integer = whole.integer,
                              .real = real.real});
    }
    count_ -= arguments.size();
    const qnc_place here = place();
    const std::string_view file =
        here.file < program_.files.size() ? program_.files[here.file] : std::string_view();
    const qnc_call call{memory_, belongings_, arguments_, here, file};
    mode_ = mode::operation;
    if (called.run == nullptr) return call_own(called, call);
    qnc_result result;
    if (called.may_wait) {
        {
            // The inner braces end the pause before ask_operator and everything after it touch the
            // machine again.
            const turn_pause pause;
            result = called.run(call);
        }
        ask_operator();
    } else {
        result = called.run(call);
    }
    memory_.settle();
    return value_of(result);
}

// What changes the course of the script itself.
value machine::call_own(const qnc_builtin &called, const qnc_call &call) {
    const std::string_view name = called.name;
    if (name == "exit") throw qnc_exit{call.integer(0)};
    if (name == "longjmp") return jump_back(call.address(0), call.integer(1));
    // Setting a jump falls through to the 0 that a first return from "setjmp" gives; the other
    // values come by way of "longjmp" and jump_back.
    if (name == "setjmp") set_jump(call.address(0));
    return number(0);
}

value machine::value_of(const qnc_result &result) {
    value given{.integer = result.integer, .real = result.real};
    // Structs and unions have no basic type here and begin as void. A tag that the script has
    // declared replaces that, so a result tagged "tm" becomes a pointer to the script's own
    // struct, or else a void pointer.
    const type *shape = types_.of(result.type <= QNC_DOUBLE ? result.type : QNC_VOID);
    if (result.tag != nullptr) {
        const std::uint32_t name = program_.names.find(result.tag);
        const symbol *const known = name == 0 ? nullptr : scopes_.find_tag(name);
        if (known != nullptr) shape = known->type;
    }
    for (int i = 0; i < result.pointer_level; ++i) shape = types_.pointer_to(shape);
    // A plain void result becomes an int, so there is a usable value on the stack after any call.
    given.type = shape->is == form::nothing ? int_ : shape;
    return given;
}

} // namespace qnc
