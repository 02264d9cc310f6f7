// What a receiver's lines mean for pictures, variables and the clock.
#include "vehicle/gps/internal.h"

#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "vehicle/routes/routes.h"
#include "web/server/target.h"

#include <algorithm>
#include <cmath>

namespace gps {

namespace {

std::string degrees_text(std::optional<float> value) {
    return value ? str_printf("%05.1f degrees", static_cast<double>(*value)) : "";
}

std::string speed_text(std::optional<float> value) {
    return value ? str_printf("%05.1f", static_cast<double>(*value)) : "";
}

// "011:31:00.00E" of "dddmm.mmmm".
std::string angle_text(float value, char heading, int width) {
    constexpr long per_minute = 6000; // hundredths of a second
    const long all = std::lround(gps_nmea_to_minutes(value, 'N') * per_minute);
    const long within = all % per_minute;
    return str_printf("%0*ld:%02ld:%02ld.%02ld%c", width, all / per_minute / 60,
                      all / per_minute % 60, within / 100, within % 100, heading);
}

std::string moment_text(const gps_rmc &fix) {
    return fix.time_ms ? time_text(*fix.time_ms / 1000, "%d/%m/%y %H:%M:%S") : "";
}

// Two digits tell the year: those from 80 on, when GPS began, may be of the last century and set no
// clock. Nor do those before this unit was made: older receivers are 1024 weeks late once their
// count of weeks has begun anew.
std::optional<std::int64_t> sure_time(const gps_rmc &fix) {
    constexpr std::int64_t year_2020 = 1'577'836'800'000;
    constexpr std::int64_t year_2080 = 3'471'292'800'000;
    const bool is_sure = fix.time_ms && *fix.time_ms >= year_2020 && *fix.time_ms < year_2080;
    return is_sure ? fix.time_ms : std::nullopt;
}

class receiver {
  public:
    void take(std::string_view line);
    void look_for_silence();

  private:
    struct sentence {
        std::string_view name;
        std::uint32_t log_bit;
        int read_time;
        bool (receiver::*take)(std::string_view line);
    };
    static const sentence sentences[];

    static const sentence *find(std::string_view line);
    void take_noise(std::string_view line);

    bool take_rmc(std::string_view line);
    bool take_vtg(std::string_view line);
    bool take_gga(std::string_view line);
    bool take_rmt(std::string_view line);
    bool take_gsa(std::string_view line) { return nmea_check_gsa(line); }
    bool take_gsv(std::string_view line) { return nmea_check_gsv(line); }

    void lose_fix(const gps_rmc &said);
    void show_fix();

    std::optional<gps_rmc> fix_; // while there is one
    std::int64_t fix_since_ = 0;
    std::optional<gps_vtg> course_;
    std::int64_t course_since_ = 0;

