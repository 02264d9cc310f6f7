// Inside net/url: which handles are in use, and by whom.
#pragma once

#include "net/url/connection.h"

namespace url {

// A handle's connection for the time of one call: whoever closes it meanwhile only ends the call's
// waits, and the connection goes with the last user.
class user {
  public:
    user(int handle, const char *operation);
    ~user();
    user(const user &) = delete;
    user &operator=(const user &) = delete;

    explicit operator bool() const { return held_ != nullptr; }
    connection *operator->() const { return held_; }
    connection &operator*() const { return *held_; }

  private:
    int handle_;
    connection *held_;
};

} // namespace url
