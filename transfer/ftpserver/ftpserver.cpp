#include "transfer/ftpserver/ftpserver.h"

#include "board/eeprom/eeprom.h"
#include "cmd/engmode/engmode.h"
#include "cmd/services/services.h"
#include "fs/api/api.h"
#include "fs/posix/descriptor.h"
#include "fs/tree/new_file.h"
#include "net/ipv4/ipv4.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "store/partition/partition.h"
#include "store/realms/realms.h"
#include "transfer/ftpserver/internal.h"
#include "web/activity/activity.h"
#include "web/realms/realms.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <charconv>
#include <optional>
#include <utility>
#include <vector>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace {

using namespace ftpserver;

constexpr int most_users = 5;    // at a time
constexpr int most_attempts = 3; // to log in, as by telnet
constexpr int login_patience_ms = 60'000;
constexpr int patience_ms = 900'000;
constexpr std::size_t piece_size = 128 * 1024;

std::atomic<int> users_now{0};

os_guarded<std::vector<ftp_upload_hook>> &upload_hooks() {
    static os_guarded<std::vector<ftp_upload_hook>> list("ftp_hooks");
    return list;
}

// Held while an upload's file is opened, and while it takes the place of another.
os_mutex &places() {
    static os_mutex lock("ftp_places");
    return lock;
}

constexpr const char *opens_data = "150 File status okay; about to open data connection.";
constexpr const char *okay = "200 Command okay.";
constexpr const char *superfluous = "202 Command not implemented, superfluous at this site.";
constexpr const char *system_type = "215 ZRK Type: 2.11 ";
constexpr const char *greeting = "220  ZRK FTP SERVER READY TYPE HELP FOR HELP ";
constexpr const char *bye = "221 Service closing control connection. Bye...";
constexpr const char *transferred = "226 Closing data connection. Transfer succeeded";
constexpr const char *logged_in = "230 User logged in, proceed.";
constexpr const char *completed = "250 Requested file action okay, completed.";
constexpr const char *needs_password = "331 User name okay, need password.";
constexpr const char *pending = "350 Requested file action pending further information.";
constexpr const char *no_data_line = "425 Can't open data connection.";
constexpr const char *broken_off = "426 Connection closed; transfer aborted.";
constexpr const char *not_recognized = "500 Syntax error, command unrecognized or malformed";
constexpr const char *bad_argument = "501 Syntax error in parameters or arguments.";
constexpr const char *not_implemented = "502 Command not implemented.";
constexpr const char *bad_sequence = "503 Bad sequence of commands.";
constexpr const char *not_for_that = "504 Command not implemented for that parameter.";
constexpr const char *not_logged_in = "530 Not logged in.";
constexpr const char *open_error = "550 Requested action not taken. Open error";
constexpr const char *io_error = "550 Requested action not taken. IO error";
constexpr const char *denied = "550 Requested action not taken - permission denied";
constexpr const char *aborted = "552 Requested file action aborted. IO Error";
constexpr const char *not_taken = "553 Requested action not taken.";

constexpr const char *help = "214- THE ZRK FTP SERVER SUPPORTS THE FOLLOWING COMMANDS\r\n"
                             "    CWD  DELE HELP LIST MKD MODE NLST NOOP PASS PORT PWD\r\n"
                             "    QUIT RETR RMD RNFR RNTO STOR TYPE USER XMKD XPWD XRMD \r\n"
                             "    .....................................................\r\n"
                             "    USE CWD Z: to USE the virtual file system\r\n"
                             "214 ......................................................";

// Without a path of its own a realm's users may do everything there.
std::string default_home() {
    return std::string("/") +
           (*eeprom_boot.ftpdrive != 0 ? eeprom_boot.ftpdrive : eeprom_boot.appdrive);
}

bool is_folder(const std::string &path) {
    posix::stat_record found;
    return posix::stat(path.c_str(), &found) == 0 && (found.mode & posix::MODE_DIR) != 0;
}

