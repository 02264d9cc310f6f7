#include "qnc/library/files.h"

#include "fs/kept/kept.h"
#include "fs/posix/posix.h"
#include "qnc/loader/loader.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/turn/turn.h"

#include <algorithm>
#include <atomic>
#include <utility>

namespace qnc {

namespace {

constexpr std::int32_t stream_handles = 0x10000000; // no script's memory lies there

// Drives have 512 open files between them, which recording needs, too.
constexpr int most_of_all_runs = 256;
std::atomic<int> open_by_all{0};

std::string written_path(const std::string &path, int flags) {
    return (flags & posix::WRONLY) != 0 ? path : "";
}

using input = open_file::input;

input input_of(std::string_view path) {
    constexpr std::array<std::pair<std::string_view, input>, 5> devices = {
        {{"/DEVICE/KBD", input::keys},
         {"/DEVICE/UQVKBD", input::keys},
         {"/DEVICE/TSCREEN_", input::keys},
         {"/DEVICE/MOUS_", input::pointer},
         {"/DEVICE/TPAD_", input::pointer}}};
    for (const auto &[name, kind] : devices)
        if (strnicmp(path, name, name.size()) == 0) return kind;
    return input::of_nobody;
}

// A button or the wheel, not only where the pointer is.
bool has_choice(std::span<const std::uint8_t> events) {
    constexpr std::size_t size = 4, code = 2;
    constexpr std::array<std::uint8_t, 4> moves = {1, 2, 8, 9};
    for (std::size_t at = code; at < events.size(); at += size)
        if (std::ranges::find(moves, events[at]) == moves.end()) return true;
    return false;
}

} // namespace

void open_file::note_read(std::span<const std::uint8_t> events) const {
    if (person == input::keys || (person == input::pointer && has_choice(events)))
        turn_act_for_person(true);
}

open_files::~open_files() {
    for (open_file &each : files_)
        if (each.fd >= 0) close(each);
}

open_file *open_files::free_place() {
    if (open_by_all >= most_of_all_runs) {
        log_printf(LOG_DEBUG, "QNCSTUB: scripts have too many files open\n");
        return nullptr;
    }
    const auto place = std::ranges::find(files_, -1, &open_file::fd);
    return place != files_.end() ? &*place : nullptr;
}

int open_files::add(int fd, const std::string &path, int flags) {
    open_file *const place = free_place();
    if (place == nullptr) return -1;
    place->fd = fd;
    place->written = written_path(path, flags);
    place->person = input_of(path);
    ++open_by_all;
    fs_keep(fd);
    return descriptor_of(*place);
}

std::int32_t open_files::add_stream(int fd, const char *mode, const std::string &path,
                                    bool is_temporary) {
    const auto streams =
        std::ranges::count_if(files_, [](const open_file &each) { return each.stream != nullptr; });
    open_file *const place = free_place();
    if (streams >= most_streams || place == nullptr) return 0;
    std::FILE *const stream = posix::fdopen(fd, mode);
    if (stream == nullptr) return 0;
    // A log may stay open for months: a power cut takes no lines that wait here. Other files are
    // written in larger pieces, since each one wears the card.
    if (mode[0] == 'a') std::setvbuf(stream, nullptr, _IOLBF, BUFSIZ);
    last_stream_ = last_stream_ % (stream_handles - 1) + 1;
    *place = {.fd = fd,
              .stream = stream,
              .handle = stream_handles + last_stream_,
              .written = written_path(path, flags_of_mode(mode)),
              .is_temporary = is_temporary,
              .person = input_of(path)};
    ++open_by_all;
    fs_keep(fd);
    return place->handle;
}

open_file *open_files::find(int descriptor) {
    if (descriptor < first || descriptor >= first + static_cast<int>(files_.size())) return nullptr;
    open_file &file = files_[static_cast<std::size_t>(descriptor - first)];
    return file.fd >= 0 ? &file : nullptr;
}

open_file *open_files::find_stream(std::int32_t handle) {
    if (handle < stream_handles) return nullptr;
    const auto found = std::ranges::find(files_, handle, &open_file::handle);
    return found != files_.end() ? &*found : nullptr;
}

int open_files::descriptor_of(const open_file &file) const {
    return first + static_cast<int>(&file - files_.data());
}

int open_files::close(open_file &file) {
    fs_keep_ended(file.fd);
    const int result = file.stream != nullptr ? std::fclose(file.stream) : posix::close(file.fd);
    if (file.is_temporary)
        posix::unlink(file.written.c_str());
    else
        qnc_file_arrived("", file.written.c_str());
    file = {};
    --open_by_all;
    return result == 0 ? 0 : -1;
}

int flags_of_mode(std::string_view mode) {
    const bool updates = mode.find('+') != std::string_view::npos;
    switch (mode.empty() ? '\0' : mode.front()) {
    case 'r': return updates ? posix::RDWR : posix::RDONLY;
    case 'w': return (updates ? posix::RDWR : posix::WRONLY) | posix::CREAT | posix::TRUNC;
    case 'a': return (updates ? posix::RDWR : posix::WRONLY) | posix::CREAT | posix::APPEND;
    default: return 0;
    }
}

} // namespace qnc
