// Flash and battery memory are files mapped into the process: what was stored is in the file at
// once, whatever happens to the process the moment after, and half a copy leaves half of it.
#include "platform/machine/machine.h"

#include "platform/machine/internal.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace machine {

namespace {

struct partition {
    std::string name;
    std::span<std::byte> bytes;
};

std::vector<partition> flash;

// Without a machine the memory works and forgets.
std::array<std::byte, battery_size> loose_memory;
std::span<std::byte> battery = loose_memory;

// The file's mapped bytes; a new or short one is filled up with `blank`. Empty when it can't be.
std::span<std::byte> map_file(const std::string &path, std::size_t size, std::byte blank) {
    const int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (file < 0) return {};
    struct stat now {};
    void *mapped = MAP_FAILED;
    // Room is reserved here, since a store into a mapped file has no way to fail.
    if (fstat(file, &now) == 0 && posix_fallocate(file, 0, static_cast<off_t>(size)) == 0)
        mapped = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    close(file);
    if (mapped == MAP_FAILED) return {};
    const std::span bytes(static_cast<std::byte *>(mapped), size);
    if (const auto old = static_cast<std::size_t>(now.st_size); old < size)
        std::ranges::fill(bytes.subspan(old), blank);
    return bytes;
}

void close_storage() {
    for (const partition &each : flash) munmap(each.bytes.data(), each.bytes.size());
    flash.clear();
    if (battery.data() != loose_memory.data()) munmap(battery.data(), battery.size());
    battery = loose_memory;
}

bool open_partition(const std::string &name, std::size_t size) {
    constexpr std::byte erased{0xff};
    const std::string path = home() + "/flash-" + name;
    const auto bytes = map_file(path, size, erased);
    if (bytes.empty()) return complain(path + ": can't be used");
    flash.push_back({name, bytes});
    return true;
}

bool open_flash() {
    constexpr std::string_view section = "flash.";
    for (const auto &[key, value] : entries()) {
        if (!key.starts_with(section)) continue;
        const auto size = parse_number(value);
        if (!size || *size <= 0) return complain("machine file: " + key + " needs a size");
        if (!open_partition(key.substr(section.size()), static_cast<std::size_t>(*size)))
            return false;
    }
    // The machine files of the first units don't name it.
    return flash_size("aux") > 0 || open_partition("aux", 4096);
}

// A unit comes with the mark of initialised memory in the last word but two; without the mark the
// first start is in safe mode.
void deliver_battery() {
    constexpr std::uint32_t mark = 0x12345678;
    if (text("battery.delivered", "initialised") == "initialised")
        battery_write(battery_size - 12, &mark, sizeof mark);
}

bool open_battery() {
    const std::string path = home() + "/battery";
    const bool is_new = access(path.c_str(), F_OK) != 0;
    const auto bytes = map_file(path, battery_size, std::byte{0});
    if (bytes.empty()) return complain(path + ": can't be used");
    battery = bytes;
    if (is_new) deliver_battery();
    return true;
}

// The partition's bytes from `offset` on; empty unless all of them are there.
std::span<std::byte> flash_bytes(std::string_view name, std::uint32_t offset, std::size_t length) {
    const auto found = std::ranges::find(flash, name, &partition::name);
    if (found == flash.end() || offset > found->bytes.size() ||
        length > found->bytes.size() - offset)
        return {};
    return found->bytes.subspan(offset, length);
}

} // namespace

bool open_storage() {
    close_storage();
    return open_flash() && open_battery();
}

std::int64_t flash_size(std::string_view name) {
    const auto found = std::ranges::find(flash, name, &partition::name);
    return found == flash.end() ? -1 : static_cast<std::int64_t>(found->bytes.size());
}

int flash_read(std::string_view name, std::uint32_t offset, void *data, std::size_t length) {
    const auto bytes = flash_bytes(name, offset, length);
    if (bytes.empty()) return -1;
    std::memcpy(data, bytes.data(), length);
    return static_cast<int>(length);
}

int flash_write(std::string_view name, std::uint32_t offset, const void *data, std::size_t length) {
    const auto bytes = flash_bytes(name, offset, length);
    if (bytes.empty()) return -1;
    std::memcpy(bytes.data(), data, length);
    return static_cast<int>(length);
}

void battery_read(std::uint32_t offset, void *data, std::size_t length) {
    std::memset(data, 0, length);
    if (offset >= battery_size) return;
    std::memcpy(data, battery.data() + offset,
                std::min<std::size_t>(length, battery_size - offset));
}

void battery_write(std::uint32_t offset, const void *data, std::size_t length) {
    if (offset >= battery_size) return;
    std::memcpy(battery.data() + offset, data,
                std::min<std::size_t>(length, battery_size - offset));
}

} // namespace machine
