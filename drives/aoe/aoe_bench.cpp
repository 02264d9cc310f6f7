// A disk in the network, against the same frames exchanged by a bare socket, with as many on their
// way at a time.
#include "drives/aoe/aoe.h"

#include "drives/aoe/frames.h"
#include "fs/api/api.h"
#include "fs/devices/devices.h"
#include "platform/net/net.h"
#include "runtime/timers/timers.h"
#include "tests/support/bench.h"
#include "tests/support/home.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

#include <arpa/inet.h>
#include <csignal>
#include <linux/if_ether.h>
#include <linux/if_packet.h>
#include <net/if.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

// One call moves 1 MiB, and 64 calls make 64 MiB, so main() gets MiB/s by dividing the number of
// calls by the seconds.
constexpr std::size_t call_size = 1 << 20;
constexpr int calls = 64;
// Shelf and slot must agree with the "1" and "2" that start_shelf() gives to vblade, or the bare
// frames address a disk that isn't there.
constexpr std::uint16_t shelf = 1;
constexpr std::uint8_t slot = 2;

void run(const std::string &command) {
    if (std::system(command.c_str()) != 0) std::abort();
}

void enter_own_network() {
    // Both ids are read before unshare(), because in the new namespace they have no meaning until
    // the maps are written. The maps make the caller root inside it.
    const std::string user = "0 " + std::to_string(getuid()) + " 1";
    const std::string group = "0 " + std::to_string(getgid()) + " 1";
    if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) {
        std::puts("this machine allows no networks of one's own");
        std::exit(0);
    }
    // Linux lets an ordinary user write gid_map only after setgroups has been denied, so this
    // comes first.
    std::ofstream("/proc/self/setgroups") << "deny";
    std::ofstream("/proc/self/uid_map") << user;
    std::ofstream("/proc/self/gid_map") << group;
    run("ip link add lan0 type veth peer name far0");
    run("ip link set lan0 up && ip link set far0 up");
}

void start_shelf(const std::string &disk) {
    run("truncate -s 128M " + disk);
    if (fork() != 0) return;
    // The child is to end with the benchmark, which itself leaves without stopping it. _Exit()
    // below is reached only when execl() fails, and skips the handlers inherited from the parent.
    prctl(PR_SET_PDEATHSIG, SIGTERM);
    execl("/usr/sbin/vblade", "vblade", "1", "2", "far0", disk.c_str(), nullptr);
    std::_Exit(1);
}

std::string wait_for_disk() {
    for (;; kernel::thread_sleep(50))
        for (const fs_device_record &each : fs_get_device_list(FS_TYPE_DISK | aoe_attachment, true))
            return each.name;
}

// Moves all sectors of the same 64 MiB.
void exchange_frames(int socket, const sockaddr_ll &to, bool is_write) {
    constexpr unsigned window = 8;
    constexpr std::size_t piece = 2 * aoe::sector;
    // With sectors of 512 bytes a piece is 1 KiB, so 64 MiB take 65536 frames.
    constexpr unsigned frames = calls * call_size / piece;
    static std::vector<char> data(piece, 'y');
    icb command;
    command.flags = ICB_48_BIT;
    command.request = {.command = is_write ? ATA_WRITE_48 : ATA_READ_48, .count = 2};
    command.data = data.data();
    // The sign gives the direction: ata_frame() takes a negative length for a write and appends
    // the data.
    command.length = is_write ? -std::int64_t{piece} : std::int64_t{piece};
    unsigned sent = 0;
    const auto send_next = [&] {
        // The address uses the count before it goes up, the tag the one after: the first frame has
        // address 0 and tag 1, the second address 2 and tag 2.
        command.request.address = sent * 2;
        const aoe::frame next =
            aoe::ata_frame({shelf, slot, aoe::frame_kind::ata, ++sent}, command, 0, piece);
        sendto(socket, next.data(), next.size(), 0, reinterpret_cast<const sockaddr *>(&to),
               sizeof to);
    };
    std::array<char, 2048> answer;
    // The first round sends eight frames, and each answer then makes room for one more, up to the
    // total.
    for (unsigned answered = 0; answered < frames; ++answered) {
        while (sent < std::min(answered + window, frames)) send_next();
        if (recv(socket, answer.data(), answer.size(), 0) <= 0) std::abort();
    }
}

void use_disk(dte *disk, bool is_write) {
    static std::vector<char> data(call_size, 'x');
    for (std::int64_t i = 0; i < calls; ++i) {
        const auto offset = i * static_cast<std::int64_t>(call_size);
        const std::int64_t moved = is_write ? fs_device_write(disk, offset, call_size, data.data())
                                            : fs_device_read(disk, offset, call_size, data.data());
        if (moved != static_cast<std::int64_t>(call_size)) std::abort();
    }
}

} // namespace

int main() {
    // This has to come while the process has a single thread, since Linux refuses a new user
    // namespace to one with several.
    enter_own_network();
    kernel::start();
    kernel::thread_adopt("bench", 21);
    timer_init();
    const test_home home("[network]\neth0 = own lan0\n");
    fs_init();
    start_shelf(home.path() + "/disk.img");
    aoe_initialise("eth0");
    const std::string name = wait_for_disk();
    dte *const disk = fs_device_open(name.c_str());

    // The same address serves for bind() and sendto(). On a SOCK_DGRAM packet socket the kernel
    // builds the Ethernet header from it.
    sockaddr_ll to{};
    to.sll_family = AF_PACKET;
    to.sll_protocol = htons(ETH_P_AOE);
    to.sll_ifindex = static_cast<int>(if_nametoindex("lan0"));
    to.sll_halen = ETH_ALEN;
    // The name starts with "AOE" and the shelf's address in hexadecimal, so byte 1, for example,
    // is in the two characters from position 5.
    for (unsigned i = 0; i < ETH_ALEN; ++i)
        to.sll_addr[i] =
            static_cast<unsigned char>(std::stoi(name.substr(3 + 2 * i, 2), nullptr, 16));

    // Index 1 is for writing and 0 for reading. The best of five rounds is kept, and 1e9 seconds
    // is longer than any of them.
    double own[2] = {1e9, 1e9};
    double bare[2] = {1e9, 1e9};
    for (int i = 0; i < 5; ++i) // by turns, since the machine has other work, too
        for (const bool is_write : {true, false}) {
            own[is_write] =
                std::min(own[is_write], bench::seconds([&] { use_disk(disk, is_write); }));
            // Opened with protocol 0, the socket receives nothing until bind() names the protocol
            // and the interface.
            const int socket = ::socket(AF_PACKET, SOCK_DGRAM, 0);
            bind(socket, reinterpret_cast<const sockaddr *>(&to), sizeof to);
            bare[is_write] = std::min(
                bare[is_write], bench::seconds([&] { exchange_frames(socket, to, is_write); }));
            ::close(socket);
        }
    std::printf("writing %.0f MiB/s, reading %.0f\n", calls / own[1], calls / own[0]);
    // These are times, so 0.6 s through the driver against 0.4 s with the bare socket is just 1.5.
    bench::at_most("network_disk", (own[0] + own[1]) / (bare[0] + bare[1]), 1.5);
    // _Exit() neither flushes streams nor runs destructors, so the output is flushed and the home
    // removed by hand.
    std::fflush(nullptr);
    std::filesystem::remove_all(home.path());
    std::_Exit(0);
}
