#include "web/realms/realms.h"

#include "web/users/users.h"

#include <utility>

namespace {

const user_record *find(const accounts &held, const std::string &realm, const std::string &user) {
    user_realm *const found = user_realm_find(held, realm, false);
    return found != nullptr ? user_find(*found, user) : nullptr;
}

} // namespace

std::string realm_user_cameras(const std::string &realm, const std::string &user,
                               camera_kind kind) {
    const accounts held;
    const user_record *const record = find(held, realm, user);
    if (record == nullptr) return "1-999";
    return kind == camera_kind::live ? record->live_cameras : record->replay_cameras;
}

realm_visit::realm_visit(std::string realm, std::string user)
    : realm_(std::move(realm)), user_(std::move(user)) {
    const accounts held;
    if (const user_record *const record = find(held, realm_, user_)) hash_ = record->hash;
}

std::uint64_t realm_visit::cameras(camera_kind kind) const {
    if (hash_.empty()) return realm_cameras(kind, realm_, "1-64");
    const accounts held;
    const user_record *const record = find(held, realm_, user_);
    if (record == nullptr || record->hash != hash_) return 0;
    const std::string &list =
        kind == camera_kind::live ? record->live_cameras : record->replay_cameras;
    return realm_cameras(kind, realm_, list);
}
