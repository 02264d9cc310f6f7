/*
 * Turns realms and their users into the text of the store and back, one line at a time. build
 * joins fields with tabs and parse splits them again, so a name must not contain a tab or a line
 * end. Camera lists pass through cameras_to_field on the way out and field_to_cameras on the way
 * in. Nothing here locks: whoever passes the realms must hold the accounts.
 */
#include "web/users/store.h"

#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <cstdio>

namespace user_store {

namespace {

constexpr std::size_t salt_length = 32;

// Empty fields count, so a tab at the end adds one, and an empty text gives a single empty field.
std::vector<std::string_view> split_tabs(std::string_view text) {
    std::vector<std::string_view> fields;
    for (std::size_t begin = 0; begin <= text.size();) {
        const std::size_t end = std::min(text.find('\t', begin), text.size());
        fields.push_back(text.substr(begin, end - begin));
        begin = end + 1;
    }
    return fields;
}

// Whatever a caller let in, a name takes one field of one line.
std::string one_field(std::string text) {
    std::ranges::replace_if(
        text, [](char c) { return c >= 0 && c < ' '; }, ' ');
    return text;
}

} // namespace

std::string cameras_to_field(const std::string &list) {
    // A mask has 64 bits, so "1-70" stays text, cut at the first character that can't belong to a
    // list. "1-8,12" becomes "0|8ff".
    if (list_string_max(list.c_str()) > 64)
        return list.substr(0, list.find_first_not_of("0123456789-, "));
    const std::uint64_t set = list_string_to_mask64(list.c_str());
    return str_printf("%x|%x", static_cast<unsigned>(set >> 32), static_cast<unsigned>(set));
}

std::optional<std::string> field_to_cameras(std::string_view field) {
    if (field.find('|') == std::string_view::npos) return std::string(field);
    unsigned high = 0;
    unsigned low = 0;
    if (std::sscanf(std::string(field).c_str(), "%x|%x", &high, &low) != 2) return std::nullopt;
    std::array<char, 256> list{};
    mask64_to_list_string_n(list.data(), std::uint64_t{high} << 32 | low, list.size());
    return list.data();
}

// The order is that of memory, so unchanged accounts give the same text, which write_users relies
// on.
std::string build(const std::vector<std::unique_ptr<user_realm>> &realms, which wanted) {
    std::string text;
    for (const auto &realm : realms) {
        for (const user_record &user : realm->users) {
            if (wanted == which::changed_here && user.is_as_in_file) continue;
            // A salt of another length is written as "none", which parse reads as no salt.
            const bool salted = user.salt.size() == salt_length;
            text += one_field(realm->name) + '\t' + one_field(user.name) + '\t' + user.hash + '\t' +
                    (salted ? user.salt : "none") + '\t' + cameras_to_field(user.live_cameras) +
                    '\t' + cameras_to_field(user.replay_cameras) + "\r\n";
        }
        // Older firmware skips such lines.
        for (const std::string &name : realm->deleted)
            text += one_field(realm->name) + '\t' + one_field(name) + "\r\n";
    }
    return text;
}

// The number of fields decides: two are a deletion, three to five a user without camera lists, and
// six or more a user with both. A mask that can't be read drops the whole line.
std::optional<line> parse(std::string_view text) {
    const std::vector<std::string_view> fields = split_tabs(text);
    if (fields.size() < 2 || fields[0].empty() || fields[1].empty()) return std::nullopt;
    line found;
    found.realm = fields[0];
    found.user.name = fields[1];
    found.is_deleted = fields.size() == 2;
    if (found.is_deleted) return found;
    found.user.hash = fields[2];
    if (fields.size() > 3 && fields[3].size() == salt_length) found.user.salt = fields[3];
    if (fields.size() < 6) return found;
    const auto live = field_to_cameras(fields[4]);
    const auto replay = field_to_cameras(fields[5]);
    if (!live || !replay) return std::nullopt;
    found.user.live_cameras = *live;
    found.user.replay_cameras = *replay;
    return found;
}

} // namespace user_store
