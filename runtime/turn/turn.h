// One processor for all programs that customers write, scripts and BASIC alike, however many run:
// whoever runs one holds the turn, and recording has the other processors.
//
// Threads only. Whoever comes from a wait is served before most of those that compute all the time.
#pragma once

// While one exists the caller runs a program. Inside another one of the same thread it does
// nothing, except within a `turn_pause`, where it takes a turn of its own.
class program_turn {
  public:
    program_turn();
    ~program_turn();
    program_turn(const program_turn &) = delete;
    program_turn &operator=(const program_turn &) = delete;

  private:
    bool was_held_;
};

// Whether the caller runs a program, also within a `turn_pause`.
bool turn_is_program();

// A script that has read a key or a pointer acts for whoever moved it, until it sleeps or ends.
void turn_act_for_person(bool does);
// Whether a program does by itself what the caller does.
bool turn_is_automatic();

// To be called often, between statements or lines: hands the turn on when it was held for 10 ms and
// somebody waits for it. Costs next to nothing otherwise.
void turn_share();

// Lets go of the turn around whatever may wait: a file, the network, a sleep, another thread. For
// callers without a turn it does nothing.
class turn_pause {
  public:
    turn_pause();
    ~turn_pause();
    turn_pause(const turn_pause &) = delete;
    turn_pause &operator=(const turn_pause &) = delete;

  private:
    bool was_held_;
};
