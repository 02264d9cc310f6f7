// "setjmp" and "longjmp". The script's buffer only holds a number: what it stands for lies here.
#include "qnc/run/machine.h"

#include <algorithm>

namespace qnc {

namespace {

// Stands in the buffer's first word and lets jump_back tell whether set_jump has filled it.
constexpr std::uint32_t buffer_mark = 0x0a0a;

} // namespace

// Copies from each stack only what the running frame has put there, from its base up. Memory isn't
// copied, so variables keep what was written to them after this call.
void machine::set_jump(qnc_address buffer) {
    const frame &here = frames_.back();
    const auto from = [](const auto &stack, std::size_t begin, std::size_t end) {
        return std::vector(stack.begin() + static_cast<std::ptrdiff_t>(begin),
                           stack.begin() + static_cast<std::ptrdiff_t>(end));
    };
    // A later call with the same buffer replaces the earlier jump, so a loop around it doesn't
    // make jumps_ grow.
    std::erase_if(jumps_, [&](const jump &each) { return each.buffer == buffer; });
    jumps_.push_back({.buffer = buffer,
                      .number = ++jumps_set_,
                      .frame = here.serial,
                      .position = code_.position(),
                      .data = data_,
                      .names = scopes_.copy_frame(),
                      .values = from(values_, here.values, count_),
                      .operators = from(operators_, here.operators, operators_.size()),
                      .blocks = from(blocks_, here.blocks, blocks_.size()),
                      .lists = from(lists_, here.lists, lists_.size())});
    memory_.store(buffer, buffer_mark);
    memory_.store(buffer + 4, jumps_set_);
}

value machine::jump_back(qnc_address buffer, std::int32_t result) {
    // Found by number, not by address, so a copy of the buffer's two words leads to the same
    // place.
    const auto found =
        std::ranges::find(jumps_, memory_.load<std::uint32_t>(buffer + 4), &jump::number);
    if (memory_.load<std::uint32_t>(buffer) != buffer_mark || found == jumps_.end())
        fail(QNC_LONGJMP);
    look_around();
    // A copy, because erasing from jumps_ below can move the entry.
    const jump to = *found;
    while (frames_.back().serial != to.frame) {
        scopes_.close_frame(frames_.back().scope);
        frames_.pop_back();
    }
    // Relies on later calls having higher serials. The jump just taken stays and can be taken
    // again.
    std::erase_if(jumps_, [&](const jump &each) { return each.frame > to.frame; });
    const frame &here = frames_.back();
    const auto restore = [](auto &stack, std::size_t begin, const auto &saved) {
        stack.resize(begin);
        stack.insert(stack.end(), saved.begin(), saved.end());
    };
    restore(operators_, here.operators, to.operators);
    restore(blocks_, here.blocks, to.blocks);
    restore(lists_, here.lists, to.lists);
    count_ = here.values;
    for (const value &each : to.values) push(each);
    scopes_.restore_frame(to.names);
    data_ = to.data;
    code_.go(to.position);
    // A result of 0 would look like the first return from "setjmp", so 0 becomes 1, while 5 stays
    // 5.
    return number(result == 0 ? 1 : result);
}

} // namespace qnc