// Recording would end if the folder, one that holds it or one in it had another name.
bool is_recorded_into(const std::string &folder) {
    if (!is_folder(folder)) return false;
    const std::string moved = fs_real_path(folder.c_str()) + "/";
    return std::ranges::any_of(fs_list_realms(), [&](const fs_realm_record &each) {
        const std::string used = fs_real_path(each.path.c_str()) + "/";
        return used.size() > 1 && strnicmp(moved, used, std::min(moved.size(), used.size())) == 0;
    });
}

class session {
  public:
    explicit session(int socket)
        : socket_(socket), peer_(peer_of(socket)), lines_(socket), data_(socket, peer_) {}
    ~session() { log_out(); }
    session(const session &) = delete;
    session &operator=(const session &) = delete;

    void run() {
        reply(greeting);
        std::string line;
        while (!over_) {
            switch (lines_.next(&line, visit_ ? patience_ms : login_patience_ms)) {
            case line_reader::outcome::line: take(line); break;
            case line_reader::outcome::too_long: reply(not_recognized); break;
            case line_reader::outcome::closed: return;
            case line_reader::outcome::silent: reply(bye); return;
            }
        }
    }

  private:
    enum class needs { nothing, text, read, write }; // of its argument: the right to that path
    struct command {
        std::string_view name;
        needs argument;
        void (session::*run)();
        bool before_login = false;
        bool may_be_empty = false; // the present folder is meant
    };
    static const std::array<command, 27> commands;

    static ip_address peer_of(int socket) {
        ip_address peer{};
        sock_getpeername(socket, &peer);
        return peer;
    }

    void reply(std::string_view text) {
        const std::array<sock_block, 2> blocks{text, std::string_view("\r\n")};
        if (sock_write(socket_, blocks, login_patience_ms) != 0) over_ = true;
    }
    void reply_missing(const std::string &name) {
        reply("550 " + name + ": No such file or directory");
    }
    void note(const std::string &what, const char *who = "by") {
        user_log_printf(USER_LOG_FTP, user_.c_str(), "%s %s %s", what.c_str(), who,
                        ip_text(peer_).c_str());
    }

    // ------------------------------------------------------------ a line

    void take(std::string_view line) {
        line = str_trim_left(line);
        if (line.empty()) return reply(not_recognized);
        const std::size_t blank = std::min(line.find(' '), line.size());
        const std::string word = str_upper_copy(line.substr(0, blank));
        argument_ = line.substr(std::min(blank + 1, line.size())); // names may hold blanks
        const auto found = std::ranges::find(commands, word, &command::name);
        if (visit_ && visit_->is_over()) {
            reply(not_logged_in); // his account has changed
            over_ = true;
        } else if (!visit_ && (found == commands.end() || !found->before_login)) {
            reply(not_logged_in);
        } else if (found == commands.end()) {
            reply(not_implemented);
        } else if (argument_.empty() && found->argument != needs::nothing && !found->may_be_empty) {
            reply(bad_argument);
        } else if (may_run(*found)) {
            (this->*found->run)();
        } else {
            reply(denied);
        }
    }

    bool may_run(const command &wanted) {
        if (wanted.argument != needs::read && wanted.argument != needs::write) return true;
        const bool is_present = argument_.empty() || argument_ == "." || argument_ == "*.*";
        const auto access = wanted.argument == needs::read ? ftp_access::read : ftp_access::write;
        const auto may_have = [&](const std::string &path) {
            return ftp_check_path_access(realm_.c_str(), path.c_str(), access);
        };
        // Clients call a user's home "/", but whoever may see all drives can list them.
        const bool lists = wanted.run == &session::list_files || wanted.run == &session::list_names;
        const bool is_home = argument_ == "/" && !(lists && may_have("/"));
        path_ = is_present ? folder_ : is_home ? home_ : resolve(folder_, argument_);
        return may_have(path_);
    }

