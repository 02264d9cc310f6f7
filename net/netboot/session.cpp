#include "net/netboot/session.h"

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
constexpr std::size_t largest_file = 16 << 20; // more than the RAM disk holds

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

// The names are for our own drives: none may lead out of its folder.
bool can_be_stored(std::string_view name) {
    return !name.empty() && name.find_first_of("/\\:") == std::string_view::npos &&
           std::ranges::none_of(name, [](unsigned char each) { return each < ' '; });
}

} // namespace

void session::prepare(const std::string &path, const char *names) {
    const std::unique_ptr<char, void (*)(void *)> escaped(
        curl_easy_escape(curl_.get(), path.c_str(), static_cast<int>(path.size())), curl_free);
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
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, patience_s);
}

CURLcode session::perform() {
    const kernel::outside_kernel waiting;
    const CURLcode result = curl_easy_perform(curl_.get());
    if (result != CURLE_OK) log_printf(LOG_DEBUG, "NETBOOT: %s\n", curl_easy_strerror(result));
    return result;
}

// ---------------------------------------------------------------- the unit's folder

CURLcode session::enter() {
    ip_address host{};
    if (net_resolve(server_.host.c_str(), &host) != 0) {
        log_printf(LOG_DEBUG, "NETBOOT: Couldn't resolve %s\n", server_.host.c_str());
        return CURLE_COULDNT_RESOLVE_HOST;
    }
    address_ = str_printf("ftp://%d.%d.%d.%d:%d/", host[0], host[1], host[2], host[3],
                          sock_port_at(host, ftp_port));
    std::unique_ptr<curl_slist, released_by<curl_slist_free_all>> steps;
    const auto add = [&](const std::string &step) {
        steps.reset(curl_slist_append(steps.release(), step.c_str()));
    };
    if (!server_.drive.empty()) add("CWD " + server_.drive);
    if (!server_.path.empty()) add("CWD " + server_.path);
    add("*MKD " + server_.folder); // it may be there
    add("CWD " + server_.folder);
    add("PWD");
    std::string replies;
    prepare("");
    set(CURLOPT_NOBODY, 1L);
    set(CURLOPT_QUOTE, steps.get());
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
        if (result == CURLE_OK) {
            std::fprintf(console, "Selected directory %s on FTP server\r\n", made->folder_.c_str());
            return made;
        }
        if (result == CURLE_QUOTE_ERROR) { // it let us in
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
            if (can_be_stored(name))
                static_cast<std::vector<entry> *>(list)->push_back(
                    {std::string(name), file.filetype == CURLFILETYPE_DIRECTORY});
            else
                log_printf(LOG_ERROR, "NETBOOT: a name in the listing isn't allowed\n");
            return CURL_CHUNK_BGN_FUNC_SKIP;
        });
    const CURLcode result = perform();
    if (result != CURLE_OK && result != CURLE_REMOTE_FILE_NOT_FOUND) return std::nullopt; // empty
    std::erase_if(found, [](const entry &each) { return each.name == "." || each.name == ".."; });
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

bool session::store(const std::string &file, std::string_view text) {
    prepare(folder_ + "/" + spelled(file));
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
    return perform() == CURLE_OK;
}

} // namespace netboot
