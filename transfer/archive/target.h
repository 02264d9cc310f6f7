// Inside transfer/archive: where archives go. Folders and files are named from the unit's own
// folder there: "31Dec2026/DIR00001/VID00064.PAR".
//
// For the archives' task.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace archives {

// How a run ended, as "arch_status" tells it.
enum result : std::uint32_t {
    RUN_DONE = 0,
    RUN_NOTHING = 1,
    RUN_INCOMPLETE = 2,
    RUN_NO_DRIVE = 3, // or no disc that can be written
    RUN_POSTPONED = 4,
    RUN_NOT_BURNT = 6,
    RUN_NOT_VERIFIED = 7,
    RUN_NO_SERVER = 9,
    RUN_NO_LOGIN = 10, // or no server was named
    RUN_CANCELLED = 14,
};

enum class put_result {
    done,    // all of it is there
    refused, // before anything was sent: the name can't be had
    failed,
    lost, // nothing more can be sent
};

class archive_target {
  public:
    virtual ~archive_target() = default;

    virtual std::string name() const = 0; // for the lists of archived events
    // Whatever tells it from others: what was copied there isn't there.
    virtual std::string identity() const = 0;
    virtual std::string log_header() const = 0;

    // Makes the folders on the way, and replaces a file of that name.
    virtual put_result put(const std::string &local, const std::string &place) = 0;
    // Bytes. -1: there is no such file; unknown_size: there is one.
    static constexpr std::int64_t unknown_size = std::int64_t{1} << 62;
    virtual std::int64_t size_of(const std::string &place) = 0;
    // The last bytes of a file of that size; nothing where files can't be read.
    virtual std::optional<std::string> end_of(const std::string & /*place*/,
                                              std::int64_t /*size*/) {
        return std::nullopt;
    }
    // Whether a partition file that was copied there is still there, as it is now. `otherwise`:
    // where files can't be read.
    bool has(const std::string &local, const std::string &place, bool otherwise);
    virtual void remove(const std::string &place) = 0;

    // A list that an operator put into the unit's folder there, or into the one above for all
    // units.
    virtual std::string read_list(const std::string & /*name*/, bool /*above*/) { return ""; }
    // The machine that wants to hear how the unit is; "" for none.
    virtual std::string reports_to() const { return ""; }
    virtual bool can_hold(std::uint64_t /*bytes*/) const { return true; }
    // For what is there only once this was called; nothing is to be marked before.
    virtual bool is_burnt_later() const { return false; }
    virtual result finish() { return RUN_DONE; }
};

// "" for none, however forms say so.
std::string chosen_ftp_server();

// Null with the reason.
std::unique_ptr<archive_target> open_ftp_server(result *why);
std::unique_ptr<archive_target> open_drive(result *why);
std::unique_ptr<archive_target> open_disc(std::uint32_t options, result *why);

// The viewer application's files begin with it, and no event's do.
inline constexpr std::string_view viewer_folder = "/viewer";

// Where archives on drives go now: "/udd0/arch".
std::string drive_archive_root();

// The unit's own folder, in which everything lies.
std::string own_folder();

inline constexpr std::int64_t end_length = 4 << 10;
std::string end_of_file(const std::string &path, std::int64_t size);

// Copying stops when the run was cancelled.
bool is_cancelled();

} // namespace archives
