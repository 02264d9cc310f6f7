// Inside net/netboot: the unit's folder on its FTP server.
#pragma once

#include "runtime/release/release.h"

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <curl/curl.h>

namespace netboot {

struct server {
    std::string host;
    std::string drive; // entered first, then the path, then the unit's folder
    std::string path;
    std::string user;
    std::string password;
    std::string folder;
};

struct entry {
    std::string name;
    bool is_folder;
};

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
    explicit session(const server &wanted) : server_(wanted), curl_(curl_easy_init()) {}
    template <typename Value> void set(CURLoption option, Value value) {
        curl_easy_setopt(curl_.get(), option, value);
    }
    // Begins a request for something from the server's root on.
    void prepare(const std::string &path, const char *names = "");
    CURLcode perform();
    std::string spelled(const std::string &path);
    CURLcode send(const std::string &path, std::string_view text,
                  const std::vector<std::string> &steps);
    CURLcode enter();

    server server_;
    std::unique_ptr<void, released_by<curl_easy_cleanup>> curl_;
    std::int64_t end_ms_ = 0;                         // nothing is asked for after it
    bool can_rename_ = true;                          // as far as we know
    std::string address_;                             // "ftp://10.0.0.1:21/"
    std::string folder_;                              // the unit's, from the root
    std::map<std::string, std::vector<entry>> known_; // what `spelled` was told of each folder
};

} // namespace netboot
