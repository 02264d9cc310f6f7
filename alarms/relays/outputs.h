// What an output of a device shall do, and for whom. Nothing here drives it: that takes time, and
// the outputs are locked meanwhile.
#pragma once

#include "alarms/relays/internal.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace relays {

using moment = std::uint64_t; // milliseconds since the start
inline constexpr moment never = ~moment{0};

class output {
  public:
    struct holder {
        relay_id asked; // as he calls it
        const void *who;
        relay_order what;
        std::optional<moment> due;
    };

    explicit output(place at);

    // Somebody's order, which counts also against those who hold it. With `pulse_ms` it ends.
    void order(relay_order what, std::uint32_t pulse_ms, moment now);
    // The same at its time. False when too many wait for theirs.
    bool order_later(relay_order what, std::uint32_t pulse_ms, moment due);

    // From `due` on, or at once without one.
    void hold(const relay_id &asked, const void *who, relay_order what, std::optional<moment> due);
    // It goes back, unless another one holds it or a pulse goes on.
    void release(const void *who, relay_order back, moment now);
    void forget(const void *who);
    bool is_held(const void *who) const;
    const std::vector<holder> &holders() const { return holders_; } // the latest last
    // Under this name, whatever it means by now.
    bool is_held_as(const relay_id &asked, const void *who) const;
    // What is on for a holder or a pulse is no longer wanted after a power cut.
    bool is_kept() const { return !pulses_.empty() || wanted(); }

    // It rests the other way from now on.
    void turn_round(moment now);

    // When something is to happen by itself, and that it does. True when it's to be driven then.
    moment next() const;
    bool go_on(moment now);

    bool is_elsewhere() const { return is_elsewhere_; }
    relay_order told() const;
    bool rests_on() const { return is_on(rest_); }
    std::uint64_t number() const { return number_; } // of what it was told; 0: nothing yet
    void was_driven() { is_heard_ = true; }
    void drive_at(moment due) { drive_at_ = due; }
    void try_again(moment now);
    bool has_failed() const { return retry_ms_ != first_retry_ms; }
    // Its device can be reached, but may have been away.
    void follow_device(moment now);

  private:
    struct later_order {
        relay_order what;
        std::uint32_t pulse_ms;
        moment due;
    };
    struct pulse {
        relay_order what;
        moment end;
    };

    bool is_on(relay_order what) const;
    std::optional<relay_order> wanted() const; // by the latest holder
    void tell(relay_order what);

    static constexpr std::uint32_t first_retry_ms = 1000;

    place at_;
    bool is_elsewhere_;
    std::vector<holder> holders_; // the latest last
    std::vector<later_order> later_;
    std::vector<pulse> pulses_;         // the latest last
    relay_order rest_{.is_work = true}; // where it goes after them, unless somebody holds it
    relay_order told_ = rest_;
    std::uint64_t number_ = 0;
    bool is_heard_ = false;
    moment drive_at_ = never;
    std::uint32_t retry_ms_ = first_retry_ms;
};

} // namespace relays
