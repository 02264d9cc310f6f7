/*
 * Writes analytics events into a pipe for each camera, as long as that camera's setting isn't 0.
 * The pipe is opened by the first event that finds the setting raised, stays open in a table
 * behind one lock, and is closed by the first event that finds the setting at 0.
 */
#include "analytics/eventpipes/eventpipes.h"

#include "fs/posix/posix.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "sysvars/pipedev/pipedev.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <string>

namespace {

constexpr std::size_t cameras = 8;

std::array<sv_word, cameras> is_read; // "va_script_running_00"

struct event_pipe {
    int file = -1;
    std::string name;
};
// Built at the first call. The lock covers the whole table, so events of different cameras are
// written one after another.
os_guarded<std::array<event_pipe, cameras>> &pipes() {
    static os_guarded<std::array<event_pipe, cameras>> all("va_events");
    return all;
}

bool open(event_pipe &own, std::size_t camera) {
    if (own.file >= 0) return true;
    own.name = str_printf("va_events_%02zu", camera);
    // The name is chosen anew at each opening. If that fails, file stays negative and the next
    // event tries again.
    if (!pipe_exists(own.name.c_str())) own.name = str_printf("va_custom_%02zu", camera);
    own.file = posix::open(("/tool/pipe/" + own.name).c_str(), posix::WRONLY);
    if (own.file < 0)
        log_printf(LOG_DEBUG, "ANALYTICS: failed to open pipe %s\n", own.name.c_str());
    else
        log_printf(LOG_DEBUG, "ANALYTICS: write events to pipe %s for camera %zu\n",
                   own.name.c_str(), camera + 1);
    return own.file >= 0;
}

} // namespace

void va_event_pipes_init() {
    for (std::size_t camera = 0; camera < cameras; ++camera) {
        const std::string name = str_printf("va_script_running_%02zu", camera);
        const sv_definition row[] = {{name.c_str(), SV_UNSIGNED | SV_NO_STORE, &is_read[camera], 4,
                                      1, nullptr,
                                      "Set by a script that reads the camera's analytics events"}};
        sv_register(SV_ANALYTICS, row);
    }
}

void va_event_write(int camera, std::string_view event) {
    // Checked before the cast below, where camera 0 would turn into a huge index.
    if (camera < 1 || camera > static_cast<int>(cameras)) return;
    const auto index = static_cast<std::size_t>(camera - 1);
    const auto all = pipes().lock();
    event_pipe &own = (*all)[index];
    if (is_read[index] == 0) { // the next script may read the other pipe
        if (own.file >= 0) posix::close(own.file);
        own.file = -1;
        return;
    }
    if (!open(own, index)) return;
    const auto written = posix::write(own.file, event.data(), event.size());
    // An error and a short count both differ from the size. Either is only logged, and the rest
    // isn't kept for later.
    if (written != static_cast<std::int64_t>(event.size()))
        log_printf(LOG_DEBUG, "ANALYTICS: Only written %d out of %zu bytes to %s\n",
                   static_cast<int>(written), event.size(), own.name.c_str());
}
