#include "web/vfile/vfile.h"

#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "web/vfile/pages.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string>

namespace {

struct built_in_file {
    const char *name;
    std::string (*make)(); // when it is opened, so that it tells how things are
};
constexpr built_in_file files[] = {{"index.html", first_page}};

struct open_vfile {
    std::string text;
    std::size_t position = 0;
};
// As many as there may be connections.
using slots = std::array<std::optional<open_vfile>, 256>;

os_guarded<slots> &open_files() {
    static os_guarded<slots> the_files("vfile");
    return the_files;
}

std::optional<open_vfile> *find(slots &all, int handle) {
    const auto place = static_cast<std::size_t>(handle);
    if (place < all.size() && all[place]) return &all[place];
    os_error() = OS_EBADF;
    return nullptr;
}

} // namespace

// "VFILE/index.html"
int vfile_open(const char *path, int) {
    const std::string_view wanted(path);
    const std::string_view name = wanted.substr(std::min(wanted.find('/'), wanted.size() - 1) + 1);
    const auto *file = std::ranges::find_if(
        files, [&](const built_in_file &each) { return stricmp(each.name, name) == 0; });
    if (file == std::end(files)) {
        os_error() = OS_ENOENT;
        return -1;
    }
    std::string text = file->make();
    const auto all = open_files().lock();
    const auto free =
        std::ranges::find_if(*all, [](const auto &each) { return !each.has_value(); });
    if (free == all->end()) {
        os_error() = OS_ENFILE;
        return -1;
    }
    free->emplace(open_vfile{std::move(text)});
    return static_cast<int>(free - all->begin());
}

int vfile_close(int handle) {
    const auto all = open_files().lock();
    std::optional<open_vfile> *file = find(*all, handle);
    if (file == nullptr) return -1;
    file->reset();
    return 0;
}

int vfile_read(int handle, void *buffer, std::size_t length) {
    const auto all = open_files().lock();
    std::optional<open_vfile> *file = find(*all, handle);
    if (file == nullptr) return -1;
    const std::size_t count =
        (*file)->text.copy(static_cast<char *>(buffer), length, (*file)->position);
    (*file)->position += count;
    return static_cast<int>(count);
}

int vfile_stat(int handle, posix::stat_record *record) {
    const auto all = open_files().lock();
    const std::optional<open_vfile> *file = find(*all, handle);
    if (file == nullptr) return -1;
    *record = {.mode = posix::MODE_REG, .size = (*file)->text.size()};
    return 0;
}
