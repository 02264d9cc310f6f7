#include "net/netboot/session.h"

#include "fs/fat/names.h"
#include "net/hosts/hosts.h"
#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <cstring>

namespace netboot {

namespace {

constexpr int ftp_port = 21;
constexpr int most_attempts = 30;
constexpr std::int64_t pause = 2 * os_ticks_per_second();
constexpr long connect_patience_s = 5;
constexpr long patience_s = 30;
constexpr long slowest = 100;                        // bytes a second
constexpr std::int64_t longest_session_ms = 600'000; // the unit's start waits for it
constexpr std::size_t largest_file = 16 << 20;       // more than the RAM disk holds
const std::string unfinished = ".unfinished";        // behind the name of a file on its way up

std::size_t append(char *data, std::size_t, std::size_t length, void *text) {
    auto &all = *static_cast<std::string *>(text);
    if (all.size() + length > largest_file) return 0; // ends the transfer
    all.append(data, length);
    return length;
}

// The folder in the last `257 "/units/A1" is the current directory`, where quotes are doubled.
std::string current_folder(std::string_view replies) {
    const std::size_t reply = replies.rfind("257 \"");
    std::string folder;
    if (reply == std::string_view::npos) return folder;
    for (std::size_t at = reply + 5; at < replies.size(); ++at) {
        if (replies[at] == '"' && replies.substr(at, 2) != "\"\"") return folder;
        if (replies[at] == '"') ++at;
        folder += replies[at];
    }
    return {};
}

using curl_steps = std::unique_ptr<curl_slist, released_by<curl_slist_free_all>>;

curl_steps as_list(const std::vector<std::string> &steps) {
    curl_steps list;
    for (const std::string &step : steps)
        list.reset(curl_slist_append(list.release(), step.c_str()));
    return list;
}

// The names are for our own drives: none may lead out of its folder, as ".. " does, too.
bool can_be_stored(std::string_view name) {
    return name.size() <= fat::longest_name && name == fat::significant(name) &&
           fat::is_valid_component(name) && fat::is_valid_long_name(name) &&
           std::ranges::all_of(name, [](char each) { return each >= ' ' && each <= '~'; });
}

} // namespace

void session::prepare(const std::string &path, const char *names) {
    const std::unique_ptr<char, released_by<curl_free>> escaped(
        curl_easy_escape(curl_.get(), path.c_str(), static_cast<int>(path.size())));
    curl_easy_reset(curl_.get());
    set(CURLOPT_URL, (address_ + (path.empty() ? "" : escaped.get()) + names).c_str());
    set(CURLOPT_PROTOCOLS_STR, "ftp");
    set(CURLOPT_PROXY, ""); // whatever the environment says
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_USERNAME, server_.user.c_str());
    set(CURLOPT_PASSWORD, server_.password.c_str());
    set(CURLOPT_CONNECTTIMEOUT, connect_patience_s);
    set(CURLOPT_SERVER_RESPONSE_TIMEOUT, patience_s);
    set(CURLOPT_FTP_FILEMETHOD, static_cast<long>(CURLFTPMETHOD_SINGLECWD));
    set(CURLOPT_LOW_SPEED_LIMIT, slowest);
    set(CURLOPT_LOW_SPEED_TIME, patience_s);
}

CURLcode session::perform() {
    const std::int64_t left = end_ms_ - kernel::now_ms();
    if (left <= 0) return CURLE_OPERATION_TIMEDOUT;
    set(CURLOPT_TIMEOUT_MS, static_cast<long>(left));
    const kernel::outside_kernel waiting;
    const CURLcode result = curl_easy_perform(curl_.get());
    if (result != CURLE_OK) log_printf(LOG_DEBUG, "NETBOOT: %s\n", curl_easy_strerror(result));
    // A server that has gone would cost as much for every other file.
    if (result == CURLE_OPERATION_TIMEDOUT || result == CURLE_COULDNT_CONNECT) end_ms_ = 0;
    return result;
}

// ---------------------------------------------------------------- the unit's folder

CURLcode session::enter() {
    end_ms_ = kernel::now_ms() + longest_session_ms;
    ip_address host{};
    if (net_resolve(server_.host.c_str(), &host) != 0) {
        log_printf(LOG_DEBUG, "NETBOOT: Couldn't resolve %s\n", server_.host.c_str());
        return CURLE_COULDNT_RESOLVE_HOST;
    }
    address_ = str_printf("ftp://%d.%d.%d.%d:%d/", host[0], host[1], host[2], host[3],
                          sock_port_at(host, ftp_port));
    std::vector<std::string> steps;
    if (!server_.drive.empty()) steps.push_back("CWD " + server_.drive);
    if (!server_.path.empty()) steps.push_back("CWD " + server_.path);
    steps.push_back("*MKD " + server_.folder); // it may be there
    steps.push_back("CWD " + server_.folder);
    steps.emplace_back("PWD");
    const curl_steps list = as_list(steps);
    std::string replies;
    prepare("");
    set(CURLOPT_NOBODY, 1L);
    set(CURLOPT_QUOTE, list.get());
    set(CURLOPT_HEADERFUNCTION, append);
    set(CURLOPT_HEADERDATA, &replies);
    const CURLcode result = perform();
    folder_ = current_folder(replies);
    return result == CURLE_OK && folder_.empty() ? CURLE_QUOTE_ERROR : result;
}

