#include "cmd/console/console.h"

#include "board/hwconfig/hwconfig.h"
#include "cmd/autotest/autotest.h"
#include "cmd/builtin/builtin.h"
#include "cmd/console/upload.h"
#include "cmd/engmode/engmode.h"
#include "cmd/filecmd/filecmd.h"
#include "cmd/mci/mci.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "web/activity/activity.h"
#include "web/realms/realms.h"
#include "web/users/users.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

namespace {

constexpr std::size_t longest_line = 126;
constexpr int longest_user = 31;
constexpr int most_attempts = 3;
constexpr int most_keys = 8192; // in a minute, without a line that ends
constexpr std::uint32_t patience_seconds = 900;
constexpr int shortest_nap_ms = 10;
constexpr int longest_nap_ms = 200;

constexpr int escape = 27;
constexpr int control_d = 4;
constexpr int delete_key = 127;

using login = console_session::login;

constexpr const char *banner =
    " This engineering server will execute engineering and cofiguration\r\n"
    "  commands\r\n\n"
    " There are limited line editing capabilities. If the command is not\r\n"
    "  recognised, the server will echo what you type. The command parser\r\n"
    "  will also respond to MCI commands.\r\n\n"
    " To exit type 'quit' or control D\r\n"
    " Type 'help' to list the Telnet commands\r\n"
    " Type '?' to list the disk commands\r\n"
    " Type 'EscM\\help' to list the MCI commands\r\n"
    "\r\n"
    " \r\n";

// Any page can have a browser send lines of its choice to a port, with a request's head before
// them.
bool is_from_browser(std::string_view line) {
    constexpr std::array beginnings{"GET /", "HEAD /", "POST /", "Host:"};
    return std::ranges::any_of(
        beginnings, [&](std::string_view each) { return strnicmp(line, each, each.size()) == 0; });
}

class console {
  public:
    explicit console(console_session &session) : session_(session) {}

    void run() {
        start();
        while (!over_) {
            const int key = tn_getc();
            if (key == tn_gone) break;
            if (key == tn_nothing)
                idle();
            else
                take(key);
        }
        finish();
    }

  private:
    bool is_serial() const { return session_.socket < 0; }

    void start() {
        log_printf(LOG_DEBUG, "TN_CMD: process telnet requests\n");
        session_.telnet.network = !is_serial();
        t_server_start(session_.telnet);
        last_input_ = timer_get_ticks();
        if (session_.state == login::done_quietly) return;
        tn_cmd_welcome();
        const bool ask = session_.state != login::done &&
                         realm_requires_login(is_serial() ? "Serial" : "Telnet");
        if (ask) {
            session_.state = login::wants_name;
            vt_puts("Username: ");
        } else {
            enter_session();
            prompt();
        }
    }

    void finish() {
        upload_abandon(session_);
        if (is_serial())
            log_printf(LOG_DEBUG, "TN_CMD: exit serial process_telnet_requests\n");
        else
            log_printf(LOG_DEBUG, "TN_CMD: exit remote process_telnet_requests %d / %d\n",
                       session_.socket, OS_SOCK_IS_CONNECTED(session_.socket));
        if (entered_) log_session("finished");
    }

    void enter_session() {
        session_.state = login::done;
        entered_ = true;
        log_session("started");
    }

    void log_session(const char *what) {
        if (is_serial())
            user_log_printf(USER_LOG_TELNET, session_.user, "terminal session %s", what);
        else
            user_log_printf(USER_LOG_TELNET, session_.user, "telnet session %s from %s", what,
                            session_.peer);
    }

    void prompt() { vt_puts(console_prompt().c_str()); }

    // ------------------------------------------------------------ input

    void idle() {
        if (upload_is_active(session_)) {
            upload_check();
            if (!upload_is_active(session_)) prompt();
        }
        const std::uint32_t quiet = timer_ticks_since(last_input_) / 1000;
        if (!is_serial() && quiet > patience_seconds) {
            log_printf(LOG_DEBUG, "TN_CMD: no data for %u seconds, closing server\n", quiet);
            over_ = true;
            return;
        }
        tn_wait_input(session_.socket, nap_);
        nap_ = std::min(nap_ + 1, longest_nap_ms);
    }

