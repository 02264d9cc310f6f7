#include "transfer/tftp/tftp.h"

#include "fs/api/api.h"
#include "fs/posix/descriptor.h"
#include "net/udp/udp.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <atomic>
#include <memory>
#include <span>
#include <string>

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr int service_port = 69;
constexpr std::size_t block_size = 512;
constexpr int most_transfers = 16;
constexpr int answer_ms = 1000;
constexpr int most_attempts = 5;
const std::string folder = "/appdrive/slave-bin";

enum opcode : std::uint16_t {
    read_request = 1,
    write_request = 2,
    data = 3,
    acknowledge = 4,
    error = 5
};
enum error_code : std::uint16_t { not_found = 1, not_allowed = 2, busy = 0 };

std::uint32_t is_enabled = 0;
std::atomic<bool> runs{false};
std::atomic<int> transfers{0};

// Another spelling may not lead out of the folder.
bool may_be_read(const std::string &path) {
    const std::string inside = fs_real_path(folder.c_str()) + "/";
    return stricmp(path_get_extension(path), "elf") == 0 &&
           strnicmp(fs_real_path(path.c_str()), inside, inside.size()) == 0;
}

struct transfer {
    transfer() { ++transfers; }
    ~transfer() {
        if (socket >= 0) ::close(socket);
        --transfers;
    }
    transfer(const transfer &) = delete;
    transfer &operator=(const transfer &) = delete;

    int socket = -1;  // a port of its own, which only the client reaches
    std::string path; // empty: he wants to store a file, which nobody may

    void send(std::uint16_t code, std::uint16_t number, std::string_view text) const {
        std::string packet(4, '\0');
        bytes::store_be16(packet.data(), code);
        bytes::store_be16(packet.data() + 2, number);
        packet += text;
        ::send(socket, packet.data(), packet.size(), MSG_NOSIGNAL);
    }

    // Answers to earlier blocks aren't answered: each would double all that follows.
    bool is_acknowledged(std::uint16_t number) const {
        const std::int64_t until = kernel::now_ms() + answer_ms;
        for (std::int64_t left = answer_ms; left > 0; left = until - kernel::now_ms()) {
            const kernel::outside_kernel waiting;
            pollfd one{socket, POLLIN, 0};
            if (::poll(&one, 1, static_cast<int>(left)) <= 0) return false;
            std::array<char, 64> answer{};
            const ssize_t count = ::recv(socket, answer.data(), answer.size(), MSG_DONTWAIT);
            if (count >= 4 && bytes::load_be16(answer.data()) == acknowledge &&
                bytes::load_be16(answer.data() + 2) == number)
                return true;
        }
        return false;
    }

    bool deliver(std::uint16_t number, std::string_view text) const {
        for (int attempt = 0; attempt < most_attempts; ++attempt) {
            send(data, number, text);
            if (is_acknowledged(number)) return true;
        }
        return false;
    }

    void run() const {
        if (!may_be_read(path)) return send(error, not_allowed, std::string_view("Refused\0", 8));
        log_printf(LOG_DEBUG, "TFTP: attempt to open %s, flags %d\n", path.c_str(),
                   int{posix::RDONLY});
        const posix::descriptor file(path, posix::RDONLY);
        if (!file) return send(error, not_found, std::string_view("File not found\0", 15));
        std::array<char, block_size> block{};
        std::uint16_t number = 0;
        for (int count = block_size; count == static_cast<int>(block_size);) {
            count = posix::read(file.fd(), block.data(), block.size());
            if (count < 0) return send(error, busy, std::string_view("Read error\0", 11));
            if (!deliver(++number, {block.data(), static_cast<std::size_t>(count)})) return;
        }
    }
};

void transfer_task(std::intptr_t, void *argument) {
    const std::unique_ptr<transfer> own(static_cast<transfer *>(argument));
    own->run();
}

// A request is its code, the file's name and the mode, each text with a zero behind it. All modes
// give the bytes as they are.
void take(std::string_view request, const sockaddr_in &client) {
    if (request.size() < 4) return;
    const std::uint16_t code = bytes::load_be16(request.data());
    if (code != read_request && code != write_request) return;
    if (transfers >= most_transfers) return; // it asks again
    auto one = std::make_unique<transfer>();
    const std::string_view name = request.substr(2, request.find('\0', 2) - 2);
    if (code == read_request) one->path = folder + "/" + path_fix_slashes(name);
    one->socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (one->socket < 0 ||
        ::connect(one->socket, reinterpret_cast<const sockaddr *>(&client), sizeof client) != 0)
        return;
    transfer *const raw = one.get();
    if (create_task("TFTP", transfer_task, 0, raw, 128 * 1024, 10) != nullptr)
        static_cast<void>(one.release()); // the task's
}

void serve(std::intptr_t, void *) {
    const int port = udp_open("udp/69", posix::RDWR);
    if (port < 0) {
        log_printf(LOG_ERROR, "TFTP: failed to start TFTP server\n");
        runs = false;
        return;
    }
    std::array<char, 1024> request{};
    for (;;) {
        const int count = udp_read(port, request.data(), request.size());
        std::uint32_t address = 0;
        std::uint16_t from = 0;
        if (count <= 0 || udp_ioctl(port, UDP_GET_ADDRESS, &address) != 0 ||
            udp_ioctl(port, UDP_GET_PORT, &from) != 0) {
            OS_SLEEP(1);
            continue;
        }
        sockaddr_in client{};
        client.sin_family = AF_INET;
        client.sin_addr.s_addr = htonl(address);
        client.sin_port = htons(from);
        take({request.data(), static_cast<std::size_t>(count)}, client);
    }
}

void on_enable(const sv_change &change) {
    if (change.number == 0) return;
    if (runs.exchange(true)) {
        log_printf(LOG_DEBUG, "TFTP: server already running, do not start another\n");
        return;
    }
    if (create_task("TFTP srv", serve, 0, nullptr, 128 * 1024, 10) != nullptr)
        log_printf(LOG_DEBUG, "TFTP: started TFTP server\n");
}

} // namespace

void tftp_settings_init() {
    static const sv_definition settings[] = {
        {"enable_tftp_server", SV_UNSIGNED, &is_enabled, 4, 1, on_enable,
         "1: slave units fetch their programs from here, by TFTP"},
    };
    sv_register(SV_NETWORK, settings);
}