    // TYPE and its kin go by their first word.
    std::string first_word() const {
        return str_upper_copy(std::string_view(argument_).substr(0, argument_.find(' ')));
    }

    // ------------------------------------------------------------ the session

    void say_okay() { reply(okay); }
    void say_superfluous() { reply(superfluous); }
    void show_help() { reply(help); }
    void show_system() { reply(system_type); }
    void leave() {
        reply(bye);
        over_ = true;
    }

    void log_out() {
        if (visit_) --users_now;
        visit_.reset();
        user_.clear();
        renamed_.clear();
    }

    void take_user() {
        log_out();
        user_ = argument_.substr(0, 31);
        reply(needs_password);
    }

    void take_password() {
        if (user_.empty() || visit_) {
            log_out();
            return reply(bad_sequence);
        }
        const bool is_guest = user_ == "anonymous";
        const bool is_valid = validate_user(user_.c_str(), argument_.c_str(), socket_, &realm_);
        useracc_log_login(user_.c_str(), is_guest ? argument_.c_str() : nullptr, socket_, is_valid);
        argument_.clear();
        if (!is_valid) {
            user_.clear();
            over_ = ++failures_ == most_attempts;
            return reply(not_logged_in);
        }
        if (++users_now > most_users) {
            --users_now;
            log_printf(LOG_DEBUG, "F_SERVER: No FTP servers available\n");
            reply(not_logged_in);
            over_ = true;
            return;
        }
        visit_.emplace(realm_, user_);
        if (ftp_realm_home_path(realm_.c_str(), &home_) != 0) home_ = default_home();
        home_ = resolve("/", home_);
        folder_ = home_;
        if (!is_folder(folder_))
            log_printf(LOG_DEBUG, "FTPSUFN: failed to change to ftp default directory %s\n",
                       folder_.c_str());
        reply(logged_in);
    }

    // ------------------------------------------------------------ how data go

    void choose_type() {
        const std::string type = first_word();
        reply(type == "A" || type == "I" ? okay : not_for_that);
    }
    void choose_mode() { reply(first_word() == "S" ? okay : not_for_that); }

    void use_port() {
        std::array<unsigned, 6> numbers{}; // the address isn't used: only the client himself is
        const char *at = argument_.data();
        const char *const end = at + argument_.size();
        for (unsigned &each : numbers) {
            const auto [next, error] = std::from_chars(at, end, each);
            if (error != std::errc() || each > 255) return reply(not_for_that);
            at = next == end ? end : next + 1;
        }
        data_.use_port(static_cast<int>(numbers[4] << 8 | numbers[5]));
        reply(okay);
    }

    void be_passive() {
        const std::string place = data_.listen();
        reply(place.empty() ? no_data_line : "227 Entering Passive Mode (" + place + ")");
    }

    // ------------------------------------------------------------ files and folders

    void enter() {
        if (argument_.empty()) return reply_missing("/");
        if (!is_folder(path_)) return reply_missing(argument_);
        folder_ = path_;
        reply(completed);
    }
    void leave_folder() {
        argument_ = "..";
        path_ = resolve(folder_, "..");
        if (!ftp_check_path_access(realm_.c_str(), path_.c_str(), ftp_access::read))
            return reply(denied);
        enter();
    }
    void show_folder() { reply("257 \"" + folder_ + "\""); }

    void make_folder() {
        reply(posix::mkdir(path_.c_str()) == 0 ? "257 \"" + argument_ + "\" created." : io_error);
    }
    void remove_folder() {
        if (posix::rmdir(path_.c_str()) != 0) return reply(io_error);
        note("Directory " + path_ + " deleted");
        reply(completed);
    }
    void remove_file() {
        if (posix::unlink(path_.c_str()) != 0) return reply(io_error);
        note("File " + path_ + " deleted");
        reply(completed);
    }

