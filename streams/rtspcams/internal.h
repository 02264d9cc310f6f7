#pragma once

#include "streams/rtspclient/rtspclient.h"
#include "streams/streamfs/streamfs.h"

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace rtspcams {

inline constexpr int most_cameras = 32;

enum class stream_choice { main, second, direct };

// What the name of a stream says.
struct source {
    int camera = 0; // from 1
    stream_choice choice = stream_choice::main;
    std::string url = {}; // of a direct one: "v7://10.0.0.9/live" is that address, as camera 7
};
std::optional<source> parse_name(const std::string &name);

// ---------------------------------------------------------------- settings

struct url_login {
    std::string user, password;
};
// Takes "USER:PASSWORD@" out of an address, as it stands there.
std::optional<url_login> take_login(std::string &url);

// How to reach it; nothing while the settings don't say.
std::optional<rtsp_wish> wish_of(const source &from);

// By name, all that a connection is made by. When one changes, another connection begins. There are
// no logins in it, so that it may be logged.
using setting_values = std::vector<std::pair<std::string, std::string>>;
setting_values settings_of(const source &from);
// As it is stored.
std::string login_text(const source &from);

// ---------------------------------------------------------------- pictures

// Puts pictures into a stream. After one that didn't fit the next one is a key picture.
class stream_writer {
  public:
    stream_writer(stream_ref stream, int camera) : stream_(std::move(stream)), camera_(camera) {}
    void write(rtp_payload codec, const rtp_picture &picture);

    int width() const { return width_; }
    int height() const { return height_; }

  private:
    const stream_ref stream_;
    const int camera_;
    int width_ = 0, height_ = 0, vid_format_ = 0;
    bool waits_for_key_ = false;
};

// Starts the task that fills a stream. 0 or an error.
int start_source(const stream_ref &stream);

} // namespace rtspcams
