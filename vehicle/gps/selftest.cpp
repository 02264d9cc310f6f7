// What the console's AUTOTEST asks: whether this build reads sentences as it should.
#include "vehicle/gps/internal.h"

#include "cmd/autotest/autotest.h"

#include <cmath>

namespace gps {

namespace {

void read_position() {
    const auto fix =
        nmea_read_rmc("$GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4,230394,003.1,W*6A");
    if (!fix) return autotest_fail("the sentence is refused");
    const double latitude = gps_nmea_to_degrees(fix->latitude, fix->latitude_heading);
    if (std::abs(latitude - 48.1173) > 0.0001) autotest_fail("the latitude is wrong");
}

void refuse_damage() {
    if (nmea_read_rmc("$GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4,230394,003.1,W*6B"))
        autotest_fail("a wrong checksum counts");
}

} // namespace

void register_self_test() {
    const auto nothing = [] { return 0; };
    autotest_unit *const unit = autotest_add_unit("gps_drv", nothing, nothing);
    autotest_add_function(unit, "position", read_position);
    autotest_add_function(unit, "checksum", refuse_damage);
}

} // namespace gps
