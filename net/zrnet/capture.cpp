// For installers who look for a fault: what passes the first network port, in a file that every
// analyser of packets reads, and the state of the ports.
#include "net/zrnet/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "fs/tree/tree.h"
#include "platform/net/net.h"
#include "runtime/bytes/bytes.h"
#include "runtime/commands/commands.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/threads.h"

#include <array>
#include <string>

#include <linux/if_ether.h>

namespace {

constexpr const char *file = "/datadrive/capture.pcap";
constexpr std::size_t most_bytes = 8 << 20;
constexpr std::size_t longest_frame = 65535;

struct capture {
    bool runs = false;
    std::intptr_t number = 0; // of the captures since the start
    std::string text;         // as the file has it
};
os_guarded<capture> &current() {
    static os_guarded<capture> it("PCAP");
    return it;
}

void append(std::string &text, std::initializer_list<std::uint32_t> words) {
    for (const std::uint32_t word : words) {
        std::array<char, 4> bytes{};
        bytes::store_le32(bytes.data(), word);
        text.append(bytes.data(), bytes.size());
    }
}

std::string file_header() {
    std::string text;
    constexpr std::uint32_t magic = 0xa1b2c3d4;
    constexpr std::uint32_t version = 4 << 16 | 2; // 2.4
    constexpr std::uint32_t ethernet = 1;
    append(text, {magic, version, 0, 0, longest_frame, ethernet});
    return text;
}

// Until the capture is ended or full.
void listen(std::intptr_t number, void *) {
    lan::packets wire("eth0", ETH_P_ALL);
    std::array<std::uint8_t, longest_frame> frame;
    for (;;) {
        const std::size_t length = wire.receive(frame, 500);
        const std::int64_t now = kernel::wall_ms();
        const auto held = current().lock();
        if (!held->runs || held->number != number || held->text.size() + length > most_bytes)
            return;
        if (length == 0) continue;
        const auto size = static_cast<std::uint32_t>(length);
        append(held->text, {static_cast<std::uint32_t>(now / 1000),
                            static_cast<std::uint32_t>(now % 1000 * 1000), size, size});
        held->text += bytes::as_text(std::span(frame).first(length));
    }
}

int begin_capture(tn_session *) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    if (!lan::packets("eth0", ETH_P_ALL)) {
        std::fprintf(out, "eth0 can't be captured: it isn't the unit's own\r\n");
        return 0;
    }
    std::intptr_t number = 0;
    {
        const auto held = current().lock();
        if (held->runs) {
            std::fprintf(out, "A capture is running\r\n");
            return 0;
        }
        number = held->number + 1;
        *held = {true, number, file_header()};
    }
    create_task("PCAP", listen, number, nullptr, 128 * 1024, 10);
    std::fprintf(out, "Capturing eth0\r\n");
    return 0;
}

int end_capture(tn_session *) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    std::string text;
    {
        const auto held = current().lock();
        held->runs = false;
        text.swap(held->text);
    }
    if (text.empty())
        std::fprintf(out, "No capture is running\r\n");
    else if (fs_store_text(file, text) == 0)
        std::fprintf(out, "%zu bytes saved in %s\r\n", text.size(), file);
    else
        std::fprintf(out, "%s can't be written\r\n", file);
    return 0;
}

int show_ports(tn_session *) {
    for (int port = 0; port < hw_config.ethernet_ports; ++port)
        std::fputs(lan::port_report("eth" + std::to_string(port)).c_str(), OS_THREAD_STDOUT_GET());
    return 0;
}

} // namespace

void zrnet::add_commands() {
    tn_cmd_add("PCAP_START", begin_capture, "Start ethernet packet capture\r\n");
    tn_cmd_add("PCAP_END", end_capture, "End ethernet packet capture, save data\r\n");
    tn_cmd_add("ETH_REGS_DUMP", show_ports,
               "Request dump of register info for system ethernet interfaces\r\n");
}