std::unique_ptr<session> session::open(const server &wanted) {
    std::FILE *const console = OS_THREAD_STDOUT_GET();
    std::unique_ptr<session> made(new session(wanted));
    if (!made->curl_) return nullptr;
    log_printf(LOG_DEBUG, "NETBOOT: Connect to ftp server.\r\n");
    for (int attempt = 0; attempt < most_attempts; ++attempt) {
        if (attempt > 0) OS_SLEEP(pause);
        const CURLcode result = made->enter();
        if (result == CURLE_OK || result == CURLE_QUOTE_ERROR)
            std::fprintf(console, "Connected to ftp server %s.\r\n", wanted.host.c_str());
        if (result == CURLE_OK) {
            if (!wanted.drive.empty())
                std::fprintf(console, "Selected FTP drive %s\r\n", wanted.drive.c_str());
            if (!wanted.path.empty())
                std::fprintf(console, "Selected FTP path %s\r\n", wanted.path.c_str());
            std::fprintf(console, "Selected directory %s on FTP server\r\n", made->folder_.c_str());
            return made;
        }
        if (result == CURLE_QUOTE_ERROR) {
            std::fprintf(console, "Failed to create machine specific directory %s\n",
                         wanted.folder.c_str());
            return nullptr;
        }
        std::fprintf(console, "Failed to connect to ftp server %s.\r\n", wanted.host.c_str());
    }
    return nullptr;
}

// ---------------------------------------------------------------- files

std::optional<std::vector<entry>> session::list(const std::string &folder) {
    std::vector<entry> found;
    prepare(folder_ + "/" + folder, "/*");
    set(CURLOPT_WILDCARDMATCH, 1L);
    set(CURLOPT_CHUNK_DATA, &found);
    set(
        CURLOPT_CHUNK_BGN_FUNCTION, +[](const void *info, void *list, int) -> long {
            const auto &file = *static_cast<const curl_fileinfo *>(info);
            const std::string_view name = file.filename;
            if (name == "." || name == ".." || name.ends_with(unfinished))
                return CURL_CHUNK_BGN_FUNC_SKIP;
            if (can_be_stored(name))
                static_cast<std::vector<entry> *>(list)->push_back(
                    {std::string(name), file.filetype == CURLFILETYPE_DIRECTORY});
            else
                log_printf(LOG_ERROR, "NETBOOT: a name in the listing isn't allowed\n");
            return CURL_CHUNK_BGN_FUNC_SKIP;
        });
    std::string replies;
    set(CURLOPT_HEADERFUNCTION, append);
    set(CURLOPT_HEADERDATA, &replies);
    const CURLcode result = perform();
    // libcurl takes "not available now" for an empty folder, too.
    const bool is_busy = replies.find("\n450 ") != std::string::npos;
    if (is_busy || (result != CURLE_OK && result != CURLE_REMOTE_FILE_NOT_FOUND))
        return std::nullopt;
    return found;
}

std::optional<std::string> session::fetch(const std::string &file) {
    std::string text;
    prepare(folder_ + "/" + file);
    set(CURLOPT_WRITEFUNCTION, append);
    set(CURLOPT_WRITEDATA, &text);
    if (perform() != CURLE_OK) return std::nullopt;
    return text;
}

// On our drives the case of a name doesn't count. Where it does, a second spelling would be a
// second file, and the next start might get the old one.
std::string session::spelled(const std::string &path) {
    std::string folder; // with a "/" behind it, but for the first
    for (std::size_t begin = 0, end = 0; end < path.size(); begin = end + 1) {
        end = std::min(path.find('/', begin), path.size());
        const std::string name = path.substr(begin, end - begin);
        if (!known_.contains(folder)) known_[folder] = list(folder).value_or(std::vector<entry>());
        const auto same = std::ranges::find_if(
            known_[folder], [&](const entry &each) { return stricmp(each.name, name) == 0; });
        if (same == known_[folder].end()) return folder + path.substr(begin);
        folder += same->name + (end < path.size() ? "/" : "");
    }
    return folder;
}

// As a whole: what breaks off, or has no room, leaves the server's copy alone.
bool session::store(const std::string &file, std::string_view text) {
    const std::string path = spelled(file);
    const std::string name = path.substr(path.rfind('/') + 1);
    if (can_rename_) {
        const CURLcode result =
            send(path + unfinished, text, {"RNFR " + name + unfinished, "RNTO " + name});
        if (result != CURLE_QUOTE_ERROR) return result == CURLE_OK;
        can_rename_ = false; // or not over another file
    }
    return send(path, text, {"*DELE " + name + unfinished}) == CURLE_OK;
}

// `steps` follow in the file's folder.
CURLcode session::send(const std::string &path, std::string_view text,
                       const std::vector<std::string> &steps) {
    const curl_steps after = as_list(steps);
    prepare(folder_ + "/" + path);
    set(CURLOPT_POSTQUOTE, after.get());
    set(CURLOPT_UPLOAD, 1L);
    set(CURLOPT_FTP_FILEMETHOD, static_cast<long>(CURLFTPMETHOD_MULTICWD));
    set(CURLOPT_FTP_CREATE_MISSING_DIRS, static_cast<long>(CURLFTP_CREATE_DIR_RETRY));
    set(CURLOPT_INFILESIZE_LARGE, static_cast<curl_off_t>(text.size()));
    set(CURLOPT_READDATA, &text);
    set(
        CURLOPT_READFUNCTION, +[](char *buffer, std::size_t, std::size_t room, void *rest) {
            auto &left = *static_cast<std::string_view *>(rest);
            const std::size_t count = left.copy(buffer, room);
            left.remove_prefix(count);
            return count;
        });
    return perform();
}

} // namespace netboot
