#include "cmd/engmode/engmode.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "board/startup/startup.h"
#include "cmd/engmode/copy_video.h"
#include "fs/posix/posix.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/timers/timers.h"

#include <atomic>
#include <cstdio>
#include <string>

namespace {

constexpr int patience_minutes = 15;

std::atomic<int> minutes_left{patience_minutes};
std::atomic<bool> paused{false};
std::atomic<bool> started{false};

// What stands behind the next ':' of `text`, up to the line's end; moves `text` behind it.
std::string next_version(std::string &text) {
    const std::size_t colon = text.find(':');
    if (colon == std::string::npos) return {};
    const std::size_t end = std::min(text.find_first_of("\r\n", colon), text.size());
    const std::string version = text.substr(colon + 1, end - colon - 1);
    text.erase(0, end);
    return version;
}

// Once a second. The console sees how long the unit still waits for an operator.
void watch_countdown(std::uint32_t, void *) {
    static int seconds = 0;
    if (++seconds < 60) return;
    seconds = 0;
    if (paused) return;
    const int minutes = safe_mode_minute_tick();
    log_printf(LOG_DEBUG, "--SAFE MODE (%s) -- %d minutes before restart\n",
               safe_mode_name(safe_mode), minutes);
    if (minutes <= 0) unit_go_down(unit_end::restart, "Safe mode has ended");
}

} // namespace

int engmode_init(int value) {
    if (safe_mode == SAFE_MODE_NONE) return value;
    if (started.exchange(true)) return 16;
    log_printf(LOG_DEBUG, "ENGMODE: initialise engineering mode functions & start timer\n");
    minutes_left = patience_minutes;
    paused = false;
    tn_cmd_add("COPY_VIDEO", copy_video, "Copy video directory from drive to drive\r\n");
    timer_add_second_callback(watch_countdown, nullptr, 0, "safe mode");
    return 0;
}

int safe_mode_minutes(const int *minutes) {
    if (minutes != nullptr) minutes_left = *minutes;
    return minutes_left;
}

int safe_mode_minute_tick() {
    return --minutes_left;
}
void safe_mode_pause(bool now) {
    paused = now;
}
bool safe_mode_paused() {
    return paused;
}

void safe_mode_operator_active() {
    if (safe_mode != SAFE_MODE_NONE) minutes_left = patience_minutes;
}

loader_versions engmode_read_loader_version() {
    loader_versions versions{};
    const std::string path = path_join(eeprom_boot.appdrive, "/bin/loader.txt");
    const int file = posix::open(path.c_str(), posix::RDONLY);
    if (file < 0) {
        log_printf(LOG_DEBUG, "ENGMODE: failed to open %s for loader version file\n", path.c_str());
        return versions;
    }
    char contents[256];
    const int length = posix::read(file, contents, sizeof contents);
    posix::close(file);
    std::string text(contents, length > 0 ? static_cast<std::size_t>(length) : 0);
    log_printf(LOG_DEBUG, "ENGMODE: file contents:\n%s\n", text.c_str());
    std::snprintf(versions.first, sizeof versions.first, "%s", next_version(text).c_str());
    std::string second = next_version(text);
    if (const std::size_t end = second.find(')'); end != std::string::npos) second.resize(end + 1);
    std::snprintf(versions.second, sizeof versions.second, "%s", second.c_str());
    log_printf(LOG_DEBUG, "ENGMODE: Intermediate loader version <%s / %s>\n", versions.first,
               versions.second);
    return versions;
}