    void rename_from() {
        if (!ftp_may_move(realm_.c_str(), path_.c_str()) || is_recorded_into(path_))
            return reply(denied);
        renamed_ = path_;
        reply(pending);
    }
    void rename_to() {
        const std::string from = std::exchange(renamed_, "");
        if (from.empty()) return reply(bad_sequence);
        // Where people may only leave files, nobody gets them by moving them.
        const auto can_read = [&](const std::string &path) {
            return ftp_check_path_access(realm_.c_str(), path.c_str(), ftp_access::read);
        };
        if (can_read(path_) && !can_read(from)) return reply(denied);
        if (posix::rename(from.c_str(), path_.c_str()) != 0) return reply(not_taken);
        note("File " + from + " renamed to " + path_);
        tell_of_arrival(); // many clients upload under another name
        reply(completed);
    }

    void show_size() {
        posix::stat_record found;
        if (posix::stat(path_.c_str(), &found) != 0 || (found.mode & posix::MODE_DIR) != 0)
            return reply(open_error);
        reply("213 " + std::to_string(found.size));
    }

    // ------------------------------------------------------------ transfers

    bool open_data() {
        safe_mode_operator_active();
        reply(opens_data);
        if (!over_ && data_.connect()) return true;
        reply(no_data_line);
        return false;
    }
    void end_data(const char *result) {
        data_.finish();
        reply(result);
    }

    void list(bool names_only) {
        std::string text;
        if (!list_folder(path_, names_only, &text)) return reply(open_error);
        if (!open_data()) return;
        end_data(data_.send(text.data(), text.size()) ? transferred : broken_off);
    }
    void list_files() { list(false); }
    void list_names() { list(true); }

    void give_file() {
        const posix::descriptor file(path_, posix::RDONLY);
        posix::stat_record found;
        if (!file || is_folder(path_) || posix::fstat(file.fd(), &found) != 0)
            return reply_missing(argument_);
        log_printf(LOG_DEBUG, "F_SERVER: download %s\n", path_.c_str());
        if (!open_data()) return;
        std::vector<char> piece(piece_size);
        const std::uint32_t recorded_at = partition_start_time(path_, file.fd());
        std::uint64_t sent = 0;
        int count = 0;
        while ((count = posix::read(file.fd(), piece.data(), piece.size())) > 0) {
            const bool is_last = sent + static_cast<std::size_t>(count) >= found.size;
            if (is_last && partition_start_time(path_, file.fd()) != recorded_at)
                return end_data(aborted); // another recording was written over it
            if (visit_->is_over() || !data_.send(piece.data(), static_cast<std::size_t>(count)))
                return end_data(broken_off);
            sent += static_cast<std::size_t>(count);
        }
        // Somebody may have deleted or replaced the file meanwhile.
        if (count < 0 || sent < found.size) return end_data(aborted);
        note("File " + path_ + " downloaded", "to");
        end_data(transferred);
    }

    // What the file held before stays until the new one is there as a whole.
    void take_file() {
        const std::string arriving = fs_arriving_path(path_);
        posix::descriptor file;
        if (!is_folder(path_)) {
            const os_mutex_guard alone(places());
            file = posix::descriptor(arriving, posix::WRONLY | posix::CREAT | posix::TRUNC);
        }
        if (!file) {
            log_printf(LOG_DEBUG, "FTPSUFN: STOR failed on open %s (%s)\n", path_.c_str(),
                       os_error_text(-file.error()));
            return reply(open_error);
        }
        log_printf(LOG_DEBUG, "F_SERVER: upload %s\n", path_.c_str());
        const char *result = open_data() ? receive(file) : nullptr;
        if (!take_place(file, arriving, result == transferred) && result == transferred)
            result = aborted;
        if (result == transferred) {
            note("File " + path_ + " uploaded", "from");
            tell_of_arrival();
        }
        if (result != nullptr) end_data(result);
    }

