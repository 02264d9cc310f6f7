#include "cmd/datacapture/fields.h"
#include "cmd/datacapture/handlers.h"
#include "cmd/datacapture/reader.h"

#include "fs/posix/descriptor.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "store/record/record.h"
#include "sysvars/core/core.h"
#include "web/server/target.h"

#include <array>
#include <cstring>

namespace {

using namespace std::string_view_literals;

// Anybody may read the log. Equipment has logins of its own, in whatever form: nothing behind such
// a word is shown.
std::string loggable_packet(const std::string &packet) {
    std::string text = loggable(packet);
    for (const char *word : {"login", "pass", "pwd", "secret", "pin="})
        if (const char *const at = stristr(text, word))
            text.replace(static_cast<std::size_t>(at - text.data()) + std::strlen(word),
                         std::string::npos, " ********");
    return text;
}

std::string_view first_word(std::string_view text) {
    text = str_trim_left(text);
    return text.substr(0, text.find_first_of(white_space));
}

// What a picture can show of a packet.
std::string picture_text(std::string_view packet) {
    constexpr std::size_t longest = 32;
    std::string text(packet.substr(0, std::min(longest, packet.find('\0'))));
    for (char &each : text)
        if (static_cast<unsigned char>(each) < ' ') each = ' ';
    return std::string(str_trim(text));
}

// The bytes that end a packet. Equipment ends its texts with a line feed or a zero byte.
std::string ends_of(const daemon_entry &entry) {
    if (entry.input_format != "text" || entry.delim > 255) return {};
    if (entry.delim < 0) return {'\n', '\0'};
    return {static_cast<char>(entry.delim)};
}

class path_service {
  public:
    explicit path_service(const daemon_entry &entry)
        : entry_(entry), is_text_(entry.input_format == "text"), ends_(ends_of(entry)),
          size_(static_cast<std::size_t>(entry.total_field_size)) {}

    void run(packet_reader &reader) {
        std::string packet;
        while (reader.read(packet, ends_) == packet_reader::outcome::whole) {
            if (is_filling(packet)) continue;
            take(packet);
            if (!entry_.persistent) return;
        }
    }

  private:
    // Senders put zero bytes behind a line feed, or fill up with them, even in front of one.
    bool is_filling(const std::string &packet) {
        if (!is_text_ || entry_.delim >= 0) return false;
        const bool is_behind_zero = ends_with_zero_;
        ends_with_zero_ = packet.back() == '\0';
        const bool is_blank = packet.find_first_not_of("\r\n\0"sv) == std::string::npos;
        return is_blank && (ends_with_zero_ || is_behind_zero);
    }

    void take(std::string &packet) {
        output_.clear();
        if (entry_.channel >= 0) output_ += {0, 0, 0, static_cast<char>(entry_.channel)};
        if (is_text_)
            take_text(packet);
        else
            take_binary(packet);
        if (!entry_.path2.empty()) write(entry_.path2, packet, copy_fails_);
    }

    void take_text(std::string &packet) {
        if (ends_.find(packet.back()) != std::string::npos) packet.back() = '\n';
        const std::string &filter = entry_.filter_text;
        if (filter.empty()) {
            deliver(packet, size_);
            return;
        }
        const std::size_t found = packet.find(filter);
        if (found == std::string::npos) {
            log_printf(LOG_DEBUG, "DAEMON: Skipping rawpkt = %s\n",
                       loggable_packet(packet).c_str());
            return;
        }
        log_printf(LOG_DEBUG, "DAEMON: Match on rawpkt = %s\n", loggable_packet(packet).c_str());
        if (entry_.timestamp) {
            std::array<char, 4> time{};
            bytes::store_le32(time.data(), timer_wall_seconds());
            output_.append(time.data(), time.size());
        }
        deliver(first_word(std::string_view(packet).substr(found + filter.size())),
                size_ - filter.size());
    }

    void take_binary(const std::string &packet) {
        if (!entry_.little_endian) {
            deliver(packet, size_);
            return;
        }
        std::string reversed = packet;
        reverse_numbers(reversed, entry_.fields);
        deliver(reversed, size_);
    }

    // Behind the prefix, filled up with zeros to `length`.
    void deliver(std::string_view data, std::size_t length) {
        const std::size_t prefix = output_.size();
        output_ += data;
        output_.resize(prefix + length);
        const bool is_raw = entry_.output_format == "binary" || entry_.output_format == "text";
        write(entry_.path1,
              is_raw ? output_
                     : fields_as_text(std::string_view(output_).substr(prefix), entry_.fields),
              output_fails_);
        if (entry_.picevent) record_picture(picture_text(data));
    }

    // Nobody may read a pipe for days: the log hears of it once.
    static void write(const std::string &path, std::string_view data, bool &fails) {
        fails = !capture_write(path, data, fails);
    }

    void record_picture(const std::string &text) const {
        log_printf(LOG_DEBUG, "DAEMON:async_record on channel %d at time %s, ALARMSTR=<%s>\n",
                   entry_.channel, time_text(local_time_now(sys_utc_offset()), "%c").c_str(),
                   loggable(text).c_str());
        async_record(entry_.channel, "REC", text);
    }

    const daemon_entry &entry_;
    const bool is_text_;
    const std::string ends_;
    const std::size_t size_;      // of a packet
    bool ends_with_zero_ = false; // the last one
    std::string output_;
    bool output_fails_ = false;
    bool copy_fails_ = false;
};

} // namespace

void path_server(int socket, const daemon_entry &entry) {
    log_printf(LOG_DEBUG, "DAEMON: Starting path_server, total field size = %d\n",
               entry.total_field_size);
    packet_reader reader(socket, static_cast<std::size_t>(entry.total_field_size));
    path_service(entry).run(reader);
    log_printf(LOG_DEBUG, "DAEMON: Closing path_server\n");
}
