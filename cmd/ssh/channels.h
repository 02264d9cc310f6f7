// Inside SSH: the sessions of one connection. Each leads to a console of its own.
#pragma once

#include "cmd/ssh/relay.h"

#include <cstdint>
#include <list>
#include <optional>
#include <string>
#include <vector>

#include <poll.h>

#include <libssh/callbacks.h>
#include <libssh/libssh.h>

class ssh_channels {
  public:
    ~ssh_channels();

    // For a client that asks; null when it has enough.
    ssh_channel open(ssh_session session);

    bool had_any() const { return had_any_; }
    bool is_empty() const { return channels_.empty(); }
    bool has_console() const;

    // The consoles that have something to say, or room to listen. While the connection is busy
    // with what it has, they wait.
    std::vector<pollfd> awaited(bool connection_is_busy) const;
    // Takes along what has come from either side, and closes what is over.
    void carry(bool connection_is_busy);
    void close_all() { channels_.clear(); }

  private:
    struct channel {
        ssh_channel handle = nullptr;
        ssh_channel_callbacks_struct callbacks{};
        std::optional<std::string> terminal;
        std::optional<telnet_client> client;
        int console = -1;
        std::string typed; // on its way to the console
        std::string shown; // on its way to the user
        bool has_ended_typing = false;
        bool has_ended = false;         // the console
        std::int64_t last_taken_ms = 0; // by the user

        channel() = default;
        ~channel();
        channel(const channel &) = delete;
        channel &operator=(const channel &) = delete;

        int take_terminal(const char *name);
        int start_console();
        bool has_room() const;
        void take_typed();
        void read_user();
        void write_console();
        void read_console();
        void write_user();
        bool is_over();
    };

    std::list<channel> channels_;
    bool had_any_ = false;
};
