#include "streams/rtspclient/rtspclient.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace {

using rtsp_client::control_url;
using rtsp_client::parse_description;

TEST(RtspClient, ReadsWhatCamerasSayOfTheirVideo) {
    const auto h264 =
        parse_description("v=0\r\ns=x\r\na=control:*\r\n"
                          "m=audio 0 RTP/AVP 0\r\na=control:sound\r\n"
                          "m=video 0 RTP/AVP 98\r\na=rtpmap:98 h264/90000\r\n"
                          "a=fmtp:98 packetization-mode=1; sprop-parameter-sets=Z0I=,aM4=;x=1\r\n"
                          "a=control:trackID=4\r\nm=video 0 RTP/AVP 99\r\na=control:y\r\n");
    EXPECT_EQ(h264.payload_type, 98);
    EXPECT_EQ(h264.control, "trackID=4");
    EXPECT_EQ(h264.begin,
              (std::vector<std::uint8_t>{0, 0, 0, 1, 0x67, 0x42, 0, 0, 0, 1, 0x68, 0xCE}));
    EXPECT_EQ(parse_description("m=video 0 RTP/AVP 26\r\n").codec, rtp_payload::jpeg);
    EXPECT_EQ(parse_description("m=video 0 RTP/AVP 31\r\n").payload_type, -1);
    EXPECT_EQ(parse_description("").payload_type, -1);

    EXPECT_EQ(control_url("rtsp://a/b", "trackID=1"), "rtsp://a/b/trackID=1");
    EXPECT_EQ(control_url("rtsp://a/b/", "*"), "rtsp://a/b/");
    EXPECT_EQ(control_url("rtsp://a/b/", "RTSP://c/d"), "RTSP://c/d");
}

// By hand, with the address of a camera.
TEST(RtspClient, DISABLED_ReceivesACamera) {
    int pictures = 0;
    const rtsp_end end =
        rtsp_receive({.url = std::getenv("CAMERA"), .by_tcp = std::getenv("BY_TCP") != nullptr},
                     {.picture = [&](rtp_payload, const rtp_picture &) { ++pictures; },
                      .goes_on = [&] { return pictures < 50; }});
    EXPECT_EQ(end, rtsp_end::stopped) << rtsp_end_text(end);
}

} // namespace
