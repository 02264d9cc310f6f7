#include "net/url/url.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/text/text.h"
#include "runtime/turn/turn.h"
#include "sysvars/core/core.h"
#include "vout/monitors/internal.h"
#include "vout/monitors/source_text.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <memory>
#include <utility>
#include <vector>

namespace {

constexpr int servers = 50;
constexpr int systems = 20;
constexpr int servers_of_system = 10;
constexpr int longest_text = 1024;
constexpr int longest_login = 384;
constexpr const char *no_address = "0.0.0.0";
constexpr auto texts = static_cast<int>(SV_STRING) | SV_INDEXED;
constexpr auto words = static_cast<int>(SV_UNSIGNED) | SV_INDEXED;

// Texts as the registry wants them: an array of pointers to them.
class text_array {
  public:
    text_array(int count, int size, std::string_view initial = "")
        : characters_(std::make_unique<char[]>(static_cast<std::size_t>(count) *
                                               static_cast<std::size_t>(size))) {
        for (int i = 0; i < count; ++i) {
            rows_.push_back(characters_.get() + i * size);
            strncpy_term({rows_.back(), static_cast<std::size_t>(size)}, initial);
        }
    }
    // With the variables locked.
    char *operator[](int index) const { return rows_.at(static_cast<std::size_t>(index)); }
    char **rows() { return rows_.data(); }

  private:
    std::unique_ptr<char[]> characters_;
    std::vector<char *> rows_;
};

struct monitor_settings {
    explicit monitor_settings(int monitors)
        : connections(monitors * most_vout_segments, longest_text),
          connection_logins(monitors * most_vout_segments, longest_login),
          commands(monitors, longest_text, "zr_display_pic.cgi?"),
          audio_out_ip(monitors * 2, longest_text, no_address) {}

