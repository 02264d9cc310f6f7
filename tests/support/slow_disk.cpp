// Preloaded into a unit, this lets its disks die slowly: while there is a file "hdd0.img.slow"
// beside the disk's image, each of its commands takes as many seconds as the file says. With
// "fails" behind that, the command fails then. When the file goes, whoever waits goes on at once.
#include <array>
#include <cerrno>
#include <fstream>
#include <string>

#include <dlfcn.h>
#include <unistd.h>

namespace {

// Empty when the file isn't a disk's.
std::string order_for(int file) {
    std::array<char, 4096> path{};
    const std::string link = "/proc/self/fd/" + std::to_string(file);
    const ssize_t length = readlink(link.c_str(), path.data(), path.size() - 1);
    const std::string image(path.data(), length > 0 ? static_cast<std::size_t>(length) : 0);
    return image.ends_with(".img") ? image + ".slow" : "";
}

bool is_refused(int file) {
    const std::string path = order_for(file);
    double seconds = 0;
    std::string result;
    if (path.empty() || !(std::ifstream(path) >> seconds)) return false;
    std::ifstream(path) >> seconds >> result;
    constexpr double step = 0.1;
    for (; seconds > 0 && access(path.c_str(), F_OK) == 0; seconds -= step)
        usleep(static_cast<useconds_t>(step * 1e6));
    return !result.empty();
}

template <typename call, typename... arguments>
auto pass(const char *name, int file, arguments... others) -> decltype(call{}(file, others...)) {
    const int before = errno;
    const bool refuses = is_refused(file);
    errno = refuses ? EIO : before;
    if (refuses) return -1;
    return reinterpret_cast<call>(dlsym(RTLD_NEXT, name))(file, others...);
}

} // namespace

extern "C" {

ssize_t pread(int file, void *data, size_t length, off_t offset) {
    return pass<decltype(&pread)>("pread", file, data, length, offset);
}
ssize_t pwrite(int file, const void *data, size_t length, off_t offset) {
    return pass<decltype(&pwrite)>("pwrite", file, data, length, offset);
}
int fdatasync(int file) {
    return pass<decltype(&fdatasync)>("fdatasync", file);
}
}
