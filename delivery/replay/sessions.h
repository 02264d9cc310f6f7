// Who replays at this moment, and where each viewer stands from one of his requests to the next.
#pragma once

#include "delivery/replay/replay.h"
#include "runtime/numbers/numbers.h"

#include <string_view>

struct replay_seat;

// One request of a viewer, who has only one at a time: the one before is told to end, and has some
// time for it. `whose` is his name or address: with the same number, others have replays of their
// own.
class replay_session {
  public:
    explicit replay_session(int id, std::string_view whose = {});
    ~replay_session();
    replay_session(const replay_session &) = delete;
    replay_session &operator=(const replay_session &) = delete;

    // False when the one before doesn't end, or too many others are running.
    explicit operator bool() const { return is_his_turn_; }

    // The viewer has asked for something else.
    bool is_superseded() const;

    // Where he stands with these cameras. Steps of one camera leave the others where they are.
    replay_place place(mask64 cameras) const;
    void save(const replay_place &place, mask64 cameras, bool is_step);
    void forget();

  private:
    // Keeps the viewer's seat from being given away.
    class use {
      public:
        use(int id, std::string_view whose);
        ~use();
        use(const use &) = delete;
        use &operator=(const use &) = delete;
        replay_seat *const seat;
    };
    use mine_;
    bool is_his_turn_ = false;
};

inline constexpr std::size_t most_replay_viewers = 512;