    text_array connections;
    text_array connection_logins; // "HOST;USER;PASSWORD"
    text_array commands;
    text_array audio_out_ip;
    text_array server_ip_str{servers, 128};
    text_array server_hi_str{servers, 40};
    text_array server_lo_str{servers, 40};
    text_array server_usr{servers, 40};
    text_array server_pwd{servers, 40};
    text_array server_str{servers, 40};
    text_array system_str{systems, 40};
    std::array<sv_word, most_monitors> layouts{};
    sv_word ncodecs{0};
    sv_word nsegments{most_vout_segments};
    sv_word decoder_timeout{1000};
    sv_word record_mask{0};
    sv_word enable_mask{0xFFFF};
    char mbpages_ip_str[20] = "";
    std::array<sv_word, servers> server_cams{};
    std::array<sv_word, systems * servers_of_system> system_servers{};
    std::array<sv_word, 168> camera_displays{};
};
std::unique_ptr<monitor_settings> set; // stays once it is there

std::atomic<int> monitor_count{0};

// ---------------------------------------------------------------- changes
//
// Callbacks run with the variables locked and only note what changed.

std::array<std::atomic<std::uint32_t>, most_monitors> changed_segments{}, changed_by_programs{};

void note_segments(int monitor, std::uint32_t segments) {
    auto &changed = turn_is_automatic() ? changed_by_programs : changed_segments;
    changed.at(static_cast<std::size_t>(monitor)) |= segments;
    vout_schedule_update();
}

// Another unit has one login for all places: an older one would shut them all out.
void use_everywhere(const std::string &host, const std::string &login) {
    for (int index = 0; index < vout_monitor_count() * most_vout_segments; ++index)
        if (char *const kept = set->connection_logins[index];
            std::string_view(kept).starts_with(host))
            strncpy_term({kept, longest_login}, login);
    sv_mark_dirty("connection_logins");
}

// A login stands in a setting that nobody sees. It goes with its host.
void connection_changed(const sv_change &change) {
    char *const connection = set->connections[change.index];
    char *const kept = set->connection_logins[change.index];
    std::string text = connection;
    const auto login = take_login(text);
    const std::string host = std::string(host_of_connection(text)) + ";";
    std::string now = std::string_view(kept).starts_with(host) ? kept : "";
    if (login) {
        now = host + login->user + ";" + login->password;
        use_everywhere(host, now);
    }
    strncpy_term({connection, longest_text}, text);
    if (now != kept) {
        strncpy_term({kept, longest_login}, now);
        sv_mark_dirty("connection_logins");
    }
    note_segments(change.index / most_vout_segments, 1U << change.index % most_vout_segments);
}

void login_changed(const sv_change &change) {
    note_segments(change.index / most_vout_segments, 1U << change.index % most_vout_segments);
}

void command_changed(const sv_change &change) {
    note_segments(change.index, ~0U);
}

// A unit is heard at one output only: the one that asked last.
void audio_ip_changed(const sv_change &change) {
    const std::string source = set->audio_out_ip[change.index];
    for (int output = 0; output < 2 * vout_monitor_count(); ++output)
        if (output != change.index && source == set->audio_out_ip[output])
            strncpy_term({set->audio_out_ip[output], longest_text}, no_address);
    vout_schedule_update();
}

void update_needed(const sv_change &) {
    vout_schedule_update();
}

// Monitors of which a viewer has all, until a layout is chosen.
std::array<std::atomic<bool>, most_monitors> shown_alone{};

void layout_chosen(const sv_change &change) {
    shown_alone.at(static_cast<std::size_t>(change.index)) = false;
    vout_schedule_update();
}

// The first server is this unit.
void keep_own_server(const sv_change &) {
    strncpy_term({set->server_str[0], 40}, "Local");
    strncpy_term({set->server_ip_str[0], 128}, "localhost");
    set->server_cams[0] = static_cast<std::uint32_t>(std::bit_width(sys_cam_mask()));
}

// ---------------------------------------------------------------- what they say

struct segment_texts {
    std::string connection;
    std::string login;
    std::string command;
    bool operator==(const segment_texts &) const = default;
};
// As last applied; "ERR_DISPLAY" owns them.
std::array<std::array<segment_texts, most_vout_segments>, most_monitors> applied;

// "HOST;USER;PASSWORD"
std::optional<source_login> read_login(std::string_view login) {
    const std::size_t host_end = login.find(';');
    const std::size_t user_end = login.find(';', std::min(host_end, login.size() - 1) + 1);
    if (user_end == login.npos) return {};
    return source_login{std::string(login.substr(0, host_end)),
                        std::string(login.substr(host_end + 1, user_end - host_end - 1)),
                        std::string(login.substr(user_end + 1))};
}

// For the HTTP client. False for any other text.
bool use_login(std::string_view text) {
    const auto login = read_login(text);
    return login && url_set_auth_profile(login->host, login->host, login->user, login->password);
}

segment_texts read_texts(int monitor, int segment) {
    const int index = monitor * most_vout_segments + segment;
    const sv_guard locked;
    return {set->connections[index], set->connection_logins[index], set->commands[monitor]};
}

void apply(int monitor, int segment) {
    const segment_texts now = read_texts(monitor, segment);
    segment_texts &before =
        applied.at(static_cast<std::size_t>(monitor)).at(static_cast<std::size_t>(segment));
    // An empty text also ends what another module has set up; one that was there already takes
    // nobody's picture away.
    if (now == before && !now.connection.empty() &&
        vout_wanted(monitor, segment).type != VOUT2_NONE)
        return;
    before = now;
    if (!now.login.empty() && !use_login(now.login)) // it may be all password
        log_printf(LOG_DEBUG, "VOUTPUT2: failed to add profile for (%d/%d)\n", monitor, segment);
    const auto source = dissect_connection(now.connection, now.command, monitor, segment);
    if (!source) {
        log_printf(LOG_DEBUG, "VOUTPUT2: failed to dissect connection string for  (%d/%d)\n",
                   monitor, segment);
        return;
    }
    setup_segment(
        monitor, segment,
        {.url = source->url, .local_camera = source->camera, .server_camera = source->camera});
}

void apply_sound() {
    static std::array<std::string, 2 * most_monitors> heard;
    if (vout_sound_calls.listen == nullptr) return;
    for (int output = 0; output < 2 * vout_monitor_count(); ++output) {
        std::string source = [output] {
            const sv_guard locked;
            return std::string(set->audio_out_ip[output]);
        }();
        if (source == no_address) source.clear();
        std::string &before = heard.at(static_cast<std::size_t>(output));
        if (std::exchange(before, source) != source) vout_sound_calls.listen.load()(output, source);
    }
}

} // namespace

