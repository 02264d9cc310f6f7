#include "telemetry/keys/keys.h"

#include "telemetry/protocols/protocols.h"

#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using key = tlm_key;
using requests = std::vector<tlm_key_request>;

requests read(std::string_view keys) {
    tlm_key_reader reader;
    requests found;
    for (const char each : keys)
        if (const auto request = reader.take(each)) found.push_back(*request);
    return found;
}

TEST(Keys, AreReadAsTheyAreWritten) {
    const struct {
        tlm_key_request request;
        const char *keys;
    } cases[] = {
        {{key::motion, TLM_PAN_LEFT}, "4"},
        {{key::motion, TLM_STOP_ALL}, "#"},
        {{key::tilt_speed, 15}, "Z"},
        {{key::pan_speed, 0}, "k"},
        {{key::camera, 1}, "*201"},
        {{key::camera, 100}, "*8010100"},
        {{key::goto_preset, 99}, "*999"},
        {{key::goto_preset, 100}, "*882100"},
        {{key::aux, 3, 5}, "*435"},
        {{key::zone, 1, 7}, "*814107"},
        {{key::tour, 12}, "*854012"},
        {{key::absolute_pan_tilt, 10, 999}, "*802010999"},
        {{key::relative_pan_tilt, 5, 99}, "*820599"},
        {{key::zoom_out_by, 7}, "*831007"},
        {{key::preset_function, 12, 1}, "*879121"},
    };
    for (const auto &each : cases) {
        EXPECT_EQ(tlm_write_keys(each.request), each.keys);
        EXPECT_EQ(read(each.keys), requests{each.request}) << each.keys;
    }
}

// A digit too many would turn the camera.
TEST(Keys, HaveNoSurplusDigits) {
    for (const tlm_key_request &each : {tlm_key_request{key::goto_preset, 1000},
                                        {key::goto_preset, -1},
                                        {key::clear_preset, 1000},
                                        {key::camera, 10000},
                                        {key::aux, 10, 5},
                                        {key::relative_pan_tilt, 100, 1},
                                        {key::pan_speed, 16},
                                        {key::motion, TLM_PAN}})
        EXPECT_EQ(tlm_write_keys(each), "") << each.first;
    EXPECT_EQ(read("*3446*8666664"),
              (requests{{key::motion, TLM_PAN_RIGHT}, {key::motion, TLM_PAN_LEFT}}))
        << "unknown commands keep their digits";
    EXPECT_EQ(read("*20~*2014"), (requests{{key::camera, 1}, {key::motion, TLM_PAN_LEFT}}));
}

} // namespace
