// The console's commands.
#include "runtime/commands/commands.h"
#include "cmd/mci/mci.h"
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/registry/sysvars.h"
#include "telemetry/frontend/internal.h"
#include "telemetry/manager/manager.h"

#include <cstdio>
#include <cstdlib>
#include <string>

namespace telemetry_frontend {

int wait_for_key(int socket) {
    constexpr int longest_nap_ms = 200;
    for (int nap_ms = 1;; nap_ms = std::min(nap_ms + 1, longest_nap_ms)) {
        if (const int key = tn_getc(); key != tn_nothing) return key;
        tn_wait_input(socket, nap_ms);
    }
}

namespace {

int send_keys(tn_session *session) {
    std::array<char, 256> keys{};
    if (std::sscanf(session->line, "%*s %255s", keys.data()) != 1) {
        tn_printf("Usage: tlmcmd <*command>\r\n");
        return 0;
    }
    tn_printf(telem_local_chars_send(keys.data()) == 0 ? "OK\r\n" : "Telemetry isn't running\r\n");
    return 0;
}

int steer(tn_session *session) {
    const int keyboard = telem_new_keyboard();
    tn_printf(">>>>>Telemetry test mode\r\n>>>>>Ctrl-D to exit\r\n\n");
    std::fflush(OS_THREAD_STDOUT_GET());
    for (int key = 0; key != end_of_keys && key != tn_gone; key = wait_for_key(session->socket)) {
        if (key != 0) {
            const char typed = static_cast<char>(key);
            telem_keys_from(keyboard, {&typed, 1});
            std::fputc(key, OS_THREAD_STDOUT_GET());
            std::fflush(OS_THREAD_STDOUT_GET());
        }
    }
    telem_keys_from(keyboard, {&end_of_keys, 1});
    tn_printf("\r\n\n");
    log_printf(LOG_DEBUG, "TELEM: exit telemetry mode function\n");
    return 0;
}

int switch_debug(tn_session *session) {
    int on = 0;
    if (std::sscanf(session->line, "%*s %d", &on) != 1) {
        tn_printf("No parameter specified (1:Debug On, 0:Debug Off)\r\n");
        return 0;
    }
    tn_printf("%s telemetry debug messages\r\n", on != 0 ? "Enabling" : "Disabling");
    set_sysvar("tlm_verbose_debug", on != 0 ? "1" : "0");
    return 0;
}

// The same for the machine command language.
int debug_command(const std::string &message) {
    constexpr int missing = 1;
    constexpr int out_of_range = 3;
    std::string value;
    if (!mci_get_field(message, 2, &value)) return mci_refuse(missing, "MISSING ARGUMENT\\1");
    if (value != "0" && value != "1")
        return mci_refuse(out_of_range, "INVALID ARGUMENT\\1\\OUT OF RANGE");
    set_sysvar("tlm_verbose_debug", value.c_str());
    return mci_ok();
}

// SEND_KEY\54 and SEND_KEY\0x36 are the key "6", typed at the unit.
int send_key(const std::string &message) {
    std::string text;
    if (!mci_get_field(message, 2, &text) || text.empty()) return mci_refuse(1, "BAD ARGUMENT\\1");
    const int base = strnicmp(text, "0x", 2) == 0 ? 16 : 10;
    char *end = nullptr;
    const long key = std::strtol(text.c_str(), &end, base);
    if (*end != '\0') return mci_refuse(2, "BAD ARGUMENT\\1");
    const char typed = static_cast<char>(key);
    if (key >= 1 && key <= 255 && telem_local_chars_send({&typed, 1}) == 0) return mci_ok();
    tn_printf("Error - key=%ld\r\n", key);
    return 3;
}

int show_status(tn_session *session) {
    int camera = 0;
    if (std::sscanf(session->line, "%*s %d", &camera) != 1) {
        tn_printf("Usage: TLM_CAM_STATUS <camera number>\r\n");
        return 0;
    }
    tlm_status_dump(camera - 1);
    return 0;
}

} // namespace

void add_commands() {
    tn_cmd_add("TLMCMD", send_keys, "Send Telemetry commands to local controller\r\n");
    tn_cmd_add("TLMMODE", steer, "Send all keys to telemetry, Ctrl-D to quit\r\n");
    tn_cmd_add("TLMDEBUG", switch_debug, "Telemetry debug messages on (1), off (0)\r\n");
    tn_cmd_add("TELEM_SH", remote_shell, nullptr);
    mci_cmd_add({"TELM_DEBUG", debug_command, nullptr});
    mci_cmd_add({"SEND_KEY", send_key, "type a telemetry key at the unit, by its number", "\\<key>",
                 mci_topic::video});
    tn_cmd_add("TLM_CAM_STATUS", show_status, "Show a camera's current telemetry context\r\n");
}

} // namespace telemetry_frontend