vout_sound_services vout_sound_calls;

void vout_log_in(int url, std::string_view host) {
    const std::string begin = std::string(host) + ";";
    std::string found;
    {
        const sv_guard locked;
        for (int index = 0; index < vout_monitor_count() * most_vout_segments; ++index)
            if (const std::string_view kept = set->connection_logins[index];
                kept.starts_with(begin))
                found = kept;
    }
    if (const auto login = read_login(found)) url_set_login(url, login->user, login->password);
}

// Whoever comes meanwhile keeps the place where the setting names nothing.
void vout_follow_setting(int monitor, int segment) {
    const segment_texts now = read_texts(monitor, segment);
    const auto source = dissect_connection(now.connection, now.command, monitor, segment);
    if (source && !source->url.empty())
        note_segments(monitor, 1U << segment);
    else if (!vout_is_connected(monitor)) // as after a start, without a sound
        setup_segment(monitor, segment,
                      {.url = "localhost/imgtext.cgi",
                       .local_camera = 1,
                       .server_camera = 1,
                       .is_silent = true});
}

void vout_apply_settings() {
    apply_sound();
    for (int monitor = 0; monitor < vout_monitor_count(); ++monitor) {
        const auto index = static_cast<std::size_t>(monitor);
        const std::uint32_t changed = changed_segments.at(index).exchange(0);
        const std::uint32_t by_programs = changed_by_programs.at(index).exchange(0);
        for (int segment = 0; segment < most_vout_segments; ++segment) {
            const std::uint32_t bit = 1U << segment;
            const bool by_program = (by_programs & bit) != 0;
            const bool by_guard = (changed & bit) != 0;
            if (by_program && !by_guard && vout_wanted(monitor, segment).is_alarm) {
                changed_by_programs.at(index) |= bit; // a camera tour hides no alarm
                continue;
            }
            // He may go back to what stood here before the program's choice, which waited.
            if (by_program && by_guard)
                applied.at(index).at(static_cast<std::size_t>(segment)) = {};
            if (by_program || by_guard) apply(monitor, segment);
        }
    }
}

void vout_drop_programs_choice(int monitor, int segment) {
    changed_by_programs.at(static_cast<std::size_t>(monitor)) &= ~(1U << segment);
}

// ---------------------------------------------------------------- start-up

