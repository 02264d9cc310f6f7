#include "basic/web/pages.h"

#include "basic/web/web.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <cstdlib>
#include <map>
#include <mutex>
#include <utility>

namespace {

constexpr std::size_t longest_page = 1 << 20;

std::mutex lock; // guards the pages
std::map<int, std::string> pages;

int fail(int error) {
    os_error() = error;
    return -1;
}

} // namespace

void page_begin(int connection) {
    const std::lock_guard hold(lock);
    pages[connection].clear();
}

std::string page_take(int connection) {
    const std::lock_guard hold(lock);
    const auto found = pages.find(connection);
    return found != pages.end() ? std::exchange(found->second, {}) : std::string();
}

void page_end(int connection) {
    const std::lock_guard hold(lock);
    pages.erase(connection);
}

int form_device_open(const char *path, int) {
    const std::string name = path;
    const int connection = std::atoi(name.substr(name.rfind('/') + 1).c_str());
    const std::lock_guard hold(lock);
    return pages.contains(connection) ? connection : fail(OS_ENOENT);
}

int form_device_write(int connection, const void *data, std::size_t length) {
    const std::lock_guard hold(lock);
    const auto found = pages.find(connection);
    if (found == pages.end()) return fail(OS_EPIPE); // the browser has gone
    if (found->second.size() + length > longest_page) return fail(OS_ENOSPC);
    found->second.append(static_cast<const char *>(data), length);
    return static_cast<int>(length);
}
