/*
 * Executes a scanned script from "main" to its end and turns whatever ends it into an outcome.
 * qnc_execute() takes the processor's turn, builds a machine and runs it; run() links first, puts
 * the arguments on the value stack, enters "main" and takes steps until no frame is left. Exits,
 * faults and lack of host memory arrive as exceptions and are caught in qnc_execute().
 */
#include "qnc/run/run.h"

#include "qnc/run/machine.h"
#include "runtime/turn/turn.h"

#include <new>

namespace qnc {

machine::machine(const qnc_program &program, bool (*has_stopped)())
    : program_(program), has_stopped_(has_stopped), code_(program), memory_(program.code),
      scopes_(program.names.size()),
      declarations_(code_, types_, scopes_, [this] { return constant(); }),
      int_(types_.of(QNC_INT)), text_(types_.pointer_to(types_.of(QNC_CHAR))) {}

// "main" gets as many arguments as it declares.
std::int32_t machine::run(const std::vector<std::string> &arguments) {
    link();
    std::size_t index = 0;
    // A "main" with body 0 is passed over, so a mere declaration does not count.
    while (index < functions_.size() &&
           (!program_.functions[index].is_main || functions_[index].body == 0))
        ++index;
    if (index == functions_.size()) fail(QNC_NO_MAIN);
    push(number(static_cast<std::int32_t>(arguments.size())));
    push({.type = types_.pointer_to(text_),
          .integer = static_cast<std::int32_t>(store_arguments(arguments))});
    enter(static_cast<std::uint32_t>(index), std::span(values_.data(), count_));
    while (!frames_.empty()) {
        if (mode_ == mode::statement)
            take_statement();
        else
            evaluate();
    }
    value result = pop();
    load(result);
    // A void "main" leaves no number and counts as 0.
    if (!result.type->is_numeric()) return 0;
    convert(result, int_);
    return result.integer;
}

qnc_address machine::store_arguments(const std::vector<std::string> &arguments) {
    if (arguments.empty()) return 0;
    constexpr std::size_t word = 4;
    // Pointers first, then the texts with their ends, in one block: for "one", "" and "three" that
    // is 16 + 4 + 1 + 6 = 27 bytes, with texts at 16, 20 and 21.
    std::size_t size = word * (arguments.size() + 1);
    for (const std::string &each : arguments) size += each.size() + 1;
    const qnc_address vector = memory_.allocate(size);
    if (vector == 0) fail(QNC_OUT_OF_MEMORY);
    auto text = static_cast<qnc_address>(vector + word * (arguments.size() + 1));
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        memory_.set_word(static_cast<qnc_address>(vector + word * i), text);
        memory_.set_text(text, arguments[i]);
        text += static_cast<qnc_address>(arguments[i].size() + 1);
    }
    return vector;
}

} // namespace qnc

qnc_outcome qnc_execute(const qnc_program &program, const std::vector<std::string> &arguments,
                        bool (*has_stopped)()) {
    // What the script still has open is closed when others have the turn already.
    std::unique_ptr<qnc::machine> running;
    // Locals go in reverse order, so this one has to stand below `running`.
    const program_turn turn;
    qnc_outcome outcome;
    try {
        running = std::make_unique<qnc::machine>(program, has_stopped);
        outcome.result = running->run(arguments);
    } catch (const qnc_exit &ended) {
        outcome.result = ended.result;
    } catch (const qnc_fault &fault) {
        outcome.fault = fault;
    } catch (const std::bad_alloc &) {
        outcome.fault = qnc_fault{QNC_OUT_OF_MEMORY, {}};
    }
    if (outcome.fault && outcome.fault->place.line == 0 && running != nullptr)
        outcome.fault->place = running->place();
    return outcome;
}