static void register_settings(monitor_settings &s, int monitors) {
    const sv_definition table[] = {
        {"connections", texts, s.connections.rows(), longest_text, monitors * most_vout_segments,
         connection_changed,
         "What each segment shows, 32 a monitor: \"localhost/imgtext.cgi?cam=3\", a camera of this "
         "unit; \"slaveip=HOST,cam=3\" or \"slaveip=HOST;USER;PASSWORD,cam=3\", whose login isn't "
         "shown again; a URL of display_pic.cgi or replay_pic.cgi, for another unit's recordings "
         "with \"id=\""},
        {"connection_logins", texts | SV_NO_ECHO, s.connection_logins.rows(), longest_login,
         monitors * most_vout_segments, login_changed,
         "The logins of \"connections\", which come from there"},
        {"commands", texts, s.commands.rows(), longest_text, monitors, command_changed,
         "What \"slaveip=\" connections of a monitor ask the other unit for; with \"xml=1&\" also "
         "for its cameras' lenses, so that the pictures of a fish-eye are straightened"},
        {"audio_out_ip", texts | SV_NO_STORE, s.audio_out_ip.rows(), longest_text, monitors * 2,
         audio_ip_changed,
         "Units to talk with: each hears this one's microphone, and is heard here"},
        {"layouts", words, s.layouts.data(), 4, monitors, layout_chosen,
         "The layout of each monitor, from 0: see \"vo_layout_name\""},
        {"server_ip_str", texts, s.server_ip_str.rows(), 128, servers, keep_own_server,
         "Addresses of the known units; the first is this one"},
        {"server_hi_str", texts, s.server_hi_str.rows(), 40, servers, nullptr,
         "Their parameters for large pictures"},
        {"server_lo_str", texts, s.server_lo_str.rows(), 40, servers, nullptr,
         "Their parameters for small pictures"},
        {"server_usr", texts, s.server_usr.rows(), 40, servers, nullptr, "Their users"},
        {"server_pwd", texts | SV_NO_ECHO, s.server_pwd.rows(), 40, servers, nullptr,
         "Their passwords"},
        {"server_str", texts, s.server_str.rows(), 40, servers, keep_own_server, "Their names"},
        {"server_cams", words, s.server_cams.data(), 4, servers, keep_own_server,
         "How many cameras they have"},
        {"system_str", texts, s.system_str.rows(), 40, systems, nullptr, "Names of systems"},
        {"system_servers", words, s.system_servers.data(), 4, systems * servers_of_system, nullptr,
         "The units of each system, ten a system"},
        {"camera_displays", words, s.camera_displays.data(), 4, 168, nullptr,
         "Where viewers show each camera"},
        {"mbpages_ip_str", SV_STRING, s.mbpages_ip_str, sizeof s.mbpages_ip_str, 1, nullptr,
         "The unit that has the pages of the peripheral bus"},
        {"ncodecs", SV_UNSIGNED | SV_READ_ONLY, &s.ncodecs, 4, 1, nullptr, "Monitors"},
        {"nsegments", SV_UNSIGNED | SV_READ_ONLY, &s.nsegments, 4, 1, nullptr,
         "Segments of a monitor"},
        {"decoder_timeout", SV_UNSIGNED, &s.decoder_timeout, 4, 1, nullptr,
         "Milliseconds; kept for viewers"},
        {"vout_record_mask", SV_UNSIGNED, &s.record_mask, 4, 1, nullptr,
         "Monitors whose pictures from other units are recorded: bit 0 is the first"},
        {"vout_enable_mask", SV_UNSIGNED | SV_NO_STORE, &s.enable_mask, 4, 1, update_needed,
         "Monitors that are connected to their sources"},
    };
    sv_register(SV_VIDOUT, table);
}

void init_voutput(int monitors) {
    if (monitors <= 0 || set != nullptr) return;
    if (monitors > most_monitors) {
        log_printf(LOG_DEBUG, "VOUTPUT2: Too many monitors (%d/%d)\n", monitors, most_monitors);
        monitors = most_monitors;
    }
    set = std::make_unique<monitor_settings>(monitors);
    set->ncodecs = static_cast<std::uint32_t>(monitors);
    keep_own_server({});
    register_settings(*set, monitors);
    monitor_count = monitors;
}

int vout_monitor_count() {
    return monitor_count;
}

int voutput2_set_layout(int monitor, int layout) {
    log_printf(LOG_DEBUG, "VOUTPUT2: voutput2_set_layout, monitor %d, layout %d\n", monitor,
               layout);
    if (monitor < 0 || monitor >= vout_monitor_count() || layout < 0) return -1;
    const auto index = static_cast<std::size_t>(monitor);
    if (set->layouts.at(index).exchange(static_cast<std::uint32_t>(layout)) ==
        static_cast<std::uint32_t>(layout))
        return 0;
    sv_mark_changed("layouts");
    vout_schedule_update();
    return 0;
}

int vout_show_alone(int monitor) {
    if (monitor < 0 || monitor >= vout_monitor_count()) return -1;
    shown_alone.at(static_cast<std::size_t>(monitor)) = true;
    vout_schedule_update();
    return 0;
}

int vout_layout(int monitor) {
    if (monitor < 0 || monitor >= vout_monitor_count()) return 0;
    const auto index = static_cast<std::size_t>(monitor);
    if (shown_alone.at(index) && vout_wanted(monitor, 0).is_transient) return 0;
    const auto chosen = static_cast<int>(set->layouts.at(index));
    return voutconfig_get_layout_segments(monitor, chosen) > 0 ? chosen : 0;
}

static bool has_bit(const sv_word &mask, int monitor) {
    return mask32_test_bit(mask, static_cast<unsigned>(monitor));
}

bool vout_is_enabled(int monitor) {
    return set != nullptr && has_bit(set->enable_mask, monitor);
}

bool vout_is_recorded(int monitor) {
    return set != nullptr && has_bit(set->record_mask, monitor);
}
