#include "net/ftp/ftp.h"

#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/release/release.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include <curl/curl.h>
#include <sys/socket.h>

// Names are sent with their whole path. The library keeps a connection as long as the server does,
// and logs in anew when that has closed it: no command may depend on the folder that another one
// entered.

std::atomic<std::uint32_t> ftp_idebug{0};

namespace {

constexpr int ftp_port = 21;
constexpr long connect_patience_s = 10;
constexpr long patience_s = 30;
constexpr long slowest = 100; // bytes a second
constexpr std::int64_t command_ms = 120'000;
constexpr std::size_t most_text = 1 << 20; // of replies
constexpr std::int64_t never = std::numeric_limits<std::int64_t>::max();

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

std::size_t append_reply(char *data, std::size_t, std::size_t length, void *text) {
    auto &all = *static_cast<std::string *>(text);
    if (all.size() + length > most_text) return 0; // ends the session
    all.append(data, length);
    return length;
}

int log_session(CURL *, curl_infotype kind, char *data, std::size_t length, void *) {
    if (kind != CURLINFO_HEADER_IN && kind != CURLINFO_HEADER_OUT) return 0;
    std::string line(str_trim({data, length}));
    std::ranges::replace_if(
        line, [](unsigned char each) { return each < ' '; }, ' ');
    if (kind == CURLINFO_HEADER_OUT && line.starts_with("PASS")) line = "PASS ********";
    log_printf(LOG_DEBUG, "FTPCLI: %s %.200s\n", kind == CURLINFO_HEADER_OUT ? ">" : "<",
               line.c_str());
    return 0;
}

// A line end would begin another command.
bool is_name(std::string_view text) {
    return !text.empty() &&
           std::ranges::none_of(text, [](unsigned char each) { return each < ' ' || each == 127; });
}

int transfer_result(CURLcode code) {
    switch (code) {
    case CURLE_OK: return FTP_OK;
    case CURLE_ABORTED_BY_CALLBACK:
    case CURLE_READ_ERROR: return FTP_SOURCE_FAILED;
    case CURLE_COULDNT_CONNECT:
    case CURLE_LOGIN_DENIED:
    case CURLE_FTP_PORT_FAILED:
    case CURLE_FTP_ACCEPT_FAILED:
    case CURLE_FTP_ACCEPT_TIMEOUT:
    case CURLE_FTP_CANT_GET_HOST:
    case CURLE_FTP_WEIRD_PASV_REPLY: return FTP_NO_DATA_LINE;
    case CURLE_WRITE_ERROR:
    case CURLE_UPLOAD_FAILED:
    case CURLE_REMOTE_DISK_FULL:
    case CURLE_REMOTE_ACCESS_DENIED:
    case CURLE_REMOTE_FILE_NOT_FOUND:
    case CURLE_FTP_COULDNT_RETR_FILE: return FTP_ERROR_REPLY;
    default: return FTP_BROKEN;
    }
}

bool is_gone(CURLcode code) {
    constexpr CURLcode signs[] = {CURLE_COULDNT_CONNECT, CURLE_OPERATION_TIMEDOUT,
                                  CURLE_LOGIN_DENIED,    CURLE_SEND_ERROR,
                                  CURLE_RECV_ERROR,      CURLE_GOT_NOTHING};
    return std::ranges::find(signs, code) != std::end(signs);
}

} // namespace

struct ftp_client::state {
    explicit state(ftp_mode wanted)
        : mode(wanted), session(curl_multi_init()), request(curl_easy_init()) {}
    ~state() { curl_multi_remove_handle(session.get(), request.get()); }

    ftp_mode mode;
    // Before the request, which lets go of it first.
    std::unique_ptr<CURLM, released_by<curl_multi_cleanup>> session;
    std::unique_ptr<CURL, released_by<curl_easy_cleanup>> request;

    bool is_connected = false;
    ip_address server{};
    std::string address; // "ftp://10.0.0.1:21/"
    std::string user;
    std::string password;
    std::string folder; // where names without a whole path lie
    char type = 'I';
    bool sends_parts = true; // of files
    std::int64_t deadline = never;
    std::string replies; // to the last request
    std::string last_reply;

    template <typename Value> void set(CURLoption option, Value value) {
        curl_easy_setopt(request.get(), option, value);
    }

    std::string whole(const std::string &name) const {
        if (name.starts_with('/') || folder.empty()) return name;
        return folder + (folder.ends_with('/') ? "" : "/") + name;
    }

    // Begins a request; `behind` isn't escaped.
    void prepare(const std::string &path, const char *behind = "");
    CURLcode perform(std::int64_t longest_ms);
    // Commands that move no data.
    CURLcode command(const std::vector<std::string> &steps);
    int run(const std::vector<std::string> &steps);
    static int check_data_peer(void *client, curl_socket_t socket, curlsocktype purpose);
};

