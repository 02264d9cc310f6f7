// Pictures of other units, by way of their web servers.
#include "net/url/url.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "vout/connections/feed.h"
#include "vout/connections/rounds.h"
#include "vout/connections/stream.h"
#include "web/server/target.h"

namespace {

// Held by the connection's task for one round.
class url_client {
  public:
    explicit url_client(vout_connection &connection) : connection_(connection), handle_(url_new()) {
        connection_.client.lock()->handle = handle_;
    }
    ~url_client() {
        connection_.client.lock()->handle = -1;
        if (handle_ >= 0) close_url(handle_);
    }
    url_client(const url_client &) = delete;
    url_client &operator=(const url_client &) = delete;

    bool open() const {
        int silence_ticks = 1000;
        url_ioctl(handle_, URL_SET_TIMEOUT, &silence_ticks);
        const std::string host = connection_.url.substr(0, connection_.url.find('/'));
        vout_log_in(handle_, host);
        // Whoever stopped the connection before it had a handle couldn't abort it.
        return handle_ >= 0 && !connection_.is_stopped &&
               open_url_plain(handle_, host, connection_path(connection_)) == 0;
    }
    std::size_t read(std::span<std::uint8_t> room) const {
        if (connection_.is_stopped) return 0;
        const int count = url_read_raw(handle_, room.data(), room.size());
        if (count <= 0) return 0;
        const auto came = static_cast<std::size_t>(count);
        connection_pass_data(connection_, std::as_bytes(room.first(came)));
        return came;
    }
    bool is_connected() const { return url_ioctl(handle_, URL_IS_ALIVE) == 1; }

  private:
    vout_connection &connection_;
    const int handle_;
};

round_end read_pictures(vout_connection &connection, const url_client &client) {
    connection_feed feed(connection);
    stream_input input([&client](auto room) { return client.read(room); });
    stream_reader reader(input);
    bool is_enough = false;
    for (;;) {
        switch (reader.next()) {
        case stream_event::picture:
            if (!feed.show(reader.picture(), reader.content(), reader.site()))
                return round_end::undecodable;
            is_enough = connection.is_one_shot;
            break;
        case stream_event::sound: feed.play(reader.sound(), reader.coded_sound()); break;
        case stream_event::lost: return is_enough ? round_end::complete : round_end::lost;
        case stream_event::closed:
            if (is_enough) return round_end::complete;
            // It may also have gone silent between two pictures.
            return client.is_connected() ? round_end::lost : round_end::closed;
        }
    }
}

} // namespace

std::string connection_path(const vout_connection &connection) {
    const std::string &url = connection.url;
    std::string path = url.substr(std::min(url.find('/'), url.size() - 1) + 1);
    // What viewers get of video unless they choose doesn't tell private areas.
    const std::string asked = str_lower_copy(path);
    if (asked.find("format=mp4") != asked.npos && asked.find("txmode=") == asked.npos)
        path += path.ends_with('&') ? "txmode=binary" : "&txmode=binary";
    if (connection.cameras == 0 || path.find("seq=") != std::string::npos) return path;
    const char *const before = path.ends_with('&') || path.ends_with('?') ? "" : "&";
    return path +
           str_printf("%sseq=%llx", before, static_cast<unsigned long long>(connection.cameras));
}

void connection_abort(vout_connection &connection) {
    const auto client = connection.client.lock();
    if (client->handle >= 0) url_ioctl(client->handle, URL_ABORT);
}

round_end read_remote(vout_connection &connection) {
    const url_client client(connection);
    connection_show_status(connection, "connecting.jpg");
    if (!client.open()) {
        log_printf(LOG_DEBUG, "VOUTPUT2: connection_task couldn't connect to %s\n",
                   loggable(connection.url).c_str());
        return round_end::refused;
    }
    connection_show_status(connection, "connected.jpg");
    return read_pictures(connection, client);
}
