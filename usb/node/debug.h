// The console commands that choose how much a driver tells in the log: "mouse_debug 1".
#pragma once

#include "runtime/commands/commands.h"

#include <atomic>

class usb_debug_level {
  public:
    // `what` is what the messages are about: "mouse".
    constexpr usb_debug_level(const char *command, const char *what)
        : command_(command), what_(what) {}
    int level() const { return level_; }
    void add_command(const char *help, tn_handler handler) const {
        tn_cmd_add(command_, handler, help);
    }
    // What the handler does.
    int choose(const char *line);

  private:
    const char *const command_;
    const char *const what_;
    std::atomic<int> level_{0};
};
