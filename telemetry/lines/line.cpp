// One line's sender: scripts in their order, and between them the frames of cameras that move.
#include "telemetry/lines/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "telemetry/protocols/protocols.h"

#include <algorithm>
#include <limits>
#include <string>
#include <utility>

namespace telemetry_lines {

namespace {

constexpr std::size_t most_waiting = 64;
constexpr std::size_t room_for_stops =
    64; // a camera that can't be stopped is worse than one that can't be started
constexpr std::int64_t close_after_ms = 5000;

using waiting = tlm_script::waiting;

// A script that waits in turn neither drops others nor is dropped. A newer position leaves an
// older motion waiting, so a stop isn't lost to a preset that follows it.
bool makes_pointless(const waiting_script &newer, const waiting_script &older) {
    if (newer.camera != older.camera) return false;
    const waiting now = newer.script.how_it_waits();
    switch (older.script.how_it_waits()) {
    case waiting::newest_motion: return now == waiting::newest_motion;
    case waiting::newest_position: return now != waiting::in_turn;
    case waiting::in_turn: break;
    }
    return false;
}

} // namespace

// ---------------------------------------------------------------- for everybody

// A pause before the first frame is the camera's own: the line is free meanwhile.
int line::queue(waiting_script &&script) {
    // The pause becomes a due time here, and send() skips that first step, so the sender never
    // sleeps on it while it holds the wire.
    if (const auto &steps = script.script.steps(); !steps.empty() && steps.front().frame.empty())
        script.due_ms = kernel::now_ms() + steps.front().pause_ms;
    {
        const auto scripts = waiting_.lock();
        const auto is_pointless = [&script](const waiting_script &older) {
            return makes_pointless(script, older);
        };
        // What would stay is counted before anything is erased, so that a refused script leaves
        // the queue as it was. With 64 waiting, one of them pointless, 63 stay and the new one
        // fits; a stop is taken until 128 stay.
        const std::size_t stay =
            scripts->size() - std::size_t(std::ranges::count_if(*scripts, is_pointless));
        const std::size_t most = most_waiting + (script.ends_motion ? room_for_stops : 0);
        if (stay >= most) return TLM_OUT_QUEUE_FULL;
        // A stop that hasn't gone out yet is in the newer frame: what it ends doesn't go on.
        script.ends_motion |= std::ranges::any_of(*scripts, [&](const waiting_script &older) {
            return older.ends_motion && is_pointless(older);
        });
        // Counting, inheriting the stop and erasing happen under one lock: otherwise the sender
        // could take a script in between. The erasing comes last, because the flag is read from
        // the scripts that go.
        std::erase_if(*scripts, is_pointless);
        scripts->push_back(std::move(script));
    }
    wake_sender();
    return TLM_SUCCESS;
}

int line::exchange(std::span<const std::uint8_t> frame, std::uint32_t timeout_ms,
                   const tlm_answer_reader &is_whole, std::vector<std::uint8_t> &answer,
                   std::span<const std::uint8_t> name) {
    const int result = ask(frame, timeout_ms, is_whole, answer, name);
    // A sender that last saw the port closed waits forever. The wake has it work out its wait
    // again, now with the port open.
    wake_sender(); // it closes the port when nobody uses it any more
    return result;
}

int line::ask(std::span<const std::uint8_t> frame, std::uint32_t timeout_ms,
              const tlm_answer_reader &is_whole, std::vector<std::uint8_t> &answer,
              std::span<const std::uint8_t> name) {
    constexpr int nap_ms = 10;
    answer.clear();
    // Held until the answer is there or the time is up, so that no frame of the sender gets
    // between question and answer.
    const os_mutex_guard hold(wire_);
    if (!name_camera({name.begin(), name.end()})) return TLM_COMMS_FAILURE;
    // Late bytes of an earlier exchange would count as this answer. It has to happen before the
    // question is written, or the start of a quick answer would be lost.
    device_.drop_input();
    if (const int result = device_.write(frame); result != TLM_SUCCESS || !is_whole) return result;
    const std::int64_t end = kernel::now_ms() + timeout_ms;
    for (;;) {
        const std::size_t before = answer.size();
        device_.read(answer);
        // The reader is called only after new bytes have come, so it may look at the last one
        // without checking for an empty answer. It gets everything since the question, not just
        // the new part.
        if (answer.size() > before && is_whole(answer)) return TLM_SUCCESS;
        if (kernel::now_ms() >= end) {
            named_.clear(); // perhaps it hasn't heard its name
            return TLM_TIMEOUT;
        }
        if (answer.size() == before) kernel::thread_sleep(nap_ms);
    }
}

// ---------------------------------------------------------------- the sender

void line::wake_sender() {
    // The exchange lets just one of several callers start the task. A post that comes before the
    // task first waits is kept by the semaphore.
    if (!has_sender_.exchange(true)) start_sender();
    work_.post();
}

void line::start_sender() {
    constexpr std::size_t stack_size = 16384;
    constexpr int priority = 9;
    // The task keeps a bare pointer to the line, so the line has to outlive it.
    create_task(("TLM_COM" + std::to_string(port_ + 1)).c_str(),
                [](std::intptr_t, void *argument) { static_cast<line *>(argument)->run(); }, 0,
                this, stack_size, priority);
}

void line::run() {
    for (;;) {
        // Each turn does one thing: a due script, else one repeated frame, else perhaps closing.
        // The port is closed only after a wait that ran out with nothing to repeat; a wake starts
        // the silence afresh.
        const bool was_woken = work_.wait(time_to_wait());
        if (waiting_script next; take(next))
            send(next);
        else if (!repeat() && !was_woken && repeated_.empty())
            close_if_idle();
    }
}

// Of each camera only the first: a preset mustn't overtake the stop before it.
std::optional<line::choice> line::choose(const std::deque<waiting_script> &scripts) const {
    const std::int64_t now = kernel::now_ms();
    std::optional<choice> best;
    mask64 seen = 0;
    for (std::size_t n = 0; n < scripts.size(); ++n) {
        const int camera = scripts[n].camera;
        if (mask64_test_bit(seen, camera)) continue;
        mask64_set_bit(seen, camera);
        // Whatever is overdue counts as due now, so overdue scripts are equal and the strict
        // comparison keeps the one nearest the front. The place is an index, good only while the
        // caller holds the queue's lock.
        const std::int64_t due = std::max({next_ms_.at(camera), scripts[n].due_ms, now});
        if (!best || due < best->due_ms) best = choice{n, due};
    }
    return best;
}

// Until the next script or frame is due.
std::int64_t line::time_to_wait() {
    const auto script = choose(*waiting_.lock());
    if (!script && repeated_.empty()) return device_.is_open() ? close_after_ms : kernel::forever;
    std::int64_t due = script ? script->due_ms : std::numeric_limits<std::int64_t>::max();
    for (const repeated_frame &each : repeated_) due = std::min(due, each.due_ms);
    return std::max<std::int64_t>(due - kernel::now_ms(), 0);
}

void line::close_if_idle() {
    const os_mutex_guard hold(wire_);
    // A script may have been queued while this waited for the wire; it would need the port again
    // at once.
    if (!waiting_.lock()->empty()) return;
    device_.close();
    named_.clear(); // somebody else may talk there meanwhile
}

bool line::take(waiting_script &next) {
    const auto scripts = waiting_.lock();
    const auto chosen = choose(*scripts);
    // The lock stays held from the choice to the erasing, since queue() can erase scripts and
    // shift the places.
    if (!chosen || chosen->due_ms > kernel::now_ms()) return false;
    const auto found = scripts->begin() + static_cast<std::ptrdiff_t>(chosen->place);
    next = std::move(*found);
    scripts->erase(found);
    return true;
}

void line::send(const waiting_script &next) {
    const os_mutex_guard hold(wire_);
    const auto &steps = next.script.steps();
    const bool moves = std::ranges::any_of(steps, &tlm_script::step::repeat_ms);
    // This comes before the name is written, so that a stop ends the repeating even if the name
    // can't go out.
    if (moves || next.ends_motion || next.script.replaces_repeated())
        std::erase_if(repeated_, [&next](const auto &each) { return each.camera == next.camera; });
    if (!name_camera(next.script.name())) return;
    for (const tlm_script::step &step : steps) {
        if (step.frame.empty() && &step == &steps.front()) continue; // it has passed
        if (!step.frame.empty()) put(next.camera, step);
        if (step.repeat_ms != 0)
            repeated_.push_back({next.camera, step, kernel::now_ms() + step.repeat_ms});
        // The wire stays held during a pause between steps, so no other camera's frame gets into
        // the script.
        if (step.pause_ms != 0) kernel::thread_sleep(step.pause_ms);
    }
    next_ms_.at(next.camera) = kernel::now_ms() + next.script.gap_ms();
}

// One at a time: a stop that waits goes first. On a busy line everybody gets his turn.
bool line::repeat() {
    if (!is_telemetry(port_)) repeated_.clear();
    const auto found = std::ranges::min_element(repeated_, {}, &repeated_frame::due_ms);
    if (found == repeated_.end() || found->due_ms > kernel::now_ms()) return false;
    const os_mutex_guard hold(wire_);
    // Counted from now and not from the missed time, so a late line doesn't send a burst to catch
    // up. If two frames with 500 ms intervals were due at 100 and 120 and it is 200, the first
    // moves to 700 and the second is next.
    found->due_ms = kernel::now_ms() + found->step.repeat_ms;
    // A copy, because put() may erase from `repeated_` and would pull the frame away from under a
    // reference.
    const repeated_frame frame = *found;
    put(frame.camera, frame.step);
    return true;
}

// False when it can't: what follows would be another camera's.
bool line::name_camera(const std::vector<std::uint8_t> &name) {
    // The caller holds the wire. An empty name sends nothing but forgets the last one, so the next
    // script with a name says it again; a failed write forgets it, too.
    if (name == named_) return true;
    const bool is_out = name.empty() || device_.write(name) == TLM_SUCCESS;
    named_ = is_out ? name : std::vector<std::uint8_t>{};
    return is_out;
}

void line::put(int camera, const tlm_script::step &step) {
    // A nameless frame keeps moving whoever was addressed last, which after this frame may be
    // another camera.
    if (!step.names_nobody)
        std::erase_if(repeated_, [](const auto &each) { return each.step.names_nobody; });
    if (tlm_verbose()) {
        std::string bytes;
        for (const std::uint8_t byte : step.frame) bytes += str_printf(" %02x", byte);
        log_printf(LOG_DEBUG, "TLM_LINE: COM%d, camera %d:%s\n", port_ + 1, camera + 1,
                   bytes.c_str());
    }
    device_.write(step.frame);
}

} // namespace telemetry_lines
