// A disk of a shelf, with the commands that are on their way to it.
#pragma once

#include "drives/aoe/frames.h"
#include "platform/net/net.h"
#include "runtime/sync/sync.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <compare>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>

namespace aoe {

// Where a disk is.
struct place {
    lan::mac shelf_address{};
    std::uint16_t shelf = 0;
    std::uint8_t slot = 0;
    auto operator<=>(const place &) const = default;
};
std::string device_name(const place &where);
std::string mac_text(const place &where); // the shelf's

// One of the unit's network ports, as the disks see it. Any thread may send.
class port {
  public:
    port(std::string name, int number) : name_(std::move(name)), number_(number) {}
    virtual ~port() = default;
    // False when it can't be sent now.
    virtual bool send(const frame &wanted, const lan::mac &to) = 0;
    virtual std::size_t longest_frame() const = 0; // behind the Ethernet header

    const std::string &name() const { return name_; }
    int number() const { return number_; }

  private:
    std::string name_;
    int number_;
};

// Settings: milliseconds for a frame with data, and how often one is sent before the disk is away.
extern sv_int rdwr_timeout;
extern sv_int max_retries;

struct job; // a command that somebody waits for

class disk {
  public:
    disk(port &via, const place &where, int number);
    const place &where() const { return where_; }
    const port &via() const { return port_; }
    int number() const { return number_; }

    // Waits until it is done. 0 when its status tells, or minus an error number.
    int execute(icb &command);
    // Both belong to the string that the shelf keeps for the disk.
    int read_string(std::string *text);
    int write_string(const std::string &text);

    // ------------------------------------------------------------ for the port's thread

    void take_answer(const answer &found);
    // Whether what the disk says about itself calls for a closer look.
    bool is_news(const disk_config &config);
    void look_after(); // once a second

    // ------------------------------------------------------------ for the recognition's thread

    // Goes by what the disk says about itself from now on.
    struct introduction {
        disk_config config;
        bool has_new_string; // not what this unit found or wrote
    };
    std::optional<introduction> get_to_know();
    // From now on a disk that doesn't answer is away, and reached by this thread only.
    void begin_watch();
    void come_back();
    bool is_lost(); // it has been away for too long
    // Ends every command, and takes none any more.
    void abort();

  private:
    // A frame that the disk hasn't answered yet.
    struct exchange {
        job *owner = nullptr; // null: free
        std::uint32_t tag = 0;
        std::size_t piece = 0;
        int tries = 0;
        std::int64_t sent_at = 0;
    };
    static constexpr std::size_t widest_window = 8;

    int run(job &wanted);
    int ask_config(string_command command, std::string_view text, disk_config *found);
    // These with the lock held.
    void begin_frames();
    void send(exchange &each);
    void finish(exchange &each, int status);
    void fail_all(int status);
    int take_data(const exchange &each, const answer &found);
    void retry(exchange &each);

    port &port_;
    const place where_;
    const int number_;

    // Taken before the other one, and held while the disk is asked for its string.
    os_mutex string_lock_{"AOE_STR"};
    os_mutex lock_{"AOE_DISK"}; // guards what follows
    std::string known_string_;
    std::array<exchange, widest_window> exchanges_;
    std::deque<job *> waiting_; // those with frames to begin
    std::size_t window_ = 1;
    std::size_t frame_data_ = 2 * sector;
    std::int64_t heard_at_ = 0;
    const kernel::thread *watcher_ = nullptr;
    bool is_gone_ = false;
    bool is_away_ = false;
    std::int64_t away_since_ = 0;
};

} // namespace aoe
