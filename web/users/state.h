// The accounts in memory; every function here expects the caller to hold their lock.
#pragma once

#include "web/users/users.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

struct account_state {
    bool loaded = false;
    // Nothing was stored when the unit started: default users count in every ini file of this
    // start.
    bool only_defaults = false;
    bool store_read = false; // or the drive told that there is none
    // The store's text as it lies on the drive, without its padding; none where that is older.
    std::optional<std::string> stored = "";
    std::string stored_on;  // that drive
    std::uint32_t seen = 0; // boot flags of the consoles that have had users since the start
    std::map<std::string, std::string> ini_files; // the texts of those that were read, by path
    std::vector<std::unique_ptr<user_realm>> realms;
    std::vector<std::unique_ptr<ftp_realm>> ftp_realms;
};
account_state &account_data(const accounts &);

// Keeps in battery memory which consoles have users.
void remember_users(const accounts &held);

// As add_upw. A user who is there already stays as he is: realm files are read at every start, and
// must not undo a changed password. Defaults are added once, and then belong to the unit.
bool add_user(const accounts &held, const std::string &realm, std::string_view line,
              bool is_default = false);
