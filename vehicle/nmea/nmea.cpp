#include "vehicle/nmea/nmea.h"

#include "runtime/bytes/bytes.h"
#include "runtime/text/text.h"

#include <bit>
#include <charconv>
#include <chrono>
#include <cmath>

namespace {

constexpr float any_angle = 360;
constexpr float fastest = 9999; // in any unit; it has to fit into its text

// Takes one field after the other. What is no number, or none that can be, spoils all of them.
class field_reader {
  public:
    // `least` fields behind the name.
    field_reader(std::string_view line, std::string_view name, std::size_t least)
        : fields_(nmea_fields(line)),
          is_good_(fields_.size() > least && fields_.front().ends_with(name)) {}

    bool is_good() const { return is_good_; }

    std::string_view text() { return next_ < fields_.size() ? fields_[next_++] : ""; }
    char letter() {
        const std::string_view field = text();
        return field.empty() ? '\0' : field.front();
    }
    std::optional<float> number(float lowest, float highest) {
        const std::string_view field = str_trim(text());
        if (field.empty()) return std::nullopt;
        float value = 0;
        const char *const end = field.data() + field.size();
        const auto read = std::from_chars(field.data(), end, value, std::chars_format::fixed);
        // Not a number is in no range.
        if (read.ec != std::errc() || read.ptr != end || !(value >= lowest && value <= highest)) {
            is_good_ = false;
            return std::nullopt;
        }
        return value;
    }
    // "ddmm.mmmm" and its letter; none when one of both is missing.
    std::optional<float> angle(int most_degrees, std::string_view letters, char &heading) {
        const auto value = number(0, static_cast<float>(most_degrees) * 100);
        if (value && std::fmod(*value, 100.0F) >= 60) is_good_ = false;
        heading = letter();
        const bool has_heading = heading != '\0' && heading != ' ';
        if (has_heading && letters.find(heading) == std::string_view::npos) is_good_ = false;
        return has_heading ? value : std::nullopt;
    }

  private:
    std::vector<std::string_view> fields_;
    bool is_good_;
    std::size_t next_ = 1;
};

// Two digits of a number that has all of its digits.
int pair_at(std::string_view digits, std::size_t place) {
    return (digits[place] - '0') * 10 + digits[place + 1] - '0';
}

std::optional<std::int64_t> read_time(std::string_view time, std::string_view date) {
    time = str_trim(time);
    date = str_trim(date);
    if (time.size() < 6 || date.size() != 6 || !str_is_digits(time.substr(0, 6)) ||
        !str_is_digits(date))
        return std::nullopt;
    const std::chrono::year_month_day day(
        std::chrono::year(2000 + pair_at(date, 4)),
        std::chrono::month(static_cast<unsigned>(pair_at(date, 2))),
        std::chrono::day(static_cast<unsigned>(pair_at(date, 0))));
    const int hours = pair_at(time, 0), minutes = pair_at(time, 2), seconds = pair_at(time, 4);
    constexpr int leap_second = 60;
    if (!day.ok() || hours > 23 || minutes > 59 || seconds > leap_second) return std::nullopt;
    double fraction = 0;
    const std::string_view rest = time.substr(6);
    if (rest.starts_with('.') && str_is_digits(rest.substr(1)))
        std::from_chars(rest.data(), rest.data() + rest.size(), fraction);
    const std::int64_t days = std::chrono::sys_days(day).time_since_epoch().count();
    return (((days * 24 + hours) * 60 + minutes) * 60 + seconds) * 1000 +
           static_cast<std::int64_t>(fraction * 1000);
}

} // namespace

std::vector<std::string_view> nmea_fields(std::string_view line) {
    const std::size_t star = line.find('*');
    if (star == std::string_view::npos || star < 2 || line.front() != '$') return {};
    const std::string_view body = line.substr(1, star - 1);
    const std::string_view told = str_trim(line.substr(star + 1));
    unsigned expected = 0;
    if (told.empty() || told.size() > 2 || !str_is_hex(told)) return {};
    std::from_chars(told.data(), told.data() + told.size(), expected, 16);
    unsigned sum = 0;
    for (const char each : body) sum ^= static_cast<unsigned char>(each);
    if (sum != expected) return {};

    std::vector<std::string_view> fields;
    for (std::size_t begin = 0; begin <= body.size();) {
        const std::size_t end = std::min(body.find(',', begin), body.size());
        fields.push_back(body.substr(begin, end - begin));
        begin = end + 1;
    }
    return fields;
}

