/*
 * Keeps a fixed table of a hundred connections and counts the calls using each, so that a close
 * from another thread can't free one under its reader. A `user` borrows a connection for one call;
 * a close marks the slot and ends the waits, and whoever lets go last empties it. One mutex guards
 * the table but isn't held while a borrowed connection is read.
 */
#include "net/url/handles.h"

#include "net/url/url.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <utility>

namespace url {

namespace {

// Between a close and the last user's end `held` is still set and `is_closed` true: `find` then
// refuses the number and url_new can't give it away.
struct handle_record {
    std::unique_ptr<connection> held; // null: free
    int users = 0;
    bool is_closed = false; // the last user frees it
};
std::mutex changing; // guards the handles
std::array<handle_record, 100> handles;

// The caller must hold `changing`.
handle_record *find(int handle) {
    if (handle < 0 || handle >= static_cast<int>(handles.size())) return nullptr;
    handle_record &record = handles[static_cast<std::size_t>(handle)];
    return record.held && !record.is_closed ? &record : nullptr;
}

// Taken out under the lock, so that it is freed outside.
std::unique_ptr<connection> take_unused(handle_record &record) {
    if (record.users > 0 || !record.is_closed) return nullptr;
    record.is_closed = false;
    return std::move(record.held);
}

} // namespace

user::user(int handle, const char *operation) : handle_(handle), held_(nullptr) {
    {
        const std::lock_guard hold(changing);
        if (handle_record *const record = find(handle)) {
            ++record->users;
            held_ = record->held.get();
        }
    }
    if (held_ == nullptr) log_printf(LOG_DEBUG, "URL: Bad handle %d in %s\n", handle, operation);
}

user::~user() {
    if (held_ == nullptr) return;
    std::unique_ptr<connection> unused;
    const std::lock_guard hold(changing);
    // Indexed directly, since `find` would refuse a slot that was closed during the call.
    handle_record &record = handles[static_cast<std::size_t>(handle_)];
    --record.users;
    unused = take_unused(record);
}

} // namespace url

using namespace url;

int url_new() {
    std::unique_ptr<connection> made = connection::make();
    if (!made) {
        log_printf(LOG_ERROR, "URL: Error allocating URL buffer\n");
        os_error() = OS_ENOMEM;
        return -1;
    }
    const std::lock_guard hold(changing);
    const auto unused =
        std::ranges::find_if(handles, [](const handle_record &each) { return !each.held; });
    if (unused == handles.end()) {
        os_error() = OS_EMFILE;
        return -1;
    }
    unused->held = std::move(made);
    return static_cast<int>(unused - handles.begin());
}

int close_url(int handle) {
    // Declared before the lock, so destroyed after it: the connection is freed with the mutex
    // already released.
    std::unique_ptr<connection> unused;
    const std::lock_guard hold(changing);
    handle_record *const record = find(handle);
    if (record == nullptr) {
        log_printf(LOG_ERROR, "URL: close_url (%d) invalid handle\n", handle);
        return -1;
    }
    record->is_closed = true;
    record->held->abort(true);
    unused = take_unused(*record);
    return 0;
}