void ftp_client::state::prepare(const std::string &path, const char *behind) {
    const std::unique_ptr<char, released_by<curl_free>> escaped(
        curl_easy_escape(request.get(), path.c_str(), static_cast<int>(path.size())));
    curl_easy_reset(request.get());
    set(CURLOPT_URL, (address + (path.empty() ? "" : escaped.get()) + behind).c_str());
    set(CURLOPT_PROTOCOLS_STR, "ftp");
    set(CURLOPT_PROXY, ""); // whatever the environment says
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_USERNAME, user.c_str());
    set(CURLOPT_PASSWORD, password.c_str());
    set(CURLOPT_CONNECTTIMEOUT, connect_patience_s);
    set(CURLOPT_SERVER_RESPONSE_TIMEOUT, patience_s);
    set(CURLOPT_ACCEPTTIMEOUT_MS, patience_s * 1000);
    set(CURLOPT_FTP_FILEMETHOD, static_cast<long>(CURLFTPMETHOD_NOCWD));
    set(CURLOPT_LOW_SPEED_LIMIT, slowest);
    set(CURLOPT_LOW_SPEED_TIME, patience_s);
    set(CURLOPT_TRANSFERTEXT, type == 'A' ? 1L : 0L);
    set(CURLOPT_HEADERFUNCTION, append_reply);
    set(CURLOPT_HEADERDATA, &replies);
    if (mode == ftp_mode::active) {
        set(CURLOPT_FTPPORT, "-");
        set(CURLOPT_FTP_USE_EPRT, 0L);
        set(CURLOPT_SOCKOPTFUNCTION, check_data_peer);
        set(CURLOPT_SOCKOPTDATA, this);
    }
    if (ftp_idebug >= 2) {
        set(CURLOPT_VERBOSE, 1L);
        set(CURLOPT_DEBUGFUNCTION, log_session);
    }
    replies.clear();
}

// Whoever else connects to the port that waits for the server gets nothing.
int ftp_client::state::check_data_peer(void *client, curl_socket_t socket, curlsocktype purpose) {
    if (purpose != CURLSOCKTYPE_ACCEPT) return CURL_SOCKOPT_OK;
    ip_address peer{};
    const bool is_server =
        sock_getpeername(socket, &peer) == 0 && peer == static_cast<const state *>(client)->server;
    if (!is_server) log_printf(LOG_ERROR, "FTPCLI: data connection from a stranger refused\n");
    return is_server ? CURL_SOCKOPT_OK : CURL_SOCKOPT_ERROR;
}

// Only the waits lie outside the kernel: what is sent or stored meanwhile goes through the unit's
// own files.
CURLcode ftp_client::state::perform(std::int64_t longest_ms) {
    const std::int64_t left = deadline == never ? never : deadline - kernel::now_ms();
    if (left <= 0) {
        is_connected = false;
        return CURLE_OPERATION_TIMEDOUT;
    }
    if (const std::int64_t limit = std::min(longest_ms, left); limit != never)
        set(CURLOPT_TIMEOUT_MS, static_cast<long>(limit));
    curl_multi_add_handle(session.get(), request.get());
    CURLcode result = CURLE_FAILED_INIT;
    int running = 1;
    while (curl_multi_perform(session.get(), &running) == CURLM_OK && running != 0) {
        const kernel::outside_kernel waiting;
        curl_multi_poll(session.get(), nullptr, 0, 1000, nullptr);
    }
    int others = 0;
    while (const CURLMsg *const message = curl_multi_info_read(session.get(), &others))
        if (message->msg == CURLMSG_DONE) result = message->data.result;
    curl_multi_remove_handle(session.get(), request.get());

    const std::string_view text = str_trim(replies);
    last_reply = text.substr(text.rfind('\n') + 1); // the whole text without one
    std::ranges::replace_if(
        last_reply, [](unsigned char each) { return each < ' '; }, ' ');
    if (result != CURLE_OK)
        log_printf(LOG_DEBUG, "FTPCLI: %s (%.100s)\n", curl_easy_strerror(result),
                   last_reply.c_str());
    if (is_gone(result)) is_connected = false;
    return result;
}

CURLcode ftp_client::state::command(const std::vector<std::string> &steps) {
    curl_steps list;
    for (const std::string &step : steps)
        list.reset(curl_slist_append(list.release(), step.c_str()));
    prepare("");
    set(CURLOPT_NOBODY, 1L);
    set(CURLOPT_QUOTE, list.get());
    return perform(command_ms);
}

int ftp_client::state::run(const std::vector<std::string> &steps) {
    if (!is_connected) return FTP_NO_REPLY;
    switch (command(steps)) {
    case CURLE_OK: return FTP_OK;
    case CURLE_QUOTE_ERROR: return FTP_NO_CONNECTION;
    default: return FTP_NO_REPLY;
    }
}