std::optional<gps_rmc> nmea_read_rmc(std::string_view line) {
    constexpr std::size_t fields = 11;
    constexpr float last_time = 235961;
    constexpr float last_date = 999999;
    field_reader read(line, "RMC", fields);
    if (!read.is_good()) return std::nullopt;
    gps_rmc record;
    record.utc_time = read.number(0, last_time).value_or(0);
    record.status = read.letter();
    const auto latitude = read.angle(90, "NSns", record.latitude_heading);
    const auto longitude = read.angle(180, "EWew", record.longitude_heading);
    record.has_position = latitude && longitude;
    record.latitude = latitude.value_or(0);
    record.longitude = longitude.value_or(0);
    record.speed = read.number(0, fastest);
    record.course = read.number(0, any_angle);
    record.utc_date = static_cast<std::int32_t>(read.number(0, last_date).value_or(0));
    record.magnetic_variation = read.number(-any_angle, any_angle).value_or(0);
    record.mv_heading = read.letter();
    const auto all = nmea_fields(line);
    record.time_ms = read_time(all[1], all[9]);
    if (!read.is_good() || (record.status == 'A' && !record.has_position)) return std::nullopt;
    return record;
}

std::optional<gps_vtg> nmea_read_vtg(std::string_view line) {
    field_reader read(line, "VTG", 8);
    gps_vtg record;
    for (const auto &[value, most] :
         {std::pair(&record.true_track, any_angle), std::pair(&record.magnetic_track, any_angle),
          std::pair(&record.knots, fastest), std::pair(&record.km_per_hour, fastest)}) {
        *value = read.number(0, most);
        read.letter(); // its unit
    }
    return read.is_good() ? std::optional(record) : std::nullopt;
}

std::optional<std::uint32_t> nmea_read_gga(std::string_view line) {
    constexpr float most_satellites = 999;
    constexpr int before = 6; // time, position, kind of fix
    field_reader read(line, "GGA", 14);
    for (int n = 0; n < before; ++n) read.text();
    const auto satellites = static_cast<std::uint32_t>(read.number(0, most_satellites).value_or(0));
    return read.is_good() ? std::optional(satellites) : std::nullopt;
}

std::optional<std::string> nmea_read_rmt(std::string_view line) {
    constexpr std::size_t longest = 79;
    field_reader read(line, "PGRMT", 8);
    if (!read.is_good()) return std::nullopt;
    std::string name(read.text().substr(0, longest));
    for (char &each : name)
        if (each < ' ' || each > '~') each = ' ';
    return name;
}

bool nmea_check_gsa(std::string_view line) {
    return field_reader(line, "GSA", 17).is_good();
}

bool nmea_check_gsv(std::string_view line) {
    return field_reader(line, "GSV", 3).is_good();
}

std::array<std::uint8_t, gps_rmc_size> gps_rmc_store(const gps_rmc &record) {
    const auto letter = [](char each) { return std::uint32_t{static_cast<unsigned char>(each)}; };
    const auto number = [](float each) { return std::bit_cast<std::uint32_t>(each); };
    const std::array fields = {number(record.utc_time),
                               letter(record.status),
                               number(record.latitude),
                               letter(record.latitude_heading),
                               number(record.longitude),
                               letter(record.longitude_heading),
                               number(record.speed.value_or(0)),
                               number(record.course.value_or(0)),
                               static_cast<std::uint32_t>(record.utc_date),
                               number(record.magnetic_variation),
                               letter(record.mv_heading)};
    std::array<std::uint8_t, gps_rmc_size> stored{};
    static_assert(gps_rmc_size == 4 * std::tuple_size_v<decltype(fields)>);
    for (std::size_t n = 0; n < fields.size(); ++n) bytes::store_le32(&stored[4 * n], fields[n]);
    return stored;
}

double gps_nmea_to_minutes(float value, char heading) {
    const double minutes = std::floor(value / 100) * 60.0 + std::fmod(value, 100.0F);
    const bool is_positive = std::string_view("NnEe").find(heading) != std::string_view::npos;
    return is_positive ? minutes : -minutes;
}

double gps_nmea_to_degrees(float value, char heading) {
    return gps_nmea_to_minutes(value, heading) / 60;
}
