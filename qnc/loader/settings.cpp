#include "cmd/services/services.h"
#include "qnc/library/connection.h"
#include "qnc/loader/internal.h"
#include "qnc/loader/loader.h"

#include "alarms/services/services.h"
#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "drives/services/services.h"
#include "fs/api/api.h"
#include "platform/kernel/kernel.h"
#include "qnc/source/source.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <mutex>

namespace {

constexpr std::size_t stack_size = 0x8000;

std::array<char, 256> cscript;
std::array<char, 256> cscript_language;
std::array<char, 32> script_language;
sv_word cscript_stack_size{0x10000};
sv_word are_disabled{0};

// What "cscript" names is run by a thread of its own: its change may come from a thread that can't
// wait, with all settings locked.
struct {
    std::mutex lock;
    std::string known, wanted;
} requested;
kernel::semaphore changed{0};

void on_cscript(const sv_change &) {
    const std::lock_guard hold(requested.lock);
    if (requested.known == cscript.data()) return;
    requested.known = requested.wanted = cscript.data();
    changed.post();
}

void forget_request() {
    const std::lock_guard hold(requested.lock);
    requested.wanted.clear();
}

void run_requests(std::intptr_t, void *) {
    constexpr std::uint32_t largest = 1 << 20;
    for (;;) {
        changed.wait();
        std::string name;
        {
            const std::lock_guard hold(requested.lock);
            name.swap(requested.wanted);
        }
        const std::string path = qnc_path_of(name);
        if (name.empty()) continue;
        log_printf(LOG_DEBUG, "QNCSTUB: qnc_exec_script script = %s\n", name.c_str());
        if (path.empty() || qnc_exec_file(path, {}, std::min(cscript_stack_size.load(), largest)))
            log_printf(LOG_ERROR, "QNCSTUB: cscript %s can't be run\n", name.c_str());
    }
}

void add_settings() {
    static const sv_definition settings[] = {
        {"cscript", SV_STRING, cscript.data(), static_cast<int>(cscript.size()), 1, on_cscript,
         "Script in the folder qnc that runs when this is set, and at each start"},
        {"cscript_language", SV_STRING, cscript_language.data(),
         static_cast<int>(cscript_language.size()), 1, nullptr, "Free for scripts: their language"},
        {"cscript_stacksize", SV_UNSIGNED, &cscript_stack_size, 4, 1, nullptr,
         "Stack of the script that cscript names, in bytes"},
        {"script_language", SV_STRING, script_language.data(),
         static_cast<int>(script_language.size()), 1, nullptr, "Free for scripts: their language"},
        {"script_disable", SV_UNSIGNED, &are_disabled, 4, 1, nullptr,
         "1: no script runs by itself when the unit starts"},
    };
    sv_register(SV_SYSTEM, settings);
}

} // namespace

static int serve(int socket, const std::string &script, const std::string &listener) {
    const qnc_connection peer(socket);
    const std::string path = qnc_path_of(script);
    return path.empty() ? -1 : qnc_run(path, {listener});
}

void qnc_startup_init() {
    qnc::add_commands();
    add_settings();
    alarm_calls.run_script = [](const std::string &path, const std::string &argument) {
        return qnc_exec_file(path, {argument}, stack_size);
    };
    cmd_calls.serve_by_script = serve;
    cmd_calls.file_copied = [](const std::string &path) { qnc_file_arrived("", path.c_str()); };
    drive_calls.run_script = [](const std::string &path) { return qnc_run(path, {}); };
    // Somebody may have mended the card's scripts on his computer.
    fs_mount_monitor([](const fs_mount_record &, bool) { qnc::cache_clear(); }, nullptr, nullptr,
                     nullptr, true);
}

void qnc_file_arrived(const char *, const char *name) {
    const std::string extension = path_get_extension(name);
    for (const char *const each : {"c", "h", "t"})
        if (stricmp(extension, each) == 0) qnc::cache_clear();
}

bool qnc_is_enabled() {
    return safe_mode == SAFE_MODE_NONE && are_disabled == 0;
}

void qnc_start() {
    constexpr int priority = 10;
    if (qnc_is_enabled())
        qnc_exec_file(qnc_folder() + "default.c", {}, stack_size);
    else
        forget_request(); // of the stored settings
    create_task("cscript", run_requests, 0, nullptr, 8192, priority);
}

std::string qnc_path_of(const std::string &name) {
    const bool leads_out = name.find("..") != std::string::npos || name.find(':') != name.npos;
    return name.empty() || leads_out ? "" : qnc_folder() + name;
}
