#pragma once

#include "runtime/numbers/numbers.h"
#include "runtime/timers/timers.h"
#include "streams/ipcams/ipcams.h"
#include "streams/packets/packets.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace ipcams {

inline constexpr int most_ip_cameras = 32;

// ---------------------------------------------------------------- types and settings

std::vector<ipcam_type> parse_types(std::string_view text);
// Those of the application drive, or of the file that a new one gets.
std::vector<ipcam_type> load_types();

void list_types();

// Cameras whose pictures are fetched here: by HTTP, from an address that is known.
mask64 http_cameras();
mask64 ip_cameras(); // "cam_mode" 3, also by RTSP

int fps_of(int camera);

mask64 recorded_cameras(int schedule); // profile_schedule

struct picture_choice {
    int resolution = 0; // 0 high, 1 medium, 2 low
    bool is_video = false;
    bool operator==(const picture_choice &) const = default;
};
// As the settings want it recorded.
picture_choice recorded_choice(int camera, int schedule);

// ---------------------------------------------------------------- what is asked of a camera

// A connection is made for it; when it changes, another one begins.
struct wish {
    std::string host; // as ipcam_host gives it
    std::string type;
    int number = 0;
    int fps = 0;
    picture_choice pictures;
    std::uint32_t bandwidth = 0; // 0 where its address doesn't tell one
    bool operator==(const wish &) const = default;
};

struct page {
    std::string host, path; // as the HTTP client wants them
};
// An address may begin with a server, or be a page of the camera's own.
page page_of(std::string url, const std::string &host);

// ---------------------------------------------------------------- inputs
//
// Each camera has one, with a task while somebody wants its pictures.

struct input_counts {
    std::uint32_t bytes = 0, pictures = 0;
};
struct input_state {
    bool is_running = false;
    bool is_check = false;       // it ends with the first picture
    std::uint32_t last_sign = 0; // milliseconds: the last picture, or when it began without any
    std::uint32_t image_number = 0;
    wish wanted;
    input_counts counts; // since the last look
};

// Has pictures brought as the wish says, or no more. A check ends with the first one.
void input_set(int camera, const std::optional<wish> &wanted, bool is_check = false);
input_state input_look(int camera, bool clears_counts);

// One connection to a camera, for its input's task alone.
class connection {
  public:
    connection(int number, wish what) : camera(number), wanted(std::move(what)) {}
    ~connection() { close(); }
    connection(const connection &) = delete;
    connection &operator=(const connection &) = delete;

    // False once something else is wanted; calls that wait for the camera then return at once.
    bool is_wanted() const;

    // Asks for a page, whose answer begins with its headers.
    bool open(const std::string &url, const std::string &address, bool keep_alive);
    void close();
    // Waits. 0 once there won't be any more, or when no picture has come for a while.
    std::size_t read(std::span<std::uint8_t> room);

    // They go to everybody who wants the camera, as often as was asked for. False when that was
    // enough.
    bool give(network_picture picture);
    // Of a unit, which says more about it.
    bool give(pic_struct header, std::span<const std::uint8_t> behind);
    // Whether it brought any picture.
    bool has_given() const { return has_given_; }
    void count(std::size_t bytes) const;
    // It is still to be expected that pictures come.
    bool is_alive() const;

    const int camera;
    const wish wanted;
    std::uint32_t retry_ms = 5000; // after a connection without pictures

  private:
    bool note_picture();
    void describe(int width, int height, int vid_format);
    void cover_private_area(const pic_struct &header, std::span<const std::uint8_t> behind) const;
    bool is_due(bool is_video);

    int url_ = -1;
    std::array<int, 3> size_{}; // of its pictures, and their codec
    bool has_given_ = false;
    std::uint32_t last_sign_ = timer_get_ticks();
    std::uint32_t due_ = last_sign_; // when the next picture is wanted
};

// Brings pictures until the connection ends, in one way or the other.
void read_camera(connection &from);
void read_tunnel(connection &from, const ipcam_type &type, const std::string &address);

void datagrams_start();

// ---------------------------------------------------------------- who wants them

// The task "ipcam_handler" looks once a second who wants which camera, and whether pictures come.
void watch_start();
void list_connections();

// Of each camera in the last second.
extern std::array<sv_word, most_ip_cameras> received_kib, received_pictures;
// KiB a second that are offered to the camera, as "<bw>" in its address.
std::uint32_t bandwidth_of(int camera);

} // namespace ipcams
