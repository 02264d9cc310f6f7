/*
 * Runs the coprocessor behind its registers: once released, it checks its firmware, opens the
 * links and serves messages until it is stopped. take_messages() takes from both links on the
 * poster's thread and gives calls straight to their contexts. What can't be handed over goes
 * through left_ to the cores' thread, which answers pings, applies the fate rule and keeps delayed
 * requests. serve() does a request and sends its completion, on a context's thread or on the
 * cores' own. taking_ guards the taking and left_, while held_ belongs to the cores' thread and
 * has no lock.
 */
#include "platform/dsp/codecs/av_library.h"
#include "platform/dsp/contexts.h"
#include "platform/dsp/internal.h"
#include "platform/dsp/link.h"
#include "platform/kernel/kernel.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <utility>
#include <vector>

namespace dsp {

namespace {

std::atomic<fate_rule> rule{nullptr};
std::atomic<std::uint32_t> version{0};

struct held_request {
    std::int64_t due_ms;
    core_link *link;
    std::uint32_t address;
    bool refused;
};

// Both cores and their control registers.
class both_cores : public chip::device {
  public:
    // The offset makes no difference: the start address while the firmware runs, otherwise 0, also
    // after a failed check.
    std::uint32_t read(std::uint32_t, unsigned) override { return running_ ? start_.load() : 0; }
    void write(std::uint32_t offset, std::uint32_t value, unsigned) override {
        if (offset == start_register - chip::dsp_control_base) start_ = value;
        // A value other than 1 stops both cores.
        if (offset == run_register - chip::dsp_control_base) release(value == 1);
    }
    void wake() { work_.post(); }

    // On the thread of whoever posted it. He hands calls to their contexts himself, since waking a
    // thread in between would take as long as many of these calls. The rest is the cores' thread's.
    void take_messages() {
        {
            std::lock_guard hold(taking_);
            if (running_)
                for (core_link &link : links_)
                    while (const std::optional<message> content = link.take())
                        if (!hand_over(link, *content)) left_.emplace_back(&link, *content);
            // When all was handed over, the cores' thread needn't wake.
            if (running_ && left_.empty()) return;
        }
        wake();
    }

  private:
    void release(bool on) {
        // Falls first, so that take_messages() leaves the links alone until boot() has checked the
        // firmware again. The thread is created at the first release and kept for later ones.
        running_ = false;
        booting_ = on;
        if (on && thread_ == nullptr)
            thread_ = kernel::thread_create(
                "coprocessor", [](void *self) { static_cast<both_cores *>(self)->run(); }, this, 0,
                21);
        wake();
    }

    [[noreturn]] void run() {
        for (;;) {
            work_.wait(patience());
            // The exchange clears the wish before boot() starts, so that a release during it leads
            // to another boot.
            if (booting_.exchange(false)) boot();
            if (!running_) continue;
            for (const auto &[link, content] : take_left()) handle(*link, content);
            serve_due();
        }
    }

    void boot() {
        held_.clear();
        const std::optional<std::uint32_t> found = check_firmware(start_);
        if (!found) return;
        version = *found;
        {
            // The links are opened and running_ is set under one lock, so that take_messages()
            // finds either cores that don't run or open links and a left_ without messages from an
            // earlier run.
            std::lock_guard hold(taking_);
            left_.clear();
            for (core_link &link : links_) link.open();
            running_ = true;
        }
        // Has to stay outside the block above, since it locks taking_ itself.
        take_messages(); // that were posted meanwhile
        write_log("DSP: firmware started\n");
    }

    std::deque<std::pair<core_link *, message>> take_left() {
        std::lock_guard hold(taking_);
        // Takes the whole queue at once, so that posters can add to it while the messages are
        // handled without the lock.
        return std::exchange(left_, {});
    }

    static bool hand_over(core_link &link, const message &content) {
        // False leaves the message to the cores' thread. With a rule set that goes for every call,
        // as only handle() asks the rule.
        if (content.kind != message_kind::call || rule.load() != nullptr) return false;
        const std::span<std::byte> bytes = request_at(content.request);
        const std::optional<std::uint32_t> number =
            bytes.empty() ? std::nullopt : context_of_call(bytes);
        context *const where = number ? find_context(*number) : nullptr;
        if (where == nullptr) return false;
        const held_request request = {0, &link, content.request, false};
        where->post([request] { serve(request, false); });
        return true;
    }

