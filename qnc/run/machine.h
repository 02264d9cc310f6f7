// Executes token code as it stands. Everything that a script nests (calls, blocks, brackets) lies
// on stacks of the machine's own, so that no script reaches the end of the thread's, and a jump is
// a copy of their tops.
//
// It alternates between two tasks: `take_statement` begins a statement, and `evaluate` works
// through expressions, each of which knows what follows it (`step`).
#pragma once

#include "qnc/run/block.h"
#include "qnc/symbols/linker.h"

#include <array>
#include <memory>
#include <optional>

namespace qnc {

struct value {
    const qnc::type *type = nullptr;
    bool is_place = false; // the value stands in memory, at `integer`
    bool is_register = false;
    std::int32_t integer = 0; // also an address
    double real = 0;

    qnc_address address() const { return static_cast<qnc_address>(integer); }
};

class machine {
  public:
    explicit machine(const qnc_program &program, bool (*has_stopped)() = nullptr);

    // What "main" returns. Throws qnc_fault, without a place where it is where the script stands,
    // and qnc_exit.
    std::int32_t run(const std::vector<std::string> &arguments);
    qnc_place place() const { return code_.place(code_.position()); }

  private:
    qnc_address store_arguments(const std::vector<std::string> &arguments);

    // What an expression is for.
    enum class step : std::uint8_t {
        statement,
        if_condition,
        while_condition,
        do_condition,
        for_first,
        for_condition,
        for_step,
        switch_value,
        return_value,
        constant,
        variable, // the value of a new one
        element,  // of its list of values
        // Brackets within an expression.
        brackets,
        subscript,
        argument,
        choice, // between '?' and ':'
    };

    // Something that waits for its right side.
    struct pending {
        std::uint8_t token = 0;    // an operator; 0 for the beginning of an expression
        std::uint8_t strength = 0; // it is carried out before weaker ones that follow
        step then = step::statement;
        const qnc::type *type = nullptr; // of a cast, or of the place that gets the value
        std::uint32_t target = 0;        // that place; the name of the function that is called
        std::uint32_t height = 0;        // of the data, or below the call's arguments
        specifiers declaration{};        // of a new variable: more may follow
    };

    enum class mode : std::uint8_t { statement, operand, operation };

    enum class block_kind : std::uint8_t { braces, if_, while_, do_, for_, switch_ };

    struct block {
        block_kind is = block_kind::braces;
        bool may_declare = false; // only before the first statement
        std::int32_t scope = 0;   // the outer one
        std::uint32_t data = 0;   // where its variables begin
        std::uint32_t begin = 0;  // what is repeated; in braces the first statement
        std::uint32_t next = 0;   // of "for": its third expression
        std::uint32_t body = 0;   // of a loop, once known
    };

    struct frame {
        std::uint32_t function = 0; // in the table
        std::uint64_t serial = 0;
        std::uint32_t return_to = 0;
        std::uint32_t data = 0; // of its variables; what the caller has lies below
        scopes::mark scope{};
        std::size_t values = 0, operators = 0, blocks = 0, lists = 0;
    };

    // A list of values in braces, and the lists within it.
    struct list {
        const record *fields = nullptr;     // of a struct or union; else
        const qnc::type *element = nullptr; // of an array
        std::uint32_t count = 0;
        qnc_address address = 0;
        std::uint32_t next = 0;
        bool has_braces = false; // those within may go without
        bool is_outermost = false;
        specifiers declaration{}; // of the outermost one
    };

    // Where "longjmp" leads.
    struct jump {
        qnc_address buffer = 0;
        std::uint32_t number = 0;
        std::uint64_t frame = 0;
        std::uint32_t position = 0;
        std::uint32_t data = 0;
        scopes::state names;
        std::vector<value> values;
        std::vector<pending> operators;
        std::vector<block> blocks;
        std::vector<list> lists;
    };

    // globals.cpp: what stands outside of functions
    void link();
    void declare_function(const specifiers &before, const declarator &named);
    bool declare_global(const specifiers &before, const declarator &named);

    // variables.cpp. What returns bool says whether an expression has begun, with whose value the
    // declaration goes on.
    void declare(const specifiers &before);
    void declare_next(const specifiers &before);
    bool declare_one(const specifiers &before);
    bool declare_local(const specifiers &before, const declarator &named);
    bool declare_static(const specifiers &before, const declarator &named);
    void declare_external(const declarator &named);
    const type *measure(const declarator &named);
    qnc_address take_data(std::uint32_t size);
    qnc_address take_static(std::uint32_t size);
    bool begin_value(const specifiers &before, const type *shape, qnc_address address);
    static list list_of(const type *shape, qnc_address address, bool has_braces);
    struct element {
        const qnc::type *type = nullptr;
        qnc_address address = 0;
    };
    std::optional<element> next_element();
    void finish_element();
    bool fill_list();
    void copy_text(const element &target);

