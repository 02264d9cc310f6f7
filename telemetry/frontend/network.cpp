// "TELEM": keys that arrive by UDP. A unit that stands before closed networks passes them on to the
// units there instead.
#include "board/hwconfig/hwconfig.h"
#include "cmd/daemons/daemons.h"
#include "fs/posix/posix.h"
#include "net/udp/udp.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "telemetry/frontend/internal.h"
#include "telemetry/lines/lines.h"
#include "telemetry/services/services.h"

#include <charconv>
#include <string>
#include <string_view>

namespace telemetry_frontend {

sv_int udp_port{1025};
sv_int proxy_timeout{60};

namespace {

constexpr char start_of_message = 0x02;
constexpr char end_of_message = 0x03;
constexpr std::size_t longest_message = 2048;

struct sender {
    std::uint32_t address = 0;
    int port = 0;
};

// ---------------------------------------------------------------- for this unit's cameras

// A datagram's keys stay together.
void take_keys(int pipe, const sender &from, std::string_view keys) {
    constexpr std::size_t most = 256; // of 2048 the lines wouldn't fit into the pipe
    for (; !keys.empty(); keys.remove_prefix(std::min(most, keys.size()))) {
        std::string lines;
        for (const char key : keys.substr(0, most))
            if (key != end_of_keys)
                lines += str_printf("%d,1,%lu,%d\n", static_cast<unsigned char>(key),
                                    static_cast<unsigned long>(from.address), from.port);
        const bool is_full = !lines.empty() && posix::write(pipe, lines.data(), lines.size()) <= 0;
        if (is_full && tlm_verbose()) // whoever sends so much would fill the log, too
            log_printf(LOG_DEBUG, "TELEM: failed to print to pipe\n");
    }
}

// ---------------------------------------------------------------- for cameras behind it

struct route {
    std::uint32_t address = 0; // whose keys go there
    int camera = 0;            // from 1; 0 for none
    int socket = -1;
    std::int64_t last_sent_ms = 0;

