// Requests that bring something along: forms by POST, and files by PUT.
#include "web/server/files.h"
#include "web/server/internal.h"

#include "fs/tree/new_file.h"
#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <charconv>

namespace {

constexpr std::size_t longest_function_name = 127;

// Digits only; nothing for anything else.
std::optional<std::size_t> announced_length(const web_request &request) {
    // from_chars takes neither blanks nor a sign for an unsigned number, and reports one that is
    // too large. Comparing `end` also refuses a rest, so "12" gives 12 but "12, 12" and "12kB"
    // give nothing.
    const std::string &text = request.content_length;
    std::size_t length = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), length);
    if (text.empty() || error != std::errc() || end != text.data() + text.size())
        return std::nullopt;
    return length;
}

// Returns false whether or not the answer could be sent, so that callers can refuse and leave in
// one statement.
bool answer(const web_request &request, http_status status) {
    static_cast<void>(http_send_response_code(request.socket, status));
    return false;
}

// All or nothing: a connection that ends early gives no body rather than a short one, so that no
// form is carried out with half its parameters.
std::optional<std::string> read_body(request_reader &reader, std::size_t length) {
    std::string body(length, '\0');
    for (std::size_t received = 0; received < length;) {
        const std::size_t count = reader.body(body.data() + received, length - received);
        if (count == 0) {
            log_printf(LOG_DEBUG, "WEBPROC: EPF - Expected %zu bytes, received %zu\n", length,
                       received);
            return std::nullopt;
        }
        received += count;
    }
    return body;
}

// The body becomes the request's last parameters.
void append_query(web_target &target, std::string_view body) {
    // With "cam=1" in the query, a body "&seq=3\r\n" loses its line end and its leading sign, then
    // gets a new "&" between: "cam=1&seq=3". A body with nothing left returns early and doesn't
    // set has_query, which is_others_doing depends on.
    body = str_trim_right_set(body, "\r\n");
    if (body.starts_with('?') || body.starts_with('&')) body.remove_prefix(1);
    if (body.empty()) return;
    if (!target.query.empty() && !target.query.ends_with('&')) target.query += '&';
    target.query += body;
    target.has_query = true;
}

// One upload at a time.
os_sem &web_put() {
    // A static inside a function is initialised once even if several threads arrive together, so
    // none of them can meet the semaphore before it has been created.
    static os_sem *const made = [] {
        static os_sem sem;
        OS_SEM_CREATE(&sem, "web put", 1);
        return &sem;
    }();
    return *made;
}

bool store_line(int file, std::string_view line) {
    const std::string text = http_url_decode(line) + "\r\n";
    return posix::write(file, text.data(), text.size()) == static_cast<int>(text.size());
}

// Each line of the body is URL-encoded. The last one needn't have an end.
bool store_lines(int file, request_reader &reader, std::size_t length) {
    // Works in pieces, so an upload needn't fit in memory. Of "a%20b\r\nc" and then "d\r\n", the
    // first piece stores "a b" and keeps "c", the second completes "cd".
    constexpr std::string_view line_end = "\r\n";
    std::array<char, 4096> piece;
    std::string rest;
    while (length > 0) {
        const std::size_t count = reader.body(piece.data(), std::min(length, piece.size()));
        // No bytes before the announced length is reached means that the sender has gone. The
        // limit on `rest` keeps a line that never ends from growing in memory.
        if (count == 0 || rest.size() > longest_request) return false;
        length -= count;
        rest.append(piece.data(), count);
        std::size_t stored = 0;
        for (std::size_t end; (end = rest.find(line_end, stored)) != std::string::npos;
             stored = end + line_end.size())
            if (!store_line(file, std::string_view(rest).substr(stored, end - stored)))
                return false;
        // What has no line end yet stays for the next piece, also a lone "\r", so an end that is
        // split between two pieces is still found.
        rest.erase(0, stored);
    }
    return rest.empty() || store_line(file, rest);
}

// The present file stays until the new one has arrived.
bool store(const std::string &path, request_reader &reader, std::size_t length) {
    const std::string arriving = fs_arriving_path(path);
    posix::descriptor file(arriving, posix::WRONLY | posix::CREAT | posix::TRUNC);
    if (!file) {
        log_printf(LOG_DEBUG, "WEBPROC: Could not open file %s for writing\n", arriving.c_str());
        return false;
    }
    // Closing can report a write that failed late, so the present file is touched only after close
    // has succeeded too.
    if (store_lines(file.fd(), reader, length) && file.close() == 0) {
        posix::unlink(path.c_str());
        if (posix::rename(arriving.c_str(), path.c_str()) == 0) return true;
    }
    // After a failed store_lines the file is still open; it is closed before its remains are
    // deleted.
    file.close();
    posix::unlink(arriving.c_str());
    return false;
}

} // namespace

bool execute_post_function(web_request &request, request_reader &reader) {
    log_printf(LOG_DEBUG, "W_SERVER: process POST command\n");
    request.method = "POST";
    // Who announces nothing brings nothing, unless it comes in pieces that tell their own lengths.
    const bool is_alone = request.content_length.empty() && !request.has_encoded_body;
    // A request with an encoding but no length goes to announced_length, finds no digits there and
    // is refused.
    const auto length = is_alone ? std::optional<std::size_t>(0) : announced_length(request);
    const std::size_t name_length = request.target.path.size() + request.target.query.size();
    if (!length || name_length > longest_function_name || name_length + *length + 2 >= longest_post)
        return answer(request, HTTP_BAD_REQUEST);
    const auto body = read_body(reader, *length);
    if (!body) return answer(request, HTTP_BAD_REQUEST);
    append_query(request.target, *body);
    // The body has to be in the query before this call, since the login, the check for other sites
    // and the camera filter all happen inside it and must see the same parameters as the function.
    // A function may refuse by itself although the call returns true, hence the second question
    // before "OK".
    return process_get_command(request) && !http_has_refused() &&
           http_put_line(request.socket, "OK\r\n\r\n") == 0;
}

bool process_put_command(web_request &request, request_reader &reader) {
    request.method = "PUT";
    const web_target &target = request.target;
    if (is_protected(target) || uses_second_name(drive_path(target.path))) {
        log_printf(LOG_DEBUG, "WEBPROC: process_put_command - forbidden access to file = %s\n",
                   loggable(target.path).c_str());
        forbid(request, "PUT forbidden access");
        return false;
    }
    // Nothing of the body is read until the path and the login have passed.
    if (!check_access(request, "PUT")) return false;
    const auto length = announced_length(request);
    if (!length || target.path.size() > longest_function_name)
        return answer(request, HTTP_BAD_REQUEST);
    // Taken after the checks, so that a refused request doesn't wait for somebody's upload. It is
    // held until the function returns, past the rename.
    const os_sem_guard alone(web_put());
    if (!store(drive_path(str_lower_copy(target.path)), reader, *length))
        return answer(request, HTTP_UNAVAILABLE);
    return http_put_line(request.socket, "HTTP/1.0 200 File upload OK\r\n\r\n") == 0;
}
