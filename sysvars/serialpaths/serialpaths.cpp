#include "sysvars/serialpaths/serialpaths.h"

#include "board/hwconfig/hwconfig.h"
#include "fs/posix/descriptor.h"
#include "fs/posix/posix.h"
#include "fs/tree/tree.h"
#include "runtime/inifile/inifile.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/serialset/serialset.h"

#include <algorithm>
#include <array>
#include <string>

namespace {

// Where each port's lines go; empty for a port that the file doesn't name.
std::array<std::string, serial_port_count> paths;

bool is_ours(int port) {
    return ser_usage(port) == SERIAL_GENERAL && port + 1 != hw_config.debug_port;
}

// Whole lines, so that those of two ports don't mix.
class line_writer {
  public:
    explicit line_writer(int port) : port_(port) {}

    // The drive may come later; the log is told once.
    bool open() {
        const std::string &path = paths[static_cast<std::size_t>(port_)];
        file_ = posix::descriptor(path, posix::WRONLY | posix::CREAT | posix::APPEND);
        if (!file_ && !has_failed_)
            log_printf(LOG_ERROR, "SERIAL: COM%d: %s can't be opened\n", port_ + 1, path.c_str());
        has_failed_ = !file_;
        return static_cast<bool>(file_);
    }

    void take(std::string_view bytes) {
        constexpr std::size_t longest = 1024;
        for (const char byte : bytes) {
            const bool ends = byte == '\n' || byte == '\r';
            if (!ends) line_ += byte;
            if (!line_.empty() && (ends || line_.size() == longest)) finish();
        }
    }

  private:
    bool write() const { return file_ && posix::write(file_.fd(), line_.data(), line_.size()) > 0; }
    // A drive that was taken out and is back needs the file opened again.
    void finish() {
        line_ += '\n';
        const bool had_failed = has_failed_;
        has_failed_ = !write() && !(open() && write());
        if (has_failed_ && !had_failed)
            log_printf(LOG_DEBUG, "SERIAL: nobody takes the lines of COM%d, they are lost\n",
                       port_ + 1);
        line_.clear();
    }

    const int port_;
    posix::descriptor file_;
    std::string line_;
    bool has_failed_ = false;
};

void serve(int port, line_writer &writer) {
    constexpr int longest_nap = 20; // ticks
    posix::descriptor line("/tool/COM" + std::to_string(port + 1), posix::RDONLY);
    if (!line || !writer.open()) return;
    ser_set_port(port);
    std::array<char, 512> bytes{};
    for (int nap = 1; is_ours(port);) {
        const int count = posix::read(line.fd(), bytes.data(), bytes.size());
        if (count > 0) {
            writer.take({bytes.data(), static_cast<std::size_t>(count)});
            nap = 1;
        } else {
            OS_SLEEP(nap);
            nap = std::min(nap + 1, longest_nap);
        }
    }
}

void path_task(std::intptr_t number, void *) {
    constexpr int pause_seconds = 2;
    const int port = static_cast<int>(number);
    line_writer writer(port);
    for (;; OS_SLEEP(pause_seconds * os_ticks_per_second())) {
        if (!is_ours(port) || ser_claim(port, serial_owner::paths) != serial_owner::nobody)
            continue;
        serve(port, writer);
        ser_release(port);
    }
}

// -1 for anything but a port of this board.
int port_called(const std::string &name) {
    for (int port = 0; port < serial_port_count; ++port)
        if (stricmp(name, "COM" + std::to_string(port + 1)) == 0 && ser_is_usable(port))
            return port;
    return -1;
}

std::string path_in(const ini_section &section) {
    for (const std::string &line : section.lines) {
        const std::size_t mark = std::min(line.find('='), line.size());
        if (stricmp(str_trim(std::string_view(line).substr(0, mark)), "path1") == 0)
            return std::string(
                str_trim(std::string_view(line).substr(std::min(mark + 1, line.size()))));
    }
    return "";
}

} // namespace

void serial_paths_start() {
    constexpr int priority = 10;
    const auto text = fs_read_text("/appdrive/etc/paths.ini");
    for (const ini_section &section : ini_sections(text.value_or(""))) {
        const int port = port_called(section.name);
        const std::string path = path_in(section);
        if (port < 0 || path.empty() || !paths[static_cast<std::size_t>(port)].empty()) {
            log_printf(LOG_ERROR, "SERIAL: section %s of paths.ini doesn't count\n",
                       section.name.c_str());
            continue;
        }
        paths[static_cast<std::size_t>(port)] = path;
        log_printf(LOG_DEBUG, "SERIAL: lines of COM%d go to %s\n", port + 1, path.c_str());
        const std::string name = "PATH_COM" + std::to_string(port + 1);
        if (create_task(name.c_str(), path_task, port, nullptr, 16 * 1024, priority) == nullptr)
            log_printf(LOG_ERROR, "SERIAL: no thread for COM%d\n", port + 1);
    }
}
