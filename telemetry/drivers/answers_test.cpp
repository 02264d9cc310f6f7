// Drivers whose cameras answer, with a played one on COM3.
#include "telemetry/drivers/drivers.h"

#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"
#include "telemetry/download/download.h"
#include "telemetry/lines/lines.h"
#include "telemetry/manager/manager.h"
#include "tests/support/far_end.h"
#include "tests/support/home.h"
#include "tests/support/in_task.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <optional>
#include <set>
#include <string>

#include <gtest/gtest.h>

#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

namespace {

constexpr int port = 2;
constexpr int guard = 0x103;

// ---------------------------------------------------------------- a dome that takes firmware

struct played_dome {
    virtual ~played_dome() = default;
    // What it answers to these bytes.
    virtual std::string hear(const std::string &bytes) = 0;

    // A request names the file, and how much of it is meant: "name____LENGTH__SUM".
    int transfer(const std::string &data) {
        constexpr int wrong_sum = 3;
        const std::string name = data.substr(4, data.size() - 5);
        const auto mark = name.find("____");
        unsigned length = 0, sum = 0;
        if (mark != std::string::npos)
            std::sscanf(name.c_str() + mark, "____%08X__%04X", &length, &sum);
        if (name.substr(0, mark) == "") return 0;
        if (length > file.size()) return wrong_sum;
        const unsigned own =
            std::accumulate(file.begin(), file.begin() + length, 0U, [](unsigned all, char byte) {
                return all + static_cast<unsigned char>(byte);
            });
        if ((own & 0xffff) != sum) return wrong_sum;
        file.resize(length);
        return 0;
    }
    int block(const std::string &data) {
        EXPECT_EQ(data.size(), 2U + static_cast<unsigned char>(data[1]));
        file += data.substr(2);
        if (is_broken) file.back() ^= 1;
        return 0;
    }

    std::string file;
    bool is_broken = false;
};

// Frames between 02 and 03.
struct tressa_dome : played_dome {
    std::string hear(const std::string &bytes) override {
        std::string answers;
        for (const char byte : bytes) {
            if (byte == 2) {
                inner.clear();
            } else if (byte == 3) {
                answers += answer();
            } else if (!inner.empty() && inner.back() == 0x1b && !literal) {
                inner.back() = byte == 0x1b ? byte : char(byte & 0x7f);
                literal = true;
            } else {
                inner += byte;
                literal = false;
            }
        }
        return answers;
    }
    std::string answer() {
        EXPECT_EQ(std::accumulate(inner.begin(), inner.end(), 0,
                                  [](int all, char byte) { return all ^ (byte & 0xff); }),
                  0);
        const char type = inner[2];
        const std::string data = inner.substr(3, inner.size() - 4);
        if ((inner[0] & 8) != 0) return "";
        const int status = type == 0x62 ? transfer(data) : type == 0x63 ? block(data) : 0;
        std::string said{char(0x20 | (inner[0] & 7)), char(type | 0x80), char(status)};
        said += char(said[0] ^ said[1] ^ said[2]);
        std::string stuffed;
        for (const char each : said) {
            if (each == 2 || each == 3 || each == 0x1b) stuffed += '\x1b';
            stuffed += each == 2 || each == 3 ? char(each | 0x80) : each;
        }
        return "\2" + stuffed + "\3";
    }
    std::string inner;
    bool literal = false;
};

// Packets of up to 20 bytes, which are echoed, and keys between them.
struct qv_dome : played_dome {
    std::string hear(const std::string &bytes) override {
        std::string answers;
        waiting += bytes;
        while (!waiting.empty()) {
            if (waiting.size() > 1 && waiting.substr(0, 2) != "*A") {
                const std::size_t keys = waiting[0] == '*' ? 4 : 1;
                if (keys == 4) selected = waiting.substr(0, 4);
                waiting.erase(0, keys);
                continue;
            }
            if (waiting.size() < 3 || waiting.size() < 1U + waiting[2]) break;
            const std::string packet = waiting.substr(0, 1U + waiting[2]);
            waiting.erase(0, packet.size());
            answers += packet + packet[6] + '!';
            answers += take(packet);
        }
        return answers;
    }
    std::string take(const std::string &packet) {
        EXPECT_EQ(selected, "*201");
        const int control = packet[5] & 0xff;
        if ((control & 0x10) != 0) message.clear();
        for (std::size_t n = 8; n < packet.size(); ++n)
            message += packet[n] != 0x7d ? packet[n] : packet[++n] == 0x7b ? '*' : '\x7d';
        if ((control & 0x20) == 0) return "";
        const int status = (control & 0xf) == 3   ? transfer(message)
                           : (control & 0xf) == 4 ? block(message)
                                                  : 0;
        return std::string("??\3??") + char(status);
    }
    std::string waiting, message, selected;
};

// ---------------------------------------------------------------- the unit

class Answers : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static test_home home;
        log_init("/tool/nil");
        end = start_serial_ports()[port];
        ser_init();
        memfs::mount("/mdd0");
        add_telem_sysvars();
        ASSERT_EQ(tlm_system_init(), 0);
        set_sysvar("port_type[2]", "3");
    }
    static void TearDownTestSuite() { tlm_set_port_protocol(port, 0); }

    static void use(int protocol) {
        tlm_set_port_protocol(port, protocol);
        in_task([=] { tlm_change_protocol(0, guard, protocol); });
        wait(3000);
        end->take();
    }
    static std::string hear(int ms) {
        std::string heard;
        for (; ms > 0; ms -= 10) {
            kernel::advance(10);
            heard += end->take();
        }
        return heard;
    }
    static void wait(int ms, played_dome *dome = nullptr) {
        for (; ms > 0; ms -= 10) {
            kernel::advance(10);
            if (dome != nullptr) end->give(dome->hear(end->take()));
        }
    }

    static inline far_end *end = nullptr;
};

