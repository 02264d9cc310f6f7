#include "transfer/ftpshell/ftpshell.h"

#include "fs/posix/descriptor.h"
#include "net/ftp/ftp.h"
#include "net/hosts/hosts.h"
#include "runtime/commands/commands.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <optional>
#include <string>
#include <vector>

namespace {

constexpr const char *help = "OPEN  XXX.XXX.XXX.XXX USERNAME PASSWORD\r\n"
                             "OPEN  DNS.NAME.COM USERNAME PASSWORD\r\n"
                             "DIR PATH | LS  PATH    | MKDIR path  | RMDIR path | DELETE FILE\r\n"
                             "CD PATH  | GET FROM TO | PUT FROM TO | TYPE I|A   | PORT number\r\n"
                             "CLOSE    | BYE         | DISCONNECT\r\n\r\n";

class shell {
  public:
    void run() {
        tn_printf("Interactive FTP client Type HELP\r\n"
                  "    OPEN first, Then Use Other Commands\r\n\n");
        std::array<char, 256> line{};
        while (!over_ && tn_prompt_command("FTP> ", line.data(), line.size()) == 0)
            take(line.data());
    }

  private:
    using action = void (shell::*)();
    struct command {
        const char *name;
        std::size_t arguments; // that it can't do without
        action run;
    };
    static const std::array<command, 17> commands;

    // Word and arguments are separated by blanks, which a quoted one may hold.
    static std::vector<std::string> words(std::string_view line) {
        std::vector<std::string> found;
        while (!(line = str_trim_left(line)).empty()) {
            const char end = line.front() == '"' ? '"' : ' ';
            if (end == '"') line.remove_prefix(1);
            const std::size_t length = std::min(line.find(end), line.size());
            found.emplace_back(line.substr(0, length));
            line.remove_prefix(std::min(length + 1, line.size()));
        }
        return found;
    }

    void take(std::string_view line) {
        arguments_ = words(line);
        if (arguments_.empty()) return;
        const std::string word = str_upper_copy(arguments_.front());
        const bool has_password = word == "OPEN" && arguments_.size() > 3;
        if (!has_password) history_add(std::string(line).c_str());
        arguments_.erase(arguments_.begin());
        const auto found = std::ranges::find_if(commands, [&](const command &each) {
            return word == each.name ||
                   (word.starts_with("DISCONN") && std::string_view(each.name) == "DISCONNECT");
        });
        if (found == commands.end())
            tn_printf("Unknown command\r\n");
        else if (arguments_.size() < found->arguments)
            tn_printf("%s required \r\n", found->arguments == 1 ? "One argument" : "Two arguments");
        else
            (this->*found->run)();
    }

    std::string argument(std::size_t number) const {
        return number < arguments_.size() ? arguments_[number] : "";
    }

    void report(int result) const {
        if (result == FTP_NO_REPLY && !ftpcli_is_connected(server_))
            tn_printf("Not connected\r\n");
        else
            tn_printf("%s\r\n", ftpcli_reply(server_).c_str());
    }

    // What wasn't typed behind the command is asked for. False when the operator has gone.
    bool complete_login() {
        constexpr std::array prompts{
            "Enter remote IP address/DNS name: ", "Enter user: ", "Enter password: "};
        for (std::size_t i = arguments_.size(); i < prompts.size(); ++i) {
            std::array<char, 128> text{};
            const int result = i + 1 == prompts.size()
                                   ? tn_prompt_secret(prompts[i], text.data(), text.size())
                                   : tn_prompt_line(prompts[i], text.data(), text.size());
            if (result != 0) return false;
            arguments_.emplace_back(text.data());
        }
        return true;
    }

    void open() {
        if (ftpcli_is_connected(server_)) {
            tn_printf("DISCONNECT first; already connected\r\n");
            return;
        }
        if (!complete_login()) return;
        const std::string &host = arguments_[0];
        ip_address address{};
        if (const int error = net_resolve(host.c_str(), &address); error != 0) {
            tn_printf("Host %s not known\r\n", host.c_str());
            return;
        }
        const int result = ftpcli_connect(server_, address, port_, arguments_[1], arguments_[2]);
        if (result == FTP_NO_CONNECTION)
            tn_printf("%s doesn't answer\r\n", host.c_str());
        else
            tn_printf("%s\r\n", result == 0 ? "Connected" : ftpcli_reply(server_).c_str());
    }

