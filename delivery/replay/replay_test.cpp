#include "delivery/replay/replay.h"

#include "board/systemstate/systemstate.h"
#include "delivery/ciphers/ciphers.h"
#include "delivery/replay/push.h"
#include "fs/testing/cut_disk.h"
#include "runtime/bytes/bytes.h"
#include "store/testing/recording.h"
#include "sysvars/core/core.h"
#include "tests/support/in_task.h"
#include "tests/support/tcp_pair.h"
#include "web/http/internal.h"
#include "web/users/users.h"

#include <atomic>
#include <chrono>
#include <map>
#include <thread>

#include <gtest/gtest.h>

namespace {

using namespace testing_store;

using arguments = std::map<std::string, std::string>;

// A request that goes on until the viewer closes or it has ended.
class viewer {
  public:
    explicit viewer(const arguments &given, const char *user = http_no_user) {
        const cgi_entry *const entry = cgi_find("replay_pic.cgi");
        http_request request;
        request.socket = ends_.server;
        request.realm = "Web";
        request.user = user;
        request.peer = {127, 0, 0, 1};
        request.arguments = entry->arguments;
        for (const cgi_argument &each : entry->arguments) {
            const auto found = given.find(each.name);
            request.values.emplace_back(found != given.end() ? found->second : each.value);
        }
        in_task([this, entry, request] {
            entry->function(request);
            has_ended_ = true;
        });
    }
    ~viewer() {
        ends_.close_client();
        EXPECT_TRUE(ends_within(10'000));
    }
    viewer(const viewer &) = delete;
    viewer &operator=(const viewer &) = delete;

    bool has_ended() const { return has_ended_; }
    // Who waits for a socket wakes when Linux has woken him, whatever the kernel's clock says.
    bool ends_within(int milliseconds) {
        constexpr int step = 10;
        for (; milliseconds > 0 && !has_ended_; milliseconds -= step) {
            kernel::advance(step);
            if (!has_ended_) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return has_ended_;
    }
    std::string answer() const { return ends_.heard(); }

    // The numbers of the pictures that came since the last call.
    std::vector<int> pictures() {
        std::string stream = answer();
        if (!std::exchange(has_header_, true)) stream.erase(0, stream.find("\r\n\r\n") + 4);
        std::vector<int> found;
        for (std::size_t at = 0; at + stream_block_header_size < stream.size();) {
            const std::size_t length = bytes::load_be32(&stream[at + 2]);
            const int type = stream[at];
            at += stream_block_header_size;
            if (type != BLOCK_INFO) {
                pic_struct header = pic_header_load(std::span<const std::uint8_t, pic_header_size>(
                    reinterpret_cast<const std::uint8_t *>(&stream[at]), pic_header_size));
                pic_header_ntoh(&header);
                found.push_back(header.request_tag);
            }
            at += length;
        }
        return found;
    }

  private:
    tcp_pair ends_;
    std::atomic<bool> has_ended_{false};
    bool has_header_ = false;
};

class Replay : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_TRUE(start_new_store());
        wc_ = fs_open_write(true, REC_DOMAIN_PRIMARY);
        static bool is_ready = false;
        if (!std::exchange(is_ready, true)) {
            img_heap_create(20);
            set_system_up_state(SYSTEM_UP);
            rep_serv_init();
        }
    }
    void TearDown() override {
        fs_close_write(wc_);
        fs_umount("/HDD0");
    }

    void write(int number, std::uint32_t second, int camera, pic_format format = PIC_MODE_JPEG_411,
               std::string_view alarm = "") {
        record picture = make_picture(static_cast<std::uint32_t>(number), start + second, camera,
                                      number == 6 ? 100'000 : 500);
        pic_struct header = pic_header_load(std::span(picture).first<pic_header_size>());
        header.vid_format = format;
        alarm.copy(header.alarm_text, sizeof header.alarm_text);
        pic_header_store(std::span(picture).first<pic_header_size>(), header);
        EXPECT_EQ(fs_write_pic(wc_, picture), FS_WRITTEN);
    }
    // Cameras 1 and 2 in turn, a picture a second, in several partitions.
    void fill(int pictures, int in_partition) {
        for (int i = 0; i < pictures; ++i) {
            if (i > 0 && i % in_partition == 0) {
                EXPECT_EQ(fs_move_to_next_write_partition(wc_), 0);
            }
            write(i, static_cast<std::uint32_t>(i), i % 2 + 1);
        }
        EXPECT_EQ(fs_flush_write(wc_), 0);
    }

    // What a request gives that ends by itself and isn't paced.
    static std::vector<int> ask(arguments given) {
        given.insert({{"format", "jpeg"}, {"txmode", "binary"}, {"id", "7"}});
        viewer one(given);
        EXPECT_TRUE(one.has_ended());
        return one.pictures();
    }

    testing_fat::cut_disk disk_{8 << 20};
    fs_write_control *wc_ = nullptr;
};

std::string at(std::uint32_t second) {
    return std::to_string(start + second);
}

TEST_F(Replay, EndsWhenTheViewerMayNotSeeItAnyMore) {
    fill(24, 10);
    const auto set_cameras = [](const char *cameras) {
        const accounts held;
        user_realm_find(held, "Web", true)->users = {{"ann", "hash", "", "", cameras}};
    };
    set_cameras("1-3");
    viewer ann({{"id", "9"}, {"seq", "3"}, {"control", "play"}, {"time", at(0)}}, "ann");
    kernel::advance(5000);
    EXPECT_FALSE(ann.has_ended());
    set_cameras("1");
    kernel::advance(3000);
    EXPECT_TRUE(ann.has_ended());
}

TEST_F(Replay, GoesOnWhereTheRequestBeforeStopped) {
    fill(24, 10);
    struct step {
        const char *what;
        arguments given;
        std::vector<int> expected;
    };
    const step steps[]{
        {"both, from a time",
         {{"seq", "3"}, {"control", "ffwd"}, {"time", at(5)}, {"fields", "7"}},
         {5, 6, 7, 8, 9, 10, 11}},
        {"pause", {{"seq", "3"}, {"control", "stop"}}, {11}},
        {"go on", {{"seq", "3"}, {"control", "ffwd"}, {"fields", "3"}}, {12, 13, 14}},
        {"back", {{"seq", "3"}, {"control", "rwnd"}, {"fields", "6"}}, {13, 12, 11, 10, 9, 8}},
        {"a step of camera 1", {{"seq", "1"}, {"control", "ffwd"}, {"fields", "1"}}, {10}},
        {"another", {{"seq", "1"}, {"control", "ffwd"}, {"fields", "1"}}, {12}},
        {"and back", {{"seq", "1"}, {"control", "rwnd"}, {"fields", "1"}}, {10}},
        {"camera 2 has stayed", {{"seq", "2"}, {"control", "ffwd"}, {"fields", "1"}}, {9}},
        {"a jump", {{"seq", "1"}, {"control", "stop"}, {"time", at(20)}}, {20}},
        {"to the end", {{"seq", "3"}, {"control", "ffwd"}}, {21, 22, 23}},
        {"forgotten", {{"seq", "2"}, {"control", "reset"}}, {1}},
        {"a part",
         {{"seq", "2"}, {"control", "ffwd"}, {"time", at(3)}, {"duration", "6"}},
         {3, 5, 7}},
        {"a part that begins between two pictures",
         {{"seq", "2"}, {"control", "ffwd"}, {"time", at(4)}, {"duration", "4"}},
         {3, 5, 7}},
    };
    for (const step &each : steps) {
        SCOPED_TRACE(each.what);
        EXPECT_EQ(ask(each.given), each.expected);
    }
}

TEST_F(Replay, PlaysAtTheRecordedPaceUntilTheViewerAsksForSomethingElse) {
    fill(20, 20);
    const arguments common{{"seq", "3"}, {"id", "8"}, {"format", "jpeg"}, {"txmode", "binary"}};
    arguments play = common;
    play.insert({{"control", "play"}, {"time", at(2)}});
    viewer first(play);
    EXPECT_EQ(first.pictures(), numbers(2, 2));
    kernel::advance(3050);
    EXPECT_EQ(first.pictures(), numbers(3, 5));

    arguments back = common;
    back.insert({{"control", "rwnd"}, {"ffmult", "2"}});
    viewer second(back);
    kernel::advance(200);
    EXPECT_TRUE(first.has_ended());
    EXPECT_EQ(second.pictures(), numbers(4, 4));
    kernel::advance(1050);
    EXPECT_EQ(second.pictures(), (std::vector<int>{3, 2}));
}

TEST_F(Replay, DeciphersTheRecording) {
    rep_cipher_vars_init();
    const record picture = make_picture(0, start, 1, 500);
    std::string enciphered;
    set_sysvar("rec_cipher", "93");
    ASSERT_TRUE(record_encrypt(picture, &enciphered));
    set_sysvar("rec_cipher", "0");
    ASSERT_EQ(fs_write_pic(wc_, record(enciphered.begin(), enciphered.end())), FS_WRITTEN);
    ASSERT_EQ(fs_flush_write(wc_), 0);
    const viewer one({{"id", "7"}, {"seq", "1"}, {"format", "jpeg"}, {"txmode", "binary"}});
    EXPECT_TRUE(one.answer().ends_with(testing_fat::pattern(500, 0)));
}

TEST_F(Replay, AnswersWhoHasStoppedReading) {
    constexpr int large = 6;
    for (std::uint32_t second = 0; second < 40; ++second) write(large, second, 1);
    ASSERT_EQ(fs_flush_write(wc_), 0);
    const arguments common{{"seq", "1"}, {"id", "8"}, {"time", at(0)}};
    arguments everything = common;
    everything["control"] = "ffwd";
    const viewer stalled(everything);
    kernel::advance(500);
    EXPECT_FALSE(stalled.has_ended());
    viewer pause(common);
    EXPECT_TRUE(pause.ends_within(1500));
}

TEST_F(Replay, GoesOnBehindALongGap) {
    write(0, 0, 1);
    for (int i = 1; i < 5; ++i) {
        write(i, static_cast<std::uint32_t>(i), 2);
        ASSERT_EQ(fs_move_to_next_write_partition(wc_), 0);
    }
    write(6, 6, 1);
    ASSERT_EQ(fs_flush_write(wc_), 0);
    set_clock(start + 1000); // long after the end of what is asked for
    EXPECT_EQ(ask({{"seq", "1"}, {"control", "ffwd"}, {"time", at(0)}, {"duration", "100"}}),
              (std::vector<int>{0, 6}));
}

// Cameras 3 and 4 have the second record domain. Later the first one's disk is gone, and all have
// it, with a pause.
TEST_F(Replay, FindsCamerasInTheDomainThatRecordsThem) {
    fill(24, 12);
    testing_fat::cut_disk other(128 << 20, "DC1");
    ASSERT_EQ(fs_format("DC1", "FAT", ""), 0);
    ASSERT_EQ(fs_mount("DC1", "/HDD1", "FAT"), 0);
    ASSERT_TRUE(fs_add_realm("/hdd1/video", REC_DOMAIN_SECONDARY));
    fs_write_control *const first = std::exchange(wc_, fs_open_write(true, REC_DOMAIN_SECONDARY));
    for (int i = 10; i < 24; ++i) write(100 + i, static_cast<std::uint32_t>(i), i % 2 + 3);
    fs_close_write(first);
    for (int i = 30; i < 50; ++i) {
        if (i % 10 == 0) {
            ASSERT_EQ(fs_move_to_next_write_partition(wc_), 0);
        }
        if (i < 36 || i >= 40) write(i, static_cast<std::uint32_t>(i), i % 4 + 1);
    }
    ASSERT_EQ(fs_flush_write(wc_), 0);
    set_clock(start + 60);
    struct minute {
        const char *cameras;
        std::uint32_t time;
        std::vector<int> expected;
    };
    const minute minutes[]{{"3", 20, {20, 21}}, {"C", 20, {120, 121}}, {"3", 37, {40, 41}},
                           {"3", 40, {40, 41}}, {"1", 40, {40, 44}},   {"C", 40, {42, 43}}};
    for (const auto &[cameras, time, expected] : minutes)
        EXPECT_EQ(ask({{"seq", cameras}, {"control", "ffwd"}, {"time", at(time)}, {"fields", "2"}}),
                  expected)
            << cameras;
    fs_close_write(std::exchange(wc_, nullptr));
    fs_update_realm("/hdd1/video", true);
    fs_umount("/HDD1");
}

// A decoder needs a key picture before it can go on.
TEST_F(Replay, BeginsVideoWithAKeyPicture) {
    for (int i = 0; i < 12; ++i)
        write(i, static_cast<std::uint32_t>(i), 1, i % 5 == 0 ? PIC_MODE_H264_I : PIC_MODE_H264_P);
    ASSERT_EQ(fs_flush_write(wc_), 0);
    const arguments all{{"seq", "1"}, {"control", "ffwd"}, {"pframes", "on"}, {"fields", "2"}};
    arguments from = all;
    from["time"] = at(7);
    EXPECT_EQ(ask(from), numbers(5, 8));
    EXPECT_EQ(ask(all), numbers(5, 10));
    EXPECT_EQ(ask({{"seq", "1"}, {"control", "stop"}}), numbers(10, 10));
    EXPECT_EQ(ask({{"seq", "1"}, {"control", "rwnd"}}), (std::vector<int>{5, 0}));
    for (int i = 0; i < 5; ++i) // slowly; and long after the last one of camera 1
        write(20 + i, 300U + 30 * static_cast<unsigned>(i), 2,
              i == 0 ? PIC_MODE_H264_I : PIC_MODE_H264_P);
    ASSERT_EQ(fs_flush_write(wc_), 0);
    from["seq"] = "3";
    from["time"] = at(390);
    EXPECT_EQ(ask(from), numbers(20, 24));
}

TEST_F(Replay, RefusesWhatItCannotGive) {
    fill(4, 4);
    const std::pair<arguments, const char *> refused[]{
        {{{"seq", "1"}}, "404"}, // without a number
        {{{"id", "5"}}, "404"},
        {{{"id", "5"}, {"seq", "100"}, {"control", "ffwd"}}, "404"},
        {{{"id", "5"}, {"seq", "1"}, {"crypto", "nonsense"}}, "404"},
        {{{"id", "5"}, {"seq", "1"}, {"control", "play"}, {"audio", "on"}}, "503"},
        {{{"id", "5"}, {"seq", "1"}, {"data_src", "cd"}}, "503"},
        {{{"id", "5"}, {"seq", "1"}, {"format", "forensics"}}, "503"},
        {{{"id", "5"}, {"seq", "1"}, {"slaveip", "10.0.0.1"}}, "503"},
        {{{"id", "5"}, {"seq", "1"}, {"dbproxy", "1"}}, "503"},
    };
    const arguments plain{{"seq", "1"}, {"control", "stop"}};
    for (const char *none : {"off", "0", ""}) { // there is nothing to refuse
        arguments given = plain;
        given["crypto"] = none;
        EXPECT_EQ(ask(given), ask(plain)) << none;
    }
    for (const auto &[given, status] : refused) {
        viewer one(given);
        EXPECT_TRUE(one.has_ended());
        EXPECT_EQ(one.answer().substr(9, 3), status);
    }
}

TEST_F(Replay, BeginsWithTheTextOfAnAlarm) {
    for (int i = 0; i < 9; ++i)
        write(i, static_cast<std::uint32_t>(i), 1, i % 4 == 0 ? PIC_MODE_H264_I : PIC_MODE_H264_P,
              i == 6 ? "Back door" : "");
    write(9, 9, 2, PIC_MODE_JPEG_411, "hall");
    write(10, 10, 3, PIC_MODE_JPEG_411, "hall");
    ASSERT_EQ(fs_flush_write(wc_), 0);
    const arguments search{{"seq", "1"}, {"control", "play"}, {"fields", "1"}, {"time", at(1)}};
    arguments door = search;
    door["text"] = "door";
    EXPECT_EQ(ask(door), numbers(4, 6));
    door["text"] = "hall"; // where another camera looks
    door["seq"] = "5";
    EXPECT_EQ(ask(door), (std::vector<int>{8, 10})); // camera 1 has its key picture first
    door["text"] = "window";
    door["txmode"] = "mime";
    EXPECT_EQ(viewer(door).answer().substr(9, 3), "404");
}

TEST_F(Replay, UnderstandsTimes) {
    safe_config.utc_offset = 7200;
    struct moment {
        const char *time, *local;
        std::uint32_t expected;
    };
    constexpr moment moments[]{{"1359712800", "0", 1359712800},
                               {"10:00:00:01:02:2013", "0", 1359712800},
                               {"12:00:00:01:02:2013", "1", 1359712800},
                               {"0", "12:00:00:01:02:2013", 1359712800},
                               {"10:00", "0", 0},
                               {"-5", "0", 0},
                               {"0", "1", 0}};
    for (const moment &each : moments) {
        http_request request;
        request.arguments = replay_arguments();
        for (const cgi_argument &one : request.arguments)
            request.values.emplace_back(one.name == std::string_view("time")    ? each.time
                                        : one.name == std::string_view("local") ? each.local
                                                                                : one.value);
        EXPECT_EQ(replay_parse(request).time, each.expected) << each.time << ' ' << each.local;
    }
    safe_config.utc_offset = 0;
}

TEST_F(Replay, FindsTheLastHourOfSummerTime) {
    constexpr std::uint32_t hour = 3600;
    for (const std::uint32_t second : {0U, hour}) {
        record picture = make_picture(0, start + second, 1, 500);
        pic_struct header = pic_header_load(std::span(picture).first<pic_header_size>());
        header.utc_offset = second < hour ? 60 : 0; // minutes
        pic_header_store(std::span(picture).first<pic_header_size>(), header);
        ASSERT_EQ(fs_write_pic(wc_, picture), FS_WRITTEN);
    }
    ASSERT_EQ(fs_flush_write(wc_), 0);
    set_clock(start + hour + 600);
    http_request request;
    request.arguments = replay_arguments();
    for (const cgi_argument &one : request.arguments)
        request.values.emplace_back(one.name == std::string_view("local")
                                        ? std::to_string(start + hour - 600 + hour)
                                        : one.value);
    EXPECT_EQ(replay_parse(request).time, start + hour - 600);
}

TEST(ReplayPacer, WaitsAsTheSpeedSays) {
    struct each {
        int speed;
        std::int64_t now, recorded, delay;
    };
    constexpr each cases[]{{1, 300, 1000, 700},   {4, 100, 1000, 150}, {-2, 100, -1000, 400},
                           {0, 100, 1000, 0},     {1, 900, 500, 0},    {1, 0, 10'000, 2000},
                           {-1, 0, -10'000, 2000}};
    for (const each &one : cases) {
        replay_pacer pacer(one.speed);
        EXPECT_EQ(pacer.delay(0, 0), 0);
        EXPECT_EQ(pacer.delay(one.now, one.recorded), one.delay) << one.speed;
    }
    for (const int speed : {1, -1}) { // also where the clock was set
        replay_pacer pacer(speed);
        for (const int seconds : {0, -3600, -3599})
            EXPECT_EQ(pacer.delay(0, 1000 * speed * seconds), seconds == -3599 ? 1000 : 0);
    }
}

TEST(ReplaySessions, KeepTheLatestViewersInMind) {
    const replay_place place{.realm = 1, .file = 2, .img = 3};
    const int last = 1000 + static_cast<int>(most_replay_viewers);
    const replay_session running(1000);
    for (int id = 1001; id <= last; ++id) {
        replay_session one(id);
        ASSERT_TRUE(one);
        one.save(place, 1, false);
    }
    EXPECT_TRUE(running.place(1).realm == -1 && !running.is_superseded());
    EXPECT_FALSE(rep_get_position(1001));
    EXPECT_TRUE(rep_get_position(1002));
    EXPECT_TRUE(rep_get_position(last));
    const replay_session other(last, "somebody else"); // steers only his own
    EXPECT_FALSE(other.place(1));
}

} // namespace
