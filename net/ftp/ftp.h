// The unit's FTP client: one connection to one server, and the commands that archives, the
// console's shell and scripts give.
//
//     ftp_client server;
//     if (ftpcli_connect(server, address, 21, "user", "password") == 0 &&
//         ftpcli_cwd(server, "events") == 0)
//         ftpcli_xfer(server, true, "a.par", read_a_piece);
//
// A client belongs to one thread at a time. For threads; every call ends, whatever the server does.
#pragma once

#include "net/sockets/sockets.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

enum ftp_result : int {
    FTP_OK = 0,
    FTP_NO_CONNECTION = -1, // or the server refused
    FTP_REFUSED = -2,       // the connection, or the user's name
    FTP_NO_REPLY = -3,      // or the password was refused
    FTP_NO_DATA_LINE = -4,
    FTP_SOURCE_FAILED = -5, // what was to be sent can't be read
    FTP_ERROR_REPLY = -6,   // or what came can't be stored
    FTP_BROKEN = -7,        // the transfer stalled or broke off
};

// How data come: over a connection that the server makes, or over one that we make.
enum class ftp_mode { active, passive };

class ftp_client {
  public:
    explicit ftp_client(ftp_mode mode = ftp_mode::active);
    ~ftp_client();
    ftp_client(const ftp_client &) = delete;
    ftp_client &operator=(const ftp_client &) = delete;

    struct state;
    std::unique_ptr<state> own;
};

// 2 and above: commands and replies go into the log, without passwords.
extern std::atomic<std::uint32_t> ftp_idebug;

// Logs in. Port 21 is where the machine has its FTP server, any other one is taken as it stands.
int ftpcli_connect(ftp_client &client, const ip_address &server, int port, const std::string &user,
                   const std::string &password);
// False once a command found the server gone.
bool ftpcli_is_connected(const ftp_client &client);
void ftpcli_quit(ftp_client &client);
// Nothing takes longer than until then, together.
void ftpcli_set_deadline(ftp_client &client, std::int64_t ms);
// The server's last line, without its end.
const std::string &ftpcli_reply(const ftp_client &client);

// 0; -1 when the server refused, -3 when it is gone.
int ftpcli_cwd(ftp_client &client, const std::string &folder); // ".." too
int ftpcli_pwd(ftp_client &client, std::string *folder);
int ftpcli_mkd(ftp_client &client, const std::string &folder);
int ftpcli_rmd(ftp_client &client, const std::string &folder);
int ftpcli_dele(ftp_client &client, const std::string &file);
int ftpcli_rename(ftp_client &client, const std::string &from, const std::string &to);
int ftpcli_type(ftp_client &client, char type); // 'I' or 'A'
// -1 when there is no such file, or the server doesn't tell.
std::int64_t ftpcli_size(ftp_client &client, const std::string &file);

// Gives the next bytes to send, 0 at the end, or takes what came; negative ends the transfer.
using ftp_mover = std::function<std::int64_t(void *buffer, std::size_t count)>;
// The bytes moved, once the server has said that all of them arrived; or a negative ftp_result. A
// file is read `from` there on. Whoever ends a transfer ends the session, too: the next command
// logs in anew, which a server may refuse.
std::int64_t ftpcli_xfer(ftp_client &client, bool put, const std::string &file,
                         const ftp_mover &move, std::int64_t from = 0);

struct ftp_entry {
    std::string name;
    bool is_folder = false;
};
// What a folder holds: 0, or a negative ftp_result.
int ftpcli_entries(ftp_client &client, const std::string &folder, std::vector<ftp_entry> *entries);

// Each line of a listing, without its end.
using ftp_line = std::function<void(std::string_view line)>;
int ftpcli_dir(ftp_client &client, const std::string &folder, bool names_only,
               const ftp_line &take);
