/*
 * Keeps globals in a list and locals in a stack, with an index that holds the latest position for
 * each name. A local remembers the position that it displaced, and dropping it puts that back, so
 * frames and blocks must close in reverse order.
 */
#include "qnc/symbols/scopes.h"

#include "qnc/symbols/code.h"

namespace qnc {

// One more than `names`, as both 0 and the last number are used. The second half is for tags.
scopes::scopes(std::uint32_t names)
    : names_(names + 1), global_(2 * std::size_t{names_}, -1), local_(2 * std::size_t{names_}, -1) {
}

// Calls of a function within itself take no further room.
void scopes::need_room(std::size_t more) const {
    constexpr std::size_t most = 1024;
    const auto locals = has_frame() ? static_cast<std::size_t>(end() - frame_) : 0;
    if (globals_.size() + members_ + locals + more > most) fail(QNC_VARIABLES_FULL);
}

void scopes::count_members(std::size_t added) {
    need_room(added);
    members_ += added;
}

void scopes::declare(symbol added) {
    need_room(1);
    if (added.is == symbol::role::tag) added.name += names_;
    if (has_frame()) {
        // Positions from block_ on belong to the present block; a lower one may be hidden.
        if (local_[added.name] >= block_) fail(QNC_ALREADY_DECLARED);
        return add_local(added);
    }
    if (global_[added.name] >= 0) fail(QNC_ALREADY_DECLARED);
    global_[added.name] = static_cast<std::int32_t>(globals_.size());
    globals_.push_back(added);
}

void scopes::add_local(symbol added) {
    // end() is the position that the symbol is about to get.
    added.hidden = std::exchange(local_[added.name], end());
    locals_.push_back(added);
}

void scopes::drop_locals(std::int32_t begin) {
    while (end() > begin) {
        local_[locals_.back().name] = locals_.back().hidden;
        locals_.pop_back();
    }
}

scopes::mark scopes::open_frame() {
    const mark before{frame_, block_};
    // The callers' locals now lie below frame_, where find ignores them.
    frame_ = block_ = end();
    return before;
}

void scopes::close_frame(mark before) {
    drop_locals(frame_);
    frame_ = before.frame;
    block_ = before.block;
}

std::int32_t scopes::open_block() {
    return std::exchange(block_, end());
}

void scopes::close_block(std::int32_t before) {
    drop_locals(block_);
    block_ = before;
}

scopes::state scopes::copy_frame() const {
    return {{locals_.begin() + frame_, locals_.end()}, block_};
}

void scopes::restore_frame(const state &copy) {
    drop_locals(frame_);
    // Not through declare, which would refuse a name that hides another.
    for (const symbol &each : copy.locals) add_local(each);
    block_ = copy.block;
}

} // namespace qnc
