// "ZONE_GEN": zones that are raised by lines in the pipe "/tool/spipe/zone_gen", from scripts and
// services:
//
//     STX: 0000002A,1
//     Zone-Handler: Analytics
//     Active: 1
//     Primary-Camera: 3
//     ETX: 0000002A,1
#include "alarms/zones/internal.h"

#include "fs/posix/posix.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>

namespace zones {

namespace {

// Takes the digits at the beginning and ignores the rest: "7.wav" gives 7. Text that doesn't begin
// with a number, even one with a plus before it, gives 0, and so does a number too big for an int,
// as from_chars then leaves the value alone.
int number(std::string_view text) {
    int value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

// Copies, since the text is a view into the buffer of read_messages(), which the next line
// overwrites.
std::string cut(std::string_view text, std::size_t size = 31) {
    return std::string(utf8_cut(text, size));
}

// The member is a template argument, so each use is a function of its own that fits key::take. A
// member of type std::string picks this one, an int the next.
template <std::string activation::*text, std::size_t size = 31>
void take(activation &zone, std::string_view value) {
    zone.*text = cut(value, size);
}

template <int activation::*word> void take(activation &zone, std::string_view value) {
    zone.*word = number(value);
}

template <std::size_t relay> void take_relay(activation &zone, std::string_view value) {
    zone.relays[relay].number = number(value);
}
template <std::size_t relay> void take_relay_name(activation &zone, std::string_view value) {
    zone.relays[relay].device = cut(value);
}

template <std::size_t place> void take_preset(activation &zone, std::string_view value) {
    preset_move &move = zone.presets[place];
    // sscanf needs text that ends in a zero, which a view needn't have, hence the copy. It stops
    // at the first part that isn't a number: "3,5" sets camera and preset and leaves the delay as
    // it was.
    std::sscanf(std::string(value).c_str(), "%d,%d,%d", &move.camera, &move.preset, &move.delay);
}

// A file among the messages; or a number, as equipment writes it: "message7.wav", "7". Whoever
// plays it finds out: the zone doesn't wait for the drive.
void take_sound(activation &zone, std::string_view value) {
    // Both members come from the same text: "message7.wav" gives that file and 7. A value that
    // is_file_name() refuses leaves just the number.
    zone.sound_file = is_file_name(value) ? value : "";
    const std::size_t digit = value.find_first_of("0123456789");
    zone.sound = digit == value.npos ? 0 : number(value.substr(digit));
}

// One kind of line: take_value() finds it by its exact name, capitals included, and adds the
// mode's bits whatever the value is, even 0.
struct key {
    std::string_view name;
    std::uint32_t mode; // that it adds
    void (*take)(activation &zone, std::string_view value);
};
constexpr std::size_t long_text = 255;
// Two keys may fill the same member, as Activating-Detector and Response-Area do with the title:
// the later line wins.
constexpr key keys[] = {
    {"Duration", 0,
     [](activation &zone, std::string_view value) {
         // Clamped before the cast, which would turn -5 into more than four billion seconds.
         zone.duration = static_cast<std::uint32_t>(std::clamp(number(value), 0, 86400));
     }},
    {"Primary-Camera", 0, take<&activation::camera>},
    {"Activating-Detector", 0, take<&activation::title>},
    {"Audio-Wavfile", ZONE_SOUND, take_sound},
    {"Audio-WavChannel", ZONE_SOUND, take<&activation::sound_channel>},
    {"Audio-Volume", ZONE_SOUND, take<&activation::sound_volume>},
    {"Database-Title", ZONE_EVENT, take<&activation::event_title>},
    {"Database-Camera", ZONE_EVENT, take<&activation::event_camera>},
    {"Email-Address", ZONE_MAIL, take<&activation::mail_address, long_text>},
    {"Email-Subject", ZONE_MAIL, take<&activation::mail_subject, long_text>},
    {"Email-BodyText", ZONE_MAIL, take<&activation::mail_body, long_text>},
    {"Email-Image", ZONE_MAIL | ZONE_PICTURE_REPORT, take<&activation::mail_picture, long_text>},
    {"FTP-Address", 0, take<&activation::upload_host, long_text>},
    {"FTP-Username", 0, take<&activation::upload_user>},
    {"FTP-Password", 0, take<&activation::upload_password>},
    {"FTP-DestFolder", 0, take<&activation::upload_folder, long_text>},
    {"FTP-Image", 0, take<&activation::upload_file, long_text>},
    {"Response-IP", ZONE_REPORT, take<&activation::response_ip, long_text>},
    {"Response-Area", ZONE_REPORT, take<&activation::title>},
    {"Response-Level", ZONE_REPORT, take<&activation::level>},
    {"Response-Channel", ZONE_REPORT, take<&activation::camera>},
    {"Response-Images", ZONE_REPORT,
     [](activation &zone, std::string_view value) {
         // Several of these lines add up.
         zone.cameras |= list_string_to_mask64(value);
     }},
    {"Relay", ZONE_RELAYS, take_relay<0>},
    {"Relay-Name", ZONE_RELAYS, take_relay_name<0>},
    {"Secondary-Relay", ZONE_RELAYS, take_relay<1>},
    {"Secondary-Relay-Name", ZONE_RELAYS, take_relay_name<1>},
    {"PTZ-Cam1", ZONE_PTZ, take_preset<0>},
    {"PTZ-Cam2", ZONE_PTZ, take_preset<1>},
    {"PTZ-Cam3", ZONE_PTZ, take_preset<2>},
    {"PTZ-Cam4", ZONE_PTZ, take_preset<3>},
    {"Script", 0, take<&activation::script>},
};

// Puts messages together line by line. STX opens one, Zone-Handler creates its zone, further lines
// fill it, and ETX raises or ends it. Values before Zone-Handler are dropped, and a second
// Zone-Handler starts with a new zone.
class message_reader {
  public:
    void take_line(std::string_view line) {
        line = str_trim(line);
        if (line.empty() || line.front() == '#') return;
        const std::size_t colon = line.find(':');
        // The first colon divides, so "Email-Subject: Gate: open" keeps "Gate: open". Without a
        // colon the count is npos and the whole line is the name.
        const std::string_view name = line.substr(0, colon);
        const std::string_view value =
            colon == line.npos ? std::string_view() : str_trim(line.substr(colon + 1));
        // Comes before the test for an open message, as STX also has to restart one that never got
        // its ETX.
        if (name == "STX") return begin(value);
        if (!is_open_) return;
        if (name == "ETX") return end(value);
        if (name == "Zone-Handler")
            zone_ = make_handler_zone(value);
        else if (name == "Active")
            is_active_ = number(value) != 0;
        else if (zone_ != nullptr)
            take_value(name, value, line);
    }

  private:
    static std::pair<std::uint32_t, int> mark_of(std::string_view value) {
        std::uint32_t id = 0;
        int sequence = 0;
        // The ID is hexadecimal, the sequence decimal: "0000002A,1" gives 42 and 1. What can't be
        // read stays 0.
        std::sscanf(std::string(value).c_str(), "%x,%d", &id, &sequence);
        return {id, sequence};
    }

    void begin(std::string_view value) {
        const auto [id, sequence] = mark_of(value);
        if (is_open_)
            log_printf(
                LOG_DEBUG,
                "ZONE_GEN: --WARNING-- STX found in message %08X, resetting data for message "
                "%08X,%d\n",
                id_, id, sequence);
        log_printf(LOG_DEBUG, "ZONE_GEN: found new message, ID %08X,%d\n", id, sequence);
        id_ = id;
        sequence_ = sequence;
        is_open_ = true;
        // Nothing of the last message may remain. Without a line "Active" this one counts as an
        // end.
        is_active_ = false;
        zone_ = nullptr;
    }

    void take_value(std::string_view name, std::string_view value, std::string_view line) {
        const auto found = std::ranges::find(keys, name, &key::name);
        if (found != std::end(keys)) {
            found->take(*zone_, value);
            zone_->mode |= found->mode;
        }
        // Reports pass on what the centre may understand.
        constexpr std::size_t most_text = 1024;
        const bool is_for_centre = found == std::end(keys) || name.starts_with("Response-");
        // Lines are added while the text stays below 1024 bytes with its line ends. One that
        // doesn't fit is left out whole, and a shorter one after it may still fit.
        if (is_for_centre && zone_->text.size() + line.size() + 2 < most_text)
            zone_->text.append(line).append("\r\n");
    }

    void end(std::string_view value) {
        const auto [id, sequence] = mark_of(value);
        is_open_ = false;
        if (id != id_ && sequence != sequence_) {
            log_printf(LOG_DEBUG,
                       "ZONE_GEN: ETX %08X,%d doesn't match STX %08X,%d, discarding message\n", id,
                       sequence, id_, sequence_);
            return;
        }
        if (zone_ == nullptr) return;
        zone_->message_id = id_;
        // An inactive message ends the zone of its ID. The call is qualified because this method
        // hides the function of that name.
        if (!is_active_)
            zones::end(zone_->zone, id_);
        else if (!raise(zone_))
            log_printf(LOG_ERROR, "ZONE_GEN: failed to create zone data structure\n");
    }

    bool is_open_ = false;
    bool is_active_ = false;
    std::uint32_t id_ = 0;
    int sequence_ = 0;
    activation_ptr zone_;
};

void read_messages(std::intptr_t, void *) {
    std::FILE *const pipe = posix::fopen("/tool/spipe/zone_gen", "r");
    if (pipe == nullptr) {
        log_printf(LOG_ERROR, "ZONE_GEN: can't open its pipe\n");
        return;
    }
    message_reader reader;
    // fgets takes up to 511 bytes at a time. Of a line of 600 the first 511 are read as a line and
    // the other 89 are skipped, or they might pass for a key.
    std::array<char, 512> line{};
    bool is_rest = false; // of a line that was too long: it isn't one of its own
    while (std::fgets(line.data(), line.size(), pipe) != nullptr) {
        if (!is_rest) reader.take_line(line.data());
        is_rest = std::strchr(line.data(), '\n') == nullptr;
    }
    std::fclose(pipe);
}

} // namespace

void start_messages() {
    create_task("ZONE_GEN", read_messages, 0, nullptr, 0x4000, 10);
}

} // namespace zones
