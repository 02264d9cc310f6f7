#include "web/server/files.h"

#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "web/seclog/seclog.h"

#include <algorithm>
#include <array>
#include <vector>

namespace {

// What the first component of a path that names its drive begins with.
constexpr std::array drive_prefixes{"hdd", "nvd", "rdd", "mdd", "udd", "idd", "edd", "cdd"};

bool names_drive(std::string_view path) {
    return strnicmp(path, "c/", 2) == 0 ||
           std::ranges::any_of(drive_prefixes,
                               [&](const char *prefix) { return strnicmp(path, prefix, 3) == 0; });
}

// A drive also finds "LONGNA~1.HTM", a second name of a file with a long one: whoever used it would
// get past everything that asks for names.
bool uses_second_name(const std::string &path) {
    for (std::size_t tilde = path.find('~'); tilde != std::string::npos;) {
        const std::size_t begin = path.rfind('/', tilde) + 1;
        const std::size_t end = std::min(path.find('/', tilde), path.size());
        const std::string name = path.substr(begin, end - begin);
        posix::open_directory folder(path.substr(0, begin));
        const posix::dir_entry *entry = folder ? folder.next() : nullptr;
        while (entry != nullptr && stricmp(entry->name, name) != 0) entry = folder.next();
        if (entry == nullptr) return true;
        tilde = path.find('~', end);
    }
    return false;
}

bool not_found(const web_request &request, const std::string &path) {
    log_printf(LOG_DEBUG, "WEBPROC: execute_get_command - could not open file = %.100s\n",
               path.c_str());
    sec_log_access(request.peer, "GET file does not exist");
    static_cast<void>(http_send_response_code(request.socket, HTTP_NOT_FOUND));
    return false;
}

bool list_folder(const web_request &request) {
    if (may_list(request.target.path))
        return http_list_dir(request.socket, request.target.path) == 0;
    log_printf(LOG_DEBUG, "WEBPROC: execute_get_command - forbidden access to directory = %.100s\n",
               request.target.path.c_str());
    forbid(request, "GET forbidden access");
    return false;
}

bool is_folder(const std::string &path) {
    posix::stat_record status;
    return posix::stat(path.c_str(), &status) == 0 && (status.mode & posix::MODE_DIR) != 0;
}

bool is_unchanged(const web_request &request, std::uint32_t modify_time) {
    const auto known = parse_http_date(request.modified_since);
    return known && modify_time != 0 && modify_time <= *known;
}

// The header goes out with the file's beginning.
bool send_file(int socket, int file, const http_header &header) {
    constexpr int patience_ms = 20'000;
    std::vector<char> buffer(
        static_cast<std::size_t>(std::clamp<std::int64_t>(header.content_length, 1, 64 * 1024)));
    std::string head = http_format_header(header);
    for (std::int64_t left = header.content_length; left > 0 || !head.empty();) {
        const auto wanted =
            static_cast<std::size_t>(std::min(left, static_cast<std::int64_t>(buffer.size())));
        const int count = wanted > 0 ? posix::read(file, buffer.data(), wanted) : 0;
        const sock_block blocks[] = {head,
                                     {buffer.data(), static_cast<std::size_t>(std::max(count, 0))}};
        if (sock_write(socket, blocks, patience_ms) != 0) return false;
        if (count <= 0 && left > 0) return false; // shorter than announced
        left -= count;
        head.clear();
    }
    return true;
}

} // namespace

std::string drive_path(std::string_view path) {
    return (names_drive(path) ? "/" : "/" + web_drive() + "/") + std::string(path);
}

posix::descriptor http_open_file(const std::string &path) {
    const std::string full = drive_path(path);
    posix::descriptor file;
    if (!uses_second_name(full)) file = posix::descriptor(full, posix::RDONLY);
    return file ? std::move(file) : posix::descriptor("/tool/vfile/" + path, posix::RDONLY);
}

bool execute_get_command(const web_request &request) {
    const std::string &path = request.target.path;
    if (is_folder(drive_path(path))) return list_folder(request);
    const posix::descriptor file = http_open_file(path);
    posix::stat_record status;
    if (!file || posix::fstat(file.fd(), &status) != 0) return not_found(request, path);

    const char *type = content_type_of(request.target.extension());
    if (strnicmp(request.target.extension(), "sht", 3) == 0) {
        const auto text = fs_read_text(drive_path(path).c_str());
        return http_send_header(request.socket, {.content_type = http_text_type(type)}) == 0 &&
               send_with_includes(request, text.value_or("")) == 0;
    }
    if (is_unchanged(request, status.modify_time))
        return http_send_header(request.socket, {.status = HTTP_NOT_MODIFIED}) == 0;
    http_header header{.content_type = type,
                       .content_length = static_cast<std::int64_t>(status.size)};
    if (status.modify_time != 0) header.last_modified = format_http_date(status.modify_time);
    return send_file(request.socket, file.fd(), header);
}