    void handle(core_link &link, message content) {
        if (content.kind == message_kind::ping) {
            content.kind = message_kind::ping_answer;
            link.send(content);
        } else if (content.kind == message_kind::call) {
            fate what;
            // Without a rule the defaults hold: no delay, neither lost nor refused.
            if (const fate_rule decide = rule) what = decide(request_at(content.request));
            if (what.lost) return;
            const held_request request = {kernel::now_ms() + what.delay_ms, &link, content.request,
                                          what.refused};
            what.delay_ms == 0 ? answer(request) : held_.push_back(request);
        }
    }

    static void answer(const held_request &request) {
        const std::span<std::byte> bytes = request_at(request.address);
        if (bytes.empty()) return;
        const std::optional<std::uint32_t> number = context_of_call(bytes);
        // A call without a context is served right here on the cores' thread; one that names a
        // context that doesn't exist is refused.
        if (!number || request.refused) return serve(request, request.refused);
        context *const where = find_context(*number);
        if (where == nullptr) return serve(request, true);
        where->post([request] { serve(request, false); });
    }

    static void serve(const held_request &request, bool refused) {
        // Refusing only swaps the server: the request still passes through serve_request() and
        // gets its completion.
        const request_server refuse = [](auto) { return call_result::no_such_message; };
        serve_request(request_at(request.address), refused ? refuse : serve_from_table);
        const message completion = {.kind = message_kind::completion, .completed = request.address};
        if (!request.link->send(completion)) wake_cores(); // the cores' thread tries again
    }

    void serve_due() {
        const std::int64_t now = kernel::now_ms();
        // Requests still waiting move to the front and due ones behind them, both in order of
        // arrival. At 100, those due at 90, 150 and 80 become 150, 90, 80; the last two are
        // answered in that order and erased.
        const auto due = std::stable_partition(
            held_.begin(), held_.end(), [now](const auto &each) { return each.due_ms > now; });
        std::for_each(due, held_.end(), answer);
        held_.erase(due, held_.end());
    }

    // How long there is nothing to do but wait for messages.
    std::int64_t patience() {
        // A link that couldn't send everything is tried again after a millisecond, whatever is
        // held.
        for (core_link &link : links_)
            if (!link.flush()) return 1;
        std::int64_t first = kernel::forever;
        for (const held_request &each : held_) {
            // An overdue request gives 0, not a negative wait.
            const std::int64_t left = std::max<std::int64_t>(each.due_ms - kernel::now_ms(), 0);
            if (first == kernel::forever || left < first) first = left;
        }
        return first;
    }

    std::atomic<std::uint32_t> start_{0};
    std::atomic<bool> booting_{false};
    std::atomic<bool> running_{false};
    kernel::thread *thread_ = nullptr;
    kernel::semaphore work_;
    std::mutex taking_; // of messages
    std::deque<std::pair<core_link *, message>> left_;
    std::array<core_link, 2> links_ = {core_link{core_dsp, ring_to_dsp, ring_from_dsp},
                                       core_link{core_sap, ring_to_sap, ring_from_sap}};
    std::vector<held_request> held_; // the thread's
};

both_cores &the_cores() {
    static both_cores &model = *new both_cores; // its thread runs until the process is gone
    return model;
}

} // namespace

void wake_cores() {
    the_cores().wake();
}
void take_messages() {
    the_cores().take_messages();
}
std::uint32_t running_version() {
    return version;
}
void set_fate_rule(fate_rule next) {
    rule = next;
}

void attach() {
    // The initialiser of a static runs once, even when several threads call at the same time.
    [[maybe_unused]] static const bool once = [] {
        av_log_set_level(AV_LOG_QUIET); // damaged pictures are told by the calls' results
        chip::attach_device(mailbox::base, mailbox::size, the_mailboxes());
        chip::attach_device(chip::dsp_control_base, 0x1000, the_cores());
        chip::attach_device(sap_counter_register, 4, the_cores());
        return true;
    }();
}

} // namespace dsp