    void close() { ftpcli_quit(server_); }
    void leave() { over_ = true; }
    void show_help() { tn_printf("%s", help); }

    void list(bool names_only) {
        const int result = ftpcli_dir(server_, argument(0), names_only, [](std::string_view line) {
            tn_printf("%.*s\r\n", static_cast<int>(line.size()), line.data());
        });
        if (result != 0) report(result);
    }
    void list_files() { list(false); }
    void list_names() { list(true); }

    void moved(std::int64_t result) {
        if (result >= 0)
            tn_printf("%lld bytes\r\n", static_cast<long long>(result));
        else if (result == FTP_SOURCE_FAILED)
            tn_printf("The file can't be read\r\n");
        else
            report(ftpcli_is_connected(server_) ? FTP_ERROR_REPLY : FTP_NO_REPLY);
    }

    void get() {
        const std::string &local = arguments_[1];
        std::optional<posix::descriptor> file; // what is there stays when nothing comes
        const auto write = [&](const void *data, std::size_t length) {
            if (!file) file.emplace(local, posix::WRONLY | posix::CREAT | posix::TRUNC);
            return *file ? std::int64_t{posix::write(file->fd(), data, length)} : -1;
        };
        std::int64_t result = ftpcli_xfer(server_, false, arguments_[0], write);
        if (result == 0) result = write("", 0);
        if (file && !*file) {
            tn_printf("FTPSHELL: %s\r\n", os_error_text(-file->error()));
            log_printf(LOG_DEBUG, "FTPSHELL: failed to open %s for writing\n", local.c_str());
            return;
        }
        if (!file || file->close() == 0) return moved(result);
        log_printf(LOG_DEBUG, "FTPSHELL: write failed\n");
        tn_printf("The file can't be written\r\n");
    }

    void put() {
        const std::string &local = arguments_[0];
        const posix::descriptor file(local, posix::RDONLY);
        if (!file) {
            tn_printf("FTPSHELL: failed to open %s for reading\r\n", local.c_str());
            return;
        }
        moved(ftpcli_xfer(server_, true, arguments_[1], [&](void *buffer, std::size_t room) {
            return std::int64_t{posix::read(file.fd(), buffer, room)};
        }));
    }

    void enter() { report(ftpcli_cwd(server_, arguments_[0])); }
    void show_folder() {
        std::string folder;
        const int result = ftpcli_pwd(server_, &folder);
        if (result != 0) return report(result);
        tn_printf("%s\r\n", folder.c_str());
    }
    void make_folder() { report(ftpcli_mkd(server_, arguments_[0])); }
    void remove_folder() { report(ftpcli_rmd(server_, arguments_[0])); }
    void remove_file() { report(ftpcli_dele(server_, arguments_[0])); }
    void choose_type() {
        const std::string type = str_upper_copy(arguments_[0]);
        const bool is_known = type == "A" || type == "I";
        if (is_known) ftpcli_type(server_, type[0]);
        tn_printf(is_known ? "Type %s\r\n" : "TYPE I or A, not %s\r\n", type.c_str());
    }
    void choose_port() { port_ = std::atoi(arguments_[0].c_str()); }

    ftp_client server_;
    int port_ = 21;
    std::vector<std::string> arguments_;
    bool over_ = false;
};

constexpr std::array<shell::command, 17> shell::commands{{
    {"OPEN", 0, &shell::open},
    {"CLOSE", 0, &shell::close},
    {"DISCONNECT", 0, &shell::close},
    {"BYE", 0, &shell::leave},
    {"DIR", 0, &shell::list_files},
    {"LS", 0, &shell::list_names},
    {"GET", 2, &shell::get},
    {"PUT", 2, &shell::put},
    {"CD", 1, &shell::enter},
    {"PWD", 0, &shell::show_folder},
    {"MKDIR", 1, &shell::make_folder},
    {"RMDIR", 1, &shell::remove_folder},
    {"DELETE", 1, &shell::remove_file},
    {"TYPE", 1, &shell::choose_type},
    {"PORT", 1, &shell::choose_port},
    {"HELP", 0, &shell::show_help},
    {"?", 0, &shell::show_help},
}};

int do_FTP(tn_session *) {
    shell().run();
    return 0;
}

} // namespace

void ftp_shell_init() {
    tn_cmd_add("FTP", do_FTP, "simple FTP client shell\r\n");
}