ftp_client::ftp_client(ftp_mode mode) : own(std::make_unique<state>(mode)) {}
ftp_client::~ftp_client() = default;

// ---------------------------------------------------------------- the session

int ftpcli_connect(ftp_client &client, const ip_address &server, int port, const std::string &user,
                   const std::string &password) {
    ftpcli_quit(client);
    ftp_client::state &own = *client.own;
    if (!own.session || !own.request) return FTP_NO_CONNECTION;
    own.server = server;
    own.address = str_printf("ftp://%d.%d.%d.%d:%d/", server[0], server[1], server[2], server[3],
                             port == ftp_port ? sock_port_at(server, ftp_port) : port);
    own.user = user;
    own.password = password;
    log_printf(LOG_DEBUG, "FTPCLI: connect to %d.%d.%d.%d\n", server[0], server[1], server[2],
               server[3]);
    const CURLcode result = own.command({"PWD"});
    own.is_connected = result == CURLE_OK;
    own.folder = current_folder(own.replies);
    if (own.is_connected) return FTP_OK;
    if (result == CURLE_LOGIN_DENIED || result == CURLE_REMOTE_ACCESS_DENIED) return FTP_NO_REPLY;
    return own.replies.empty() ? FTP_NO_CONNECTION : FTP_REFUSED;
}

bool ftpcli_is_connected(const ftp_client &client) {
    return client.own->is_connected;
}

void ftpcli_quit(ftp_client &client) {
    // The library says QUIT when it closes its connections.
    const ftp_mode mode = client.own->mode;
    const std::int64_t deadline = client.own->deadline;
    client.own = std::make_unique<ftp_client::state>(mode);
    client.own->deadline = deadline;
}

void ftpcli_set_deadline(ftp_client &client, std::int64_t ms) {
    client.own->deadline = kernel::now_ms() + ms;
}

const std::string &ftpcli_reply(const ftp_client &client) {
    return client.own->last_reply;
}

// ---------------------------------------------------------------- commands

int ftpcli_cwd(ftp_client &client, const std::string &folder) {
    ftp_client::state &own = *client.own;
    if (!is_name(folder)) return FTP_NO_CONNECTION;
    std::vector<std::string> steps;
    if (!own.folder.empty()) steps.push_back("CWD " + own.folder);
    steps.push_back("CWD " + folder);
    steps.emplace_back("PWD");
    const int result = own.run(steps);
    if (result == FTP_OK) own.folder = current_folder(own.replies);
    return result;
}

int ftpcli_pwd(ftp_client &client, std::string *folder) {
    *folder = client.own->folder;
    return client.own->is_connected ? FTP_OK : FTP_NO_REPLY;
}

namespace {

int run_with_name(ftp_client &client, const char *command, const std::string &name) {
    if (!is_name(name)) return FTP_NO_CONNECTION;
    return client.own->run({command + client.own->whole(name)});
}

} // namespace

int ftpcli_mkd(ftp_client &client, const std::string &folder) {
    return run_with_name(client, "MKD ", folder);
}

int ftpcli_rmd(ftp_client &client, const std::string &folder) {
    return run_with_name(client, "RMD ", folder);
}

int ftpcli_dele(ftp_client &client, const std::string &file) {
    return run_with_name(client, "DELE ", file);
}

int ftpcli_rename(ftp_client &client, const std::string &from, const std::string &to) {
    if (!is_name(from) || !is_name(to)) return FTP_NO_CONNECTION;
    const ftp_client::state &own = *client.own;
    return client.own->run({"RNFR " + own.whole(from), "RNTO " + own.whole(to)});
}

int ftpcli_type(ftp_client &client, char type) {
    if (type != 'A' && type != 'I') return FTP_NO_CONNECTION;
    client.own->type = type;
    return client.own->is_connected ? FTP_OK : FTP_NO_REPLY;
}

