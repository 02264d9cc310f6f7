// The console's command.
#include "telemetry/download/internal.h"

#include "runtime/commands/commands.h"
#include "runtime/terminal/terminal.h"
#include "telemetry/download/download.h"

#include <array>
#include <cstdio>
#include <string>
#include <string_view>

#include <strings.h>

namespace {

void show_progress() {
    const dome_download_progress now = dome_download_look();
    switch (now.state) {
    case DOME_IDLE: tn_printf("Progress: IDLE\r\n"); break;
    case DOME_RUNS:
    case DOME_WAITS:
        tn_printf("Progress: DOWNLOADING %zu of %zu bytes ( %zu%% complete)\r\n", now.sent,
                  now.size, now.size != 0 ? now.sent * 100 / now.size : 0);
        break;
    case DOME_UPGRADES: tn_printf("Progress: UPGRADING\r\n"); break;
    case DOME_FAILED: tn_printf("Progress: ABORTED\r\n"); break;
    }
}

int dome_dload(tn_session *session) {
    std::array<char, 16> what{};
    std::array<char, 256> one{}, two{};
    int dome = 0;
    unsigned from = 0;
    const int words = std::sscanf(session->line, "%*s %15s %d %255s %255s %u", what.data(), &dome,
                                  one.data(), two.data(), &from);
    const auto is = [&](const char *name) { return strcasecmp(what.data(), name) == 0; };
    int result = 0;
    if (words >= 4 && is("start"))
        result = dome_download_start(dome, one.data(), two.data(), from);
    else if (words == 2 && is("resume"))
        result = dome_download_resume(dome);
    else if (words == 3 && is("upgrade"))
        result = dome_upgrade(dome, one.data());
    else if (words == 2 && is("abort"))
        result = dome_download_abort(dome);
    else if (words == 2 && is("progress"))
        show_progress();
    else
        tn_printf("Usage 1: dome_dload start <dome_id> <src_filename> <dest_filename>\r\n"
                  "Usage 1: dome_dload start <dome_id> <src_filename> <dest_filename> "
                  "<start_pos>\r\n"
                  "Usage 2: dome_dload resume <dome_id>\r\n"
                  "Usage 3: dome_dload upgrade <dome_id> <dest_filename>\r\n"
                  "Usage 4: dome_dload abort <dome_id>\r\n"
                  "Usage 5: dome_dload progress <dome_id>\r\n");
    if (result != 0) tn_printf("%s\r\n", tlm_reason(result));
    return 0;
}

} // namespace

void dome_download_add_command() {
    tn_cmd_add("DOME_DLOAD", dome_dload, nullptr);
}
