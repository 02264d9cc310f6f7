#include "vout/connections/rounds.h"

#include "delivery/formats/formats.h"
#include "net/url/url.h"
#include "runtime/encodings/encodings.h"
#include "runtime/text/text.h"
#include "sysvars/core/core.h"
#include "tests/support/in_task.h"
#include "tests/support/web_peer.h"
#include "vout/connections/feed.h"
#include "vout/connections/testing/monitors.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <mutex>

namespace {

using namespace std::string_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

const std::string is_there = "HTTP/1.0 200 Document follows\r\n";
const std::string blocks = is_there + "Content-type: video/zrkbinary\r\n\r\n";

std::string block(int type, int camera, std::string_view content) {
    return stream_block_header(static_cast<stream_block_type>(type), camera - 1, content.size())
        .append(content);
}
// In small blocks, without a header of their own.
std::string key(int camera) {
    return block(6, camera, "\0\0\0\1\0\2\0\0\0\1\x65\x88\x84"s);
}
std::string other(int camera) {
    return block(6, camera, "\0\0\0\1\0\2\0\0\0\1\x41\x9A\x02"s);
}

// Connections to a source that the test plays, beside those of the settings.
class Rounds : public Monitors {
  protected:
    static std::shared_ptr<vout_connection> connection_to(const std::string &host) {
        auto made = std::make_shared<vout_connection>();
        made->type = VOUT2_REMOTE_LIVE;
        made->url = host + "/display_pic.cgi?";
        made->cameras = 0b101;
        made->routes = {{0, 0, 1}, {0, 1, 3}};
        return made;
    }
    // While it talks to its source. The next round may begin at once.
    static void let_finish(vout_connection &connection) {
        for (kernel::settle(); connection.client.lock()->handle >= 0; kernel::settle()) {
            const kernel::outside_kernel waiting;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }
};

TEST_F(Rounds, ShowWhatTheSourceSendsOfTheCameras) {
    const struct {
        const char *what;
        std::string answer;
        round_end end;
        std::vector<std::string> shown;
    } table[] = {
        {"two cameras, and one that nobody asked for",
         blocks + key(1) + key(2) + key(3) + other(1) + other(3) + key(250),
         round_end::closed,
         {"picture 0: camera 1", "picture 1: camera 3", "picture 0: camera 1",
          "picture 1: camera 3"}},
        {"video begins with a key picture",
         blocks + other(1) + other(3) + key(3) + other(1),
         round_end::closed,
         {"picture 1: camera 3"}},
        {"a picture is cut off",
         blocks + key(1) + key(1).substr(0, 15),
         round_end::lost,
         {"picture 0: camera 1"}},
        {"no such page", "HTTP/1.0 404 Not Found\r\n\r\n", round_end::refused, {}},
        {"no answer at all", "", round_end::refused, {}},
        {"nothing", blocks, round_end::closed, {}},
    };
    for (const auto &[what, answer, end, shown] : table) {
        std::string asked;
        const web_peer source([&](const std::string &head) {
            asked = head;
            return answer;
        });
        const auto connection = connection_to(source.host);
        EXPECT_EQ(read_remote(*connection), end) << what;
        connection_wait_decoded(*connection);
        EXPECT_EQ(changes(0), shown) << what;
        EXPECT_EQ(asked.substr(0, asked.find(" HTTP")), "GET /display_pic.cgi?seq=5");
    }
}

// The same unit may also be a network camera here, which has another login.
TEST_F(Rounds, LogInAsTheMonitorsSettingsSay) {
    const web_peer source([](const std::string &head) {
        const bool is_guard = head.find("Basic " + web_base64_encode("guard:secret")) != head.npos;
        return is_guard ? blocks + key(1)
                        : "HTTP/1.0 401 No\r\nWWW-Authenticate: Basic realm=\"Web\"\r\n\r\n";
    });
    connect(0, "slaveip=" + source.host + ";guard;secret,cam=1");
    url_set_auth_profile("ipcam", source.host, "camera", "secret");
    EXPECT_EQ(read_remote(*connection_to(source.host)), round_end::closed);
}

TEST_F(Rounds, EachCameraHasItsOwnLens) {
    const std::string bent =
        "<infoList><info><cameraList><camera><id range=\"1~4\">3</id>"
        "<pixelAspectRatio>12:11</pixelAspectRatio><lens>"
        "<lensType opt=\"Normal,FishEye\">FishEye</lensType><lensPitch>-30</lensPitch>"
        "<lensProjectedDiameterToSensorHeightRatio>1.25</"
        "lensProjectedDiameterToSensorHeightRatio><lensCentre>320x240</lensCentre></lens>"
        "</camera></cameraList></info></infoList>\0"s;
    const web_peer source([&](const std::string &) {
        return blocks + key(1) + block(BLOCK_XML, 1, bent) + key(1) + key(3) + key(1);
    });
    const auto connection = connection_to(source.host);
    connection->routes = {{0, 0, 0}}; // where they take turns
    EXPECT_EQ(read_remote(*connection), round_end::closed);
    connection_wait_decoded(*connection);
    EXPECT_THAT(changes(0),
                ElementsAre("picture 0: camera 1", "picture 0: camera 1",
                            "picture 0: camera 3, lens 1", "picture 0: camera 1, lens 0"));
    EXPECT_EQ(connection_lens(*connection, 3), (fsto_lens{1, -30, 1.25, 12, 11, 320, 240}));

    // Peers say what they like.
    for (const char *const nonsense :
         {"<cameraList", "<cameraList><camera><id>3</id><lens/></camera></cameraList>"}) {
        connection_note_lenses(*connection, nonsense);
        EXPECT_EQ(connection_lens(*connection, 3).pitch, -30);
    }
    connection_note_lenses(
        *connection,
        "<cameraList><camera><id>3</id><pixelAspectRatio>-1:0</pixelAspectRatio><lens>"
        "<lensType opt=\"a,b\">b</lensType><lensPitch>2000000000</lensPitch>"
        "<lensProjectedDiameterToSensorHeightRatio>1e300</"
        "lensProjectedDiameterToSensorHeightRatio><lensCentre>-5x99999</lensCentre></lens>"
        "</camera></cameraList>");
    EXPECT_EQ(connection_lens(*connection, 3), (fsto_lens{.type = 1, .pitch = 90}));
}

TEST_F(Rounds, SayWhereTheMonitorCantShowThePictures) {
    const auto connection = connection_to("192.0.2.1");
    connection_feed feed(*connection);
    pic_struct large{};
    large.camera = 1;
    large.vid_format = PIC_MODE_JPEG_411;
    large.width = 4000;
    large.height = 3000;
    for (int n = 0; n < 2; ++n) EXPECT_TRUE(feed.show(large, {}, ""));
    EXPECT_THAT(changes(2500), ElementsAre("file 0: camera 1", "file 1: camera 3"));
}

TEST_F(Rounds, ACameraThatIsSwitchedOffAtItsUnitDoesntLookLive) {
    const auto connection = connection_to("192.0.2.1");
    connection_feed feed(*connection);
    const auto show = [&](int camera) {
        pic_struct picture{};
        picture.camera = camera;
        picture.vid_format = PIC_MODE_JPEG_411;
        EXPECT_TRUE(feed.show(picture, {}, ""));
    };
    show(3);
    for (int n = 0; n < 450; ++n) {
        show(1);
        kernel::advance(100);
    }
    connection_wait_decoded(*connection);
    EXPECT_THAT(changes(2500), Contains("file 1: camera 3"));
}

TEST_F(Rounds, VideoThatCantBeFollowedBeginsAnew) {
    std::string answer = blocks + key(1);
    for (int i = 0; i < 200; ++i) answer += other(3);
    const web_peer source([&](const std::string &) { return answer; });
    const auto connection = connection_to(source.host);
    EXPECT_EQ(read_remote(*connection), round_end::undecodable);
    EXPECT_EQ(read_remote(*connection), round_end::closed) << "the first camera suffers from it";
}

TEST_F(Rounds, ComeAfterGrowingPauses) {
    const struct {
        std::string answer;
        std::vector<int> pauses;
    } table[] = {
        {blocks + "\1", {1, 2, 4, 8, 16, 16}},
        // The first time a new key picture may help.
        {[] {
             std::string all = blocks;
             for (int i = 0; i < 100; ++i) all += other(1);
             return all;
         }(),
         {0, 1, 2, 4, 8, 16}},
    };
    for (const auto &[answer, pauses] : table) {
        std::vector<std::int64_t> times;
        std::mutex lock;
        const web_peer source([&](const std::string &) {
            const std::lock_guard hold(lock);
            times.push_back(kernel::now_ms());
            return answer;
        });
        const auto connection = connection_to(source.host);
        bool has_ended = false;
        in_task([&] {
            connection_run(*connection);
            has_ended = true;
        });
        for (int second = 0; second < 50; ++second) {
            let_finish(*connection);
            kernel::advance(1000);
        }
        let_finish(*connection);
        connection->is_stopped = true;
        os_event_flag_set(&connection->events, connection_wake, OS_EVENT_OR);
        kernel::settle();
        EXPECT_TRUE(has_ended);
        const std::lock_guard hold(lock);
        ASSERT_GT(times.size(), pauses.size());
        for (std::size_t i = 0; i < pauses.size(); ++i)
            EXPECT_EQ((times[i + 1] - times[i]) / 1000, pauses[i]) << i;
    }
}

TEST_F(Rounds, BringASinglePictureOnceItsSourceHasIt) {
    std::atomic<int> requests{0};
    const web_peer source([&](const std::string &) { // it is still starting
        return ++requests < 3 ? "" : blocks + key(1);
    });
    connect(0, "slaveip=" + source.host + ",cam=1&fields=1");
    changes(200);
    const auto connection = vout_connections.lock()->front();
    for (int second = 0; second < 10; ++second) {
        let_finish(*connection);
        kernel::advance(1000);
    }
    EXPECT_EQ(requests, 3);
    EXPECT_TRUE(connection->is_over);
}

// A monitor that has changed its layout is black until something comes.
TEST_F(Rounds, BeginAtOnceForANewPlace) {
    std::atomic<int> requests{0};
    const web_peer source([&](const std::string &) {
        ++requests;
        return "HTTP/1.0 404 Not Found\r\n\r\n";
    });
    connect(0, "slaveip=" + source.host + ",cam=1");
    changes(200);
    const auto connection = vout_connections.lock()->front();
    for (int second = 0; second < 32; ++second) {
        let_finish(*connection);
        kernel::advance(1000);
    }
    const int before = requests;
    set_sysvar("layouts", "1");
    changes(200);
    let_finish(*connection);
    EXPECT_FALSE(connection->is_stopped);
    EXPECT_EQ(requests, before + 1);
}

TEST_F(Rounds, EndWheneverTheConnectionIsStopped) {
    const std::string answers[] = {"", is_there, blocks, blocks + key(1) + "\1"};
    for (const std::string &answer : answers) {
        const web_peer source([&](const std::string &) { return answer; }, true);
        for (int i = 0; i < 20; ++i) {
            const auto connection = connection_to(source.host);
            kernel::semaphore over;
            in_task([&] {
                connection_run(*connection);
                over.post();
            });
            connection->is_stopped = true;
            os_event_flag_set(&connection->events, connection_wake, OS_EVENT_OR);
            connection_abort(*connection);
            over.wait();
        }
    }
}

TEST_F(Rounds, EndAtOnceWhenTheMonitorShowsSomethingElse) {
    const web_peer source([&](const std::string &) { return blocks; }, true); // and then nothing
    connect(0, "slaveip=" + source.host + ",cam=1");
    changes(200);
    const auto connection = vout_connections.lock()->front();
    const auto begin = std::chrono::steady_clock::now();
    connect(0, "");
    changes(200);
    let_finish(*connection);
    EXPECT_TRUE(connection->is_over);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(8))
        << "it has waited until the source was silent for ten";
}

TEST_F(Rounds, SoundGoesToTheMonitorsOutputs) {
    static std::vector<std::string> heard;
    vout_sound_calls.play = [](int monitor, const aud_header &sound,
                               std::span<const std::uint8_t> coded, std::uint32_t) {
        heard.push_back(str_printf("%d: %u, %zu bytes", monitor, sound.type, coded.size()));
    };
    vout_sound_calls.listen = [](int output, const std::string &address) {
        heard.push_back(str_printf("%d <- %s", output, address.c_str()));
    };
    const web_peer source(
        [](const std::string &) { return blocks + block(7, 1, "\0\0\0\1\0\2\0\5adpcm"s); });
    EXPECT_EQ(read_remote(*connection_to(source.host)), round_end::closed);
    EXPECT_THAT(std::exchange(heard, {}), ElementsAre("0: 5, 5 bytes"));

    set_sysvar("audio_out_ip[0]", "192.0.2.1");
    changes();
    EXPECT_THAT(std::exchange(heard, {}), ElementsAre("0 <- 192.0.2.1"));
    set_sysvar("audio_out_ip[1]", "192.0.2.1"); // is heard there instead
    changes();
    EXPECT_THAT(std::exchange(heard, {}), ElementsAre("0 <- ", "1 <- 192.0.2.1"));
    vout_sound_calls.play = nullptr;
    vout_sound_calls.listen = nullptr;
}

TEST(Pacing, TellsWhenPicturesOfARecordingAreDue) {
    recording_pacing pacing;
    const auto due = [&](int camera, std::uint32_t seconds, std::uint32_t milliseconds) {
        return pacing.timestamp({.camera = camera, .time = seconds, .milliseconds = milliseconds});
    };
    EXPECT_EQ(due(1, 1000, 7900), 0U);
    EXPECT_EQ(due(2, 1000, 7950), 0U);
    EXPECT_EQ(due(1, 1001, 8100), 200U);
    EXPECT_EQ(due(2, 1001, 8150), 200U);
    EXPECT_EQ(due(1, 900, 0), 0U) << "the replay has gone back";
    EXPECT_EQ(due(1, 901, 0), 1000U);
}

} // namespace