    // statements.cpp
    void look_around();
    void ask_operator() const;
    void take_statement();
    void take_keyword(std::uint8_t token);
    void finish_statement();
    void finish_expression(const pending &begun);
    void open_block(const block &opened);
    void open_braces(block_kind is);
    void close_block();
    void close_braces();
    void go_on_if(bool is_true);
    void check_for(); // its condition
    void enter_for(bool is_true);
    void enter_switch(std::int32_t wanted);
    std::uint32_t find_case(std::int32_t wanted);
    void take_break();
    void take_continue();
    void close_to_loop(bool or_switch, int error);
    void take_goto();
    void take_return();

    // calls.cpp
    struct callee {
        std::int32_t function = -1; // of the script, or declared in it
        const qnc_builtin *builtin = nullptr;
    };
    void begin_call(std::uint32_t name);
    void finish_call(const pending &begun);
    void check_arguments(const prototype &declared, std::span<const value> arguments) const;
    void enter(std::uint32_t function, std::span<value> arguments);
    void leave(std::optional<value> result);
    value call_unit(const qnc_builtin &called, std::span<const value> arguments);
    value call_own(const qnc_builtin &called, const qnc_call &call);
    value value_of(const qnc_result &result);

    // jumps.cpp: "setjmp" and "longjmp"
    void set_jump(qnc_address buffer);
    value jump_back(qnc_address buffer, std::int32_t result);

    // expressions.cpp
    void evaluate();
    void begin(pending begun);
    void wait_for_operand(const pending &what);
    std::int32_t constant();
    void take_operand();
    void take_operation();
    void take_name(std::uint32_t name);
    void take_bracket();
    void take_sizeof();
    void take_condition(std::uint8_t token);
    void take_end(std::uint8_t token);
    void skip_operand_of(std::uint8_t strength);
    void apply_down_to(std::uint8_t strength);
    void apply(const pending &what);

    // operators.cpp
    void load(value &each);
    void store(const type *shape, qnc_address address, const value &each);
    void convert(value &each, const type *wanted, bool is_cast = false) const;
    bool truth(value each);
    std::int32_t integer(value each); // of what must be one
    value binary(std::uint8_t operation, const value &left, const value &right) const;
    value move_pointer(std::uint8_t operation, const value &left, const value &right) const;
    std::int32_t calculate(std::uint8_t operation, std::int32_t left, std::int32_t right,
                           bool is_unsigned) const;
    value assign(std::uint8_t operation, const value &target, value right);
    value step_by_one(const value &target, std::uint8_t operation, bool is_before);
    value unary(std::uint8_t operation, value right);
    value subscript(value array, value index);
    value field(value of, std::uint32_t name, bool is_arrow);

    value &top() { return values_[count_ - 1]; }
    value pop() {
        if (count_ == 0) fail(QNC_STACK_UNDERFLOW);
        return values_[--count_];
    }
    void push(const value &added) {
        if (count_ == values_.size()) fail(QNC_STACK_FULL);
        values_[count_++] = added;
    }
    value number(std::int32_t from) const { return {int_, false, false, from, 0}; }

    const qnc_program &program_;
    bool (*const has_stopped_)();
    qnc::code code_;
    memory_block memory_;
    qnc::types types_;
    qnc::scopes scopes_;
    declarations declarations_;
    const type *const int_, *const text_; // "char *"

    std::vector<function> functions_;
    std::vector<callee> callees_; // by name
    qnc_belongings belongings_;
    std::vector<qnc_argument> arguments_;

    mode mode_ = mode::statement;
    std::array<value, 2032> values_;
    std::size_t count_ = 0;
    std::vector<pending> operators_;
    std::vector<block> blocks_;
    std::vector<list> lists_;
    std::vector<frame> frames_;
    std::vector<jump> jumps_;
    std::unordered_map<std::uint32_t, element> statics_; // by their place in the code

    std::uint32_t data_ = data_begin;         // grows up
    std::uint32_t data_end_ = literals_begin; // statics of functions grow down
    std::uint64_t calls_ = 0;
    std::uint32_t jumps_set_ = 0;
    int sizing_ = 0;    // within "sizeof": only types matter
    int constants_ = 0; // within a constant expression
    std::uint32_t steps_ = 0;
};

} // namespace qnc