    // Until it has its name nobody else may begin one that is called the same while it arrives.
    bool take_place(posix::descriptor &file, const std::string &arrived, bool is_whole) const {
        const os_mutex_guard alone(places());
        if (file.close() == 0 && is_whole) {
            posix::unlink(path_.c_str());
            if (posix::rename(arrived.c_str(), path_.c_str()) == 0) return true;
        }
        posix::unlink(arrived.c_str());
        return false;
    }

    const char *receive(const posix::descriptor &file) {
        std::vector<char> piece(piece_size);
        for (;;) {
            std::size_t filled = 0;
            int count = 1;
            while (filled < piece.size() && count > 0) {
                count = data_.receive(piece.data() + filled, piece.size() - filled);
                filled += static_cast<std::size_t>(std::max(count, 0));
            }
            if (count < 0 || visit_->is_over()) return broken_off;
            if (posix::write(file.fd(), piece.data(), filled) != static_cast<int>(filled))
                return aborted;
            if (count > 0) continue;
            if (posix::fsync(file.fd()) != 0) return aborted;
            // A client that was killed ends its data as one that is done.
            return lines_.has_given_up() ? broken_off : transferred;
        }
    }

    void tell_of_arrival() const {
        const std::size_t slash = path_.rfind('/');
        const std::string folder = path_.substr(0, slash);
        const std::vector<ftp_upload_hook> hooks = *upload_hooks().lock();
        for (const ftp_upload_hook each : hooks) each(folder.c_str(), path_.c_str() + slash + 1);
    }

    int socket_;
    ip_address peer_;
    line_reader lines_;
    data_line data_;
    std::string argument_;
    std::string path_; // where it leads
    std::string home_;
    std::string folder_;  // the present one
    std::string renamed_; // what RNTO gives another name
    std::string user_;
    std::string realm_;
    int failures_ = 0;
    std::optional<realm_visit> visit_; // of who has logged in
    bool over_ = false;
};

constexpr std::array<session::command, 27> session::commands{{
    {"HELP", needs::nothing, &session::show_help, true},
    {"NOOP", needs::nothing, &session::say_okay, true},
    {"USER", needs::text, &session::take_user, true},
    {"PASS", needs::text, &session::take_password, true, true},
    {"QUIT", needs::nothing, &session::leave, true},
    {"ACCT", needs::nothing, &session::say_superfluous},
    {"SYST", needs::nothing, &session::show_system},
    {"TYPE", needs::text, &session::choose_type},
    {"MODE", needs::text, &session::choose_mode},
    {"PORT", needs::text, &session::use_port},
    {"PASV", needs::nothing, &session::be_passive},
    {"CWD", needs::read, &session::enter, false, true},
    {"CDUP", needs::nothing, &session::leave_folder},
    {"PWD", needs::nothing, &session::show_folder},
    {"XPWD", needs::nothing, &session::show_folder},
    {"MKD", needs::write, &session::make_folder},
    {"XMKD", needs::write, &session::make_folder},
    {"RMD", needs::write, &session::remove_folder},
    {"XRMD", needs::write, &session::remove_folder},
    {"DELE", needs::write, &session::remove_file},
    {"RNFR", needs::write, &session::rename_from},
    {"RNTO", needs::write, &session::rename_to},
    {"SIZE", needs::read, &session::show_size},
    {"LIST", needs::read, &session::list_files, false, true},
    {"NLST", needs::read, &session::list_names, false, true},
    {"RETR", needs::read, &session::give_file},
    {"STOR", needs::write, &session::take_file},
}};

// One connection, until it is over.
void serve(int socket, const daemon_entry &) {
    const int yes = 1;
    ::setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    session(socket).run();
}

} // namespace

void ftp_server_init() {
    cmd_calls.ftp_server = serve;
}

int ftp_upload_hook_add(ftp_upload_hook hook) {
    constexpr std::size_t most_hooks = 4;
    const auto list = upload_hooks().lock();
    if (list->size() == most_hooks) return -1;
    list->push_back(hook);
    return 0;
}
