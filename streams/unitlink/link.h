// The way to one other unit whose cameras this one shows: a stream, what is wanted of its cameras,
// and the tasks that bring both together. It lasts as long as the stream is open.
#pragma once

#include "runtime/numbers/numbers.h"
#include "runtime/sync/guarded.h"
#include "streams/unitlink/internal.h"
#include "streams/unitlink/wire.h"

#include <deque>
#include <map>
#include <memory>
#include <string>
#include <utility>

namespace unitlink {

class unit_link : public std::enable_shared_from_this<unit_link> {
  public:
    explicit unit_link(stream_ref stream) : stream_(std::move(stream)) {}

    const stream_ref &stream() const { return stream_; }
    const std::string &host() const { return stream_name_of(*stream_); }
    bool goes_on() const { return stream_is_open(*stream_); }
    bool start(); // false without a task
    // Where its datagrams come from; set by receive_by_udp.
    ip_address address{};

    // Has the other unit told, as often as it takes.
    void want(const stream_request &request);
    // How a camera of this unit is to be watched there.
    void want_settings(int camera);
    // A line for a camera's pictures, once: the oldest ones go when too many wait.
    void show_text(int camera, std::string line);
    // All of it once more: the other unit may have restarted.
    void want_all();

    // For the task that receives: something is missing here. Videos go on with their next key
    // picture, which is asked for.
    void has_lost_some() { incomplete_ = ~mask64{0}; }
    bool is_usable(std::span<const std::uint8_t> packet);

  private:
    struct wish {
        stream_request request;
        bool is_told = false;
        bool has_begun = false; // over there, with the camera's settings
    };
    struct wishes {
        std::map<std::pair<int, int>, wish> streams; // by camera and stream
        std::uint64_t cameras = 0;                   // whose settings have to be told
        std::deque<std::pair<int, std::string>> texts;
    };

    bool has_moved() const;
    void want_key_pictures();
    void run();
    bool has_wishes();
    bool tell_next_stream();
    bool tell_next_settings();
    bool tell_next_text();

    const stream_ref stream_;
    os_guarded<wishes> wishes_{"ip_stream_wishes"};
    kernel::semaphore has_news_{0};
    mask64 incomplete_ = 0; // cameras whose video lacks something
    std::int64_t asked_for_keys_ = 0;
};
using link_ref = std::shared_ptr<unit_link>;

// From now on streams of other units have a source.
void bring_streams();
// Has the unit behind a camera told how to watch it, while it is shown.
void want_settings(int camera);
void show_text(int camera, const std::string &line);

// Bring a link's packets, in tasks of their own: false when they can't.
bool receive_by_tcp(const link_ref &link);
bool receive_by_udp(const link_ref &link);

} // namespace unitlink
