/*
 * Keeps the table of numbered devices and hands out pointers into it, reads the "#n," that may
 * stand before a statement's arguments, and puts the current folder before relative paths.
 */
#include "basic/devices/devices.h"

#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/processes/statements.h"
#include "fs/posix/posix.h"

#include <array>

namespace {

std::array<bas_device, bas_devices> devices;

} // namespace

bas_device *bas_device_find(int number) {
    // Numbers come straight from programs, so callers must expect null.
    return number >= 0 && number < bas_devices ? &devices[static_cast<std::size_t>(number)]
                                               : nullptr;
}

std::optional<int> bas_device_argument(bas_statement_run &run, const char *statement) {
    skip_blanks(run.text, run.position);
    if (bas_at(run.text, run.position) != '#') return {};
    // Without a '#' only blanks have been consumed, and the caller can read on from there.
    ++run.position;
    const int number = bas_integer(bas_exp(run.text, run.position));
    if (!bas_comma(run)) bas_error("in %s(): no comma after #n", statement);
    return number;
}

std::string bas_path_from_folder(const std::string &path) {
    if (path.starts_with('/')) return path;
    std::array<char, 1024> folder{};
    static_cast<void>(posix::getcwd(folder.data(), folder.size()));
    return std::string(folder.data()) + "/" + path;
}
