// Inside net/netboot: the unit's folder on its FTP server.
#pragma once

#include "net/ftp/ftp.h"

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace netboot {

struct server {
    std::string host;
    std::string drive; // entered first, then the path, then the unit's folder
    std::string path;
    std::string user;
    std::string password;
    std::string folder;
};

using entry = ftp_entry;

// Paths are relative to the unit's folder. For one thread at a time.
class session {
  public:
    // Logs in, and makes the unit's folder where it is missing. Null when that can't be done.
    static std::unique_ptr<session> open(const server &wanted);

    // What a folder holds; nothing when the server doesn't tell.
    std::optional<std::vector<entry>> list(const std::string &folder);
    // A file as a whole.
    std::optional<std::string> fetch(const std::string &file);
    // Makes the folders on the way.
    bool store(const std::string &file, std::string_view text);

  private:
    explicit session(const server &wanted) : server_(wanted) {}
    enum class entry_result { entered, no_server, no_folder };
    entry_result enter();
    std::string spelled(const std::string &path);
    void make_folders(const std::string &path);
    bool send(const std::string &path, std::string_view text);

    server server_;
    ftp_client ftp_{ftp_mode::passive};
    bool can_rename_ = true;                          // as far as we know
    std::map<std::string, std::vector<entry>> known_; // what `spelled` was told of each folder
};

} // namespace netboot
