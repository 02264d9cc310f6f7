// "TLM_UDP": telemetry that comes as lines "3,4000,text" in the pipe "/tool/spipe/udptlm", from
// scripts and services. The text goes to port 4000 of camera 3.
#include "streams/ipcams/internal.h"

#include "fs/posix/posix.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <array>
#include <cstdio>
#include <cstring>
#include <utility>

namespace {

// Stays open while the lines are for the same camera and port, so that it hears them from one
// address. After a pause the camera's name may stand for another one.
class sender {
  public:
    void take_line(std::string_view line) {
        line = line.substr(0, line.find_first_of("\r\n"));
        int camera = 0, port = 0, begin = 0;
        if (std::sscanf(std::string(line).c_str(), "%d,%d,%n", &camera, &port, &begin) != 2 ||
            begin == 0 || port < 1 || port > 65535) {
            log_printf(LOG_DEBUG, "IPCAM: ERROR Bad data format in telemetry pipe\n");
            return;
        }
        const std::string host = ipcam_host(camera);
        if (host.empty()) {
            log_printf(LOG_DEBUG, "IPCAM: no active push found for camera %d\n", camera);
            return;
        }
        const std::string_view text = line.substr(static_cast<std::size_t>(begin));
        if (open(str_printf("/tool/udp/%d/%s", port, host.substr(0, host.find(':')).c_str())))
            posix::write(file_, text.data(), text.size());
    }

  private:
    bool open(const std::string &path) {
        constexpr std::int64_t pause = 10 * os_ticks_per_second();
        const std::int64_t now = os_current_time();
        const bool is_fresh = now - std::exchange(last_line_, now) < pause;
        if (file_ >= 0 && path == path_ && is_fresh) return true;
        if (file_ >= 0) posix::close(file_);
        path_ = path;
        file_ = posix::open(path.c_str(), posix::WRONLY);
        log_printf(LOG_DEBUG, file_ >= 0 ? "IPCAM:Opened new telm port\n"
                                         : "IPCAM: failed to open UDP connection\n");
        return file_ >= 0;
    }

    std::string path_;
    int file_ = -1;
    std::int64_t last_line_ = 0;
};

void send_lines(std::intptr_t, void *) {
    std::FILE *const pipe = posix::fopen("/tool/spipe/udptlm", "r");
    if (pipe == nullptr) {
        log_printf(LOG_ERROR, "IPCAM: Cannot open the telemetry output pipe\n");
        return;
    }
    sender out;
    std::array<char, 1025> line{};
    bool is_rest = false; // of a line that was too long
    while (std::fgets(line.data(), line.size(), pipe) != nullptr) {
        if (!is_rest) out.take_line(line.data());
        is_rest = std::strchr(line.data(), '\n') == nullptr;
    }
    std::fclose(pipe);
}

} // namespace

namespace ipcams {

void datagrams_start() {
    create_task("TLM_UDP", send_lines, 0, nullptr, 16384, 10);
}

} // namespace ipcams