// The first command names its camera. Every question gets one key.
TEST_F(Answers, MatrixKeyboardGivesItsKeysOneAtATime) {
    use(TLM_VCL_MATRIX);
    const auto asked = [](char question) {
        end->give(std::string(1, question));
        wait(30);
        return end->take();
    };
    std::string keys;
    for (std::string key; (key = asked('\x90')) != std::string(1, '\0') && !key.empty();)
        keys += key;
    EXPECT_TRUE(keys.starts_with("1Clrun")) << keys;

    in_task([] { tlm_speed_control(0, guard, TLM_AXIS_PAN, 15); });
    in_task([] { tlm_motion_control(0, guard, TLM_PAN_LEFT); });
    in_task([] { tlm_motion_control(0, guard, TLM_PAN_RIGHT); });
    keys.clear();
    for (int n = 0; n < 5; ++n) keys += asked('\x80');
    EXPECT_EQ(keys, "L\x78lR\x78");
    EXPECT_EQ(asked('\x80'), std::string(1, '\0'));
    EXPECT_EQ(asked('\x85'), "KT1.0");

    // Half of "12Bb" is another preset, and without "1C" it is another camera's.
    const auto go_to = [](int preset) {
        in_task([preset] { tlm_preset_control(0, guard, preset, TLM_PRESET_GOTO); });
    };
    go_to(12);
    EXPECT_EQ(asked('\x80'), "1");
    go_to(13);
    wait(11'000);
    go_to(14);
    keys.clear();
    for (int n = 0; n < 9; ++n) keys += asked('\x80');
    EXPECT_EQ(keys, "2Bb1C14Bb");
}

TEST_F(Answers, LateAnswersAndNoiseAreNoVariables) {
    use(TLM_QV_RS485);
    static std::array<char, 20> value{};
    static int result = 1;
    const auto read = [] {
        in_task(
            [] { result = tlm_read_dome_variable(0, guard, "pan", value.data(), value.size()); });
        wait(30);
        return end->take();
    };
    const std::string question = read();
    const char sequence = question[1] & 7;
    EXPECT_EQ(question.substr(2, 5), "\1gpan");
    const auto answer = [](char number, const std::string &text) {
        std::string inner = char(0x20 | number) + std::string("\xe7") + text;
        inner += char(std::accumulate(inner.begin(), inner.end(), 0, std::bit_xor<>()));
        return "\2" + inner + "\3";
    };
    end->give("noise" + answer(char(sequence % 7 + 1), "old") + "\2half" + answer(sequence, "17"));
    wait(30);
    EXPECT_EQ(result, TLM_SUCCESS);
    EXPECT_STREQ(value.data(), "17");

    read();
    for (int n = 0; n < 1000; ++n) { // it babbles
        end->give("babble");
        wait(10);
    }
    EXPECT_LT(result, 0);
    EXPECT_STREQ(value.data(), "");
}

// Speeds come faster than many lines take them, of three guards, each with a camera of his own.
TEST_F(Answers, NoCameraTurnsOnWhenTheStickIsLetGo) {
    constexpr int guards = 3;
    const auto each_guard = [](const std::function<void(int camera, int client)> &act) {
        in_task([act] {
            for (int n = 0; n < guards; ++n) act(n, guard + 256 * n);
        });
    };
    for (int protocol = 0; protocol < tlm_protocols; ++protocol) {
        const tlm_protocol &each = tlm_protocol_table[protocol];
        const bool is_serial = each.kind == TLM_RS485 || each.kind == TLM_RS232;
        if (!is_serial || each.ops == nullptr || each.ops->pan_left == tlm_unsupported ||
            protocol == TLM_VCL_MATRIX) // which is asked for its keys
            continue;
        use(protocol);
        each_guard([=](int camera, int client) {
            if (camera > 0) tlm_change_protocol(camera, client, protocol);
            tlm_speed_control(camera, client, TLM_AXIS_PAN, 7);
            tlm_motion_control(camera, client, TLM_PAN_LEFT | TLM_TILT_UP);
        });
        for (int n = 0; n < 100; ++n) {
            each_guard([n](int camera, int client) {
                tlm_speed_control(camera, client, n % 2 == 0 ? TLM_AXIS_PAN : TLM_AXIS_TILT,
                                  n % 15 + 1);
            });
            hear(30);
        }
        each_guard([](int camera, int client) {
            tlm_motion_control(camera, client, TLM_STOP_PAN | TLM_STOP_TILT);
        });
        const int patience_ms = protocol == TLM_SANYO ? 2000 : 1000; // its stop takes half a second
        EXPECT_NE(hear(patience_ms), "") << each.name;
        EXPECT_EQ(hear(3000), "") << each.name;
        for (int n = 1; n < guards; ++n) in_task([n] { tlm_change_protocol(n, guard, 0); });
    }
}

TEST_F(Answers, MenusAreClosedByTheirKey) {
    for (const int protocol : {TLM_PHILIPS, TLM_SENSORMATIC}) {
        use(protocol);
        in_task([] { tlm_menu_on(0, guard); });
        EXPECT_NE(hear(1000), "");
        in_task([] { tlm_menu_exit(0, guard); });
        EXPECT_NE(hear(1000), "") << tlm_protocol_table[protocol].name;
    }
}

// It takes every address and port for an operator of his own, and refuses a second one's stop.
TEST_F(Answers, AnotherUnitHearsOneOperator) {
    socklen_t size = sizeof(sockaddr_in);
    const auto open_unit = [&size](std::string &place) {
        const int unit = socket(AF_INET, SOCK_DGRAM, 0);
        sockaddr_in own{};
        own.sin_family = AF_INET;
        own.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        EXPECT_EQ(bind(unit, reinterpret_cast<sockaddr *>(&own), size), 0);
        getsockname(unit, reinterpret_cast<sockaddr *>(&own), &size);
        place = str_printf("127.0.0.1:%d", ntohs(own.sin_port));
        return unit;
    };
    std::string place, other_place;
    const int peer = open_unit(place);
    const int other = open_unit(other_place);
    set_sysvar("tlm_ip", place.c_str());
    use(TLM_QV_IP);

    in_task([] { tlm_change_protocol(16, guard, TLM_QV_IP); });
    wait(100);
    in_task([] {
        tlm_motion_control(16, guard, TLM_PAN_LEFT);
        tlm_motion_control(0, guard, TLM_PAN_LEFT);
        tlm_motion_control(0, guard, TLM_STOP_PAN);
    });
    std::vector<std::string> heard;
    std::set<int> operators;
    std::array<char, 100> keys;
    sockaddr_in from{};
    const timeval patience{0, 50'000}; // they come from another thread, which may be late
    for (const int unit : {peer, other})
        setsockopt(unit, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    const auto hears = [&] {
        const ssize_t count =
            recvfrom(peer, keys.data(), keys.size(), 0, reinterpret_cast<sockaddr *>(&from), &size);
        if (count <= 0) return false;
        heard.emplace_back(keys.data(), count);
        operators.insert(from.sin_port);
        return true;
    };
    const auto hear_until = [&](const char *last) {
        for (int late = 0; late < 100 && (heard.empty() || heard.back() != last);) {
            if (hears()) continue;
            ++late;
            wait(10); // the camera's protocol may still begin
        }
    };
    hear_until("*201B");
    ASSERT_GE(heard.size(), 2U);
    EXPECT_EQ(heard[heard.size() - 2] + heard.back(), "*2014*201B");
    EXPECT_EQ(std::ranges::count(heard, "*2174"), 1) << "units know no camera 0";
    EXPECT_EQ(operators.size(), 2U) << "one for each camera";

    in_task([] { tlm_motion_control(0, guard, TLM_PAN_LEFT); });
    set_sysvar("tlm_ip", other_place.c_str());
    in_task([] { // he turns it faster before he lets go
        tlm_speed_control(0, guard, TLM_AXIS_PAN, 9);
        tlm_motion_control(0, guard, TLM_STOP_PAN);
    });
    hear_until("*201#");
    EXPECT_EQ(heard.back(), "*201#") << "a camera whose address was changed turns on";

    // A line may lose a stop; one that comes late mustn't stop the next motion. The other unit has
    // all of this one's first: they follow the setting.
    constexpr int all_stops = 4;
    for (int stops = 0, late = 0; stops < all_stops && late < 100;) {
        const ssize_t count = recv(other, keys.data(), keys.size(), 0);
        if (count > 0)
            stops += std::string_view(keys.data(), count) == "*201B" ? 1 : 0;
        else
            ++late, wait(50);
    }
    set_sysvar("tlm_ip", place.c_str());
    wait(1000);
    for (const bool goes_on : {false, true}) {
        heard.clear();
        while (recv(peer, keys.data(), keys.size(), MSG_DONTWAIT) > 0) { // of the motions before
        }
        in_task([&] {
            tlm_motion_control(0, guard, TLM_PAN_LEFT);
            tlm_motion_control(0, guard, TLM_STOP_PAN);
            if (goes_on) tlm_motion_control(0, guard, TLM_PAN_RIGHT);
        });
        for (int n = 0; n < 20; ++n) {
            hears();
            wait(50);
        }
        in_task([] {
            tlm_motion_control(0, guard, TLM_TILT_UP);
            tlm_motion_control(0, guard, TLM_STOP_TILT);
        });
        hear_until("*2012");
        EXPECT_EQ(std::ranges::count(heard, "*201B"), goes_on ? 1 : all_stops);
        hear_until("*201A");
        wait(1000);
    }

    // It may lose them all. Then the unit there stops what this one still moves when another camera
    // is chosen, and later stops would halt its own guard.
    const auto reminders_after = [&](std::uint32_t motion) {
        in_task([motion] { tlm_motion_control(0, guard, motion); });
        int reminders = 0;
        for (int n = 0; n < 200; ++n) {
            kernel::advance(100);
            for (ssize_t count = 0;
                 (count = recv(peer, keys.data(), keys.size(), MSG_DONTWAIT)) > 0;)
                reminders += std::string_view(keys.data(), count) == "*202*201" ? 1 : 0;
        }
        return reminders;
    };
    EXPECT_EQ(reminders_after(TLM_PAN_LEFT | TLM_TILT_UP), 0);
    EXPECT_EQ(reminders_after(TLM_STOP_PAN), 0) << "it would stop the tilt";
    EXPECT_GE(reminders_after(TLM_STOP_TILT), 3);
    EXPECT_EQ(reminders_after(TLM_PAN_LEFT), 0);
    set_sysvar("tlm_ip", "");
    wait(1000); // until nobody sends any more
    close(peer);
    close(other);
}

TEST_F(Answers, FirmwareArrivesByteForByteWhileSomebodySteers) {
    std::string image;
    for (int n = 0; n < 30'000; ++n) image += char(n * 7 + n / 255);
    ASSERT_EQ(fs_store_text("/mdd0/dome.bin", image), 0);
    tressa_dome by_frames;
    qv_dome by_packets;
    for (const auto &[protocol, dome] :
         {std::pair<int, played_dome *>{TLM_TRESSA, &by_frames}, {TLM_QV_RS232, &by_packets}}) {
        SCOPED_TRACE(tlm_protocol_table[protocol].name);
        use(protocol);
        ASSERT_EQ(dome_download_start(1, "/mdd0/dome.bin", "app.bin"), TLM_SUCCESS);
        EXPECT_EQ(dome_download_start(1, "/mdd0/dome.bin", "app.bin"), TLM_CAMERA_BUSY);
        wait(300, dome);
        EXPECT_EQ(dome_download_look().state, DOME_RUNS);
        in_task([] { tlm_motion_control(0, guard, TLM_PAN_LEFT); });
        EXPECT_EQ(dome_download_look().state, DOME_WAITS);
        for (int s = 0; s < 120 && dome_download_look().state != DOME_IDLE; ++s) wait(1000, dome);
        EXPECT_EQ(dome_download_look().state, DOME_IDLE);
        EXPECT_EQ(dome->file.size(), image.size());
        EXPECT_TRUE(dome->file == image);

        dome->is_broken = true;
        ASSERT_EQ(dome_download_start(1, "/mdd0/dome.bin", "app.bin"), TLM_SUCCESS);
        for (int s = 0; s < 300 && dome_download_look().state != DOME_FAILED; ++s) wait(1000, dome);
        EXPECT_EQ(dome_download_look().state, DOME_FAILED);
    }
}

} // namespace
