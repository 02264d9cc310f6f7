// What GPS receivers send (NMEA 0183): lines as "$GPRMC,123519,A,...*6A", each with a checksum.
//
// For every context. Numbers are read as they stand; whatever is out of its range, or no number,
// refuses the whole sentence.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// ---------------------------------------------------------------- lines

// Puts lines together, however they were cut on their way.
class nmea_lines {
  public:
    static constexpr std::size_t longest = 255;

    // Calls `take` with each line that is complete. A sentence is so with its checksum, as some
    // senders leave out the line's end.
    template <typename Take> void add(std::string_view bytes, Take take) {
        for (const char byte : bytes) {
            if ((ends_line(byte) || byte == '$') && !line_.empty()) give(take);
            if (ends_line(byte)) continue;
            line_ += byte;
            if (is_complete()) give(take);
        }
    }

  private:
    static bool ends_line(char byte) { return byte == '\r' || byte == '\n' || byte == '\0'; }
    bool is_complete() const {
        constexpr std::size_t checksum = 3; // "*6A"
        return line_.size() >= longest || (line_.front() == '$' && line_.size() > checksum &&
                                           line_[line_.size() - checksum] == '*');
    }
    template <typename Take> void give(Take &take) {
        take(std::string_view(line_));
        line_.clear();
    }

    std::string line_;
};

// ---------------------------------------------------------------- sentences

// The fields of a line whose checksum is right, the sentence's name first; empty for any other.
// They point into the line.
std::vector<std::string_view> nmea_fields(std::string_view line);

// Position and time. Where the receiver has no fix most of it may be missing.
struct gps_rmc {
    float utc_time = 0; // hhmmss.ss
    char status = 0;    // 'A': valid
    float latitude = 0; // ddmm.mmmm
    char latitude_heading = 0;
    float longitude = 0; // dddmm.mmmm
    char longitude_heading = 0;
    std::optional<float> speed;  // knots
    std::optional<float> course; // degrees
    std::int32_t utc_date = 0;   // ddmmyy
    float magnetic_variation = 0;
    char mv_heading = 0;

    bool has_position = false;
    // Of both, since 1970, with the year as one of this century. None for a time that can't be.
    std::optional<std::int64_t> time_ms;
};
std::optional<gps_rmc> nmea_read_rmc(std::string_view line);

// Course and speed.
struct gps_vtg {
    std::optional<float> true_track, magnetic_track; // degrees
    std::optional<float> knots, km_per_hour;
};
std::optional<gps_vtg> nmea_read_vtg(std::string_view line);

// The number of satellites that the position comes from.
std::optional<std::uint32_t> nmea_read_gga(std::string_view line);
// The receiver's name and version.
std::optional<std::string> nmea_read_rmt(std::string_view line);
// Whether the line is a whole sentence about satellites.
bool nmea_check_gsa(std::string_view line);
bool nmea_check_gsv(std::string_view line);

// As it stands in files: eleven fields of four bytes.
inline constexpr std::size_t gps_rmc_size = 44;
std::array<std::uint8_t, gps_rmc_size> gps_rmc_store(const gps_rmc &record);

// ---------------------------------------------------------------- positions

// Degrees of "ddmm.mmmm" and a letter, in either case. South and west are negative.
double gps_nmea_to_degrees(float value, char heading);
// Minutes of arc.
double gps_nmea_to_minutes(float value, char heading);
