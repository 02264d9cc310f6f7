// Packets of one unit to another by TCP, against a plain socket that carries the same bytes.
#include "streams/unitlink/unitlink.h"

#include "board/eeprom/eeprom.h"
#include "board/systemstate/systemstate.h"
#include "fs/api/api.h"
#include "fs/posix/posix.h"
#include "platform/kernel/kernel.h"
#include "runtime/servant/servant.h"
#include "runtime/timers/timers.h"
#include "streams/imgstreams/imgstreams.h"
#include "streams/packets/packets.h"
#include "streams/streamfs/streamfs.h"
#include "sysvars/core/core.h"
#include "tests/support/bench.h"
#include "tests/support/home.h"
#include "tests/support/tcp_pair.h"

#include <algorithm>
#include <cstdlib>
#include <thread>

namespace {

constexpr int packets = 20'000;
const std::vector<std::uint8_t> picture(50'000, 'x');

double plain_rate() {
    const tcp_pair line;
    return bench::seconds([&line] {
        std::thread sender([&line] {
            for (int i = 0; i < packets; ++i)
                if (send(line.client, picture.data(), picture.size(), 0) < 0) std::abort();
        });
        std::vector<char> buffer(picture.size());
        for (std::size_t had = 0; had < packets * picture.size();)
            had += static_cast<std::size_t>(recv(line.server, buffer.data(), buffer.size(), 0));
        sender.join();
    });
}

// This unit shows itself one of its cameras.
double stream_rate(const stream_ref &from, const stream_ref &to) {
    return bench::seconds([&] {
        std::thread sender([&from] {
            for (int i = 0; i < packets; ++i) {
                std::vector<std::uint8_t> each = stream_packet_make({.payload = picture});
                if (stream_give(from, each, 10'000) <= 0) std::abort();
            }
        });
        for (int i = 0; i < packets; ++i)
            if (stream_take(to, 10'000) == nullptr) std::abort();
        sender.join();
    });
}

} // namespace

int main() {
    kernel::start();
    kernel::thread_adopt("bench", 21);
    // As in a unit that has shown a few pictures: memory that is given back stays here.
    { const volatile std::vector<char> large(16 << 20); }
    const test_home home;
    hw_config.cameras = 4;
    eeprom_cal.eth0_mac = {2, 0x4B, 1};
    timer_init();
    core_variables_init();
    fs_init();
    streams_init();
    unitlink_init();
    unitlink_start();
    set_system_up_state(SYSTEM_UP);

    const int reader = posix::open("/stream/ip/127.0.0.1", posix::RDONLY);
    stream_request wish{.stream = 6, .camera = 1, .source_camera = 1};
    posix::ioctl(reader, STREAM_IOCTL_REQUEST, &wish);
    const stream_ref to = stream_find(STREAM_TCP, -1, "127.0.0.1");
    if (stream_take(to, 20'000) == nullptr) std::abort(); // the notice that comes first
    const stream_ref from = stream_find(STREAM_TCP, -1, "image");

    double plain = 1e9, streams = 1e9;
    for (int turn = 0; turn < 3; ++turn) {
        plain = std::min(plain, plain_rate());
        streams = std::min(streams, stream_rate(from, to));
    }
    const double megabytes = packets * static_cast<double>(picture.size()) / 1e6;
    std::printf("MB a second: plain %.0f, from unit to unit %.0f\n", megabytes / plain,
                megabytes / streams);
    bench::at_least("unit_to_unit_bytes", plain / streams, 0.5);
    std::fflush(nullptr);
    std::_Exit(0);
}