    bool has_heard_ = false; // of positions, until they stay away
    std::int64_t heard_at_ = 0;
    int bad_lines_ = 0;
};

const receiver::sentence receiver::sentences[] = {
    {"RMC", 1, 0, &receiver::take_rmc}, {"GSA", 4, 2, &receiver::take_gsa},
    {"GGA", 2, 1, &receiver::take_gga}, {"PGRMT", 8, 3, &receiver::take_rmt},
    {"VTG", 8, 3, &receiver::take_vtg}, {"GSV", 16, 4, &receiver::take_gsv},
};

// Receivers of several satellite systems begin with "$GN".
const receiver::sentence *receiver::find(std::string_view line) {
    const std::string_view name = line.substr(1, std::min(line.find(','), line.size()) - 1);
    const bool is_position = name.starts_with("GP") || name.starts_with("GN");
    const auto found = std::ranges::find_if(sentences, [&](const sentence &each) {
        return name == each.name || (is_position && name.substr(2) == each.name);
    });
    return found == std::end(sentences) ? nullptr : found;
}

void receiver::take(std::string_view line) {
    const bool tells_all = settings.idebug != 0;
    if (!line.starts_with('$')) {
        take_noise(line);
        return;
    }
    bad_lines_ = 0;
    const sentence *const kind = find(line);
    if (kind == nullptr) {
        if (tells_all)
            log_printf(LOG_DEBUG, "GPS_DRV: GPS input string not recognised (%s)\n",
                       loggable(line).c_str());
        return;
    }
    if (!(this->*kind->take)(line)) {
        count_error();
        if (tells_all)
            log_printf(LOG_DEBUG, "GPS_DRV: Failed to parse complete %s line: %s\n",
                       std::string(kind->name).c_str(), loggable(line).c_str());
        return;
    }
    note_read_time(kind->read_time);
    if ((settings.string_logging & kind->log_bit) != 0) gps_log_line(line);
}

// While there is a position it may be that of another line.
void receiver::take_noise(std::string_view line) {
    constexpr int patience = 3;
    if (settings.idebug != 0)
        log_printf(LOG_DEBUG, "GPS_DRV: GPS input bad data (%s)\n", loggable(line).c_str());
    if (bad_lines_ <= patience) ++bad_lines_;
    if (bad_lines_ > patience && !fix_) gps_set_nav_warning(NAV_BAD_INPUT);
}

bool receiver::take_rmc(std::string_view line) {
    const std::optional<gps_rmc> said = nmea_read_rmc(line);
    if (!said) return false;
    has_heard_ = true;
    heard_at_ = kernel::now_ms();
    const bool is_valid = said->status == 'A';
    if (said->has_position && (is_valid || accepts_simulation())) {
        fix_ = said;
        fix_since_ = heard_at_;
        show_fix();
        store_fix(*said);
        hear_time(is_valid ? sure_time(*said) : std::nullopt);
        tell(JULIAN, sure_time(*said).value_or(0) / 1000);
    } else {
        lose_fix(*said);
    }
    gps_set_nav_warning(is_valid ? NAV_OK : said->status == 'V' ? NAV_NO_FIX : NAV_UNHANDLED);
    return true;
}

void receiver::lose_fix(const gps_rmc &said) {
    fix_.reset();
    course_.reset();
    show_nothing();
    hear_time(std::nullopt);
    gps_reset_position_texts();
    if (!said.has_position) return;
    tell(LATITUDE, "0", angle_text(said.latitude, said.latitude_heading, 2));
    tell(LONGITUDE, "0", angle_text(said.longitude, said.longitude_heading, 3));
    tell(SPEED, "-1", speed_text(said.speed));
    tell(COURSE, "0", degrees_text(said.course));
}

// The sentences of one moment come one after the other: a course that is older than they are
// belongs to another place.
void receiver::show_fix() {
    constexpr std::int64_t same_moment_ms = 2000;
    if (course_ && fix_since_ - course_since_ >= same_moment_ms) course_.reset();
    const gps_vtg course = course_.value_or(gps_vtg());

    gps_position now;
    now.latitude = gps_nmea_to_degrees(fix_->latitude, fix_->latitude_heading);
    now.longitude = gps_nmea_to_degrees(fix_->longitude, fix_->longitude_heading);
    now.speed = static_cast<double>(fix_->speed.value_or(0));
    now.course = static_cast<double>(fix_->course.value_or(0));
    now.time = static_cast<std::uint32_t>(sure_time(*fix_).value_or(0) / 1000);
    now.latitude_text = angle_text(fix_->latitude, fix_->latitude_heading, 2);
    now.longitude_text = angle_text(fix_->longitude, fix_->longitude_heading, 3);
    now.zone = gps_find_zone(settings.route, {now.latitude, now.longitude},
                             {static_cast<double>(settings.radius.load()),
                              static_cast<double>(settings.offtrack.load())});

    const std::string time = moment_text(*fix_);
    const std::string speed = speed_text(fix_->speed);
    const std::string heading = degrees_text(fix_->course);
    const std::string kph = speed_text(course.km_per_hour);
    const std::string magnetic = degrees_text(course.magnetic_track);
    std::string lines;
    const std::pair<const char *, const std::string &> texts[] = {{"GPSTime: ", time},
                                                                  {"Lat: ", now.latitude_text},
                                                                  {"Long: ", now.longitude_text},
                                                                  {"Speed: ", speed},
                                                                  {"Km/h: ", kph},
                                                                  {"Course: ", heading},
                                                                  {"Magnetic: ", magnetic},
                                                                  {"Zone: ", now.zone}};
    for (const auto &[name, value] : texts)
        if (!value.empty()) lines.append(name).append(value).append("\n");

    tell(TIME, time);
    tell(LATITUDE, now.latitude_text, "0");
    tell(LONGITUDE, now.longitude_text, "0");
    tell(LATITUDE_RAW, str_printf("%f", static_cast<double>(fix_->latitude)));
    tell(LONGITUDE_RAW, str_printf("%f", static_cast<double>(fix_->longitude)));
    tell(SPEED, speed, "0");
    tell(SPEED_KPH, kph, kph);
    tell(COURSE, heading, "0");
    tell(MAG_COURSE, magnetic, magnetic);
    tell(ZONE, now.zone);
    show(std::move(now), std::move(lines), fix_since_);
}

// Speed and course belong to a position.
bool receiver::take_vtg(std::string_view line) {
    const std::optional<gps_vtg> said = nmea_read_vtg(line);
    if (!said) return false;
    if (!fix_) return true;
    course_ = said;
    course_since_ = kernel::now_ms();
    if (said->knots) fix_->speed = said->knots;
    if (said->true_track) fix_->course = said->true_track;
    show_fix();
    return true;
}

bool receiver::take_gga(std::string_view line) {
    const std::optional<std::uint32_t> satellites = nmea_read_gga(line);
    if (satellites) tell(SATELLITES, *satellites);
    return satellites.has_value();
}

bool receiver::take_rmt(std::string_view line) {
    const std::optional<std::string> name = nmea_read_rmt(line);
    if (name) tell(RECEIVER, *name);
    return name.has_value();
}

void receiver::look_for_silence() {
    if (!has_heard_ || kernel::now_ms() - heard_at_ < longest_fix_ms) return;
    log_printf(LOG_DEBUG, "GPS_DRV: GPS input timed out.\n");
    has_heard_ = false;
    lose_fix({});
    gps_set_nav_warning(NAV_TIMEOUT);
}

// Taken before the variables' lock.
os_guarded<receiver> &the_receiver() {
    static os_guarded<receiver> only("gps_data");
    return only;
}

} // namespace

void take_line(std::string_view line) {
    the_receiver().lock()->take(line);
}

void look_for_silence() {
    the_receiver().lock()->look_for_silence();
}

} // namespace gps
