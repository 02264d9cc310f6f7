// What the files of this module share. All but the settings belongs to the thread "SMS".
#pragma once

#include "vehicle/sms/sms.h"

#include "fs/posix/descriptor.h"

#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace sms {

// ---------------------------------------------------------------- settings (settings.cpp)

enum enabled_bit : std::uint32_t { TAKES_REPORTS = 0x1, IN_WORDS = 0x100 };

struct settings {
    int port = -1; // of the modem, 0 being COM1; -1: none, or it's there for something else
    std::string pin;
    std::string service_centre;
    std::string server;
    std::string destination;
    std::string password;
    std::uint32_t enabled = 0;
    std::string callback_host;
    std::string callback_profile;
};
settings current();
void forget_pin();
void note_callback(const std::string &host, const std::string &profile);
void show_signal(const std::string &strength, const std::string &errors);

// ---------------------------------------------------------------- texts (texts.cpp)

// Control characters become blanks: one of them ends a message, and what follows is a command.
std::string one_line(std::string_view text);
// Digits with a leading "+", as a modem may be told; "" when the text is no telephone number.
std::string phone_number(std::string_view text);
// A name or an address that may become a part of a path.
bool is_host(std::string_view text);
// A received text as logs may show it, without its password.
std::string without_password(const std::string &text, const std::string &password);

// ---------------------------------------------------------------- the modem's language (talk.cpp)

enum class ending { ok, refused, silent };
struct answer {
    ending end = ending::silent;
    std::vector<std::string> lines; // without the echo
    std::string last;               // "OK", "+CMS ERROR: 38"

    // What stands behind "+CSQ:"; "" when no line begins so.
    std::string value(std::string_view name) const;
};
answer ask(int line, const std::string &command);
bool is_plugged_in(int line);
// Whether a modem answers at all; it learns the line's speed by it.
bool wakes_up(int line);
// Its answer holds texts of strangers, which may look like its end.
answer ask_for_texts(int line, const std::string &command);

enum class outcome { sent, refused, no_modem };
struct delivery {
    outcome result = outcome::refused;
    std::string response;
};
delivery sms_send_gsm(int line, const std::string &number, const std::string &text);

// ---------------------------------------------------------------- the SIM card (card.cpp)

// What the card needs before it sends.
class sim_card {
  public:
    bool initialise(int line, const settings &now);

  private:
    bool enter_pin(int line, const std::string &pin);
    bool set_text_format(int line);
    bool set_service_centre(int line, const std::string &wanted);
    bool refuse_pin();
    bool complain(const char *why);

    std::string tried_pin_;      // of which the modem hasn't said yet whether it's right
    const char *complaint_ = ""; // the last one, which the log is told once
};

// ---------------------------------------------------------------- the modem (modem.cpp)

class modem {
  public:
    // Once a round: finds it, sets it up, or notices that it has gone.
    void look(const settings &now);
    // To be called only while it's ready.
    int line() const { return line_.fd(); }
    bool is_ready() const { return is_ready_; }
    void set_up_again() { is_ready_ = false; }
    void read_signal();

  private:
    void open();
    void leave_port();
    void lose();

    int port_ = -1;
    posix::descriptor line_;
    bool is_present_ = false;
    bool is_ready_ = false;
    sim_card card_;
    std::uint64_t next_try_ms_ = 0;
    int silent_signals_ = 0;
};

// ---------------------------------------------------------------- sending (outbox.cpp)

class outbox {
  public:
    outbox();
    explicit operator bool() const { return static_cast<bool>(pipe_); }
    // Takes what others have written, and tries the next message.
    void work(modem &by, const settings &now);

  private:
    struct message {
        std::string destination;
        std::string text;
        bool is_alarm = false;
        bool is_noted = false;           // that it has to wait
        std::uint64_t not_before_ms = 0; // after a refusal
    };
    enum class fate { done, waits, refused };
    void fetch();
    void take_alarms();
    void take_line(const std::string &taken_line, bool is_alarm);
    bool make_room();
    fate deliver(message &own, modem &by, const settings &now);

    posix::descriptor pipe_;
    std::string line_;
    std::deque<message> waiting_;
    std::uint64_t next_try_ms_ = 0; // while there is no way out
};
// For the unit's own services: 0, or -1 when nobody takes it.
int send_line(const std::string &destination, const std::string &text);
// The same for an alarm, which goes before the texts of others.
int send_alarm(const std::string &destination, const std::string &text);

// ---------------------------------------------------------------- receiving (inbox.cpp)

class inbox {
  public:
    // Runs what has arrived, each message once, and deletes it.
    void sms_poll_received(modem &from, const settings &now);

  private:
    std::vector<std::string> undeleted_; // that were run
};

// ---------------------------------------------------------------- commands (commands.cpp)

void sms_command(const std::string &text, const std::string &sender);

// ---------------------------------------------------------------- reports (reports.cpp)

// "TIMED?Bus 7&1767225600&51.500000&-0.100000&12.0&90.0&Depot", or in words.
std::string report(const char *name, bool in_words);
// The present position as reports have it, or none: "&&&&&", and "" in words.
std::string position_text(bool in_words);
// A report of another unit becomes a line for scripts. False when it's none.
bool sms_csv_report(const std::string &text, const std::string &sender);

// The pipe of those lines, which keeps what comes before a script reads it.
class script_pipe {
  public:
    void look(const settings &now); // once a round

  private:
    posix::descriptor pipe_;
};

class report_timer {
  public:
    void look(const settings &now);

  private:
    std::uint32_t minutes_ = 0;
    std::uint32_t enabled_ = 0;
    std::uint64_t due_ms_ = 0;
};

// ---------------------------------------------------------------- logs (logs.cpp)

// "sms.txt": what was sent. `way` is "SMS" or "TCP".
void log_sent(const char *way, const std::string &to, const std::string &text,
              const std::string &response);
void log_waiting(const std::string &to, const std::string &text);
// "sms_srv.txt": what was received.
void log_received(int location, const std::vector<std::string> &lines);

} // namespace sms
