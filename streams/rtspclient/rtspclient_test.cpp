#include "streams/rtspclient/rtspclient.h"

#include "streams/rtspclient/answers.h"
#include "tests/support/web_peer.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

namespace {

using rtsp_client::control_url;
using rtsp_client::parse_description;
using rtsp_client::parse_transport;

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

    const auto several =
        parse_description("m=video 0 RTP/AVP 96 97\r\na=rtpmap:96 MP4V-ES/90000\r\n"
                          "a=fmtp:96 config=0102\r\na=rtpmap:97 rtx/90000\r\n"
                          "a=fmtp:97 apt=96\r\n");
    EXPECT_EQ(several.payload_type, 96);
    EXPECT_EQ(several.codec, rtp_payload::mpeg4);
    EXPECT_EQ(several.begin, (std::vector<std::uint8_t>{1, 2}));

    const auto jpeg = parse_description("m=video 0 RTP/AVP 26\r\na=framesize:26 2560-1440\r\n");
    EXPECT_EQ(jpeg.width, 2560);
    EXPECT_EQ(jpeg.height, 1440);

    EXPECT_EQ(control_url("rtsp://a/b", "trackID=1"), "rtsp://a/b/trackID=1");
    EXPECT_EQ(control_url("rtsp://a/b/", "*"), "rtsp://a/b/");
    EXPECT_EQ(control_url("rtsp://a/b/", "RTSP://c/d"), "RTSP://c/d");
}

TEST(RtspClient, ReadsWhereCamerasSendFrom) {
    const auto whole =
        parse_transport("RTP/AVP;unicast;source=10.0.0.9;server_port=5000-5003;ssrc=0A1b2C3d");
    EXPECT_EQ(whole.source, 0x0A1B2C3DU);
    EXPECT_EQ(whole.control_port, 5003);
    EXPECT_EQ(whole.address, (ip_address{10, 0, 0, 9}));
    for (const char *text : {"", ";;=;", "ssrc=;source=;server_port=", "ssrc=x1;source=a.b",
                             "ssrc=123456789;server_port=-7"}) {
        const auto nothing = parse_transport(text);
        EXPECT_FALSE(nothing.source || nothing.address || nothing.control_port != 0) << text;
    }
}

TEST(RtspClient, SaysWhichWayACameraRefuses) {
    const web_peer camera([](const std::string &asked) {
        const std::size_t number = asked.find("CSeq:");
        return "RTSP/1.0 461 Unsupported Transport\r\n" +
               asked.substr(number, asked.find("\r\n", number) - number) + "\r\n\r\n";
    });
    for (const bool by_tcp : {true, false})
        EXPECT_EQ(rtsp_receive({.url = "rtsp://" + camera.host + "/live", .by_tcp = by_tcp},
                               {.picture = nullptr, .goes_on = [] { return true; }}),
                  by_tcp ? rtsp_end::refuses_tcp : rtsp_end::refuses_udp);
}

// By hand, with the address of a camera: CAMERA=rtsp://10.0.0.7/live INTO=pictures.h264
TEST(RtspClient, DISABLED_ReceivesACamera) {
    const auto text = [](const char *name) {
        const char *const value = std::getenv(name);
        return std::string(value != nullptr ? value : "");
    };
    std::ofstream into(text("INTO"), std::ios::binary);
    int pictures = 0;
    const rtsp_end end = rtsp_receive(
        {.url = text("CAMERA"),
         .user = text("CAMERA_USER"),
         .password = text("CAMERA_PASSWORD"),
         .by_tcp = !text("BY_TCP").empty()},
        {.picture =
             [&](rtp_payload, const rtp_picture &picture) {
                 ++pictures;
                 into.write(reinterpret_cast<const char *>(picture.data.data()),
                            static_cast<std::streamsize>(picture.data.size()));
             },
         .goes_on = [&] { return pictures < 250; },
         .report =
             [](const rtp_counts &counts) {
                 std::printf("%u packets, %u lost, %u out of order, %u twice, %u pictures\n",
                             counts.packets, counts.lost, counts.out_of_order, counts.duplicate,
                             counts.pictures);
             }});
    EXPECT_EQ(end, rtsp_end::stopped) << rtsp_end_text(end);
}

} // namespace
