#include "platform/machine/machine.h"

#include "platform/machine/internal.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace machine {

namespace {

// Written while the unit has one thread; only read afterwards.
struct {
    options chosen;
    entry_list entries;
    int lock = -1;
    std::uint32_t number = 0;
} state;

const std::string *find(std::string_view key) {
    for (const auto &[name, value] : state.entries)
        if (name == key) return &value;
    return nullptr;
}

// Two units in one folder would write into each other's drives. The lock goes with the process,
// however it ends.
bool lock_home() {
    if (state.lock >= 0) close(state.lock);
    const std::string path = home() + "/lock";
    state.lock = ::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
    if (state.lock < 0) return complain(path + ": " + std::strerror(errno));
    if (flock(state.lock, LOCK_EX | LOCK_NB) == 0) return true;
    return complain(home() + ": another unit is running in this folder");
}

// Only the owner may read it: it holds a password.
bool write_default_file(const std::string &path) {
    const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (file < 0) return complain(path + ": " + std::strerror(errno));
    const std::string_view text = default_machine_file;
    const bool written = write(file, text.data(), text.size()) == static_cast<ssize_t>(text.size());
    close(file);
    return written || complain(path + ": can't be written");
}

// There while the card that came with the machine is still blank.
std::string new_card_mark() {
    return home() + "/new-card";
}

// A machine that starts for the first time comes with a card and a blank disc, unless somebody put
// one in before.
void deliver_media() {
    const auto exists = [](const char *name) { return access((home() + name).c_str(), F_OK) == 0; };
    if (exists("/battery")) return;
    if (find("drives.sd0") != nullptr && !exists("/sd0.img"))
        const std::ofstream mark(new_card_mark());
    if (find("drives.cd0") != nullptr && !exists("/cd0.iso"))
        const std::ofstream disc(home() + "/cd0.iso");
}

bool read_label() {
    const std::string path = home() + "/label";
    if (std::ifstream(path) >> state.number) return true;
    state.number = std::random_device()();
    return (std::ofstream(path) << state.number << "\n").flush() ||
           complain(path + ": can't be written");
}

bool read_file(const std::string &path) {
    std::ifstream file(path);
    std::ostringstream text;
    if (!file || !(text << file.rdbuf())) {
        return complain(path + ": can't be read");
    }
    auto found = parse_machine_file(path, text.str());
    if (!found) return false;
    state.entries = std::move(*found);
    return true;
}

} // namespace

bool complain(const std::string &what) {
    std::fprintf(stderr, "karto: %s\n", what.c_str());
    return false;
}

const entry_list &entries() {
    return state.entries;
}

bool open(const options &chosen) {
    state.chosen = chosen;
    std::error_code error;
    // The flash drive's files lie in a folder of their own.
    std::filesystem::create_directories(chosen.home + "/nvd0", error);
    if (error) return complain(chosen.home + ": " + error.message());
    // Here people put files with passwords, which the web server doesn't show.
    mkdir((chosen.home + "/nvd0/etc").c_str(), 0700);
    if (!lock_home()) return false;
    std::string file = chosen.file;
    if (file.empty()) {
        file = home() + "/machine.ini";
        if (!std::filesystem::exists(file, error) && !write_default_file(file)) return false;
    }
    if (!read_file(file)) return false;
    deliver_media();
    check_usb();
    return read_label() && check_cameras() && check_monitor() && check_network() &&
           open_storage() && open_drives();
}

const std::string &home() {
    return state.chosen.home;
}

bool has_new_card() {
    return access(new_card_mark().c_str(), F_OK) == 0;
}
void card_is_ready() {
    unlink(new_card_mark().c_str());
}
std::uint32_t unit_number() {
    return state.number;
}
int port_offset() {
    return state.chosen.port_offset;
}

std::string text(std::string_view key, std::string_view otherwise) {
    const std::string *value = find(key);
    return value != nullptr ? *value : std::string(otherwise);
}

std::int64_t number(std::string_view key, std::int64_t otherwise) {
    const std::string *value = find(key);
    if (value == nullptr) return otherwise;
    if (const auto parsed = parse_number(*value)) return *parsed;
    complain("machine file: " + std::string(key) + " is not a number, " +
             std::to_string(otherwise) + " is used");
    return otherwise;
}

} // namespace machine
