// The text of the user store, apart from files and locks.
#pragma once

#include "web/users/users.h"

#include <optional>
#include <string>
#include <string_view>

namespace user_store {

// One line a user, "\r\n"-terminated, and one for each who was deleted.
enum class which { all, changed_here };
std::string build(const std::vector<std::unique_ptr<user_realm>> &realms,
                  which wanted = which::all);

struct line {
    std::string realm;
    user_record user;
    bool is_deleted = false; // then only his name is there
};
// Nothing for a line that holds no user.
std::optional<line> parse(std::string_view text);

// The accounts end where the padding or this line begins.
inline constexpr std::string_view end_mark = "<-- END OF SYS USERS -->";

// Camera lists are text in memory ("1-8,12") and masks in the store, as long as masks can say it.
std::string cameras_to_field(const std::string &list);
std::optional<std::string> field_to_cameras(std::string_view field);

} // namespace user_store