std::int64_t ftpcli_size(ftp_client &client, const std::string &file) {
    ftp_client::state &own = *client.own;
    if (!own.is_connected || !is_name(file)) return -1;
    own.prepare(own.whole(file));
    own.set(CURLOPT_TRANSFERTEXT, 0L);
    own.set(CURLOPT_NOBODY, 1L);
    curl_off_t size = -1;
    const CURLcode result = own.perform(command_ms); // it also asks for parts
    own.sends_parts = own.replies.find("\n350") != own.replies.npos;
    if (result != CURLE_OK ||
        curl_easy_getinfo(own.request.get(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &size) != CURLE_OK)
        return -1;
    return size;
}

// ---------------------------------------------------------------- transfers

namespace {

struct transfer {
    const ftp_mover &move;
    std::int64_t moved = 0;
    bool has_failed = false;
};

std::size_t give_piece(char *buffer, std::size_t, std::size_t room, void *data) {
    auto &one = *static_cast<transfer *>(data);
    const std::int64_t count = one.move(buffer, room);
    one.has_failed = count < 0;
    if (count < 0) return CURL_READFUNC_ABORT;
    one.moved += count;
    return static_cast<std::size_t>(count);
}

std::size_t take_piece(char *bytes, std::size_t, std::size_t length, void *data) {
    auto &one = *static_cast<transfer *>(data);
    one.has_failed = one.move(bytes, length) != static_cast<std::int64_t>(length);
    if (one.has_failed) return 0;
    one.moved += static_cast<std::int64_t>(length);
    return length;
}

} // namespace

std::int64_t ftpcli_xfer(ftp_client &client, bool put, const std::string &file,
                         const ftp_mover &move, std::int64_t from) {
    ftp_client::state &own = *client.own;
    if (!own.is_connected || !is_name(file)) return FTP_NO_DATA_LINE;
    if (from > 0 && !own.sends_parts) return FTP_ERROR_REPLY; // asking would end the session
    transfer one{move};
    own.prepare(own.whole(file));
    if (put) {
        own.set(CURLOPT_UPLOAD, 1L);
        own.set(CURLOPT_UPLOAD_BUFFERSIZE, 1L << 20);
        own.set(CURLOPT_READFUNCTION, give_piece);
        own.set(CURLOPT_READDATA, &one);
    } else {
        own.set(CURLOPT_BUFFERSIZE, 1L << 19);
        own.set(CURLOPT_WRITEFUNCTION, take_piece);
        own.set(CURLOPT_WRITEDATA, &one);
        own.set(CURLOPT_RESUME_FROM_LARGE, static_cast<curl_off_t>(from));
    }
    const int result = transfer_result(own.perform(never));
    if (one.has_failed) return put ? FTP_SOURCE_FAILED : FTP_ERROR_REPLY;
    return result == FTP_OK ? one.moved : result;
}

int ftpcli_dir(ftp_client &client, const std::string &folder, bool names_only,
               const ftp_line &take) {
    ftp_client::state &own = *client.own;
    if (!own.is_connected) return FTP_NO_DATA_LINE;
    std::string text;
    const auto read_lines = [&](void *data, std::size_t length) {
        text.append(static_cast<const char *>(data), length);
        for (std::size_t end = 0; (end = text.find('\n')) != text.npos; text.erase(0, end + 1))
            take(str_trim_right(std::string_view(text).substr(0, end)));
        return text.size() > most_text ? -1 : static_cast<std::int64_t>(length);
    };
    const ftp_mover move = read_lines;
    transfer one{move};
    const std::string path = own.whole(folder);
    own.prepare(path, path.ends_with('/') ? "" : "/");
    own.set(CURLOPT_DIRLISTONLY, names_only ? 1L : 0L);
    own.set(CURLOPT_WRITEFUNCTION, take_piece);
    own.set(CURLOPT_WRITEDATA, &one);
    const int result = transfer_result(own.perform(never));
    if (!text.empty()) take(str_trim_right(text));
    return result;
}

int ftpcli_entries(ftp_client &client, const std::string &folder, std::vector<ftp_entry> *entries) {
    ftp_client::state &own = *client.own;
    entries->clear();
    if (!own.is_connected) return FTP_NO_DATA_LINE;
    const std::string path(str_trim_right_set(own.whole(folder), "/"));
    // The library enters the folder only when it believes to be elsewhere.
    const curl_steps enter(
        curl_slist_append(nullptr, ("CWD " + (path.empty() ? "/" : path)).c_str()));
    own.prepare(path, "/*");
    own.set(CURLOPT_QUOTE, enter.get());
    own.set(CURLOPT_FTP_FILEMETHOD, static_cast<long>(CURLFTPMETHOD_SINGLECWD));
    own.set(CURLOPT_WILDCARDMATCH, 1L);
    own.set(CURLOPT_CHUNK_DATA, entries);
    own.set(
        CURLOPT_CHUNK_BGN_FUNCTION, +[](const void *info, void *list, int) -> long {
            const auto &file = *static_cast<const curl_fileinfo *>(info);
            const std::string_view name = file.filename;
            if (name != "." && name != "..")
                static_cast<std::vector<ftp_entry> *>(list)->push_back(
                    {std::string(name), file.filetype == CURLFILETYPE_DIRECTORY});
            return CURL_CHUNK_BGN_FUNC_SKIP;
        });
    const CURLcode result = own.perform(never);
    // libcurl takes "not available now" for an empty folder, too.
    if (own.replies.find("\n450 ") != own.replies.npos) return FTP_ERROR_REPLY;
    return result == CURLE_REMOTE_FILE_NOT_FOUND ? FTP_OK : transfer_result(result);
}
