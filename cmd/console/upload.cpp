#include "cmd/console/upload.h"

#include "board/eeprom/eeprom.h"
#include "fs/posix/posix.h"
#include "runtime/terminal/terminal.h"
#include "runtime/timers/timers.h"

#include <atomic>
#include <cstdio>
#include <string>

namespace {

constexpr std::size_t longest_path = 51;
constexpr std::size_t buffer_size = 100;
constexpr std::uint32_t quiet_ms = 3000;
constexpr std::uint32_t progress_ms = 1000;

// One upload at a time in the whole unit; only its session's thread touches the rest.
std::atomic<const tn_session *> owner{nullptr};

struct upload {
    std::string path;
    bool has_begun = false;
    int file = -1;
    bool writes = false;
    std::string buffer;
    std::uint32_t received = 0;
    std::uint32_t sum = 0;
    int last = 0;
    std::uint32_t first_time = 0;
    std::uint32_t last_time = 0;
    std::uint32_t progress_time = 0;
} current;

void write_buffer() {
    if (current.writes) {
        const int size = static_cast<int>(current.buffer.size());
        const int written =
            posix::write(current.file, current.buffer.data(), current.buffer.size());
        if (written != size) {
            tn_printf("Error writing to file (%d != %d)\r\n", written, size);
            if (posix::close(current.file) != 0) tn_printf("Error closing file\r\n");
            current.writes = false;
        }
    }
    current.buffer.clear();
}

// Enter may come as two bytes.
bool is_one_key() {
    return current.received == 1 || (current.received == 2 && current.buffer.front() == '\r' &&
                                     (current.last == '\n' || current.last == '\0'));
}

void begin() {
    current.has_begun = true;
    tn_printf("Opening file %s\r\n", current.path.c_str());
    current.file = posix::open(current.path.c_str(), posix::WRONLY | posix::CREAT | posix::TRUNC);
    current.writes = current.file >= 0;
    if (!current.writes) tn_printf("Error opening file!\r\n");
}

// The last byte is the terminal program's end mark and not part of the file.
void finish() {
    if (!current.has_begun) {
        tn_printf("app_load cancelled\r\n");
        owner = nullptr;
        return;
    }
    const std::uint32_t seconds = (current.last_time - current.first_time) / 1000;
    tn_printf("%u bytes rxd\r\n", current.received);
    tn_printf("app_loader upload complete, got %u chars in %u mins %u secs\r\n", current.received,
              seconds / 60, seconds % 60);
    current.sum -= static_cast<std::uint32_t>(current.last);
    current.buffer.pop_back();
    if (current.buffer.empty())
        tn_printf("Last buff written was final data received!\r\n");
    else
        write_buffer();
    if (current.writes && posix::close(current.file) != 0) {
        tn_printf("Error closing file\r\n");
        current.writes = false;
    }
    if (current.writes)
        tn_printf("saving file %s, checksum %X\r\n", current.path.c_str(), current.sum & 0xffff);
    owner = nullptr;
}

} // namespace

int app_load(tn_session *session) {
    char name[256] = {};
    if (std::sscanf(session->line, "%*s %255s", name) != 1) {
        tn_printf("Usage: app_load <filename>\r\n");
        return 0;
    }
    const std::string typed(name);
    const std::size_t slash = typed.find('/');
    const std::string drive =
        slash == std::string::npos ? eeprom_boot.appdrive : typed.substr(0, slash);
    const std::string file = slash == std::string::npos ? typed : typed.substr(slash + 1);
    const std::string path = "/" + drive + "/" + file;
    if (typed.size() >= longest_path || path.size() > longest_path) {
        tn_printf("app_load - filename too long %s\n", name);
        return 0;
    }
    const tn_session *nobody = nullptr;
    if (!owner.compare_exchange_strong(nobody, session)) {
        tn_printf("app_load is currently in use\r\n");
        return 0;
    }
    current = {};
    current.path = path;
    tn_printf("drivename=%s, file=%s\r\n", drive.c_str(), file.c_str());
    tn_printf("Waiting for %s (press any char to cancel) ...\r\n", path.c_str());
    return 0;
}

bool upload_is_active(const tn_session &session) {
    return owner == &session;
}

void upload_take(int byte) {
    // A full buffer is written when the next byte shows that its last one wasn't the end mark.
    if (current.received == 0) current.first_time = current.progress_time = timer_get_ticks();
    if (current.buffer.size() == buffer_size) write_buffer();
    current.buffer += static_cast<char>(byte);
    current.sum += static_cast<std::uint32_t>(byte);
    current.last = byte;
    ++current.received;
    if (!current.has_begun && !is_one_key()) begin(); // a single key cancels
    current.last_time = timer_get_ticks();
}

void upload_check() {
    if (current.received == 0) return;
    const std::uint32_t now = timer_get_ticks();
    if (now - current.last_time > quiet_ms) {
        finish();
    } else if (now - current.progress_time >= progress_ms && now == current.last_time) {
        tn_printf("%u bytes rxd\r", current.received);
        current.progress_time = now;
    }
}

void upload_abandon(const tn_session &session) {
    if (owner != &session) return;
    if (current.writes) posix::close(current.file);
    owner = nullptr;
}