    bool in_message = false;
    bool after_star = false;
    std::string digits, message;
};

peer_table<route> routes;

// Stops the camera first: nobody could do it afterwards.
void close_route(route &used) {
    if (used.socket < 0) return;
    if (used.camera > 0) posix::write(used.socket, "#", 1);
    posix::close(used.socket);
    used.socket = -1;
    log_printf(LOG_DEBUG, "TELEM: closed proxy telemetry connection for camera %d\n", used.camera);
}

void close_idle_routes() {
    routes.for_each([](route &each) {
        const std::int64_t idle_ms = kernel::now_ms() - each.last_sent_ms;
        if (each.socket >= 0 && idle_ms > std::int64_t{proxy_timeout} * 1000) close_route(each);
    });
}

bool find_target(int camera, telemetry_proxy_camera &target) {
    if (camera > 0 && telemetry_calls.proxy_camera(camera, &target)) return true;
    log_printf(LOG_DEBUG, "TELEM: (proxy) No proxy target for camera %d available in database\n",
               camera);
    return false;
}

// That unit has numbers of its own for its cameras.
std::string select_channel(const telemetry_proxy_camera &target) {
    return str_printf("*2%02d", target.channel);
}

void switch_camera(route &used, int camera) {
    telemetry_proxy_camera target;
    const bool is_known = find_target(camera, target);
    if (camera != used.camera || !is_known) close_route(used);
    used.camera = is_known ? camera : 0;
    if (is_known) used.message += select_channel(target);
}

// "*2NN" and "*801NNNN" select a camera; the digits of other commands go on.
void take_digit(route &used, char digit) {
    constexpr std::string_view long_select = "801";
    used.digits += digit;
    const std::size_t wanted = used.digits.starts_with(long_select) ? 7 : 3;
    if (used.digits.size() < wanted) return;
    used.after_star = false;
    int camera = 0;
    const std::size_t name = wanted == 7 ? long_select.size() : 1;
    std::from_chars(used.digits.data() + name, used.digits.data() + wanted, camera);
    if (wanted != 7 && used.digits[0] != '2')
        used.message += "*" + used.digits;
    else if (camera != 0)
        switch_camera(used, camera);
    else
        log_printf(LOG_DEBUG, "TELEM: (proxy) *%s is not a valid camera select\n",
                   used.digits.c_str());
}

void send_message(route &used) {
    telemetry_proxy_camera target;
    if (used.message.empty() || !find_target(used.camera, target)) return;
    if (used.socket < 0) {
        used.socket =
            posix::open(str_printf("/tool/udp/%d/%s", target.port, target.address.c_str()).c_str(),
                        posix::WRONLY);
        if (used.socket < 0) return;
        // That unit takes it for a keyboard that hasn't chosen yet.
        const std::string selection = select_channel(target);
        if (!used.message.starts_with(selection)) used.message.insert(0, selection);
    }
    used.last_sent_ms = kernel::now_ms();
    if (posix::write(used.socket, used.message.data(), used.message.size()) !=
        static_cast<int>(used.message.size()))
        log_printf(LOG_DEBUG, "TELEM: (proxy) message for camera %d wasn't sent\n", used.camera);
}

void take_proxy_key(route &used, char key) {
    if (key == start_of_message) {
        used.message.clear();
        used.in_message = true;
        used.after_star = false;
    } else if (!used.in_message) {
        if (tlm_verbose())
            log_printf(LOG_DEBUG, "TELEM: (proxy) discarding telemetry key %d\n", key);
    } else if (key == end_of_message) {
        send_message(used);
        used.in_message = false;
    } else if (key == '*') {
        used.after_star = true;
        used.digits.clear();
    } else if (used.after_star) {
        if (key >= '0' && key <= '9')
            take_digit(used, key);
        else
            used.after_star = false;
    } else if (used.message.size() < longest_message) {
        used.message += key;
    }
}

void pass_on(const sender &from, std::string_view keys) {
    bool is_new = false;
    route &used = routes.at(routes.find(from.address, from.port, is_new));
    if (is_new) {
        close_route(used);
        used = {};
    }
    for (const char key : keys) take_proxy_key(used, key);
    used.in_message = false; // a message is one datagram
}

// ---------------------------------------------------------------- the port

// The device moves the lower ones by itself, so that several units run on a machine.
int port_here() {
    constexpr int first_free_port = 1024;
    return udp_port < first_free_port ? +udp_port : udp_port + hw_port_offset();
}

void receive(int socket, int pipe) {
    std::array<char, longest_message> keys;
    const int count = posix::read(socket, keys.data(), keys.size());
    if (count <= 0) return;
    std::uint16_t port = 0;
    sender from;
    if (posix::ioctl(socket, UDP_GET_ADDRESS, &from.address) != 0 || from.address == 0 ||
        posix::ioctl(socket, UDP_GET_PORT, &port) != 0) {
        log_printf(LOG_DEBUG, "TELEM: Unable to identify telemetry client\n");
        return;
    }
    from.port = port;
    const std::string_view text(keys.data(), static_cast<std::size_t>(count));
    if (telemetry_calls.is_proxy())
        pass_on(from, text);
    else
        take_keys(pipe, from, text);
}

} // namespace

// Without its port the unit still hears its own guards.
void run_network(std::intptr_t, void *) {
    constexpr std::int64_t try_again_ms = 60'000;
    const int pipe = posix::open(network_pipe, posix::WRONLY); // stays open for those who read it
    if (daemon_port_is_blocked(udp_port)) {
        log_printf(LOG_DEBUG, "TELEM: service on UDP port %d has been disabled\n", +udp_port);
        return;
    }
    for (;;) {
        const int port = port_here();
        const int socket =
            posix::open(("/tool/udp/" + std::to_string(port)).c_str(), posix::RDONLY);
        if (socket < 0) {
            log_printf(LOG_DEBUG, "TELEM: Cannot open the telemetry UDP port %d\n", port);
            kernel::thread_sleep(try_again_ms);
            continue;
        }
        log_printf(LOG_DEBUG, "TELEM: keys are heard on UDP port %d\n", port);
        while (port == port_here()) {
            int is_there = 1; // the seconds to wait
            posix::ioctl(socket, UDP_WAIT_READABLE, &is_there);
            if (is_there != 0) receive(socket, pipe);
            close_idle_routes();
        }
        posix::close(socket);
    }
}

} // namespace telemetry_frontend