    // Nobody types that. Hundreds of such peers would take the processor from the cameras.
    bool is_flood() {
        constexpr std::uint32_t minute = 60'000;
        if (timer_ticks_since(counted_since_) > minute) {
            counted_since_ = timer_get_ticks();
            keys_ = 0;
        }
        return ++keys_ > most_keys;
    }

    void take(int key) {
        last_input_ = timer_get_ticks();
        nap_ = shortest_nap_ms;
        // A line ends in CR LF or CR NUL: the second one is no part of what follows.
        const bool ends_line = previous_ == '\r' && (key == '\n' || key == '\0');
        previous_ = upload_is_active(session_) ? 0 : key;
        if (ends_line) return;
        if (upload_is_active(session_)) {
            upload_take(key);
            upload_check();
            return;
        }
        if (!is_serial() && is_flood()) {
            log_printf(LOG_DEBUG, "TN_CMD: %d bytes without a line, closing server\n", most_keys);
            over_ = true;
            return;
        }
        if (key == TELNET_IAC && !is_serial()) {
            take_protocol();
            return;
        }
        echo(key);
        edit(key);
        if (session_.name_attempts > most_attempts || session_.password_attempts > most_attempts)
            over_ = true;
    }

    // What follows an IAC. The commands that aren't options (a client's Ctrl-C sends one) have no
    // meaning here.
    void take_protocol() {
        const int verb = next_byte();
        if (verb >= TELNET_WILL && verb <= TELNET_DONT) {
            t_server_answer(session_.telnet, verb, next_byte());
            std::fflush(OS_THREAD_STDOUT_GET());
        } else if (verb == TELNET_SB) {
            t_server_suboption(session_.telnet);
        }
    }

    // The rest of a sequence follows at once, or the peer is broken.
    int next_byte() {
        for (int waited = 0; waited < 10; ++waited) {
            const int byte = tn_getc();
            if (byte != tn_nothing) return byte;
            tn_wait_input(session_.socket, shortest_nap_ms);
        }
        return tn_nothing;
    }

    void echo(int key) {
        if (key == '\b' || key == delete_key) {
            if (session_.length > 0) t_server_rubout(session_.telnet);
            return;
        }
        const bool unit_echoes = is_serial() || session_.telnet.echo == option_state::agreed;
        if (key < ' ' || key >= delete_key || !unit_echoes) return;
        if (session_.telnet.mode == echo_mode::off) return;
        std::fputc(session_.telnet.mode == echo_mode::masked ? '*' : key, OS_THREAD_STDOUT_GET());
        std::fflush(OS_THREAD_STDOUT_GET());
    }

    void edit(int key) {
        switch (key) {
        case '\0': break;
        case control_d: over_ = true; break;
        case '\b':
        case delete_key: rub_out(); break;
        case '\r':
        case '\n':
            if (session_.length == 0) break;
            enter();
            std::fflush(OS_THREAD_STDOUT_GET());
            session_.length = 0;
            session_.line[0] = '\0';
            break;
        default:
            if (session_.length == longest_line) break;
            session_.line[session_.length++] = static_cast<char>(key);
            session_.line[session_.length] = '\0';
        }
    }

    void rub_out() {
        if (session_.length == 0) return;
        session_.line[--session_.length] = '\0';
        switch (session_.state) {
        case login::wants_name: tn_printf("\rUsername: %s", session_.line); break;
        case login::wants_password:
            tn_printf("\rPassword: %s", std::string(session_.length, '*').c_str());
            break;
        case login::done: tn_printf("\r%s%s", console_prompt().c_str(), session_.line); break;
        case login::done_quietly: break;
        }
        std::fflush(OS_THREAD_STDOUT_GET());
    }

    // ------------------------------------------------------------ a whole line

