// What the files of this module share.
#pragma once

#include "net/modem/modem.h"

#include "runtime/sync/guarded.h"

#include <array>
#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace modems {

// ---------------------------------------------------------------- types of modems (types.cpp)

enum class modem_kind { dials = 0, router = 1, always_on = 2 };

struct modem_type {
    std::string code;
    std::string name;
    std::string reset;
    std::string init;
    std::string save;
    bool negates_ready = false; // while it's initialised
    modem_kind kind = modem_kind::dials;
};
// Those of "modems.ini" come first. They stay as they are until the unit restarts.
const std::vector<modem_type> &types();
void load_types();
std::vector<modem_type> parse_types(std::string_view text);
// The first one whose code the text begins with.
const modem_type *find_type(std::string_view code);

bool is_cable(std::string_view code);

// ---------------------------------------------------------------- speaking (speak.cpp)

void drop_input(int line);
void set_ready(int line, bool on);
bool has_carrier(int line);
bool has_modem(int line);
// Whether a modem answers, with 100 ms between the characters, so that it learns the speed.
bool wake_modem(int line);
std::string ask_type(int line);

// Gathers lines from what arrives bit by bit; without line ends and empty lines.
class line_reader {
  public:
    // Null when no whole line is there yet.
    std::optional<std::string> next(int line);

  private:
    std::string text_;
};

// ---------------------------------------------------------------- ports (dial.cpp)

inline constexpr int port_count = 2; // serial ports that can have a modem: COM1 and COM2

enum dial_result : unsigned { CONNECTED = 1, FAILED = 2, TIMED_OUT = 4 };

// Somebody who waits for a connection. He may have gone before it stands.
struct dial_request {
    explicit dial_request(std::string wanted) : profile(std::move(wanted)) {
        OS_EVENT_FLAG_CREATE(&result, "DIALOUT");
    }
    const std::string profile;
    os_event_flags result;
};

struct port_state {
    bool has_manager = false;
    int state = 0;                           // of its manager
    std::string connected;                   // the profile that was dialled, while it's connected
    bool is_kept = false;                    // until it's lost or ended by hand
    std::vector<std::string> users;          // the profiles of all who haven't hung up
    std::shared_ptr<dial_request> request;   // that the manager hasn't taken
    std::shared_ptr<dial_request> under_way; // that it hasn't answered
    bool is_to_hang_up = false;
    std::uint64_t awaited_until = 0; // by those who wait for the line to call somebody else
    bool is_to_restart = false;
    std::string once; // to be sent after the next initialisation
};
os_guarded<std::array<port_state, port_count>> &ports();
// Has the port's manager look at once.
void wake_manager(int port);
void wait_for_news(int port, int milliseconds);

std::string port_name(int port); // "COM1"
// Nobody takes what was asked of the port.
void refuse_requests(int port);
void start_missing_managers();

// "COM1", "ppp0" or "PPP_Link1"; -1 for a port without a manager.
int find_port(const std::string &name);

// ---------------------------------------------------------------- managers (manager.cpp)

void manage(std::intptr_t port, void *);

// ---------------------------------------------------------------- settings (settings.cpp)

int idle_seconds();  // after which a call ends; 0: never
void show_address(); // of the first connection, in its variables

void add_commands();

} // namespace modems
