// What a script's names stand for. An index by the names' numbers leads to the innermost
// declaration, so nothing is searched.
#pragma once

#include "qnc/errors/errors.h"
#include "qnc/symbols/types.h"

namespace qnc {

struct symbol {
    enum class role : std::uint8_t {
        variable,
        external, // a variable declared with "extern" only
        constant, // of an "enum"
        type_name,
        tag, // of a struct, union or enum: these have names of their own
    };
    std::uint32_t name = 0;
    role is = role::variable;
    bool is_register = false;
    const qnc::type *type = nullptr;
    std::int32_t value = 0;   // the variable's address, or the constant
    std::int32_t hidden = -1; // the local declaration of the same name that this one hides
    qnc_place place{};
};

class scopes {
  public:
    explicit scopes(std::uint32_t names);

    // Null for an unknown one. Valid until the next declaration.
    symbol *find(std::uint32_t name) {
        const std::int32_t local = local_[name];
        if (local >= frame_) return &locals_[static_cast<std::size_t>(local)];
        const std::int32_t global = global_[name];
        return global >= 0 ? &globals_[static_cast<std::size_t>(global)] : nullptr;
    }
    symbol *find_tag(std::uint32_t name) { return find(name + names_); }

    // Among the globals until the first frame is opened, then in the innermost block. A tag is
    // declared by its name's number like the rest.
    void declare(symbol added);
    const std::vector<symbol> &globals() const { return globals_; }
    void count_members(std::size_t added); // they take room like variables

    // A frame is a function's call: it doesn't see the locals of its callers. What opens it or a
    // block returns what closes it again.
    struct mark {
        std::int32_t frame, block;
    };
    mark open_frame();
    void close_frame(mark before);
    std::int32_t open_block();
    void close_block(std::int32_t before);

    // The locals of the running function, for a jump back to where they exist.
    struct state {
        std::vector<symbol> locals;
        std::int32_t block = 0;
    };
    state copy_frame() const;
    void restore_frame(const state &copy);

    bool has_frame() const { return frame_ != no_frame; }

  private:
    static constexpr std::int32_t no_frame = INT32_MAX;
    std::int32_t end() const { return static_cast<std::int32_t>(locals_.size()); }
    void add_local(symbol added);
    void drop_locals(std::int32_t begin);
    void need_room(std::size_t more) const;

    std::uint32_t names_;
    std::vector<std::int32_t> global_, local_; // by name, tags behind them; -1 for none
    std::vector<symbol> globals_, locals_;
    std::int32_t frame_ = no_frame, block_ = 0;
    std::size_t members_ = 0; // of structs and unions
};

} // namespace qnc