    void enter() {
        keys_ = 0;
        if (is_from_browser(session_.line)) {
            log_printf(LOG_DEBUG, "TN_CMD: a browser isn't an operator, closing server\n");
            over_ = true;
            return;
        }
        switch (session_.state) {
        case login::wants_name: take_name(); break;
        case login::wants_password: take_password(); break;
        case login::done:
        case login::done_quietly: run_command(); break;
        }
    }

    void take_name() {
        ++session_.name_attempts;
        if (validate_username(session_.line, session_.socket)) session_.password_attempts = 0;
        std::snprintf(session_.user, longest_user + 1, "%.*s", int{longest_user}, session_.line);
        session_.state = login::wants_password;
        t_server_set_echo(session_.telnet, echo_mode::masked);
        tn_printf("\r\nPassword: ");
    }

    void take_password() {
        ++session_.password_attempts;
        std::string realm;
        const bool accepted = validate_user(session_.user, session_.line, session_.socket, &realm);
        std::memset(session_.line, 0, session_.length);
        useracc_log_login(session_.user, nullptr, session_.socket, accepted);
        if (accepted) {
            visit_.emplace(realm, session_.user);
            vt_newline();
            enter_session();
            tn_printf("%s", banner);
            prompt();
        } else {
            session_.state = login::wants_name;
            session_.user[0] = '\0';
            tn_printf("\r\nUsername: ");
        }
        t_server_set_echo(session_.telnet, echo_mode::plain);
    }

    void run_command() {
        vt_newline();
        if (stricmp(session_.line, "QUIT") == 0) {
            over_ = true;
            return;
        }
        if (visit_ && visit_->is_over()) {
            tn_printf("Your account has changed: log in again\r\n");
            over_ = true;
            return;
        }
        {
            const tn_operator typing([this] { return visit_ && visit_->is_over(); });
            if (tn_cmd_dispatch(session_.line, &session_) != 0) run_other_language();
        }
        if (!upload_is_active(session_)) prompt();
        last_input_ = timer_get_ticks(); // a long command isn't a silent operator
    }

    void run_other_language() {
        if (session_.line[0] == escape || session_.line[0] == '$') {
            const char *message = session_.line + 1;
            user_log_console(session_, "<esc>" + mci_loggable(message));
            process_mci_msg(message);
        } else if (file_cmd_dispatch(session_.line) < 0) {
            tn_printf("===> %s\r\n", session_.line);
        }
    }

    console_session &session_;
    std::optional<realm_visit> visit_; // of who had to log in
    bool over_ = false;
    bool entered_ = false;
    std::uint32_t last_input_ = 0;
    int nap_ = shortest_nap_ms;
    int previous_ = 0; // the last key that was typed
    int keys_ = 0;     // since the last line
    std::uint32_t counted_since_ = 0;
};

int help(tn_session *session) {
    safe_mode_operator_active();
    tn_printf(" This engineering server will execute the following commands\r\n"
              " There are limited line editing capabilities and if the command\r\n"
              "  is not recognised, the server will echo what you type\r\n"
              " To exit type 'quit' or control D\r\n"
              " Type 'help' to display this message\r\n"
              "\r\n");
    char filter[16] = {};
    const bool filtered = std::sscanf(session->line, "%*s %15s", filter) == 1;
    tn_cmd_list(OS_THREAD_STDOUT_GET(), filtered ? filter : nullptr);
    tn_printf(" \r\n"
              " The command parser will also respond to MCI commands. To list the\r\n"
              " available commands type EscM\\HELP \r\n"
              " \r\n"
              " \r\n");
    return 0;
}

} // namespace

void process_telnet_requests(console_session &session) {
    console(session).run();
}

void tn_cmd_welcome() {
    tn_printf("Welcome to the %s command line processor\r\n", hw_config.display_name.c_str());
    std::fflush(OS_THREAD_STDOUT_GET());
}

void console_init() {
    builtin_commands_init();
    autotest_init();
    user_log_init();
    tn_cmd_add("HELP", help, "Lists help for all the installed commands\r\n");
    tn_cmd_add("APP_LOAD", app_load, nullptr);
}
